import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { describeImapError, isPassingRefusal } from '#main/connections/imapErrors.ts'
import type { LeaseFailureReason } from '#main/connections/leaseErrors.ts'
import { MailboxRoom } from '#main/connections/MailboxRoom.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { normalizeFlagsToJson } from '#main/foundation/flags/flagLists.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { identityMatches, identityOfEnvelope } from '#main/identity/envelopeIdentity.ts'
import { storedIdsFor } from '#main/identity/namesakes.ts'
import { resolveServerId, withDupUidSuffix } from '#main/identity/storedId.ts'
import { checkBatchSignIn, unavailableAccount } from '#main/localCopy/accounts/BatchSignInCheck.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { inFolder, remapIfRenumbered, TargetGoneError } from '#main/localCopy/folders/serverFolders.ts'
import { copyLongBody } from '#main/localCopy/mails/longBodies.ts'
import type { Folder, MailPlace, MoveItem } from '#main/localCopy/mails/mailPlaces.ts'
import { mailboxIdOf, pidsBehindQueuedMoves, pidsOf, placesOf } from '#main/localCopy/mails/mailPlaces.ts'
import { flagsHaveDeletedMark } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import type { Landed } from '#main/queue/AppendLanding.ts'
import {
  type AppendTarget,
  appendCheckingLanding,
  ensureAppendTarget,
  fetchForAppend,
  leaseAppendTarget,
  type MailToAppend,
} from '#main/queue/checkedAppend.ts'
import {
  appendFlagsForCarriedTags,
  copyMetadataToIdentity,
  identityOfPid,
  tagsOfIdentity,
} from '#main/queue/IdentityMetadataCarry.ts'
import { clientMailId, rowHoldingUid, rowNamed } from '#main/queue/MovedRowPlacement.ts'
import { explainRefusal } from '#main/queue/refusalNotice.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { newHistoryActionId } from '#main/threads/MoveHistory.ts'
import { threadArrivingRow } from '#main/threads/QuickThreading.ts'
import type { UnavailableAccount } from '../channels.ts'
import { keepFirstCopy } from '../move/firstCopies.ts'
import { repeatedGmailRows } from '../move/gmailRows.ts'
import type { HistoryOption } from '../move/historyNotes.ts'
import { recordCopyHistory } from '../move/historyNotes.ts'
import { holderIn, insertCopyOfRow, type TargetRow } from './copyRows.ts'

// A copy is fetched and appended, even within one account: only an APPEND can be checked after its answer was lost.

interface CopyOptions {
  history?: HistoryOption
  /** A target that was deleted on the server is not created again. */
  keepGoneTarget?: boolean
  /** With it, a mail that the target has already is not copied again. These rows there stand for other mails. */
  taken?: ReadonlySet<number>
  /** Other devices may copy the mail at the same moment, since a rule asks for it. */
  isByRule?: boolean
  room?: MailboxRoom
}

interface CopyResult {
  /** The copy is on the server and has its row. */
  success: boolean
  newMailPid?: number
  /** "pending_move", "target_gone", "append_outcome_unknown", or the text of the failure. */
  error?: string
  unavailable?: UnavailableAccount
  /** The copy may be there; another try would find it. */
  uncertain?: boolean
  /** The copy is there without a row, which the next sync brings. */
  serverCopyExists?: boolean
  /** A server did not answer or is busy, or the mail is on its way elsewhere. Another try makes no second copy. */
  mayWorkLater?: boolean
}

interface CopyBatchResult {
  copied: number
  serverOnly: number
  uncertain: number
  failed: number
  skipped: (UnavailableAccount & { count: number })[]
}

const LABEL = 'copyMessageToMailbox'

