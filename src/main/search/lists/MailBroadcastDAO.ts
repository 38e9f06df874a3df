import { setImmediate as nextTurn } from 'node:timers/promises'
import type { DeletedMails, MailMove, SerializedMail } from '#main/actions/channels.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { findById } from '#main/localCopy/folders/MailboxDAO.ts'
import type { Folder } from '#main/localCopy/mails/mailPlaces.ts'
import { mailboxIdOf } from '#main/localCopy/mails/mailPlaces.ts'
import { getMailForMailPid } from '#main/localCopy/mails/mailsByPid.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { THREAD_ATTACHMENTS_COUNT_BY_ID_SQL } from './listRows.ts'
import { PLAIN_FIELDS, readMailSnapshots } from './MailSnapshotColumns.ts'

// How a change of stored mail reaches the windows.

export type MailMoveParams = Pick<
  MailMove,
  'mailPid' | 'fromMailboxId' | 'toMailboxId' | 'fromAccountId' | 'toAccountId'
> &
  Partial<Pick<MailMove, 'mailUid' | 'fromMailboxPath' | 'toMailboxPath'>>

/** Rows read between two turns of the event loop. An event holds whole mails, so it names no more either. */
const SNAPSHOT_RUN = 50

function serializeMailForRenderer(
  mail: Mail | null | undefined,
  { includeBody = true } = {},
): SerializedMail | null {
  if (!mail) return null
  const plain = Object.fromEntries(PLAIN_FIELDS.map(field => [field, mail[field]]))
  return {
    ...(plain as Pick<Mail, (typeof PLAIN_FIELDS)[number]>),
    date: mail.date.toJSON(),
    flags: [...mail.flags],
    mail_body: includeBody ? mail.mail_body : undefined,
    thread_attachments_count: mail.thread_attachments_count ?? threadAttachmentsCount(mail.thread_id),
  }
}

/** The count that the lists show, so that a mail which arrives by an event looks like its neighbours. */
function threadAttachmentsCount(threadId: string | null): number | undefined {
  if (!threadId) return undefined
  return prepared<{ count: number }>(db, `SELECT (${THREAD_ATTACHMENTS_COUNT_BY_ID_SQL}) AS count`).get(
    threadId,
  )?.count
}

function moveEntry(
  move: MailMoveParams,
  mail: SerializedMail | null,
  roleOf: (mailboxId: string) => string | null,
): MailMove {
  return {
    ...move,
    mailUid: move.mailUid ?? null,
    fromMailboxPath: move.fromMailboxPath ?? null,
    toMailboxPath: move.toMailboxPath ?? null,
    fromSpecialUse: roleOf(move.fromMailboxId),
    toSpecialUse: roleOf(move.toMailboxId),
    mail,
  }
}

export function specialUseOf(mailboxId: string): string | null {
  return findById(mailboxId)?.special_use || null
}

/** The entry of one moved mail, with its body. Null after a failure, which is logged. */
export function buildMailMoveEvent(move: MailMoveParams): MailMove | null {
  const build = () => moveEntry(move, serializeMailForRenderer(getMailForMailPid(move.mailPid)), specialUseOf)
  return guarded('buildMailMoveEvent failed', build, null)
}

/** The entries of many moved mails, without bodies. Other work gets its turn in between. */
export async function buildBatchedMailMoveEvents(moves: readonly MailMoveParams[]): Promise<MailMove[]> {
  const folders = new Set(moves.flatMap(move => [move.fromMailboxId, move.toMailboxId]))
  const roles = new Map(Array.from(folders, id => [id, specialUseOf(id)]))
  const entries: MailMove[] = []
  for (const run of chunkArray(moves, SNAPSHOT_RUN)) {
    if (entries.length > 0) await nextTurn()
    const mails = readMailSnapshots(run.map(move => move.mailPid))
    for (const move of run) {
      const mail = serializeMailForRenderer(mails.get(move.mailPid), { includeBody: false })
      entries.push(moveEntry(move, mail, id => roles.get(id) ?? null))
    }
  }
  return entries
}

/** Tells the windows of any number of moved mails. */
export async function announceMailMoves(moves: readonly MailMoveParams[]): Promise<void> {
  for (const [index, run] of chunkArray(moves, SNAPSHOT_RUN).entries()) {
    if (index > 0) await nextTurn()
    emitMailMoves(await buildBatchedMailMoveEvents(run))
  }
}

export function emitMailMoves(moves: MailMove[]): void {
  if (moves.length > 0) broadcast('mail-moved', { moves })
}

export function emitMailDeleted(deleted: DeletedMails): void {
  broadcast('mail-deleted', deleted)
}

export function emitFoldersEmptied(mailboxIds: string[]): void {
  if (mailboxIds.length > 0) broadcast('special-folders-emptied', { mailboxIds })
}

export function emitDeletedFrom(folder: Folder, mailPids: number[]): void {
  const mailboxId = mailboxIdOf(folder)
  const mailboxSpecialUse = specialUseOf(mailboxId)
  emitMailDeleted({
    mailPids,
    mailboxId,
    mailboxPath: folder.path,
    mailAccountId: folder.accountId,
    mailboxSpecialUse,
  })
}
