import { type ContactLink, parseContactLinksColumn } from '../contactLinks.ts'
import { parseRowJsonArray, parseRowJsonObject, type Row } from '../rowShaping.ts'

export interface ContactEmail {
  id: number
  email: string
  type: 'work' | 'private' | 'other'
  is_primary: boolean
  sent_count: number
  last_sent_at: number | null
}

/**
 * One contact, built from its row joined with its addresses and links. It crosses
 * to the pages as it stands, so whatever a page needs is a field of its own.
 */
export class Contact {
  id: number
  name: string | null
  /** Empty when the contact has no address. */
  primary_email: string
  /** The same as `primary_email`, for older readers. */
  email: string
  /** The primary one first. */
  emails: ContactEmail[]
  background_color_hex: string
  font_color_hex: string
  /** A path in the store of profile photos. */
  profile_image: string | null
  company_id: number | null
  company: string | null
  contact_group_id: number | null
  contact_group: string | null
  links: ContactLink[]
  phone_business: string | null
  phone_mobile: string | null
  phone_private: string | null
  is_blocked: boolean
  is_deleted: boolean
  preferences: Row
  /** SQL date-time text, like `updated_at`. */
  created_at: string
  updated_at: string
  email_count_from: number
  email_count_to: number
  last_email_date: number | null

  constructor(source: object) {
    const row = source as Row
    this.id = row.id as number
    this.name = row.name as string | null
    this.emails = Contact.parseEmails(row.contact_emails_json)
    this.primary_email = textOf(row.primary_email) || this.emails[0]?.email || textOf(row.email)
    this.email = this.primary_email
    this.background_color_hex = textOf(row.background_color_hex)
    this.font_color_hex = textOf(row.font_color_hex)
    this.profile_image = row.profile_image as string | null
    this.company_id = idOf(row.company_id)
    this.company = textOrNull(row.company_name ?? row.company)
    this.contact_group_id = idOf(row.contact_group_id)
    this.contact_group = textOrNull(row.contact_group_name ?? row.contact_group)
    this.links = parseContactLinksColumn(row.contact_links_json)
    this.phone_business = textOrNull(row.phone_business)
    this.phone_mobile = textOrNull(row.phone_mobile)
    this.phone_private = textOrNull(row.phone_private)
    this.is_blocked = Boolean(row.is_blocked)
    this.is_deleted = Boolean(row.is_deleted)
    this.preferences = parseRowJsonObject(row.preferences_json)
    this.created_at = row.created_at as string
    this.updated_at = row.updated_at as string
    this.email_count_from = numberOr(row.email_count_from, 0)
    this.email_count_to = numberOr(row.email_count_to, 0)
    this.last_email_date = numberOr(row.last_email_date, null)
  }

  /** Mails exchanged with the contact over all its addresses. */
  get emailCountTotal(): number {
    return this.email_count_from + this.email_count_to
  }

  /** The addresses of a `contact_emails_json` column, the primary one first. */
  static parseEmails(column: unknown): ContactEmail[] {
    return parseRowJsonArray<Partial<Record<keyof ContactEmail, unknown>> | null>(column)
      .filter(entry => textOf(entry?.email) !== '')
      .map(
        (entry): ContactEmail => ({
          id: Number(entry?.id),
          email: textOf(entry?.email),
          type: entry?.type === 'work' || entry?.type === 'private' ? entry.type : 'other',
          is_primary: Boolean(entry?.is_primary),
          sent_count: numberOr(entry?.sent_count, 0),
          last_sent_at: numberOr(entry?.last_sent_at, null),
        }),
      )
      .sort((a, b) => Number(b.is_primary) - Number(a.is_primary) || a.id - b.id)
  }
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

function textOrNull(value: unknown): string | null {
  return (value as string | null | undefined) ?? null
}

function numberOr<D>(value: unknown, fallback: D): number | D {
  return typeof value === 'number' ? value : fallback
}

function idOf(value: unknown): number | null {
  return typeof value === 'number' || typeof value === 'bigint' ? Number(value) : null
}