/** Copies one mail into a folder of any server account. Never rejects. */
export async function copyMessageToMailbox(
  item: MoveItem,
  toAccountId: number,
  toPath: string,
  options: CopyOptions = {},
): Promise<CopyResult> {
  const [mail] = placesOf([item])
  if (!mail?.uid || !toPath) return { success: false }
  // Its row is in the new folder under the uid of the old one.
  if (pidsBehindQueuedMoves([mail.pid], LABEL).size > 0)
    return { success: false, error: 'pending_move', mayWorkLater: true }

  const withoutServer = (accountId: number, cause: LeaseFailureReason): CopyResult => {
    const unavailable = unavailableAccount(accountId, cause)
    return { success: false, unavailable, mayWorkLater: unavailable.reason === 'unreachable' }
  }
  const copy = async (source: ImapFlow): Promise<CopyResult> => {
    const target = await leaseAppendTarget({ accountId: toAccountId, path: toPath }, undefined, options.room)
    if ('cause' in target) return withoutServer(toAccountId, target.cause)
    try {
      const holder = options.taken && holderIn(target, mail, options.taken)
      if (holder && (await isStillThere(target, holder))) return { success: true, newMailPid: holder.pid }
      if (target.room.isFull) return { success: false }
      const message = await inFolder(source, mail.path, [mail], () => fetchForAppend(source, mail.uid))
      if (message) return await appendCopy(mail, message, target, options)
      // It is being moved, here or by another device, and has a new place soon. Or it is gone, and soon its row is, too.
      console.error(`${LABEL}: Email with UID ${mail.uid} not found in its folder`)
      return { success: false, mayWorkLater: true }
    } finally {
      target.release()
    }
  }
  try {
    return await withImapClient(mail.accountId, copy, ({ cause }) => withoutServer(mail.accountId, cause))
  } catch (error) {
    if (!remapIfRenumbered(error, mail)) console.error(`${LABEL} error:`, error)
    return {
      success: false,
      error: error instanceof TargetGoneError ? 'target_gone' : errorMessage(error),
      mayWorkLater: isNetworkError(error) || isPassingRefusal(error),
    }
  }
}

/**
 * Another device may have deleted it, or its whole folder, since the last sync. What can't be told counts as gone: the
 * mail had better be there twice than not at all.
 */
function isStillThere(target: AppendTarget, { uid, message_id }: TargetRow): Promise<boolean> {
  const look = async () => {
    // Selected again: a folder that was deleted and made anew passes for the old one until then.
    await target.client().mailboxOpen(target.path)
    const copy = await target.client().fetchOne(String(uid), { envelope: true, flags: true }, { uid: true })
    return copy && identityMatches(message_id, copy.envelope) && !flagsHaveDeletedMark(copy.flags)
  }
  const failure = `${LABEL}: could not look for an earlier copy:`
  return guarded(failure, () => inFolder(target.client(), target.path, [], look), false)
}

async function appendCopy(
  mail: MailPlace,
  message: MailToAppend,
  target: AppendTarget,
  options: CopyOptions,
): Promise<CopyResult> {
  target.keepGone = options.keepGoneTarget
  await ensureAppendTarget(target)
  const flags = appendFlagsForCarriedTags(message.flags, tagsOfIdentity(db, [mail.accountId], mail.messageId))
  const result = await appendCheckingLanding(target, { ...message, flags }, 'copy')
  if (result.state === 'absent') {
    if (result.error instanceof TargetGoneError) throw result.error
    console.error(`${LABEL}: Failed to append email:`, result.error)
    explainRefusal(target.accountId, result.error)
    const mayWorkLater = result.network || isPassingRefusal(result.error)
    return { success: false, error: describeImapError(result.error), mayWorkLater }
  }
  if (result.state !== 'landed') {
    requestAccountSync(target.accountId)
    const isUnknown = result.state === 'unknown'
    return isUnknown
      ? { success: false, uncertain: true, mayWorkLater: true, error: 'append_outcome_unknown' }
      : { success: false, serverCopyExists: true }
  }
  const landed = options.isByRule ? await keepFirstCopy(target, result) : result
  const client = target.client()
  const readBack = await guarded(`${LABEL}: could not read the copy back, its id is derived`, () =>
    inFolder(client, target.path, [landed], () =>
      client.fetchOne(String(landed.uid), { uid: true }, { uid: true }),
    ),
  )
  try {
    const store = db.transaction(() => {
      const pid = storeCopy(mail, message, target, landed, readBack || undefined)
      const identity = identityOfPid(db, pid)
      if (identity) copyMetadataToIdentity(db, mail.accountId, mail.messageId, identity, target.accountId)
      return pid
    })
    const newMailPid = store()
    guarded(`${LABEL}: the copy joins its conversation with the next build:`, () =>
      threadArrivingRow(db, target.accountId, newMailPid),
    )
    await copyLongBody(mail.pid, newMailPid)
    recordCopyHistory(options.history, [{ original: mail, copyPid: newMailPid }], target)
    await refreshMailboxCounters([mailboxIdOf(target)])
    broadcast('refresh-all-mail-data-from-db')
    return { success: true, newMailPid }
  } catch (error) {
    console.error(`${LABEL} error:`, error)
    return { success: false, serverCopyExists: true, error: errorMessage(error) }
  }
}

