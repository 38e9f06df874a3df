import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { type DeletionTarget, normalizeReconcileTargets } from '../mails/ReconcileDeleteGuard.ts'

// When a sync finds mails gone from the server it marks their rows in the transaction that moves the folder's
// cursor, and deletes them afterwards. So the deletion happens even when the app ends in between.

interface Marker {
  mail_pid: number
  mail_account_id: number
  mailbox_path: string
  /** The uid that the row must still have; null for any. */
  mail_uid: number | null
}

interface DeletionGroup {
  mailAccountId: number
  mailboxPath: string
  targets: DeletionTarget[]
}

/** Joins the caller's transaction on the main connection, and throws so that the cursor does not move. */
export function persistPendingMailDeletions(
  mailAccountId: number,
  mailboxPath: string,
  targets: readonly DeletionTarget[],
): void {
  const markers = normalizeReconcileTargets(targets)
  if (markers.length === 0) return
  prepared(
    db,
    `
    INSERT OR REPLACE INTO pending_mail_deletions (mail_pid, mail_account_id, mailbox_path, mail_uid, created_at)
    SELECT value ->> 'pid', ?, ?, value ->> 'uid', ? FROM json_each(?)
  `,
  ).run(mailAccountId, mailboxPath, Date.now(), JSON.stringify(markers))
}

/** Never throws: a marker that outlives its mail costs one replay that finds nothing. */
export function clearPendingMailDeletions(pids: readonly number[]): void {
  if (pids.length === 0) return
  guarded('clearPendingMailDeletions failed:', () =>
    prepared(db, 'DELETE FROM pending_mail_deletions WHERE mail_pid IN (SELECT value FROM json_each(?))').run(
      JSON.stringify(pids),
    ),
  )
}

/** Carries out the markers of one account, or of all, folder by folder. Returns how many are done. */
export async function replayPendingMailDeletionsCore(
  deps: { deleteMissing(group: DeletionGroup): Promise<unknown>; shouldAbort?(): boolean },
  mailAccountId?: number,
): Promise<number> {
  let cleared = 0
  for (const group of guarded('readPendingMailDeletions failed:', () => readGroups(mailAccountId), [])) {
    if (deps.shouldAbort?.()) break
    await guarded(
      `[pending-deletions] replay failed for account ${group.mailAccountId} / ${group.mailboxPath}:`,
      async () => {
        await deps.deleteMissing(group)
        clearPendingMailDeletions(group.targets.map(target => target.pid))
        cleared += group.targets.length
      },
    )
  }
  return cleared
}

function readGroups(mailAccountId: number | undefined): DeletionGroup[] {
  const markers = prepared<Marker>(
    db,
    `
    SELECT * FROM pending_mail_deletions WHERE mail_account_id = ifnull(?, mail_account_id) ORDER BY mail_pid
  `,
  ).all(mailAccountId ?? null)
  const byFolder = Map.groupBy(markers, marker => `${marker.mail_account_id}-${marker.mailbox_path}`)
  return [...byFolder.values()].map(group => ({
    mailAccountId: group[0]!.mail_account_id,
    mailboxPath: group[0]!.mailbox_path,
    targets: group.map(({ mail_pid: pid, mail_uid: uid }) => (uid === null ? { pid } : { pid, uid })),
  }))
}
