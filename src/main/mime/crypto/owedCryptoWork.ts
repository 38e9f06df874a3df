import type { FetchMessageObject } from 'imapflow'
import type { MailRow } from '#main/intake/rows/MailWriteSql.ts'
import type { ParsedMessage } from '../parser/parsedMessage.ts'
import {
  isEncryptedContainerMessage,
  isPgpMimeSignedMessage,
  smimeSignedKindOfMessage,
} from './cryptoStructure.ts'

/** An armored message that opens the text. One behind a greeting is quoted, not the mail's own. */
const OPENS_WITH_PGP_MESSAGE = /^-----BEGIN PGP MESSAGE-----[ \t]*\r?\n/

/**
 * The marks of a row whose signature is still to be checked or whose content is still to be opened; no columns
 * for an ordinary mail. Content is owed only once the body was looked at (`hasBody`).
 */
export function owedCryptoColumns(
  message: Pick<FetchMessageObject, 'bodyStructure' | 'source'>,
  parsed: ParsedMessage | null,
  hasBody: boolean,
): MailRow {
  const columns: MailRow = {}
  if (parsed?.pgpInlineSigned || isPgpMimeSignedMessage(message)) {
    Object.assign(columns, { pgp_status: 'signed', pgp_signature_state: 'pending' })
  } else if (smimeSignedKindOfMessage(message)) {
    Object.assign(columns, { smime_status: 'signed', smime_signature_valid: null })
  }
  if (hasBody && (isEncryptedContainerMessage(message) || opensWithPgpMessage(parsed?.text ?? ''))) {
    columns.crypto_content_status = 'pending'
  }
  return columns
}

function opensWithPgpMessage(text: string): boolean {
  return OPENS_WITH_PGP_MESSAGE.test(text.trimStart()) && text.includes('\n-----END PGP MESSAGE-----')
}