/** A row that the live sync has stored for the new uid already is the copy. */
function storeCopy(
  mail: MailPlace,
  message: MailToAppend,
  target: Folder,
  landed: Landed,
  readBack?: FetchMessageObject,
): number {
  const { uid, uidValidity } = landed
  const mailboxId = mailboxIdOf(target)
  const holder = rowHoldingUid(db, target.accountId, mailboxId, landed, 0)
  if (holder) return holder
  const identity = identityOfCopy(mail, message, target, landed)
  const isNamed = rowNamed(db, target.accountId, mailboxId, identity, 0) !== undefined
  const serverId = resolveServerId(readBack)
  const columns = {
    id: readBack?.id || clientMailId(serverId?.value ?? null, target.path, uidValidity, uid),
    uid,
    uid_validity: uidValidity || null,
    message_id: isNamed ? withDupUidSuffix(identity, uid) : identity,
    thread_id: null,
    mailbox_id: mailboxId,
    mail_account_id: target.accountId,
    server_id: serverId?.value ?? null,
    server_id_kind: serverId?.kind ?? null,
    flags: normalizeFlagsToJson(message.flags),
  }
  return insertCopyOfRow(mail, columns, true)
}

/** The one that the sync would give it, so that the copy shows the tags of this mail and not those of a namesake. */
function identityOfCopy(mail: MailPlace, message: MailToAppend, target: Folder, { uid }: Landed): string {
  const { envelope, internalDate, source } = message
  const copy = {
    message_id: identityOfEnvelope(envelope) || mail.messageId,
    uid,
    date: internalDate,
    size: source.length,
    subject: envelope?.subject,
    mail_from: envelope?.from,
  }
  return storedIdsFor(target.accountId, mailboxIdOf(target), [copy])[0]!
}

/** The copies that are being made, by mail and target: who orders one again waits for it. */
const inHand = new Map<string, Promise<CopyResult>>()

/**
 * Copies a selection as one action of the user. An account that cannot be used is asked once, not for each mail. The user
 * may order it again after a failure, or while it still runs: what the target has counts as copied.
 */
export async function copyMessagesToMailboxOnce(
  items: readonly MoveItem[],
  toAccountId: number,
  toPath: string,
): Promise<CopyBatchResult> {
  const result: CopyBatchResult = { copied: 0, serverOnly: 0, uncertain: 0, failed: 0, skipped: [] }
  if (items.length === 0) return result
  const sourceIds = items.map(item => item.mail_account_id)
  const { blocked } = await checkBatchSignIn([toAccountId], sourceIds, { label: 'copyMessagesToMailboxOnce' })
  const history = { actionId: newHistoryActionId() }
  const keptBack: UnavailableAccount[] = []
  const taken = new Set<number>()
  const room = new MailboxRoom()
  const copyOnce = (item: MoveItem) => {
    const key = `${item.mailPid} ${formatMailboxId(toPath, toAccountId)}`
    const copying =
      inHand.get(key) ??
      copyMessageToMailbox(item, toAccountId, toPath, { history, taken, room }).finally(() =>
        inHand.delete(key),
      )
    inHand.set(key, copying)
    return copying
  }
  const repeated = new Set(pidsOf([...repeatedGmailRows(placesOf(items))]))
  for (const item of items.filter(({ mailPid }) => !repeated.has(mailPid))) {
    const known = blocked.get(toAccountId) ?? blocked.get(item.mail_account_id)
    const copy = known ? { success: false, unavailable: known } : await copyOnce(item)
    if (copy.newMailPid) taken.add(copy.newMailPid)
    if (copy.unavailable) {
      blocked.set(copy.unavailable.accountId, copy.unavailable)
      keptBack.push(copy.unavailable)
    } else {
      result[tallyOf(copy)]++
    }
  }
  const byAccount = Map.groupBy(keptBack, account => account.accountId)
  return { ...result, skipped: Array.from(byAccount.values(), same => ({ ...same[0]!, count: same.length })) }
}

function tallyOf({ success, serverCopyExists, uncertain }: CopyResult) {
  if (success) return 'copied'
  if (serverCopyExists) return 'serverOnly'
  return uncertain ? 'uncertain' : 'failed'
}
