import type { ServerResponse } from 'node:http'

const CALLBACK_PAGE_CSP = "default-src 'none'; style-src 'unsafe-inline'"

/**
 * Shows the browser a page at the end of a sign-in. Its address holds the authorization code, so
 * nothing may keep or pass it on.
 */
export function sendCallbackPage(response: ServerResponse, page: string, policy = CALLBACK_PAGE_CSP): void {
  response.writeHead(200, {
    'Content-Type': 'text/html; charset=utf-8',
    'Content-Security-Policy': policy,
    'X-Content-Type-Options': 'nosniff',
    'Cache-Control': 'no-store',
    'Referrer-Policy': 'no-referrer',
  })
  response.end(page)
}
