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

/** For each page, the address that the mail names by the one that the browser asks for. */
const allowed = new WeakMap<Page, Map<string, string>>()

/** What the pictures of one mail may take. Those of another one do not wait for them. */
interface Share {
  hasRoomFor(picture: Uint8Array): boolean
  loading: number
  waiting: (() => void)[]
}

const newShare = (): Share => ({ hasRoomFor: pictureRoom(), loading: 0, waiting: [] })

/** For each page, that of the mail whose pictures were allowed last. */
const shares = new WeakMap<Page, Share>()

const rules = new WeakMap<Page, (url: string) => string | undefined>()

export const remotePictureRequests = {
  'remote-pictures:allow': ({ page }, addresses) => allowRemotePictures(page, addresses),
} satisfies Handlers

function allowRemotePictures(page: Page, addresses: readonly string[]): void {
  const ofPage = allowed.get(page) ?? new Map<string, string>()
  allowed.set(page, ofPage)
  shares.set(page, newShare())
  for (const address of addresses.slice(0, MAX_ALLOWED)) {
    ofPage.delete(requestKey(address))
    ofPage.set(requestKey(address), address)
  }
  for (const oldest of ofPage.keys().take(Math.max(0, ofPage.size - MAX_ALLOWED))) ofPage.delete(oldest)
}

/** For a page without scripts. The rule returns the address to fetch, or nothing for a picture that it refuses. */
export function allowRemotePicturesBy(page: Page, rule: (url: string) => string | undefined): void {
  rules.set(page, rule)
  shares.set(page, newShare())
}

/** The browser drops the fragment, and asks for "http:" pictures of a secure page by "https:". */
function requestKey(address: string): string {
  return address.replace(/^https?:|#.*$/g, '')
}

function allowedAddress({ page, url, resourceType }: ResourceRequest): string | undefined {
  if (!page || resourceType !== 'image') return undefined
  return allowed.get(page)?.get(requestKey(url)) ?? rules.get(page)?.(url)
}

export function isAllowedRemotePicture(request: ResourceRequest): boolean {
  return allowedAddress(request) !== undefined
}

/** Null for a picture that can't be had; dead addresses are everyday, so nothing is logged. */
export async function loadRemotePicture(request: ResourceRequest): Promise<ServedFile | null> {
  const address = allowedAddress(request)
  const share = request.page && shares.get(request.page)
  if (!address || !share) return null
  while (share.loading >= MAX_AT_ONCE) await new Promise<void>(resolve => share.waiting.push(resolve))
  share.loading++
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
    if (!share.hasRoomFor(body)) return null
    return {
      body,
      type: response.headers['content-type'] ?? 'application/octet-stream',
      // The browser's cache lies in the profile, unencrypted.
      headers: { 'Cache-Control': 'no-store' },
    }
  } catch {
    return null
  } finally {
    share.loading--
    share.waiting.shift()?.()
  }
}
