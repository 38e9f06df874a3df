import { isValidEmail, visibleAddress } from '#main/foundation/addresses/addressHeaders.ts'
import type { ContactLink } from '#main/foundation/contactLinks.ts'
import type { TypedEmail } from '../channels.ts'
import type { PhoneField } from '../shared/contactInput.ts'

// The app's own CSV layout: what the export writes, and what a cloud address book becomes before it is imported.

export const NATIVE_HEADERS = [
  'name',
  'email',
  'emails_json',
  'company',
  'contact_group',
  'links_json',
  'phone_business',
  'phone_mobile',
  'phone_private',
] as const

export type NativeHeader = (typeof NATIVE_HEADERS)[number]

export interface NativeEntry
  extends Partial<Record<'name' | 'company' | 'contact_group' | PhoneField, string | null>> {
  /** The primary one first. */
  emails: TypedEmail[]
  links: ContactLink[]
}

const jsonCell = (list: object[]) => (list.length > 0 ? JSON.stringify(list) : '')

export function nativeCsvLine(entry: NativeEntry, headers: readonly NativeHeader[] = NATIVE_HEADERS): string {
  const { emails } = entry
  // Some address books put the path of a directory first, which no mail can be sent to.
  const primary = emails.find(({ email }) => isValidEmail(visibleAddress(email))) ?? emails[0]
  const others = emails.filter(address => address !== primary)
  const cells = {
    ...entry,
    email: primary?.email,
    emails_json: jsonCell(others.map(({ email, type }) => ({ email, type }))),
    links_json: jsonCell(entry.links),
  }
  return headers.map(header => `"${(cells[header] ?? '').replaceAll('"', '""')}"`).join(',')
}
