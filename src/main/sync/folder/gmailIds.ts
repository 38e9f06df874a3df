/*
 * Finds the stored mails of a Gmail folder that have no server id yet and asks the server for it
 * by UID. The check makes visitFolder run a pass even where STATUS shows no change, and the fill
 * works on the folder that the pass has selected. Both start from the same query, so a row left
 * without an id is found again at the next visit.
 */
import type { FetchMessageObject } from 'imapflow'
import { isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { IMAP_UID_CHUNK_SIZE } from '#main/connections/imapStoreOps.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { buildSequenceString, chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import type { Mailbox } from '#main/foundation/records/Mailbox.ts'
import { resolveServerId } from '#main/identity/storedId.ts'
import type { FolderRow } from '#main/localCopy/folders/FolderRowSnapshot.ts'
import { queuedMovePidsForSync } from '#main/localCopy/queue/PendingMoveActions.ts'
import type { Attempt } from '../cycle/Attempt.ts'
import type { FolderPass } from './folderPass.ts'

/**
 * The unary plus keeps SQLite from using an index on mailbox_id or uid, so the search goes by
 * account and missing id.
 */
const ROWS_WITHOUT_ID = `
  SELECT pid, uid FROM mails WHERE mail_account_id = ? AND server_id IS NULL AND +mailbox_id = ? AND +uid > 0`

/**
 * A row can change while the fetch is under way. If it has another folder or uid by then, or an id
 * already, nothing is updated.
 */
const SET_ID = `
  UPDATE mails SET server_id = @value, server_id_kind = @kind
  WHERE pid = @pid AND mailbox_id = @mailboxId AND uid = @uid AND server_id IS NULL`

/** Those whose uid is one of the folder: behind a queued move it is not yet. */
async function rowsWithoutId({ id, mail_account_id: accountId }: Mailbox): Promise<FolderRow[]> {
  const rows = await dbAsync.all<FolderRow>(ROWS_WITHOUT_ID, [accountId, id])
  if (rows.length === 0) return rows
  // Read after the query, so that a move queued while the worker was answering counts too.
  const moving = queuedMovePidsForSync(db)
  return rows.filter(({ pid }) => !moving.has(pid))
}

export async function lacksGmailIds({ client, isGmail }: Attempt, mailbox: Mailbox): Promise<boolean> {
  return isGmail && client.capabilities.has('X-GM-EXT-1') && (await rowsWithoutId(mailbox)).length > 0
}

/**
 * Gmail's own id tells which rows are one message. The app does not learn it of a mail that it has stored there itself, as by
 * sending or moving it.
 */
export async function fillGmailIds({ client, mailbox, attempt }: FolderPass): Promise<void> {
  if (!attempt.isGmail) return
  await guarded('[sync] mails stay without the id that Gmail gives them:', async () => {
    const pidOn = new Map((await rowsWithoutId(mailbox)).map(({ pid, uid }) => [uid, pid]))
    const { id: mailboxId } = mailbox
    for (const uids of chunkArray([...pidOn.keys()], IMAP_UID_CHUNK_SIZE)) {
      if (isImapConnectionGone(client)) return
      // The last argument makes the numbers UIDs instead of sequence numbers. ImapFlow requests
      // the message id by itself where the server offers one.
      const messages = await client.fetchAll(buildSequenceString(uids), { uid: true }, { uid: true })
      const store = ({ uid, emailId }: FetchMessageObject) => {
        const id = resolveServerId({ emailId })
        if (id) prepared(db, SET_ID).run({ ...id, pid: pidOn.get(uid), uid, mailboxId })
      }
      await writeInPortions(messages, portion => portion.forEach(store))
    }
  })
}
