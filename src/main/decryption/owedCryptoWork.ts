import type { FetchMessageObject } from 'imapflow'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { beginsArmored } from '#main/mime/parts/armoredMessage.ts'
import {
  isEncryptedContainerMessage,
  isPgpMimeSignedMessage,
  smimeSignedKindOfMessage,
  wrappedSigned,
} from '#main/mime/parts/cryptoStructure.ts'

/**
 * The marks of a row whose signature is still to be checked or whose content is still to be opened; no columns
 * for an ordinary mail. Content is owed only once the body was looked at (`hasBody`): until then the row says that it is
 * encrypted, so that no answer leaves in plain.
 */
export function owedCryptoColumns(
  message: Pick<FetchMessageObject, 'bodyStructure' | 'source'>,
  parsed: ParsedMessage | null,
  hasBody: boolean,
): MailRow {
  const columns: MailRow = {}
  const smimeSignature = smimeSignedKindOfMessage(message)
  const isPgpSigned = isPgpMimeSignedMessage(message) || wrappedSigned(message.bodyStructure) !== null
  if (parsed?.pgpInlineSigned || isPgpSigned) {
    Object.assign(columns, { pgp_status: 'signed', pgp_signature_state: 'pending' })
  } else if (smimeSignature) {
    Object.assign(columns, { smime_status: 'signed', smime_signature_valid: null })
  }
  const isClosed = isEncryptedContainerMessage(message)
  if (hasBody && (isClosed || beginsArmored(parsed?.text))) columns.crypto_content_status = 'pending'
  // What is only signed may be as closed, and is no secret.
  else if (isClosed && smimeSignature !== 'opaque') columns.crypto_content_status = 'unfetched'
  return columns
}
