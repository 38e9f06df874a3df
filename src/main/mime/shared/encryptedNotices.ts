/** What `mails.mail_body` holds for a mail that stayed encrypted. */

export const PGP_LOCKED_NOTICE_BODY =
  '<p>This message is PGP encrypted. Unlock your private key to view it on this device.</p>'
export const PGP_KEY_MISSING_NOTICE_BODY =
  '<p>This message is PGP encrypted. No matching private key was found on this device.</p>'
export const PGP_FAILED_NOTICE_BODY = '<p>This message is PGP encrypted but could not be decrypted.</p>'
export const SMIME_KEY_MISSING_NOTICE_BODY =
  '<p>This message is S/MIME encrypted. No matching certificate was found on this device.</p>'
export const SMIME_LOCKED_NOTICE_BODY =
  '<p>This message is S/MIME encrypted. Unlock your private key to view it on this device.</p>'
export const ENCRYPTED_FAILED_NOTICE_BODY = '<p>This message is encrypted but could not be decrypted.</p>'

/**
 * A notice that is missing here is not recognized, and a body stored with an earlier wording stops
 * matching once its constant changes.
 */
const NOTICES = [
  PGP_LOCKED_NOTICE_BODY,
  PGP_KEY_MISSING_NOTICE_BODY,
  PGP_FAILED_NOTICE_BODY,
  SMIME_KEY_MISSING_NOTICE_BODY,
  SMIME_LOCKED_NOTICE_BODY,
  ENCRYPTED_FAILED_NOTICE_BODY,
]
/**
 * Must stay above the length of the longest notice, with some room for white space around it,
 * since the length is taken before trimming.
 */
const MAX_NOTICE_LENGTH = 200

/**
 * Only a body that is one whole notice counts, so a mail that merely quotes one does not. Long
 * bodies are turned away before they are trimmed and compared.
 */
export function isEncryptedNoticeBody(body: unknown): boolean {
  return typeof body === 'string' && body.length <= MAX_NOTICE_LENGTH && NOTICES.includes(body.trim())
}
