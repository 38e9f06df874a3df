import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { UidRef } from '#main/localCopy/folders/serverFolders.ts'
import type { Folder, MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { isIn, pidsOf, uidsOf, uidValiditiesField } from '#main/localCopy/mails/mailPlaces.ts'
import { enqueueAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { targetsOfQueuedMoves } from '#main/localCopy/queue/PendingMoveActions.ts'
import { gmailCopiesField, sourceCopiesDeletePayload } from '#main/localCopy/queue/SourceCopyDeletes.ts'
import type { JunkFlagMode } from '../junk/JunkVerdictMemory.ts'
import type { MoveHistoryNotes } from './historyNotes.ts'

// What a move leaves to the offline queue. The queue finds duplicates by the text of their payloads, so all writers of
// one action type take the payload from here.

export type RoleMoveAction = 'move_to_trash' | 'move_to_archive' | 'move_to_junk'

/** What all steps of a move are told, and the queue after them. */
export interface MoveOrder {
  target: Folder
  history: MoveHistoryNotes
  skipMoveBroadcast?: boolean
  junkFlagMode?: JunkFlagMode
  /** Only for the moves into Trash, Archive and Junk, and only within an account. */
  role?: { actionType: RoleMoveAction; markAsReadFirst: boolean }
}

/**
 * A move or delete starts where the last queued move ends. Mostly the row lies there, but not after a move that was cut
 * off or refused; from the row's folder, the mail would stay in the earlier target or arrive in both.
 */
export function atLastQueuedTargets(mails: readonly MailPlace[]): MailPlace[] {
  const lastTargets = new Map(
    targetsOfQueuedMoves(db, pidsOf(mails)).map(({ pid, accountId, path }) => [pid, { accountId, path }]),
  )
  return mails.map(mail => ({ ...mail, ...lastTargets.get(mail.pid) }))
}

/** Leaves out the mails that are bound for this target already. */
export function fromLastQueuedTargets(mails: readonly MailPlace[], target: Folder): MailPlace[] {
  return atLastQueuedTargets(mails).filter(mail => !isIn(mail, target))
}

/** For a move into another account. */
interface CrossingDetails {
  metadataCarried?: boolean
  /** For each mail that stands for a Gmail message, its places under the other labels. */
  gmailCopies?: ReadonlyMap<number, readonly MailPlace[]>
}

/** Queues the server half for mails of one account. Silent, so that it can run in a transaction. */
export function enqueueMove(
  mails: readonly MailPlace[],
  order: MoveOrder,
  { metadataCarried = false, gmailCopies }: CrossingDetails = {},
): number {
  const { target, history, junkFlagMode } = order
  const { accountId } = mails[0]!
  const role = accountId === target.accountId ? order.role : undefined
  const payload = {
    mailUids: uidsOf(mails),
    mailPids: pidsOf(mails),
    ...uidValiditiesField('mailUidValidities', mails),
    message_ids: mails.map(mail => mail.messageId),
    current_mailbox_paths: mails.map(mail => mail.path),
    target_mailbox_path: target.path,
    ...(role && { markAsReadFirst: role.markAsReadFirst }),
    ...(accountId !== target.accountId && {
      to_mail_account_id: target.accountId,
      ...(metadataCarried && { metadata_carried: true }),
      ...(isGmailAccount(accountId) && { to_trash: true }),
      ...gmailCopiesField(mails.map(mail => gmailCopies?.get(mail.pid) ?? [])),
    }),
    ...(junkFlagMode && { junkFlagMode }),
    ...history.payloadField,
  }
  return enqueueAction(role?.actionType ?? 'move_to_mailbox', accountId, payload)
}

/**
 * Queues the delete of source copies whose mails have landed elsewhere. It names no pid: the rows are in the target by
 * then, and their uids there would name other mails in the source.
 */
export function enqueueSourceDelete(source: Folder, copies: readonly UidRef[]): number {
  const payload = sourceCopiesDeletePayload(
    source.path,
    uidsOf(copies),
    copies.map(copy => copy.uidValidity),
  )!
  return enqueueAction('delete', source.accountId, payload)
}

/** The same for mails that have left their account. `carrierPid` is the row that stands for one from now on. */
export function enqueueDeleteLeftBehind(
  source: Folder,
  copies: readonly (UidRef & { carrierPid: number | undefined })[],
): number {
  const payload = sourceCopiesDeletePayload(
    source.path,
    uidsOf(copies),
    copies.map(copy => copy.uidValidity),
    isGmailAccount(source.accountId) ? copies.map(copy => copy.carrierPid ?? 0) : undefined,
  )!
  return enqueueAction('delete', source.accountId, payload)
}
