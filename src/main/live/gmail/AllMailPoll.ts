import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { isBatchSyncingFolder } from '#main/connections/SyncState.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { loadAllMailPollCursor, saveAllMailPollCursor } from '#main/localCopy/folders/AllMailPollCursor.ts'
import type { FolderRow } from '#main/localCopy/folders/FolderRowSnapshot.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { readMailboxState } from '#main/localCopy/folders/MailboxState.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { forgetFolderSynced } from '#main/sync/FolderSyncStamps.ts'
import { archivedMailsOf, deleteBroughtBack } from '#main/sync/folder/archivedMails.ts'
import { resolveNewestUid } from '#main/sync/folder/NewestUid.ts'
import { lookElsewhere } from '#main/sync/lookElsewhere.ts'
import { rowForServerUid, rowOfMessage } from '../events/changeEvents.ts'
import { mayTrustUids } from '../events/folderGeneration.ts'
import { insertNewRange } from '../events/rangeInsert.ts'
import type { Watch } from '../monitors/Monitor.ts'
import { recheckHeldBackInAllMail } from './AllMailRecheck.ts'
import { applyAllMailMessage } from './labelReconcile.ts'

/** The newest messages that a pass without a cursor reads. */
const WINDOW_SIZE = 200
/** More that another device has archived at once is left to a sync. */
const MOST_ARCHIVED = 50
const POLL_ITEMS = { uid: true, flags: true, labels: true, envelope: true }

/**
 * Applies the flags and labels that changed in All Mail to the rows of their messages, wherever those
 * are, and takes up what another device has archived, brought back or sent. `selectModseq` is the folder's
 * MODSEQ at its SELECT, none without CONDSTORE. A pass that is cut short rejects and leaves the cursor.
 */
export async function runAllMailPollPass(watch: Watch, selectModseq: bigint | undefined): Promise<void> {
  const { client, accountId, path } = watch
  if (!client.mailbox || !mayTrustUids(watch)) return
  const uidValidity = uidValidityOf(client.mailbox.uidValidity)
  const stored = selectModseq ? loadAllMailPollCursor(accountId) : null
  const changedSince = stored?.uidValidity === uidValidity ? stored.modseq : undefined
  const range = changedSince ? '1:*' : await newestWindow(watch)

  const mailboxId = formatMailboxId(path, accountId)
  const isArchived = archivedMailsOf(accountId)
  const archived: number[] = []
  const back: FolderRow[] = []
  let hasSent = false
  let highestSeen = 0n
  const askedAt = performance.now()
  for await (const message of range ? client.fetch(range, POLL_ITEMS, { uid: true, changedSince }) : []) {
    if (!mayTrustUids(watch)) return
    if (message.modseq && message.modseq > highestSeen) highestSeen = message.modseq
    const { uid, labels } = message
    const own = rowForServerUid(mailboxId, uid)
    const pid = own ?? rowOfMessage(accountId, message)
    if (own && !isArchived(message, true)) back.push({ pid: own, uid })
    if (!pid && isArchived(message, false)) archived.push(uid)
    hasSent ||= !pid && labels?.has('\\Sent') === true
    if (!pid) continue
    await applyAllMailMessage(pid, message, askedAt)
    // A starred message has a row in Starred as well. Its tags are those of the message.
    for (const copy of otherRowsOf(pid))
      await applyAllMailMessage(copy, { ...message, labels: undefined }, askedAt)
  }
  if (isImapConnectionGone(client)) throw imapConnectionGoneError()
  if (hasSent) syncSentFolder(accountId)
  // Until a sync has read the whole folder, it takes up these as well.
  if (readMailboxState(mailboxId)?.complete_uid && !isBatchSyncingFolder(accountId, path)) {
    if (archived.length > MOST_ARCHIVED) lookElsewhere(accountId)
    else for (const uid of archived) await insertNewRange(watch, uid, uid, uidValidity)
    if (back.length > 0) {
      await deleteBroughtBack({ mailAccountId: accountId, mailboxId, mailboxPath: path }, back)
      void refreshMailboxCounters([mailboxId])
      broadcast('refresh-all-mail-data-from-db')
    }
  }
  // Rewound meanwhile, it stays there for the next pass.
  if (changedSince && (loadAllMailPollCursor(accountId)?.modseq ?? 0n) < changedSince) return
  // After a window the next pass takes everything since the SELECT; older changes are the batch sync's.
  if (selectModseq)
    saveAllMailPollCursor(accountId, { uidValidity, modseq: changedSince ? highestSeen : selectModseq })
  await recheckHeldBackInAllMail(client, accountId)
}

/** Who has answered on his phone would answer again. */
function syncSentFolder(accountId: number): void {
  const sent = findBySpecialUse(accountId, 'sent')
  if (!sent) return
  forgetFolderSynced(sent.id)
  requestAccountSync(accountId, { folders: [sent.path], settleMs: 0, isQuiet: true })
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
