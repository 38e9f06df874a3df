import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { escapeHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { opener } from '#platform/opener.ts'

const OAUTH_TIMEOUT_MS = 180_000

export interface Visit<Result> {
  url: URL
  request: IncomingMessage
  response: ServerResponse
  /** Ends the sign-in with the outcome of `work`, as soon as the browser has the answer to this request. */
  finishWith(work: Promise<Result>): void
}

/** What ends the sign-in that listens on a port. A closed tab tells us nothing, so the next one takes its place. */
const endings = new Map<number, () => void>()

/**
 * Sends the user's browser to a service and listens on the loopback address until it comes back.
 * Rejects when another program has the port, the browser does not open or the user takes too long.
 */
export async function waitForBrowser<Result>(
  port: number,
  address: URL | string,
  serve: (visit: Visit<Result>) => Promise<unknown>,
): Promise<Result> {
  const { promise: result, resolve, reject } = Promise.withResolvers<Result>()
  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? '/', 'http://127.0.0.1')
    if (!url) return answerText(response, 404, 'Not found')
    const answered = once(response, 'close')
    const finishWith = (work: Promise<Result>) => void work.finally(() => answered).then(resolve, reject)
    serve({ url, request, response, finishWith }).catch(() => response.destroy())
  })
  const end = () => {
    server.close()
    server.closeAllConnections()
    reject(new Error('Authorization timed out. Please try again.'))
  }
  endings.get(port)?.()
  await once(server.listen(port, '127.0.0.1'), 'listening')
  endings.set(port, end)
  const timer = setTimeout(end, OAUTH_TIMEOUT_MS)
  try {
    opener.openExternal(String(address)).catch(reject)
    return await result
  } finally {
    clearTimeout(timer)
    end()
  }
}

export function answerText(response: ServerResponse, status: number, text: string): void {
  response.writeHead(status, { 'Content-Type': 'text/plain; charset=utf-8' }).end(text)
}

export const RETURN_TO_APP = 'You can close this window and return to Pendravell.'

export const callbackView = (heading: string, line: string, attributes = ''): string =>
  `<main ${attributes}><h1>${escapeHtml(heading)}</h1><p>${escapeHtml(line)}</p></main>`

export const callbackHtml = (serviceName: string, body: string): string => `<!doctype html>
<html lang="en"><meta charset="utf-8"><title>Pendravell — ${escapeHtml(serviceName)}</title>
<style>
  :root { color-scheme: light dark; font: 15px/1.5 system-ui, sans-serif }
  main { max-width: 28em; margin: 30vh auto 0; text-align: center }
  h1 { font-size: 1.4em; font-weight: 600 }
  .failed p { color: #d1453b }
</style>
${body}`
