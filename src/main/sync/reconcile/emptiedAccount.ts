import type { ListResponse } from 'imapflow'
import { requestAccountSync, syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { ownerOfFolder } from '#main/connections/namespaces.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { findAllForMailAccount } from '#main/localCopy/folders/MailboxDAO.ts'
import { invalidateMailboxListCache } from '#main/localCopy/folders/MailboxListCache.ts'
import { isMailboxSwitchPending } from '#main/localCopy/folders/MailboxSwitchPending.ts'
import type { Place } from '#main/localCopy/mails/ReconcileDeleteGuard.ts'
import { clearPendingMailDeletions } from '#main/localCopy/queue/PendingMailDeletions.ts'
import type { Attempt } from '../cycle/Attempt.ts'
import type { DeletionOrder } from './guardedDeletion.ts'
import { expectGoneMails } from './restoredMails.ts'

// A provider may empty a mailbox before it closes it, and so may a stranger or a program gone wrong. An account that loses
// nearly all of its mails at once counts as one whose server was put back.

const MANY_MAILS = 1_000
const NEARLY_ALL = 0.9
/** What was only moved or renamed is there twice, and makes half of the mails. */
const MOST = 0.6
const LOOK_AGAIN_MS = 2 * 60_000

/** So many gone mails may be the first of all. Fewer are deleted at once: somebody has tidied up on another device. */
const FLOOD = 100
/** No flood waits longer for all folders to be compared: one that always fails would keep its mails for good. */
const COMPARED_SOON_MS = 10 * 60_000

interface Loss {
  /** The mails that are gone. */
  count: number
  /** The time to look again has come: unless more are gone by now, the loss counts. */
  isDue: boolean
}

/** The accounts that are losing most of their mails. */
const losses = new Map<number, Loss>()
/** By account, the mails that were found gone since all of its folders were last compared. */
const goneSince = new Map<number, { count: number; floodAt?: number }>()

/** They count for the size of the account: who empties it in steps has made it small before the last one. */
const GONE_LATELY = `(SELECT count(*) FROM known_mails
  WHERE mail_account_id = @accountId AND has_left = 1 AND noted_at > (unixepoch() - 3600) * 1000)`

/** Not Gmail's All Mail, which has no folder row and is in no sync. */
const HAS_MANY_MAILS = `
  SELECT 1 WHERE EXISTS (SELECT 1 FROM mailboxes WHERE id = @mailboxId)
    AND (SELECT count(*) FROM (SELECT 1 FROM mails WHERE mail_account_id = @accountId LIMIT ${MANY_MAILS}))
      + ${GONE_LATELY} >= ${MANY_MAILS}`

/** Who empties a large trash or junk folder keeps the mails that he wants. */
const WEIGH = `
  SELECT count(*) AS total, ${GONE_LATELY} AS goneLately, sum(isGone) AS count,
    sum(isWanted) AS wanted, sum(isWanted AND isGone) AS wantedCount
  FROM (
    SELECT m.pid IN (SELECT value FROM json_each(@pids)) OR folder.id IN (SELECT value FROM json_each(@vanished)) AS isGone,
      ifnull(folder.special_use, '') NOT IN ('trash', 'junk') AS isWanted
    FROM json_each(@folders) AS own CROSS JOIN mailboxes AS folder ON folder.id = own.value
    CROSS JOIN mails AS m ON m.mailbox_id = folder.id)`

/** For mails that one folder has lost: whether they stay until all folders have been compared. */
export function isPartOfFlood({ mailAccountId, mailboxId }: Place, count: number): boolean {
  const gone = goneSince.get(mailAccountId) ?? { count: 0 }
  goneSince.set(mailAccountId, gone)
  gone.count += count
  if (gone.count >= FLOOD) gone.floodAt ??= performance.now()
  const isFlood = gone.floodAt !== undefined && performance.now() - gone.floodAt < COMPARED_SOON_MS
  if (!isFlood && !losses.has(mailAccountId)) return false
  return prepared(db, HAS_MANY_MAILS).get({ accountId: mailAccountId, mailboxId }) !== undefined
}

/**
 * To be asked once all folders have been compared, before anything is deleted. True while the account is losing most of
 * its mails: a later sync finds them again, and decides.
 */
export async function isBeingEmptied(
  { mailAccount: { id: accountId }, client }: Attempt,
  gone: readonly DeletionOrder[],
  listed: readonly ListResponse[],
): Promise<boolean> {
  goneSince.delete(accountId)
  const isOwn = (path: string) => ownerOfFolder(client, path) !== 'others'
  const folders = findAllForMailAccount(accountId).filter(({ path }) => isOwn(path))
  const paths = new Set(listed.map(({ path }) => path))
  const vanished = folders.filter(
    ({ path, server_confirmed }) =>
      server_confirmed === 1 && !paths.has(path) && !isMailboxSwitchPending(accountId, path),
  )
  // A folder that was visited twice has them in two orders.
  const pids = new Set(
    gone.flatMap(({ mailboxPath, targets }) => (isOwn(mailboxPath) ? targets.map(({ pid }) => pid) : [])),
  )
  if (pids.size < FLOOD && vanished.length === 0) return endLoss(accountId)

  const idsOf = (some: typeof folders) => JSON.stringify(some.map(({ id }) => id))
  const lists = {
    accountId,
    pids: JSON.stringify([...pids]),
    vanished: idsOf(vanished),
    folders: idsOf(folders),
  }
  type Weight = Record<'total' | 'goneLately' | 'count' | 'wanted' | 'wantedCount', number>
  const { total, goneLately, count, wanted, wantedCount } = (await dbAsync.get<Weight>(WEIGH, [lists]))!
  if (total + goneLately < MANY_MAILS || count < total * MOST || wantedCount < wanted * MOST)
    return endLoss(accountId)

  const before = losses.get(accountId)
  if (before?.isDue && count <= before.count) {
    if (count >= total * NEARLY_ALL) expectGoneMails(accountId)
    return endLoss(accountId)
  }
  if (!before || count > before.count) {
    const loss = { count, isDue: false }
    losses.set(accountId, loss)
    setTimeout(lookAgain, LOOK_AGAIN_MS, accountId, loss).unref()
  }
  clearPendingMailDeletions([...pids])
  return true
}

function endLoss(accountId: number): false {
  losses.delete(accountId)
  return false
}

async function lookAgain(accountId: number, loss: Loss): Promise<void> {
  if (losses.get(accountId) !== loss) return
  // The mails may have gone to another account.
  await syncWhenFree('all')
  loss.isDue = true
  invalidateMailboxListCache(accountId)
  requestAccountSync(accountId)
}
