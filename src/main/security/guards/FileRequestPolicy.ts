import { normalizePathname } from '#main/runtime/AppOrigin.ts'
import type { ResourceRequest } from '#platform/types.ts'

type FileRequest = Pick<ResourceRequest, 'url' | 'resourceType' | 'documentUrl'>

/** A network share written without a host. */
const SHARE_LIKE_PATH = /^\/(?:\/|\\|%2f|%5c)/i
/** "..", and what some file systems take for it: more dots, blanks around them. */
const CLIMBING_SEGMENT = /^[. ]*\.\.[. ]*$/

/**
 * Decides over requests for file: addresses. The app's own page is not served from
 * files; only documents that the main process wrote to disk are, and they load what
 * lies on their own host, scripts only from their own folder.
 */
export function isFileRequestAllowed({ url, resourceType, documentUrl }: FileRequest): boolean {
  const target = URL.parse(url)
  if (target?.protocol !== 'file:') return false
  if (!target.hostname && SHARE_LIKE_PATH.test(target.pathname)) return false
  if (resourceType === 'mainFrame') return true
  const document = URL.parse(documentUrl)
  if (document?.protocol !== 'file:' || target.hostname !== document.hostname) return false
  return resourceType !== 'script' || isBeside(target, document)
}

function isBeside(script: URL, document: URL): boolean {
  const pathname = normalizePathname(script.pathname)
  if (pathname.split(/[/\\]/).some(segment => CLIMBING_SEGMENT.test(segment))) return false
  const documentPath = normalizePathname(document.pathname)
  return pathname.startsWith(documentPath.slice(0, documentPath.lastIndexOf('/') + 1))
}
