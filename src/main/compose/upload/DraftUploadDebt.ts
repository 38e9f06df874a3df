import { positiveInt } from '#main/foundation/positiveInt.ts'

/**
 * Which drafts the server lacks the newest revision of. Every save raises a draft's revision;
 * an upload settles the debt only when the revision that it carried is still the newest.
 */

/** The note that holds the debt, so that SQL can ask for it. */
export const SAVED_DEBT_KEY = 'owed_draft_uploads_v1'

interface Debt {
  /** 0 for a draft that was not saved in this run. */
  revision: number
  /** "lost" when its row went while it was owed: the last save lives on in its window alone. */
  state: 'settled' | 'owed' | 'lost'
  /** The account that the last save sent it to; 0 for that of its row. */
  target: number
}

const debts = new Map<number, Debt>()

function debtOf(pid: number): Debt {
  const debt = debts.get(pid) ?? { revision: 0, state: 'settled', target: 0 }
  debts.set(pid, debt)
  return debt
}

export function bumpDraftRevision(pid: number): void {
  const debt = debtOf(pid)
  debt.revision++
  debt.state = 'owed'
}

export function draftRevision(pid: number): number {
  return debts.get(pid)?.revision ?? 0
}

/** The draft was saved again since that revision. */
export function isDraftAheadOf(pid: number, revision: number | undefined): boolean {
  return draftRevision(pid) > (revision ?? 0)
}

export function settleDraftRevision(pid: number, revision: number): void {
  if (draftOwesServer(pid) && draftRevision(pid) === revision) debtOf(pid).state = 'settled'
}

export function draftOwesServer(pid: number): boolean {
  return debts.get(pid)?.state === 'owed'
}

export function owedDraftPids(): number[] {
  return [...debts.keys()].filter(draftOwesServer)
}

/** 0 takes an earlier target back. */
export function noteDraftUploadTarget(pid: number, accountId: number): void {
  debtOf(pid).target = accountId
}

export function draftUploadTarget(pid: number): number {
  return debts.get(pid)?.target ?? 0
}

export function owedDraftTargets(): Record<string, number> {
  const targets = owedDraftPids().map(pid => [pid, draftUploadTarget(pid)] as const)
  return Object.fromEntries(targets.filter(([, accountId]) => accountId > 0))
}

/** The draft was sent or discarded. */
export function forgetDraftDebt(pid: number): void {
  debts.delete(pid)
}

/** The draft's row was found gone. */
export function dropDebtOfRemovedDraft(pid: number): void {
  const isLost = draftOwesServer(pid) || draftRevisionLost(pid)
  forgetDraftDebt(pid)
  if (isLost) debtOf(pid).state = 'lost'
}

export function draftRevisionLost(pid: number): boolean {
  return debts.get(pid)?.state === 'lost'
}

export function forgetAllDraftDebt(): void {
  debts.clear()
}

/** Takes back what an earlier run left owed; returns how many drafts that are. */
export function restoreOwedDrafts(pids: readonly unknown[], savedTargets: Record<string, unknown>): number {
  const restored = pids.flatMap(pid => positiveInt(pid) ?? []).filter(pid => !draftOwesServer(pid))
  for (const pid of restored) {
    debtOf(pid).state = 'owed'
    noteDraftUploadTarget(pid, positiveInt(savedTargets[pid]) ?? 0)
  }
  return restored.length
}
