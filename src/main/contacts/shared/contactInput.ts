import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import type { EmailType, TypedEmail } from '../channels.ts'

export const PHONE_FIELDS = ['phone_business', 'phone_mobile', 'phone_private'] as const
/** Where a number of unknown kind goes. */
export const PHONES_BY_PREFERENCE = ['phone_mobile', 'phone_business', 'phone_private'] as const
export type PhoneField = (typeof PHONE_FIELDS)[number]

export const BLOCK_MATCH_TYPES = ['exact', 'domain', 'contains', 'starts_with', 'ends_with'] as const

export function trimOrNull(value: unknown): string | null {
  return (typeof value === 'string' && value.trim()) || null
}

/** An address as it is stored and compared. Its form is not tested. */
export function normalizeEmail(value: unknown): string | null {
  return trimOrNull(value)?.toLowerCase() ?? null
}

export function coerceEmailType(type: unknown): EmailType {
  return type === 'work' || type === 'private' ? type : 'other'
}

/** The well-formed addresses of a list that came from a page. */
export function sanitizeAdditionalEmails(list: unknown): TypedEmail[] {
  return (Array.isArray(list) ? list : []).flatMap(entry => {
    const email = trimOrNull(entry?.email)
    return email && isValidEmail(email) ? [{ email, type: coerceEmailType(entry.type) }] : []
  })
}
