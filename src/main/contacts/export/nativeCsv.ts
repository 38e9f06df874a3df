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
  const [primary, ...others] = entry.emails
  const cells = {
    ...entry,
    email: primary?.email,
    emails_json: jsonCell(others.map(({ email, type }) => ({ email, type }))),
    links_json: jsonCell(entry.links),
  }
  return headers.map(header => `"${(cells[header] ?? '').replaceAll('"', '""')}"`).join(',')
}
