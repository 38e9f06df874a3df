import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { bodyStateSql } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { WAS_DECRYPTED } from '#main/localCopy/columns/decryptedSql.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { deleteMailsByPids } from '#main/localCopy/mails/MailWriteDAO.ts'
import { type Folder, mailboxIdOf } from '#main/localCopy/mails/mailPlaces.ts'
import { mailsInUse } from '#main/owed/removals.ts'
import { carryIdentityMetadata, releaseIdentityMetadata } from '#main/queue/IdentityMetadataCarry.ts'
import { handOver } from '#main/queue/MovedRowPlacement.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'

// A provider that moves to other servers may bring the rest of a mailbox days later. By then the mails that it lacked lie in
// Local Folders, and the user may have worked with them there.

const NOTE_KEPT = `
  INSERT OR REPLACE INTO kept_mails (mail_pid, mail_account_id, mailbox_id)
  SELECT pid, @accountId, mailbox_id FROM mails
  WHERE pid IN (SELECT value FROM json_each(@pids)) AND +mailbox_id = @mailboxId`

/**
 * What the user has filed elsewhere stays, and so does a text until the server's copy has it, too. A server that stores a mail
 * anew may change its size.
 */
const RETURNED = `
  SELECT m.pid, m.mailbox_id AS mailboxId, m.mail_account_id AS localAccountId, m.mail_identity AS identity,
    min(back.pid) AS backPid
  FROM kept_mails AS kept CROSS JOIN mails AS m ON m.pid = kept.mail_pid AND m.mailbox_id = kept.mailbox_id
  CROSS JOIN mails AS back ON back.mail_account_id = kept.mail_account_id AND back.mail_identity = m.mail_identity
  WHERE kept.mail_account_id = ? AND back.uid > 0 AND back.date = m.date
    AND back.subject IS m.subject AND back.mail_from IS m.mail_from
    AND (back.size = m.size OR back.body_search_text = m.body_search_text)
    AND ${bodyStateSql('back.mail_body')} <> 'pending'
    AND (NOT ${WAS_DECRYPTED} OR (back.pgp_status IS m.pgp_status AND back.smime_status IS m.smime_status))
  GROUP BY m.pid`

interface ReturnedMail {
  pid: number
  mailboxId: string
  localAccountId: number
  identity: string
  backPid: number
}

export function noteKeptMails(pids: readonly number[], accountId: number, folder: Folder): void {
  prepared(db, NOTE_KEPT).run({ pids: JSON.stringify(pids), accountId, mailboxId: mailboxIdOf(folder) })
}

/** Removes the copies in Local Folders of mails that the account has again, which get what hangs off them. */
export async function dropCopiesOfReturnedMails(accountId: number): Promise<void> {
  if (!prepared(db, 'SELECT 1 FROM kept_mails WHERE mail_account_id = ?').get(accountId)) return
  const returned = await dbAsync.all<ReturnedMail>(RETURNED, [accountId])
  await writeInPortions(returned, portion =>
    db.transaction(() => {
      const inUse = mailsInUse(
        portion.map(({ pid }) => pid),
        'merged',
      )
      const free = portion.filter(({ pid }) => !inUse.has(pid))
      for (const { pid, localAccountId, identity, backPid } of free) {
        carryIdentityMetadata(db, localAccountId, accountId, [identity])
        handOver(db, pid, backPid)
      }
      deleteMailsByPids(free.map(({ pid }) => pid))
      for (const { localAccountId, identity } of free) releaseIdentityMetadata(db, localAccountId, [identity])
    })(),
  )
  if (returned.length === 0) return
  console.info(`[sync] ${returned.length} mail(s) of account ${accountId} are back on their server`)
  await refreshMailboxCounters([...new Set(returned.map(({ mailboxId }) => mailboxId))])
  broadcast('refresh-all-mail-data-from-db')
}
