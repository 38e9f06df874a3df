import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { guarded } from '#main/foundation/failures.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { wereFoldersListed } from '#main/localCopy/folders/MailboxDAO.ts'
import { finishBeforeExit } from '#main/runtime/exitState.ts'
import { isMailLeaving } from '#main/sending/outbox/OutboxDAO.ts'
import { isProtectionSettled } from '../drafts/draftProtection.ts'
import { draftRowExists, isBehindQueuedMove, revisionOfDraft } from '../drafts/draftRows.ts'
import { appendDraftToImap } from './appendDraft.ts'
import {
  draftOwesServer,
  draftRevisionLost,
  dropDebtOfRemovedDraft,
  settleDraftRevision,
} from './DraftUploadDebt.ts'
import { computeDraftAppendFingerprint, readDraftUpload } from './draftMessage.ts'
import { noteDraftDebtChanged } from './owedDrafts.ts'
import {
  type AppendState,
  appendStateOf,
  areDraftUploadsSuspended,
  dropParkedUpload,
  isDraftDeleted,
} from './uploadState.ts'

/** Between the starts of two uploads of a draft that keeps changing. */
const DRAFT_APPEND_MIN_INTERVAL_MS = 60_000
/** After a lost connection: another device shall soon have what was written. */
const AFTER_CUT_OFF_MS = 25_000
/** Between two looks whether the mail that leaves has left. */
const WHILE_MAIL_LEAVES_MS = 3_000
/** From then on the server counts as away, and the draft waits for the next pass over all. */
const MAX_CUT_OFFS = 5

/**
 * Every upload of a draft passes here, and takes what the row holds when its turn comes. Only
 * one runs for a draft: two would both delete "the previous revision" and leave two or none.
 *
 * With `force` the throttle does not apply. True when this call put a revision on the server. Never rejects.
 */
export function scheduleDraftAppend(pid: number, { force = false } = {}): Promise<boolean> {
  return guarded('[MailDraft] upload failed:', () => passGate(pid, force), false)
}

async function passGate(pid: number, force: boolean): Promise<boolean> {
  if (isDraftDeleted(pid) || areDraftUploadsSuspended()) return false
  const state = appendStateOf(pid)
  if (state.running) {
    state.parked = { force: force || state.parked?.force === true }
    return false
  }
  // It still needs the UID that the row has. The draft stays owed, and goes up where the move puts it.
  if (isBehindQueuedMove(pid)) return false
  const draft = readDraftUpload(pid)
  if (!draft) {
    dropParkedUpload(state)
    dropDebtOfRemovedDraft(pid)
    noteDraftDebtChanged()
    return false
  }
  if (!isProtectionSettled(draft)) return false
  if (networkMonitor.isOnline && draft.protection !== 'device' && !wereFoldersListed(draft.accountId)) {
    // The server may call its Drafts otherwise, and would get a second one. The listing takes up what waits for it.
    requestAccountSync(draft.accountId)
    return false
  }
  const fingerprint = computeDraftAppendFingerprint(draft)
  if (fingerprint === state.lastAppendedFingerprint && revisionOfDraft(pid)?.uid) {
    dropParkedUpload(state)
    settleDraftRevision(pid, draft.revision)
    noteDraftDebtChanged()
    return false
  }
  const waitMs = DRAFT_APPEND_MIN_INTERVAL_MS - wallAgeMs(state.lastAppendAt)
  const reachesServer = networkMonitor.isOnline && draft.protection !== 'device'
  const park = (force: boolean, ms: number) => {
    state.parked ??= { force, timer: setTimeout(() => runParked(pid, state), ms).unref() }
    noteDraftDebtChanged()
    return false
  }
  if (!force && reachesServer && waitMs > 0) return park(false, waitMs)
  if (reachesServer && isMailLeaving(draft.accountId)) {
    dropParkedUpload(state)
    return park(true, WHILE_MAIL_LEAVES_MS)
  }

  dropParkedUpload(state)
  const { promise: running, resolve: end } = Promise.withResolvers<void>()
  state.running = running
  state.noteId = null
  state.lastAppendAt = Date.now()
  // An upload that fails may still have landed, so what the server holds is unknown until it succeeds.
  state.lastAppendedFingerprint = null
  const cutOffsBefore = state.cutOffs
  const isUp = await finishBeforeExit(appendDraftToImap(draft))
  if (isUp) {
    state.lastAppendedFingerprint = fingerprint
    state.lastTakenAt = Date.now()
  }
  if (state.cutOffs === cutOffsBefore) state.cutOffs = 0
  else if (state.cutOffs < MAX_CUT_OFFS)
    setTimeout(
      () => draftOwesServer(pid) && scheduleDraftAppend(pid, { force: true }),
      AFTER_CUT_OFF_MS,
    ).unref()
  state.running = null
  // One that began to leave meanwhile goes first.
  if (!isUp && reachesServer && isMailLeaving(draft.accountId)) state.parked ??= { force: true }
  runParked(pid, state)
  end()
  noteDraftDebtChanged()
  return isUp
}

function runParked(pid: number, state: AppendState): void {
  const { parked } = state
  dropParkedUpload(state)
  if (parked) void scheduleDraftAppend(pid, { force: parked.force })
}

/** For a window that closes unchanged: its last save may still wait behind the throttle. True when one did. */
export function flushDraftUploadOnClose(pid: number): boolean | 'lost' {
  if (draftLostWithItsRow(pid)) return 'lost'
  if (areDraftUploadsSuspended() || !appendStateOf(pid).parked) return false
  void scheduleDraftAppend(pid, { force: true })
  return true
}

/** A sync removed the row before its last save reached the server, so only the window has that text. */
export function draftLostWithItsRow(pid: number): boolean {
  return !isDraftDeleted(pid) && (draftOwesServer(pid) || draftRevisionLost(pid)) && !draftRowExists(pid)
}
