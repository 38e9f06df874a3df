/*
 * Gathers what a window needs to follow a move, a deletion or the emptying of folders, and passes
 * it to `broadcast`. Callers bring ids and paths; the special use of a folder is looked up here as
 * the event is built, so it is null once the folder's row has gone.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { DeletedMails, MailMove } from '#main/actions/channels.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import type { Folder } from '#main/localCopy/mails/mailPlaces.ts'
import { mailboxIdOf } from '#main/localCopy/mails/mailPlaces.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'

// How a change of stored mail reaches the windows.

export type MailMoveParams = Pick<
  MailMove,
  'mailPid' | 'fromMailboxId' | 'toMailboxId' | 'fromAccountId' | 'toAccountId'
> &
  Partial<Pick<MailMove, 'mailUid' | 'fromMailboxPath' | 'toMailboxPath'>>

/** An event of all mails would hold a page up. */
const MOVES_IN_EVENT = 200

export function specialUseOf(mailboxId: string): string | null {
  // An unknown folder and an empty special use both come out as null.
  return findFolder(mailboxId)?.special_use || null
}

/** Tells the windows of any number of moved mails. */
export async function announceMailMoves(moves: readonly MailMoveParams[]): Promise<void> {
  // Each folder is looked up once, however many mails share it: 500 moves from one folder to
  // another take two lookups instead of 1000.
  const folders = new Set(moves.flatMap(move => [move.fromMailboxId, move.toMailboxId]))
  const roles = new Map(Array.from(folders, id => [id, specialUseOf(id)]))
  const entries = moves.map(move => ({
    ...move,
    mailUid: move.mailUid ?? null,
    fromMailboxPath: move.fromMailboxPath ?? null,
    toMailboxPath: move.toMailboxPath ?? null,
    fromSpecialUse: roles.get(move.fromMailboxId) ?? null,
    toSpecialUse: roles.get(move.toMailboxId) ?? null,
  }))
  // 450 moves go out as 200, 200 and 50, with a turn of the event loop between them. The first run
  // is sent before the function waits at all.
  for (const [index, run] of chunkArray(entries, MOVES_IN_EVENT).entries()) {
    if (index > 0) await nextTurn()
    broadcast('mail-moved', { moves: run })
  }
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
