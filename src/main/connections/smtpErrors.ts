import { fieldsOf, textOf } from './errorFields.ts'

/** Replies to a sign-in that say nothing about it: the command is unknown or wrong there, or TLS has to come first. */
const OTHER_REFUSALS = [500, 501, 502, 503, 504, 530, 538]

/**
 * The server refused this sign-in and will do so until something changes. Most answer 535, some 525, 550 or 554; also
 * for an account whose provider has sending switched off.
 */
export function isSmtpSignInRefusal(error: unknown): boolean {
  const { code, responseCode } = fieldsOf(error)
  const reply = Number(responseCode)
  return textOf(code).toUpperCase() === 'EAUTH' && reply >= 500 && !OTHER_REFUSALS.includes(reply)
}
