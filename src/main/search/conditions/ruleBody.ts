/*
 * Prepares the body text and link targets that conditions read. Both are empty when the body is
 * missing or unreadable, just as for a mail without text, so a caller must pass on the result of
 * ruleBodyKnown with them.
 */
import { type BodyState, mailBodyStateOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { isEncryptedNoticeBody } from '#main/mime/shared/encryptedNotices.ts'
import { mailBodyLinkTargets } from '#main/mime/text/MailBodyLinks.ts'
import { mailBodySearchText } from '#main/mime/text/mailSearchText.ts'
import { UNOPENED_CONTENT } from '#main/openpgp/shared/encryptedSource.ts'

export interface BodySource {
  mailBody: string | null | undefined
  bodyState?: BodyState | null
  /** The stored search text, when the caller has read it. */
  searchText?: string | null
  cryptoContentStatus?: string | null
}

/** Only a body that is present and readable may answer a condition. */
export function ruleBodyKnown({ mailBody, bodyState, cryptoContentStatus }: BodySource): boolean {
  return (
    mailBodyStateOf({ mail_body: mailBody, bodyState }) === 'present' &&
    !UNOPENED_CONTENT.includes(cryptoContentStatus ?? '') &&
    !isEncryptedNoticeBody(mailBody)
  )
}

export function ruleBodyText(source: BodySource): string {
  // An empty stored text is kept as the answer; only null or undefined makes the text be computed
  // from the body.
  return ruleBodyKnown(source) ? (source.searchText ?? mailBodySearchText(source.mailBody)) : ''
}

export function ruleBodyLinks(source: BodySource): string {
  return ruleBodyKnown(source) ? mailBodyLinkTargets(source.mailBody).join('\n') : ''
}
