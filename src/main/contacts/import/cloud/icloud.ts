import { signInUrl } from '#main/accounts/oauth/signInServers.ts'
import { parseContactLinksColumn } from '#main/foundation/contactLinks.ts'
import { findElements, findText, parseXml } from '#main/foundation/xml.ts'
import { basicAuthorization, isSuccess } from '#main/integrations/httpRequest.ts'
import type { NativeEntry } from '../../export/nativeCsv.ts'
import type { SourceRow } from '../channels.ts'
import { parseVcfString, VCF_EMAIL_COLUMNS } from '../readers/vcard.ts'
import { ask, statusError } from './cloudBook.ts'

const SERVICE = 'iCloud CardDAV'
const MULTIGET_BATCH_SIZE = 50
const XML_DECLARATION = '<?xml version="1.0" encoding="utf-8"?>'

const propfind = (properties: string) =>
  `<d:propfind xmlns:d="DAV:"><d:prop>${properties}</d:prop></d:propfind>`

function buildMultigetBody(hrefs: string[]): string {
  const list = hrefs.map(href => `<d:href>${href.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</d:href>`)
  return `<c:addressbook-multiget xmlns:d="DAV:" xmlns:c="urn:ietf:params:xml:ns:carddav"><d:prop><d:getetag/><c:address-data/></d:prop>${list.join('')}</c:addressbook-multiget>`
}

export async function* icloudContacts(appleId: string, appPassword: string): AsyncGenerator<NativeEntry[]> {
  const signIn = basicAuthorization(appleId, appPassword)
  const root = await davCall(
    signIn,
    'PROPFIND',
    signInUrl('icloudContacts', '/'),
    0,
    propfind('<d:current-user-principal/>'),
  )
  const [principal] = findElements(root.xml, 'current-user-principal').map(element =>
    findText(element, 'href'),
  )
  if (!principal) throw new Error(`${SERVICE}: could not locate current-user-principal`)
  const id = /^\/?([^/\\]+)\/principal\/?$/i.exec(principal)?.[1]
  if (!id) throw new Error(`${SERVICE}: unexpected principal href "${principal}"`)

  // The first request may have been sent on to the host that holds this user's data.
  const home = Object.assign(new URL(root.url.origin), { pathname: `/${id}/carddavhome/card/` })
  const listing = await davCall(signIn, 'PROPFIND', home, 1, propfind('<d:getetag/><d:resourcetype/>'))
  const hrefs = findElements(listing.xml, 'response')
    .filter(response => findElements(response, 'collection').length === 0)
    .map(response => findText(response, 'href'))
    .filter(href => /\.vcf$/i.test(href))
  for (let start = 0; start < hrefs.length; start += MULTIGET_BATCH_SIZE) {
    const { xml } = await davCall(
      signIn,
      'REPORT',
      home,
      1,
      buildMultigetBody(hrefs.slice(start, start + MULTIGET_BATCH_SIZE)),
    )
    yield findElements(xml, 'address-data')
      .flatMap(({ text }) => parseVcfString(text.trim()))
      .map(entryOf)
  }
}

/** Follows one redirect. */
async function davCall(signIn: string, method: string, target: URL, depth: number, body: string) {
  const headers = {
    Authorization: signIn,
    Accept: 'application/xml, text/xml',
    'Content-Type': 'application/xml; charset=utf-8',
    Depth: String(depth),
  }
  const request = { method, headers, body: XML_DECLARATION + body }
  let url = target
  let answer = await ask(SERVICE, url, request)
  if ([301, 302].includes(answer.status) && answer.headers.location) {
    url = redirectTarget(answer.headers.location, url)
    answer = await ask(SERVICE, url, request)
  }
  if ([401, 403].includes(answer.status)) throw new Error('Invalid Apple ID or app-specific password')
  if (!isSuccess(answer.status)) throw statusError(SERVICE, answer)
  return { url, xml: parseXml(answer.body) }
}

/** The password goes only to Apple's hosts, and never in the clear. */
function redirectTarget(location: string, from: URL): URL {
  const url = URL.parse(location, from.href) ?? from
  if (url.origin === from.origin) return url
  if (!/\.icloud\.com(\.cn)?$/.test(url.hostname))
    throw new Error(`${SERVICE}: unexpected redirect to ${url.host}`)
  return new URL(`https://${url.hostname}${url.pathname}${url.search}`)
}

function entryOf(card: SourceRow): NativeEntry {
  const addresses = VCF_EMAIL_COLUMNS.flatMap(column => card[column] || [])
  return {
    ...card,
    emails: addresses.map(email => ({ email, type: 'other' })),
    links: parseContactLinksColumn(card.links_json),
  }
}
