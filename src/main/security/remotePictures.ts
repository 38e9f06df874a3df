import { discardBody, readBodyWithLimit, requestGuardedHttps } from '#main/connections/web/GuardedHttps.ts'
import { pictureRoom } from '#main/mime/shared/pictureRoom.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type { Page, ResourceRequest, ServedFile } from '#platform/types.ts'

/**
 * Pages have no network. When the user allows a mail's pictures, its page names their addresses, and
 * the main process fetches exactly those for it: from public hosts, without cookies or a referrer.
 */

const MAX_ALLOWED = 5_000
const MAX_PICTURE_BYTES = 20 * 1024 * 1024
const TIMEOUT_MS = 30_000
/** A mail may name thousands, each as large as the limit. */
const MAX_AT_ONCE = 16

interface Allowance {
  /** The addresses that the page's mails name, by those that the browser asks for. */
  addresses: Map<string, string>
  rule?: AddressRule
  /** What the pictures of the last mail may take. Those of one before do not hold them up. */
  hasRoomFor(picture: Uint8Array): boolean
  loading: number
  waiting: (() => void)[]
}

/** Returns the address to fetch, or nothing for a picture that it refuses. */
type AddressRule = (url: string) => string | undefined

const allowances = new WeakMap<Page, Allowance>()

function allow(page: Page, addresses: Allowance['addresses'], rule?: AddressRule): void {
  allowances.set(page, { addresses, rule, hasRoomFor: pictureRoom(), loading: 0, waiting: [] })
}

export const remotePictureRequests = {
  'remote-pictures:allow': ({ page }, addresses) => allowRemotePictures(page, addresses),
} satisfies Handlers

function allowRemotePictures(page: Page, addresses: readonly string[]): void {
  const ofPage = allowances.get(page)?.addresses ?? new Map<string, string>()
  allow(page, ofPage)
  for (const address of addresses.slice(0, MAX_ALLOWED)) {
    ofPage.delete(requestKey(address))
    ofPage.set(requestKey(address), address)
  }
  for (const oldest of ofPage.keys().take(Math.max(0, ofPage.size - MAX_ALLOWED))) ofPage.delete(oldest)
}

/** For a page without scripts. */
export function allowRemotePicturesBy(page: Page, rule: AddressRule): void {
  allow(page, new Map(), rule)
}

/** The browser drops the fragment, and asks for "http:" pictures of a secure page by "https:". */
function requestKey(address: string): string {
  return address.replace(/^https?:|#.*$/g, '')
}

function allowedAddress({ page, url, resourceType }: ResourceRequest): string | undefined {
  if (!page || resourceType !== 'image') return undefined
  const allowance = allowances.get(page)
  return allowance?.addresses.get(requestKey(url)) ?? allowance?.rule?.(url)
}

export function isAllowedRemotePicture(request: ResourceRequest): boolean {
  return allowedAddress(request) !== undefined
}

/** Null for a picture that can't be had; dead addresses are everyday, so nothing is logged. */
export async function loadRemotePicture(request: ResourceRequest): Promise<ServedFile | null> {
  const address = allowedAddress(request)
  const allowance = request.page && allowances.get(request.page)
  if (!address || !allowance) return null
  while (allowance.loading >= MAX_AT_ONCE) await new Promise<void>(resolve => allowance.waiting.push(resolve))
  allowance.loading++
  try {
    const response = await requestGuardedHttps(address, {
      timeoutMs: TIMEOUT_MS,
      allowHttp: true,
      maxRedirects: 5,
      headers: { Accept: 'image/*', 'User-Agent': 'Mozilla/5.0' },
    })
    if (response.statusCode !== 200) {
      discardBody(response)
      return null
    }
    const body = await readBodyWithLimit(response, MAX_PICTURE_BYTES)
    if (!allowance.hasRoomFor(body)) return null
    return {
      body,
      type: response.headers['content-type'] ?? 'application/octet-stream',
      // The browser's cache lies in the profile, unencrypted. The page looks for the codes of tickets.
      headers: { 'Cache-Control': 'no-store', 'Access-Control-Allow-Origin': '*' },
    }
  } catch {
    return null
  } finally {
    allowance.loading--
    allowance.waiting.shift()?.()
  }
}
