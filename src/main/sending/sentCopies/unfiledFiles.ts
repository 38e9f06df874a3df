import { saveAttachments } from '#main/attachments/rows/attachmentRows.ts'
import { serverSentCopyProvider } from '#main/connections/providerProfile.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { decryptStoredMail } from '#main/decryption/MailCryptoContentDAO.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { isEncryptedContainerMessage } from '#main/mime/parts/cryptoStructure.ts'
import { readRawMail } from './rawCopies.ts'

const RAW_FILE = `
  SELECT raw_file FROM pending_sent_copies WHERE local_mail_pid = ? AND append_done = 0 AND raw_file IS NOT NULL`

/**
 * A full mailbox may keep the copy of a sent mail out for long. Its row must have the files all the same, or a forward
 * would leave without them. A provider that files the copy itself may number its parts in another way.
 */
export async function listUnfiledFiles(
  accountId: number,
  pid: number,
  source: Buffer,
  passphrase?: string | null,
): Promise<void> {
  if (serverSentCopyProvider(accountId)) return
  await guarded('[SentCopy] Listing the files of a sent mail failed:', async () => {
    const parsed = await parseMessage(source)
    const message = { bodyStructure: parsed.structure, source }
    if (isEncryptedContainerMessage(message)) {
      await decryptStoredMail(pid, { mode: 'unlock', source, ...(passphrase && { passphrase }) })
      return
    }
    saveAttachments(message, pid, parsed, { cacheTnefChildren: false })
    // The text of that row still holds its pictures itself.
    db.prepare('DELETE FROM attachments WHERE mail_pid = ? AND is_inline = 1').run(pid)
  })
}

export async function readUnfiledSource(pid: number): Promise<Buffer | null> {
  const file = prepared<{ raw_file: string }>(db, RAW_FILE).get(pid)?.raw_file
  return file
    ? guarded('[SentCopy] The copy of a sent mail is not readable:', () => readRawMail(file), null)
    : null
}
