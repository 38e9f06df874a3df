import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'

export interface WebRequest {
  /** Such as "POST /1/cards". */
  route: string
  query: URLSearchParams
  headers: IncomingHttpHeaders
  body: string
}

/** A number is a bare status, null no answer ever, a text or a `Response` the answer as it stands; anything else goes as JSON. */
type Route = (request: WebRequest) => unknown

/** A stand-in for a service on the web; what is not among its `routes` gets 404. */
export async function startWebService(routes: Record<string, Route> = {}) {
  const received: WebRequest[] = []
  const server = createServer(async (incoming, response) => {
    const { pathname, searchParams: query } = new URL(incoming.url!, 'http://127.0.0.1')
    const body = Buffer.concat(await incoming.toArray()).toString()
    const request = { route: `${incoming.method} ${pathname}`, query, headers: incoming.headers, body }
    received.push(request)
    const answer = await (routes[request.route] ?? (() => 404))(request)
    if (typeof answer === 'number') response.writeHead(answer).end()
    else if (answer instanceof Response) response.writeHead(answer.status).end(await answer.text())
    else if (answer !== null) response.end(typeof answer === 'string' ? answer : JSON.stringify(answer))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    routes,
    received,
    to: (route: string) => received.filter(request => request.route === route),
    stop() {
      server.close()
      server.closeAllConnections()
    },
  }
}
