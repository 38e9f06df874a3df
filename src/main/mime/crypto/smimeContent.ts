import { SMIME_KEY_MISSING_NOTICE_BODY } from '#main/openpgp/encryptedNotices.ts'
import type { VerifyAnswer } from '../channels.ts'
import type { ParsedMessage } from '../parser/parsedMessage.ts'
import { isEncryptedContainerSource } from './cryptoStructure.ts'
import type { MailCryptoContext, MethodResult } from './mailCrypto.ts'

// The door from reading to S/MIME. No certificate can be used yet, so every mail is treated as for a user who has none.

export async function processSmime(
  source: Buffer,
  _parsed: ParsedMessage,
  _context: MailCryptoContext,
): Promise<MethodResult | null> {
  if (!isEncryptedContainerSource(source)) return null
  const shown = { html: SMIME_KEY_MISSING_NOTICE_BODY, text: 'S/MIME encrypted – certificate missing.' }
  return { encryption: 'key-missing', shown, columns: { smime_status: 'encrypted-key-missing' } }
}
export const smimeAwaitsCheck = (_pid: number) => false
export async function verifyStoredSmimeSignature(
  _pid: number,
  _options: { source?: Buffer; announce?: boolean },
): Promise<VerifyAnswer> {
  return { ok: false, error: 'No certificates.' }
}
