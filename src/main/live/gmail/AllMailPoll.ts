import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { loadAllMailPollCursor, saveAllMailPollCursor } from '#main/localCopy/folders/AllMailPollCursor.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { resolveNewestUid } from '#main/sync/folder/NewestUid.ts'
import { rowForServerUid, rowOfMessage } from '../events/changeEvents.ts'
import { mayTrustUids } from '../events/folderGeneration.ts'
import type { Watch } from '../monitors/Monitor.ts'
import { recheckHeldBackInAllMail } from './AllMailRecheck.ts'
import { applyAllMailMessage } from './labelReconcile.ts'

/** The newest messages that a pass without a cursor reads. */
const WINDOW_SIZE = 200
const POLL_ITEMS = { uid: true, flags: true, labels: true, envelope: true }

/**
 * Applies the flags and labels that changed in All Mail to the rows of their messages, wherever those
 * are; it stores no mail. `selectModseq` is the folder's MODSEQ at its SELECT, none without CONDSTORE.
 * A pass that is cut short rejects and leaves the cursor.
 */
export async function runAllMailPollPass(watch: Watch, selectModseq: bigint | undefined): Promise<void> {
  const { client, accountId, path } = watch
  if (!client.mailbox || !mayTrustUids(watch)) return
  const uidValidity = uidValidityOf(client.mailbox.uidValidity)
  const stored = selectModseq ? loadAllMailPollCursor(accountId) : null
  const changedSince = stored?.uidValidity === uidValidity ? stored.modseq : undefined
  const range = changedSince ? '1:*' : await newestWindow(watch)

  let highestSeen = 0n
  const askedAt = performance.now()
  for await (const message of range ? client.fetch(range, POLL_ITEMS, { uid: true, changedSince }) : []) {
    if (!mayTrustUids(watch)) return
    if (message.modseq && message.modseq > highestSeen) highestSeen = message.modseq
    const pid =
      rowForServerUid(formatMailboxId(path, accountId), message.uid) ?? rowOfMessage(accountId, message)
    if (!pid) continue
    await applyAllMailMessage(pid, message, askedAt)
    // A starred message has a row in Starred as well. Its tags are those of the message.
    for (const copy of otherRowsOf(pid))
      await applyAllMailMessage(copy, { ...message, labels: undefined }, askedAt)
  }
  if (isImapConnectionGone(client)) throw imapConnectionGoneError()
  // Rewound meanwhile, it stays there for the next pass.
  if (changedSince && (loadAllMailPollCursor(accountId)?.modseq ?? 0n) < changedSince) return
  // After a window the next pass takes everything since the SELECT; older changes are the batch sync's.
  if (selectModseq)
    saveAllMailPollCursor(accountId, { uidValidity, modseq: changedSince ? highestSeen : selectModseq })
  await recheckHeldBackInAllMail(client, accountId)
}

function otherRowsOf(pid: number): number[] {
  return prepared<{ pid: number }>(
    db,
    `SELECT other.pid FROM mails AS one
      JOIN mails AS other ON other.mail_account_id = one.mail_account_id AND other.server_id = one.server_id
      WHERE one.pid = ? AND other.pid <> one.pid`,
  )
    .all(pid)
    .map(row => row.pid)
}

async function newestWindow({ client, path }: Watch): Promise<string | null> {
  const { newestUid } = await resolveNewestUid(client, client.mailbox || {}, {
    verify: true,
    mailboxPath: path,
  })
  return newestUid > 0 ? `${Math.max(newestUid - WINDOW_SIZE + 1, 1)}:${newestUid}` : null
}
