import { readNote, writeNote } from '#main/database/notebook.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseRowJsonArray, parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { areMailsMissing } from '#main/localCopy/mails/unfinishedRebuild.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import {
  bumpDraftRevision,
  dropDebtOfRemovedDraft,
  noteDraftUploadTarget,
  owedDraftPids,
  owedDraftTargets,
  restoreOwedDrafts,
  SAVED_DEBT_KEY,
} from './DraftUploadDebt.ts'
import { isUploadOnItsWay } from './uploadState.ts'

/** One that stays on this device is only owed the removal of the copy that it had before. */
const OWED = `
  SELECT pid FROM mails WHERE (draft_protection IS NOT 'device' OR uid > 0) AND pid IN (
    SELECT value FROM json_each(?)
    UNION SELECT m.pid FROM mailboxes mb JOIN mails m ON m.mailbox_id = mb.id
    WHERE mb.special_use = 'drafts' AND m.uid IS NULL)
  ORDER BY pid`

/** A revision whose upload is on its way is left out, or the count would flash with every save. */
export function selectDraftsOwedToServer(): number[] {
  return pidsOf(
    OWED,
    owedDraftPids().filter(pid => !isUploadOnItsWay(pid)),
  )
}

/** For the user, who sees a mail that waits in the outbox there. */
export function countDraftsOwedToServer(): number {
  const inOutbox = db.prepare("SELECT 1 FROM outbox WHERE draft_pid = ? AND status <> 'editing'")
  return selectDraftsOwedToServer().filter(pid => !inOutbox.get(pid)).length
}

export function pruneOwedDraftsWithoutRow(): void {
  if (areMailsMissing()) return
  const present = new Set(
    pidsOf('SELECT pid FROM mails WHERE pid IN (SELECT value FROM json_each(?))', owedDraftPids()),
  )
  for (const pid of owedDraftPids()) if (!present.has(pid)) dropDebtOfRemovedDraft(pid)
}

/**
 * For the transaction that writes a draft's new text: not even a crash leaves the text without its
 * debt, by which it goes up later and which keeps every sync from it.
 */
export function oweDraft(pid: number, accountId: number): void {
  noteDraftUploadTarget(pid, accountId)
  bumpDraftRevision(pid)
  storeDebt()
}

/** After every save, upload and deletion. */
export function noteDraftDebtChanged(): void {
  if (!db?.open) return
  guarded('[drafts] could not save the draft uploads still owed:', storeDebt)
  guarded('[drafts] could not announce the count:', () =>
    broadcast('draft-sync:changed', { unsyncedCount: countDraftsOwedToServer() }),
  )
}

/** Writes only when the list has changed. */
function storeDebt(): void {
  const debt = { pids: owedDraftPids(), targets: owedDraftTargets() }
  if (JSON.stringify(debt) === JSON.stringify(savedDebt())) return
  const note = debt.pids.length > 0 ? JSON.stringify({ savedAt: Date.now(), ...debt }) : null
  writeNote(SAVED_DEBT_KEY, note)
}

/** At start, before anything syncs. Returns how many drafts the last run left owed. */
export function loadOwedDraftUploads(): number {
  const { pids, targets } = savedDebt()
  const count = restoreOwedDrafts(pids, targets)
  if (count > 0) console.log(`[drafts] took back ${count} draft upload(s) still owed from the last run`)
  return count
}

function savedDebt() {
  const { pids, targets } = parseRowJsonObject(readNote(SAVED_DEBT_KEY))
  return { pids: parseRowJsonArray(pids), targets: parseRowJsonObject(targets) }
}

function pidsOf(sql: string, listed: number[]): number[] {
  return db
    .prepare<[string], { pid: number }>(sql)
    .all(JSON.stringify(listed))
    .map(({ pid }) => pid)
}
