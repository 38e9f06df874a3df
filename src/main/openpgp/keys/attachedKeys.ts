/*
 * Takes the public keys out of a mail attachment, stores them as arrived keys and tells the caller
 * which of them still need the user's attention. Private keys are only counted. The hints go out
 * through `notify` before the result returns, and a failure comes back as a reason.
 */
import { readAttachmentBytes } from '#main/attachments/reading/attachmentBytes.ts'
import { pgpKeyServes } from '../CryptoIdentity.ts'
import type { AttachmentKeyImport, KeyHint } from '../channels.ts'
import { trustOf } from '../shared/keyState.ts'
import { autoImportedKeyPayload, storePublicKeysFromMail } from './arrivingKeys.ts'
import { senderOfMail } from './keyRecords.ts'
import type { KeyRow } from './PGPKeyDAO.ts'
import { storedKeyNamesAddress } from './PGPManager.ts'
import { extractPublicKeyCandidates } from './publicKeyBlocks.ts'

const MAX_KEY_ATTACHMENT_BYTES = 5 * 1024 * 1024

/** `notify` hears of each key that still asks for a decision, or has a revocation to explain. */
export async function importKeysFromAttachment(
  attachmentId: number,
  notify: (hint: KeyHint) => void,
): Promise<AttachmentKeyImport> {
  const read = await readAttachmentBytes(attachmentId, { maxBytes: MAX_KEY_ATTACHMENT_BYTES })
  if (read.kind !== 'bytes') return { ok: false, reason: read.kind }
  const { publicArmored, privateCount } = await extractPublicKeyCandidates(read.buf, { allowBinary: true })
  // Only when nothing public was found; in a mixed file the public keys are imported and the
  // private ones reported as skipped.
  if (publicArmored.length === 0 && privateCount > 0) return { ok: false, reason: 'private-only' }
  const mailPid = read.row.mail_pid
  const sender = senderOfMail(mailPid)
  const stored = await storePublicKeysFromMail(publicArmored, { mailPid, fallbackEmail: sender })
  // Also reached when blocks were found but none could be stored, since failing ones are passed
  // over.
  if (stored.length === 0) return { ok: false, reason: 'no-public-key' }
  for (const { record } of stored) {
    // A rejected key counts as settled only without a revocation; a revoked one is still
    // announced, so that its state can be explained.
    const isSettled = trustOf(record) === 'trusted' || (trustOf(record) === 'rejected' && !record.is_revoked)
    const hint = autoImportedKeyPayload(record, 'attachment', sender)
    if (!isSettled) notify(hint)
    else if (await isUnconfirmedFor(sender, record))
      notify({ ...hint, email: sender, trust_status: 'pending', source_mail_pid: mailPid })
  }
  return {
    ok: true,
    mailPid,
    keys: stored.map(({ record: { id, fingerprint, trust_status, is_revoked }, inserted }) => ({
      id,
      fingerprint,
      status: trust_status ?? '',
      inserted,
      revoked: is_revoked === 1,
    })),
    skippedPrivate: privateCount,
  }
}

/** The user has confirmed it for another address of its owner. */
async function isUnconfirmedFor(sender: string | null, key: KeyRow): Promise<boolean> {
  if (!sender || trustOf(key) !== 'trusted' || pgpKeyServes(key, sender)) return false
  // Null, for a key that cannot be read, must not count as yes.
  return (await storedKeyNamesAddress(key.armored_key ?? '', sender)) === true
}
