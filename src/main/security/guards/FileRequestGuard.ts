import { APP_ORIGIN } from '#main/runtime/rendererUrl.ts'
import { session } from '#platform/session.ts'
import type { ResourceRequest } from '#platform/types.ts'
import { isAllowedRemotePicture, loadRemotePicture } from '../remotePictures.ts'
import { isFileRequestAllowed } from './FileRequestPolicy.ts'

const MAX_LOGGED_HOSTS = 50
/** Addresses whose content the page itself holds. */
const INLINE_PROTOCOLS = ['data:', 'blob:', 'about:']

/** Pages load the app's own files and the pictures that the user allowed, and nothing else from the disk or the network. */
export function installFileRequestGuard(): void {
  const logged = new Set<string>()

  session.setRemoteLoader(loadRemotePicture)
  session.onBeforeRequest(request => {
    if (isAllowedRemotePicture(request)) return true
    const isFile = /^file:/i.test(request.url)
    if (isFile ? isFileRequestAllowed(request) : isOwnResource(request.url)) return true
    const { key, line } = refusalOf(request, isFile)
    if (!logged.has(key) && logged.size < MAX_LOGGED_HOSTS) {
      logged.add(key)
      console.warn(line)
    }
    return false
  })
}

function isOwnResource(url: string): boolean {
  const parsed = URL.parse(url)
  return parsed !== null && (parsed.origin === APP_ORIGIN || INLINE_PROTOCOLS.includes(parsed.protocol))
}

function refusalOf({ url, resourceType }: ResourceRequest, isFile: boolean): { key: string; line: string } {
  const host = hostForLog(url).slice(0, 100)
  if (!isFile)
    return { key: `network ${host}`, line: `[file-guard] blocked ${resourceType} request to host ${host}` }
  if (resourceType !== 'script') {
    return { key: host, line: `[file-guard] blocked ${resourceType} request to a file: URL on host ${host}` }
  }
  return {
    key: `script ${host}`,
    line: `[file-guard] blocked a script from a file: URL on a foreign host or outside the directory of the window, host ${host}`,
  }
}

function hostForLog(url: string): string {
  const parsed = URL.parse(url)
  if (!parsed) return '(unparsable)'
  return parsed.hostname || '(no host)'
}
