/*
 * Settles each request the browser has paused: it is either fulfilled with a file or failed as
 * aborted. A null from `decide` means refusal, and so does a request without a target or an error
 * on the way. `decide` asks in a fixed order: may the document be navigated to, did the main
 * process write it, do the filters pass it, and who serves its origin. The target links this to
 * the page object, which sets `ownNavigation` and `writtenDocuments` beforehand and hears of
 * refused main documents.
 */
import { preventable } from '../emitter.ts'
import { sessionRules } from '../session.ts'
import type { ResourceRequest, ServedFile } from '../types.ts'
import { type BrowserConnection, GoneError } from './connection.ts'
import type { PageTarget } from './pageTarget.ts'
import type { PausedRequest } from './protocol.ts'

/**
 * Every request of every page stops here. What passes the app's rules is answered by
 * the main process; the browser itself never goes to the network.
 */
export async function answerPageRequest(
  connection: BrowserConnection,
  paused: PausedRequest,
  target: PageTarget | null,
): Promise<void> {
  const { requestId } = paused
  try {
    const file = target && (await decide(connection, paused, target))
    const isDocument = paused.frameId === target?.targetId && paused.resourceType === 'Document'
    // Only the main document of a target with an opener goes ahead without waiting for
    // `mayReceive`.
    if (!isDocument || !target.opener) await target?.mayReceive
    if (file) connection.tell('Fetch.fulfillRequest', { requestId, ...asResponse(file) })
    else refuse(connection, paused, target)
  } catch (error) {
    if (!(error instanceof GoneError)) console.error('A request of a page could not be answered:', error)
    refuse(connection, paused, target)
  }
}

function refuse(
  connection: BrowserConnection,
  { requestId, frameId, resourceType, request }: PausedRequest,
  target: PageTarget | null,
): void {
  // Any other reason would replace the page with one about the error.
  connection.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
  if (resourceType === 'Document' && frameId === target?.targetId) target.emit('refused', request.url)
}

async function decide(
  connection: BrowserConnection,
  paused: PausedRequest,
  target: PageTarget,
): Promise<ServedFile | null> {
  const { url } = paused.request
  const isMainFrame = paused.frameId === target.targetId
  const isDocument = paused.resourceType === 'Document'
  if (isDocument && !mayNavigate(target, url, isMainFrame)) return null

  // The main process itself wrote it, so there is nothing to ask.
  const written = target.writtenDocuments.get(url)
  // Compared with undefined, so an empty document is served too.
  if (written !== undefined) return { body: written, type: 'text/html; charset=utf-8' }

  const request: ResourceRequest = {
    url,
    resourceType: isDocument ? (isMainFrame ? 'mainFrame' : 'subFrame') : paused.resourceType.toLowerCase(),
    page: target.page,
  }
  // One false is enough to refuse; with no filters everything passes.
  if (!sessionRules.filters.every(filter => filter(request))) return null

  const address = new URL(url)
  const answer = sessionRules.origins.get(address.origin)
  if (!answer) return sessionRules.loadRemote(request)
  // Awaited before the answer is fetched, so the permissions stand before the document can run.
  if (isDocument && isMainFrame) await grantPermissions(connection, address, target)
  // No answer becomes a 404 that is still fulfilled, so `refused` is not emitted.
  return (await answer(address)) ?? NOT_FOUND
}

/** The main process may load what it likes; a page has to ask. */
function mayNavigate(target: PageTarget, url: string, isMainFrame: boolean): boolean {
  if (isMainFrame && target.ownNavigation === url) {
    // Good for one request: if the page itself later goes to the same address, listeners are
    // asked.
    target.ownNavigation = null
    return true
  }
  const event = preventable()
  target.emit('will-navigate', event, url, isMainFrame)
  return !event.defaultPrevented
}

async function grantPermissions(
  connection: BrowserConnection,
  { origin, href }: URL,
  target: PageTarget,
): Promise<void> {
  const mayWrite = sessionRules.mayUse('clipboard-sanitized-write', target.page, href, true)
  // An empty list is sent as well, because the call rejects whatever it does not name.
  const permissions = mayWrite ? ['clipboardSanitizedWrite'] : []
  await connection.call('Browser.grantPermissions', { origin, permissions })
}

const NOT_FOUND: ServedFile & { status: number } = { body: '', type: 'text/plain', status: 404 }

function asResponse(file: ServedFile & { status?: number }) {
  // A `Content-Type` among the file's own headers replaces `file.type`.
  const headers = { 'Content-Type': file.type, ...file.headers }
  return {
    responseCode: file.status ?? 200,
    responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
    body: Buffer.from(file.body).toString('base64'),
  }
}
