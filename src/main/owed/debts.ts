import { runningMoves } from '#main/actions/move/activeMoves.ts'
import { draftDebts } from '#main/compose/upload/draftDebts.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { queuedDebts } from '#main/localCopy/queue/queuedDebts.ts'
import { migrationDebts } from '#main/migration/imap/activeMigration.ts'
import { outboxDebts, sentCopyDebts } from '#main/sending/debts.ts'

/**
 * What this device has not handed over yet. Whoever deletes a mail, a folder or an account asks here first. Each
 * kind is read from the folder that works it off. What cannot be read throws: it may owe anything.
 */

export type DebtKind = keyof typeof LEDGERS

/** What must stay until it is settled. A mail stands for its folder and account too, wherever it lies by now. */
export interface Debt {
  pids: readonly number[]
  mailboxIds: readonly string[]
  /** The last is the one that its mails go to. */
  accountIds: readonly number[]
}

type Scope = { pids: readonly number[] } | { mailboxIds: readonly string[] } | { accountId: number }

const LEDGERS = {
  /** A queued change of mails that stay where they are, or of a label. */
  change: () => queuedDebts('change'),
  /** Its mails lie ahead of it in the target. */
  queuedMove: (scope: Scope) => queuedDebts('move', 'pids' in scope ? scope.pids : undefined),
  /** Its mails lie in the source until the server has moved them. */
  runningMove: runningMoves,
  /** A draft whose newest text is only here. */
  draft: draftDebts,
  outbox: outboxDebts,
  sentCopy: sentCopyDebts,
  migration: migrationDebts,
} satisfies Record<string, (scope: Scope) => Debt[]>

const ALL_KINDS = Object.keys(LEDGERS) as DebtKind[]

/** The debts that need something of the scope. */
export function debtsOf(scope: Scope, kinds: readonly DebtKind[] = ALL_KINDS): (Debt & { kind: DebtKind })[] {
  const needs = testOf(scope)
  return kinds.flatMap(kind =>
    LEDGERS[kind](scope)
      .filter(needs)
      .map(debt => ({ kind, ...debt })),
  )
}

/** Every folder that they name, or that holds one of their mails. */
export function foldersOf(debts: readonly Debt[]): Set<string> {
  const places = placesOf(debts.flatMap(debt => debt.pids))
  return new Set([...debts.flatMap(debt => debt.mailboxIds), ...places.map(place => place.mailboxId)])
}

function testOf(scope: Scope): (debt: Debt) => boolean {
  if ('pids' in scope) {
    const wanted = new Set(scope.pids)
    return ({ pids }) => pids.some(pid => wanted.has(pid))
  }
  if ('mailboxIds' in scope) {
    const wanted = new Set(scope.mailboxIds)
    return ({ pids, mailboxIds }) =>
      mailboxIds.some(id => wanted.has(id)) || placesOf(pids).some(place => wanted.has(place.mailboxId))
  }
  const { accountId } = scope
  return ({ pids, accountIds }) =>
    accountIds.includes(accountId) || placesOf(pids).some(place => place.accountId === accountId)
}

function placesOf(pids: readonly number[]) {
  if (pids.length === 0) return []
  return prepared<{ mailboxId: string; accountId: number }>(
    db,
    `SELECT DISTINCT mailbox_id AS mailboxId, mail_account_id AS accountId FROM mails
     WHERE pid IN (SELECT value FROM json_each(?))`,
  ).all(JSON.stringify(pids))
}
