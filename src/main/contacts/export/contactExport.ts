/*
 * Writes the contacts that match a list query to a CSV or vCard file and returns what the file
 * writer gives, or null if the user cancels. Both requests go the same way: the ids are read
 * first, then the contacts in chunks, each is turned into text, and the joined text is saved in
 * one go. The requested fields decide what of a contact gets into the file.
 */
import { resolveSaveDestination } from '#main/attachments/handOver/SaveDestination.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import type { Contact } from '#main/foundation/records/Contact.ts'
import { writeFileWithoutOverwriting } from '#main/foundation/uniqueFileName.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type { ContactListQuery } from '../channels.ts'
import { getContactsByIds, listContactIds } from '../list/contactReads.ts'
import { PHONE_FIELDS } from '../shared/contactInput.ts'
import { contactLinkHref } from '../shared/links.ts'
import { NATIVE_HEADERS, type NativeHeader, nativeCsvLine } from './nativeCsv.ts'
import { escapeVcardText, foldVcardLine, vcardNameParts, vcardSingleLine } from './vcardText.ts'

const READ_CHUNK = 1_000
const EMAIL_TYPES = { work: 'WORK,INTERNET', private: 'HOME,INTERNET', other: 'INTERNET' }
const PHONE_TYPES = { phone_business: 'WORK', phone_mobile: 'CELL', phone_private: 'HOME' }

const isNativeHeader = (field: string): field is NativeHeader => NATIVE_HEADERS.some(known => known === field)

export const exportRequests = {
  async 'contacts:export-csv'(_event, { fields, ...query }) {
    // A missing or empty choice means all columns. Unknown names are dropped, and the order of the
    // columns is that of the request.
    const headers = fields?.length ? fields.filter(isNativeHeader) : NATIVE_HEADERS
    const lines = await mapContacts(query, contact => nativeCsvLine(contact, headers))
    return writeContactExport('csv', [headers.join(','), ...lines].join('\n'))
  },
  async 'contacts:export-vcf'(_event, { fields, ...query }) {
    const cards = await mapContacts(query, contact => vcardOf(contact, fields ?? NATIVE_HEADERS))
    return writeContactExport('vcf', cards.join(''))
  },
} satisfies Handlers

/** By name, as the table shows them. In chunks, so that the windows are served in between. */
async function mapContacts(query: ContactListQuery, textOf: (contact: Contact) => string): Promise<string[]> {
  // The ids fix the selection and the order before any contact is read: 2,500 of them are read as
  // 1,000, 1,000 and 500, one chunk after the other.
  const ids = await listContactIds(query)
  const texts: string[] = []
  for (const chunk of chunkArray(ids, READ_CHUNK)) texts.push(...(await getContactsByIds(chunk)).map(textOf))
  return texts
}

function vcardOf(contact: Contact, fields: readonly string[]): string {
  // Gives an empty string for a field that was not asked for, is null or holds only blanks, so
  // `line` leaves out the whole property.
  const text = (field: Exclude<NativeHeader, `${string}_json`>) =>
    (fields.includes(field) && contact[field]?.trim()) || ''
  const line = (head: string, value: string) => (value ? [`${head}:${value}`] : [])
  // FN and N are written even when empty. FN falls back from the name to the address and then to
  // the company, but only among the fields asked for.
  const lines = [
    'BEGIN:VCARD',
    'VERSION:3.0',
    `FN:${escapeVcardText(text('name') || text('email') || text('company'))}`,
    `N:${vcardNameParts(text('name')).map(escapeVcardText).join(';')};;;`,
    ...(fields.includes('email') ? contact.emails : []).map(
      ({ email, type, is_primary }) =>
        `EMAIL;TYPE=${EMAIL_TYPES[type]}${is_primary ? ',PREF' : ''}:${escapeVcardText(email)}`,
    ),
    ...line('ORG', escapeVcardText(text('company'))),
    ...line('CATEGORIES', escapeVcardText(text('contact_group'))),
    ...PHONE_FIELDS.flatMap(field =>
      line(`TEL;TYPE=${PHONE_TYPES[field]},VOICE`, vcardSingleLine(text(field))),
    ),
    ...(fields.includes('links_json') ? contact.links : []).map(link => {
      // A link that yields no web address is kept as text under its kind, so it is not lost.
      const href = contactLinkHref(link)
      return href
        ? `URL:${vcardSingleLine(href)}`
        : `X-SOCIALPROFILE;TYPE=${link.kind}:${escapeVcardText(link.value)}`
    }),
    'END:VCARD',
  ]
  // Every line ends in CRLF, the last one too, so the cards can be joined without a separator.
  return lines.map(content => `${foldVcardLine(content)}\r\n`).join('')
}

/** Into the downloads folder; where the system names none, the user chooses. */
async function writeContactExport(extension: string, text: string): Promise<string | null> {
  let destination = await resolveSaveDestination('downloads')
  if (destination.status === 'error') destination = await resolveSaveDestination('ask')
  if (destination.status === 'canceled') return null
  if (destination.status !== 'ok') throw new Error('No folder to export the contacts to')
  return writeFileWithoutOverwriting(destination.dir, `contacts-${Date.now()}.${extension}`, text)
}
