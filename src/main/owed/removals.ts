import { type DebtKind, debtsOf, foldersOf } from './debts.ts'

/**
 * Which debts stop which removal. The deletions of mails, folders and accounts ask here; what they are refused stays
 * until the debt is settled, or the user decides.
 */
const STOPS = {
  /** By the sync, or by the user, who is told to try again later. */
  folder: { change: true, move: true, draft: true, outbox: false, sentCopy: true, migration: true },
} satisfies Record<string, Record<DebtKind, boolean>>

type Removal = keyof typeof STOPS

function kindsThatStop(removal: Removal): DebtKind[] {
  return (Object.keys(STOPS[removal]) as DebtKind[]).filter(kind => STOPS[removal][kind])
}

/** The folders of an account that must neither be removed nor renamed now. Throws when that can't be told. */
export function foldersInUse(accountId: number): Set<string> {
  return foldersOf(debtsOf({ accountId }, kindsThatStop('folder')))
}
