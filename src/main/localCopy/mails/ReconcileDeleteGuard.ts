/**
 * Time passes between the decision that a row's mail is gone and its deletion, and the user may move
 * the mail meanwhile. A deletion therefore names the place, and only touches a row that is still there.
 */

export interface DeletionTarget {
  pid: number
  /** The UID that the row must still have: 0 for none, left out for any. */
  uid?: number
}

export interface Place {
  mailAccountId: number
  mailboxId: string
}

function normalizeTargetUid(uid: unknown): number {
  return Number(uid) > 0 ? Math.trunc(Number(uid)) : 0
}

/** Drops what is no pid; of several targets of one row the first counts. */
export function normalizeReconcileTargets(
  targets: Iterable<{ pid: number; uid?: number | null }>,
): DeletionTarget[] {
  const byPid = new Map<number, DeletionTarget>()
  for (const { pid, uid } of targets) {
    if (!Number.isSafeInteger(pid) || pid <= 0 || byPid.has(pid)) continue
    byPid.set(pid, uid === undefined ? { pid } : { pid, uid: normalizeTargetUid(uid) })
  }
  return [...byPid.values()]
}

/**
 * The pids of the targets that are still at the place, for the transaction that deletes. The cross join
 * and the plus signs make it find each row by its key: the planner would walk the folder's index instead.
 */
export function eligibleRowsSql(place: Place, targets: readonly DeletionTarget[]) {
  return {
    sql: `
      SELECT m.pid FROM json_each(@targets) AS target CROSS JOIN mails AS m ON m.pid = target.value ->> 'pid'
      WHERE +m.mail_account_id = @mailAccountId AND +m.mailbox_id = @mailboxId
        AND ifnull(max(ifnull(m.uid, 0), 0) = target.value ->> 'uid', 1)`,
    params: { targets: JSON.stringify(targets), ...place },
  }
}
