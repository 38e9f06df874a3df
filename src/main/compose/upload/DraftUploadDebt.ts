import { positiveInt } from '#main/foundation/positiveInt.ts'

/**
 * Which drafts the server lacks the newest revision of. Every save raises a draft's revision;
 * an upload settles the debt only when the revision that it carried is still the newest.
 */

/** The note that holds the debt, so that SQL can ask for it. */
export const SAVED_DEBT_KEY = 'owed_draft_uploads_v1'

/** A draft that was not saved in this run has revision 0. */
const revisions = new Map<number, number>()
const owed = new Set<number>()
/** Their row went while they were owed: the last save lives on in their window alone. */
const lost = new Set<number>()
/** The account that a draft's last save sent it to. */
const targets = new Map<number, number>()

export function bumpDraftRevision(pid: number): number {
  revisions.set(pid, draftRevision(pid) + 1)
  owed.add(pid)
  return draftRevision(pid)
}

export function draftRevision(pid: number): number {
  return revisions.get(pid) ?? 0
}

/** The draft was saved again since that revision. */
export function isDraftAheadOf(pid: number, revision: number | undefined): boolean {
  return draftRevision(pid) > (revision ?? 0)
}

export function settleDraftRevision(pid: number, revision: number): void {
  if (draftRevision(pid) === revision) owed.delete(pid)
}

export function draftOwesServer(pid: number): boolean {
  return owed.has(pid)
}

export function owedDraftPids(): number[] {
  return [...owed]
}

/** 0 takes an earlier target back. */
export function noteDraftUploadTarget(pid: number, accountId: number): void {
  if (accountId > 0) targets.set(pid, accountId)
  else targets.delete(pid)
}

export function draftUploadTarget(pid: number): number {
  return targets.get(pid) ?? 0
}

export function owedDraftTargets(): Record<string, number> {
  return Object.fromEntries([...targets].filter(([pid]) => owed.has(pid)))
}

/** The draft was sent or discarded. */
export function forgetDraftDebt(pid: number): void {
  for (const ledger of [revisions, owed, lost, targets]) ledger.delete(pid)
}

/** The draft's row was found gone. */
export function dropDebtOfRemovedDraft(pid: number): void {
  if (owed.has(pid)) lost.add(pid)
  for (const ledger of [revisions, owed, targets]) ledger.delete(pid)
}

export function draftRevisionLost(pid: number): boolean {
  return lost.has(pid)
}

export function forgetAllDraftDebt(): void {
  for (const ledger of [revisions, owed, lost, targets]) ledger.clear()
}

/** Takes back what an earlier run left owed; returns how many drafts that are. */
export function restoreOwedDrafts(pids: readonly unknown[], savedTargets: Record<string, unknown>): number {
  const before = owed.size
  for (const pid of pids.map(positiveInt)) {
    if (!pid || owed.has(pid)) continue
    owed.add(pid)
    noteDraftUploadTarget(pid, positiveInt(savedTargets[pid]) ?? 0)
  }
  return owed.size - before
}
