import type { ImapFlow } from 'imapflow'
import { isDraftOnlyHere } from '#main/compose/upload/draftsOnlyHere.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { getFullMessageId } from '#main/foundation/mails/messageIds.ts'
import type { FolderRow } from '#main/localCopy/folders/FolderRowSnapshot.ts'
import { updateMailInDB } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { DeletionTarget } from '#main/localCopy/mails/ReconcileDeleteGuard.ts'

/** Searches by Message-ID in one call. */
const MAX_RECONCILE_SEARCHES = 20

interface MissingMessagesQuery {
  /** With the folder selected. */
  client: ImapFlow
  mailboxId: string
  uidValidity: number
  locals: readonly FolderRow[]
  /** Every UID of the folder. */
  serverUids: readonly number[]
  /** Within one UIDVALIDITY a vanished UID is gone, and nothing needs to be searched for. */
  uidValidityStable: boolean
}

interface StoredRow {
  uid: number | null
  uid_validity: number | null
  message_id: string | null
}

/**
 * The rows whose mails the server no longer has; deletes nothing. A row that never had a UID, such
 * as a fresh sent copy, is never among them: it takes its UID here once the server knows its mail.
 */
export async function collectMissingMessageTargets(query: MissingMessagesQuery): Promise<DeletionTarget[]> {
  if (query.locals.length === 0) return []
  const onServer = new Set(query.serverUids)
  const candidates = query.locals.filter(({ uid }) => !onServer.has(uid))
  const gone = candidates.filter(({ uid }) => uid > 0)
  const unsynced: FolderRow[] = []
  for (const row of candidates) {
    const stored = row.uid > 0 ? undefined : readRow(row.pid)
    // The pass itself may have put the row on a UID since the snapshot.
    if (!stored || Number(stored.uid) > 0) continue
    const lostItsUid = Number(stored.uid_validity) > 0
    ;(lostItsUid ? gone : unsynced).push(row)
  }

  const searched = unsynced.slice(0, MAX_RECONCILE_SEARCHES)
  for (const row of searched) await adoptUidByMessageId(query, row)
  const budget = query.uidValidityStable ? 0 : MAX_RECONCILE_SEARCHES - searched.length
  const targets: DeletionTarget[] = []
  for (const [index, row] of gone.entries()) {
    // Where the server did not answer, the mail may be there.
    if (index < budget && (await adoptUidByMessageId(query, row)) !== false) continue
    targets.push({ pid: row.pid, uid: row.uid })
  }
  return targets
}

function readRow(pid: number): StoredRow | undefined {
  return db
    .prepare<[number], StoredRow>('SELECT uid, uid_validity, message_id FROM mails WHERE pid = ?')
    .get(pid)
}

/** True when the server has the row's mail under a UID that no other row holds; null when it did not say. */
async function adoptUidByMessageId(
  { client, mailboxId, uidValidity }: MissingMessagesQuery,
  { pid }: FolderRow,
): Promise<boolean | null> {
  const messageId = isDraftOnlyHere(pid) ? null : readRow(pid)?.message_id
  const found = messageId ? await searchMessageId(client, messageId) : []
  if (!found) return null
  const [uid] = found
  if (!uid) return false
  const holder = db.prepare('SELECT 1 FROM mails WHERE mailbox_id = ? AND uid = ? AND pid <> ?')
  if (holder.get(mailboxId, uid, pid)) return false
  updateMailInDB({ uid, uid_validity: uidValidity }, { pid, mailbox_id: mailboxId })
  return true
}

async function searchMessageId(client: ImapFlow, messageId: string): Promise<number[] | null> {
  const query = { header: { 'Message-ID': getFullMessageId(messageId) } }
  return guarded(
    'collectMissingMessageTargets search header failed:',
    async () => (await client.search(query, { uid: true })) || null,
    null,
  )
}
