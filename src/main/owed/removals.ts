import type { UnfinishedWork } from '#main/accounts/channels.ts'
import { draftsLostWith } from '#main/compose/upload/draftDebts.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { deleteFoldersSql } from '#main/localCopy/mails/deletions.ts'
import { copyElsewhereSql } from '#main/localCopy/mails/otherAccounts.ts'
import { SNOOZES_OF_ACCOUNT_ALONE_SQL } from '#main/localCopy/mails/snoozeRows.ts'
import { countMailsNotCopied } from '#main/migration/imap/deltaState.ts'
import { type DebtKind, debtsOf, foldersOf } from './debts.ts'

/**
 * Which debts stop which removal. Every deletion of mails, folders and accounts asks here; what it is refused stays
 * until the debt is settled, or the user decides. All questions throw when the answer can't be told.
 */
const STOPS = {
  /** A mail that the server no longer has, or that has lost its folder. */
  mail: {
    change: false,
    queuedMove: true,
    runningMove: true,
    draft: true,
    outbox: false,
    sentCopy: true,
    migration: false,
  },
  /** A row for whose mail another row stands by now, mostly in the middle of a move. */
  merged: {
    change: false,
    queuedMove: true,
    runningMove: false,
    draft: true,
    outbox: false,
    sentCopy: false,
    migration: false,
  },
  /** By the sync, or by the user, who is told to try again later. */
  folder: {
    change: true,
    queuedMove: true,
    runningMove: true,
    draft: true,
    outbox: false,
    sentCopy: true,
    migration: true,
  },
  /** By the user, who is told what is lost. A running migration is ended, and counts by what it has not copied. */
  account: {
    change: false,
    queuedMove: true,
    runningMove: true,
    draft: true,
    outbox: true,
    sentCopy: true,
    migration: false,
  },
} satisfies Record<string, Record<DebtKind, boolean>>

function stoppersOf(removal: keyof typeof STOPS): DebtKind[] {
  return (Object.keys(STOPS[removal]) as DebtKind[]).filter(kind => STOPS[removal][kind])
}

/** What is lost with an account. A move into it is taken back, and its mails stay where they came from. */
export function unfinishedWorkOf(accountId: number): UnfinishedWork {
  const debts = debtsOf({ accountId }, stoppersOf('account'))
  const mailsOf = (...kinds: DebtKind[]) => debts.filter(debt => kinds.includes(debt.kind))
  const leaving = mailsOf('queuedMove', 'runningMove').filter(debt => debt.accountIds.at(-1) !== accountId)
  return {
    moving: new Set(leaving.flatMap(debt => debt.pids)).size,
    outbox: mailsOf('outbox').length,
    drafts: draftsLostWith(accountId, mailsOf('draft')).size,
    sentCopies: mailsOf('sentCopy').length,
    snoozed: countOf(SNOOZES_OF_ACCOUNT_ALONE_SQL, accountId),
    notes: countOf(
      `mail_note_metadata AS note WHERE mail_account_id = ? AND EXISTS (
        SELECT 1 FROM mails WHERE mail_account_id = note.mail_account_id AND mail_identity = note.identity)
        AND ${copyElsewhereSql('note', 'm.pid')} IS NULL`,
      accountId,
    ),
    followUps: countOf(
      `follow_up_reminders AS fu WHERE fu.status = 'pending' AND fu.mail_account_id = ?
        AND ${copyElsewhereSql('fu', 'm.pid')} IS NULL`,
      accountId,
    ),
    views: countOf('saved_searches WHERE mail_account_id = ?', accountId),
    copying: countMailsNotCopied(accountId),
  }
}

function countOf(rows: string, accountId: number): number {
  return db.prepare<[number], number>(`SELECT count(*) FROM ${rows}`).pluck().get(accountId)!
}

/** Which of the mails must keep their rows, although the server, their folder or another row speaks against them. */
export function mailsInUse(pids: readonly number[], removal: 'mail' | 'merged' = 'mail'): Set<number> {
  const needed = debtsOf({ pids }, stoppersOf(removal)).flatMap(debt => debt.pids)
  return new Set(pids).intersection(new Set(needed))
}

/**
 * False while the folder has mails: rows that must stay, or that arrived a moment ago. Or while mails are being moved
 * into it: the server gets it anew for them.
 */
export function deleteEmptyFolder(id: string): boolean {
  if (debtsOf({ mailboxIds: [id] }, ['runningMove']).length > 0) return false
  return db.transaction(() => {
    const ifEmpty = 'SELECT @id WHERE NOT EXISTS (SELECT 1 FROM mails WHERE mailbox_id = @id)'
    const { changes } = db.prepare(deleteFoldersSql(ifEmpty)).run({ id })
    if (changes > 0) db.prepare('DELETE FROM mailbox_state WHERE id = ?').run(id)
    return changes > 0
  })()
}

/** The folders of an account that must neither be removed nor renamed now. */
export function foldersInUse(accountId: number): Set<string> {
  return foldersOf(debtsOf({ accountId }, stoppersOf('folder')))
}
