import { UNAVAILABLE_MAIL_BODY } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { topLevelContentType } from './raw/boundedHeader.ts'
import { parseMimeParams } from './raw/MimeRaw.ts'

/** The body of a message that holds no text. A real body, shown as nothing, so nobody fetches it again. */
export const TEXTLESS_MAIL_BODY = '<!---->'

const CRYPTO_CONTAINERS = ['multipart/encrypted', 'application/pkcs7-mime', 'application/x-pkcs7-mime']

/** What to store when a complete source gave no text: in an encrypted container it is hidden, not missing. */
export function bodyForTextlessSource(source: Uint8Array): string {
  const type = parseMimeParams(topLevelContentType(source)).value
  return CRYPTO_CONTAINERS.includes(type) ? UNAVAILABLE_MAIL_BODY : TEXTLESS_MAIL_BODY
}
