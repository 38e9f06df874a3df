import { APP_ORIGIN } from '#main/runtime/rendererUrl.ts'
import { session } from '#platform/session.ts'
import { isAllowedRemotePicture, loadRemotePicture } from '../remotePictures.ts'

const MAX_LOGGED_HOSTS = 50
/** Addresses whose content the page itself holds. */
const INLINE_PROTOCOLS = ['data:', 'blob:', 'about:']

/** Pages load the app's own files and the pictures that the user allowed, and nothing else from the disk or the network. */
export function installFileRequestGuard(): void {
  const logged = new Set<string>()

  session.setRemoteLoader(loadRemotePicture)
  session.onBeforeRequest(request => {
    if (isAllowedRemotePicture(request)) return true
    if (isOwnResource(request.url)) return true
    const host = hostForLog(request.url).slice(0, 100)
    if (!logged.has(host) && logged.size < MAX_LOGGED_HOSTS) {
      logged.add(host)
      console.warn(`[file-guard] blocked ${request.resourceType} request to host ${host}`)
    }
    return false
  })
}

function isOwnResource(url: string): boolean {
  const parsed = URL.parse(url)
  return parsed !== null && (parsed.origin === APP_ORIGIN || INLINE_PROTOCOLS.includes(parsed.protocol))
}

function hostForLog(url: string): string {
  const parsed = URL.parse(url)
  if (!parsed) return '(unparsable)'
  return parsed.hostname || '(no host)'
}
