/*
 * Serves files inside encrypted mails by decrypting the whole mail and cutting the wanted part out
 * of the result. Reading a file and unlocking a mail share one path, which yields either the
 * decrypted bytes or a refusal word, so callers tell the two apart by testing for a string. A
 * successful decryption is remembered per mail, which lets later reads do without the passphrase.
 */
import { getCachedEncryptedMail } from '#main/attachments/stores/AttachmentCache.ts'
import { guarded } from '#main/foundation/failures.ts'
import { extractInnerAttachment } from '#main/mime/EncryptedInnerParts.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import type { AttachmentRowFacts } from '#main/mime/raw/RawMimeWalk.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import {
  decryptOnce,
  getDecryptedEntity,
  noteRefusal,
  recentRefusal,
} from '#main/security/DecryptedContentCache.ts'
import type { FilesRefusal, PreparedFiles } from './channels.ts'
import { announceContent, fetchCheckedSource, loadCryptoMailRow } from './cryptoMailRow.ts'
import { openStoredMail, rememberDecryption } from './MailCryptoContentDAO.ts'

// The bytes of a file inside an encrypted mail are stored nowhere: the mail is decrypted again, in memory.

async function decryptedEntityForMail(pid: number, passphrase?: string): Promise<Uint8Array | FilesRefusal> {
  // A passphrase goes past the remembered refusal: an earlier 'needs-passphrase' would otherwise
  // answer the very call that brings one.
  if (passphrase) return decryptEntity(pid, passphrase)
  return getDecryptedEntity(pid) ?? recentRefusal(pid) ?? decryptOnce(pid, () => decryptEntity(pid))
}

async function decryptEntity(pid: number, passphrase?: string): Promise<Uint8Array | FilesRefusal> {
  const row = loadCryptoMailRow(pid)
  if (!row) return 'unavailable'
  const kept = await getCachedEncryptedMail(pid)
  const fetched = kept ? { ok: true as const, source: kept } : await fetchCheckedSource(row)
  if (!fetched.ok) return 'unavailable'
  const parsed = await parseMessage(fetched.source)
  const opened = await openStoredMail(row, fetched.source, parsed, { passphrase, skipAutoCollect: true })
  if (opened.innerMime) {
    rememberDecryption(pid, opened)
    return opened.innerMime
  }
  // Just these two outcomes are noted as refusals. A failed decryption, or one that yields no
  // inner entity, ends as 'unavailable' without a note, so a later read may try again.
  if (opened.encryption !== 'locked' && opened.encryption !== 'key-missing') return 'unavailable'
  const refusal = opened.encryption === 'locked' ? 'needs-passphrase' : 'key-missing'
  noteRefusal(pid, refusal)
  return refusal
}

/** Null when the file cannot be had; the windows hear of it when a passphrase would help. Never rejects. */
export function readEncryptedAttachment(
  row: AttachmentRowFacts & { mail_pid: number; part_id: string | null },
) {
  const read = async () => {
    const entity = await decryptedEntityForMail(row.mail_pid)
    if (entity === 'needs-passphrase')
      broadcast('crypto:attachment-needs-passphrase', { mailPid: row.mail_pid })
    return typeof entity === 'string' ? null : extractInnerAttachment(entity, row)
  }
  return guarded(`[EncryptedAttachment] reading ${row.part_id} of pid=${row.mail_pid} failed:`, read, null)
}

/** Afterwards the mail's files open without the passphrase, until the app is locked or ends. */
export async function prepareEncryptedAttachments(pid: number, passphrase?: string): Promise<PreparedFiles> {
  // Unlike a read, this catches nothing: when the mail cannot be parsed, the caller gets the
  // rejection and not a status.
  const entity = await decryptedEntityForMail(pid, passphrase)
  if (typeof entity === 'string') return { ok: false, status: entity }
  announceContent(pid)
  return { ok: true }
}
