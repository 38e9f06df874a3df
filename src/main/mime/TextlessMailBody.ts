import { UNAVAILABLE_MAIL_BODY } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { isEncryptedContainerSource } from './parts/cryptoStructure.ts'

/** The body of a message that holds no text. A real body, shown as nothing, so nobody fetches it again. */
export const TEXTLESS_MAIL_BODY = '<!---->'

/** What to store when a complete source gave no text: in an encrypted container it is hidden, not missing. */
export function bodyForTextlessSource(source: Uint8Array): string {
  return isEncryptedContainerSource(source) ? UNAVAILABLE_MAIL_BODY : TEXTLESS_MAIL_BODY
}
