import { signInUrl } from '#main/accounts/oauth/signInServers.ts'
import type { EmailType } from '../../channels.ts'
import type { NativeEntry } from '../../export/nativeCsv.ts'
import { PHONES_BY_PREFERENCE, type PhoneField, trimOrNull } from '../../shared/contactInput.ts'
import { importedContactLink, mergeContactLinks } from '../../shared/links.ts'
import { fillFirstEmpty } from '../readers/contactFile.ts'
import { getJson, nameOf } from './cloudBook.ts'

const PEOPLE_API_PATH = '/v1/people/me/connections'
const PERSON_FIELDS = 'names,emailAddresses,phoneNumbers,organizations,urls'
const PAGE_SIZE = 1000

interface Detail {
  value?: string
  type?: string
  metadata?: { primary?: boolean }
}

interface Person {
  names?: { displayName?: string; givenName?: string; familyName?: string }[]
  emailAddresses?: Detail[]
  phoneNumbers?: Detail[]
  organizations?: { name?: string }[]
  urls?: Detail[]
}

const USES: { types: string[]; email?: EmailType; phone: PhoneField }[] = [
  { types: ['mobile', 'cell'], phone: 'phone_mobile' },
  { types: ['work', 'business'], email: 'work', phone: 'phone_business' },
  { types: ['home', 'private'], email: 'private', phone: 'phone_private' },
]

export async function* googleContacts(accessToken: string): AsyncGenerator<NativeEntry[]> {
  let pageToken: string | undefined
  do {
    const query = new URLSearchParams({
      personFields: PERSON_FIELDS,
      pageSize: String(PAGE_SIZE),
      ...(pageToken && { pageToken }),
      requestSyncToken: 'false',
    })
    const url = signInUrl('googlePeople', `${PEOPLE_API_PATH}?${query}`)
    const page = await getJson<{ connections?: Person[]; nextPageToken?: string }>(
      'People API',
      url,
      accessToken,
    )
    yield (page.connections ?? []).map(entryOf)
    pageToken = page.nextPageToken
  } while (pageToken)
}

function filled(details: Detail[] = []) {
  return details.flatMap(({ value, type = '', metadata }) => {
    const use = USES.find(({ types }) => types.includes(type.toLowerCase()))
    return value?.trim() ? { value: value.trim(), use, isPrimary: Boolean(metadata?.primary) } : []
  })
}

function entryOf({ names, emailAddresses, phoneNumbers, organizations, urls }: Person): NativeEntry {
  const phones: Partial<Record<PhoneField, string>> = {}
  for (const { value, use } of filled(phoneNumbers))
    fillFirstEmpty(phones, [...(use ? [use.phone] : []), ...PHONES_BY_PREFERENCE], value)
  const { displayName, givenName, familyName } = names?.[0] ?? {}
  return {
    ...phones,
    name: nameOf(displayName, givenName, familyName),
    company: trimOrNull(organizations?.[0]?.name),
    emails: filled(emailAddresses)
      .sort((a, b) => Number(b.isPrimary) - Number(a.isPrimary))
      .map(({ value, use }) => ({ email: value, type: use?.email ?? 'other' })),
    links: mergeContactLinks(filled(urls).map(({ value }) => importedContactLink(value))),
  }
}
