/*
 * Reduces a mail's displayed sender to one plain, comparable address, or to null.
 */
import { comparableAddress } from './comparableAddress.ts'
import { displayedSenderAddress } from './displayTexts.ts'

const MAX_ADDRESS_LENGTH = 320

export function plainAddress(value: string | null | undefined): string | null {
  const address = comparableAddress(value)
  const isPlain = /^[^\s\p{Cc}<>"(),;:\\@]+@[^\s\p{Cc}<>"(),;:\\@]+$/u.test(address)
  return isPlain && address.length <= MAX_ADDRESS_LENGTH ? address : null
}

/** A mail that failed DMARC has no sender who could vouch for it. */
export function calendarMailSender(
  mail: { mail_from?: unknown; auth_dmarc_result?: string | null } | null | undefined,
): string | null {
  if (!mail || mail.auth_dmarc_result?.trim().toLowerCase() === 'fail') return null
  return plainAddress(displayedSenderAddress(mail.mail_from))
}
