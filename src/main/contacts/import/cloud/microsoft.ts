import { signInUrl } from '#main/accounts/oauth/signInServers.ts'
import type { NativeEntry } from '../../export/nativeCsv.ts'
import { trimOrNull } from '../../shared/contactInput.ts'
import { importedContactLink, mergeContactLinks } from '../../shared/links.ts'
import { getJson, nameOf } from './cloudBook.ts'

const SERVICE = 'Microsoft Graph'
const GRAPH_INITIAL_PATH =
  '/v1.0/me/contacts?$top=100&$select=displayName,givenName,surname,emailAddresses,mobilePhone,businessPhones,homePhones,companyName,businessHomePage,personalNotes'

interface GraphContact
  extends Partial<
    Record<
      'displayName' | 'givenName' | 'surname' | 'mobilePhone' | 'companyName' | 'businessHomePage',
      string
    >
  > {
  emailAddresses?: { address?: string }[]
  businessPhones?: string[]
  homePhones?: string[]
}

interface GraphPage {
  value?: GraphContact[]
  '@odata.nextLink'?: string
}

export async function* microsoftContacts(accessToken: string): AsyncGenerator<NativeEntry[]> {
  const { origin } = signInUrl('microsoftGraph', '/')
  let link: string | undefined = GRAPH_INITIAL_PATH
  while (link) {
    const url = new URL(link, origin)
    // The token goes to no other host, whatever an answer names.
    if (url.origin !== origin) throw new Error(`${SERVICE}: unexpected next page at ${url.host}`)
    const page: GraphPage = await getJson(SERVICE, url, accessToken, { ConsistencyLevel: 'eventual' })
    yield (page.value ?? []).map(entryOf)
    link = page['@odata.nextLink']
  }
}

function entryOf(contact: GraphContact): NativeEntry {
  const filled = (texts?: unknown[]) => (texts ?? []).flatMap(text => trimOrNull(text) ?? [])
  return {
    name: nameOf(contact.displayName, contact.givenName, contact.surname),
    company: trimOrNull(contact.companyName),
    emails: filled(contact.emailAddresses?.map(({ address }) => address)).map(email => ({
      email,
      type: 'other',
    })),
    phone_mobile: trimOrNull(contact.mobilePhone),
    phone_business: filled(contact.businessPhones)[0],
    phone_private: filled(contact.homePhones)[0],
    links: mergeContactLinks([importedContactLink(contact.businessHomePage ?? '')]),
  }
}
