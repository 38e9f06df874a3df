/*
 * Signs in to Trello with a local page that reads the token in the browser and posts it back to
 * the app. The browser first loads the callback page, whose script then posts either the token or
 * a cancellation to the same local server. Every accepted request must carry the state made at the
 * start, and the first accepted post decides the outcome. A token is checked for its shape and
 * then tried out by asking for the member's name, which is stored with it.
 */
import { createHash } from 'node:crypto'
import type { ServerResponse } from 'node:http'
import { readOAuthCallbackBody } from '#main/accounts/oauth/OAuthCallbackBody.ts'
import { sendCallbackPage } from '#main/accounts/oauth/OAuthCallbackPage.ts'
import { generateOAuthState, isExpectedOAuthState } from '#main/accounts/oauth/OAuthState.ts'
import { fieldsOf, textOf } from '#main/connections/errorFields.ts'
import { isRecord } from '#main/foundation/isRecord.ts'
import { parsedJson } from '#main/foundation/rowShaping.ts'
import { appEnv } from '#main/security/AppEnvironment.ts'
import { ServiceRefusal, serviceUrl } from '../serviceRequests.ts'
import { fetchMemberName } from '../services/trello.ts'
import {
  answerText,
  callbackHtml,
  callbackView,
  RETURN_TO_APP,
  type Visit,
  waitForBrowser,
} from './loopback.ts'

/**
 * Trello puts the token into the fragment of the return address, which a browser sends to no
 * server, so a page of ours reads it and posts it back. No other site can plant a token: it lacks
 * the state, and its JSON would need a preflight, which is never granted.
 */

/** Trello checks the return address, port included, against the app's registration. */
const CALLBACK_PORT = 48372
/**
 * Tests only the shape, 32 to 256 letters and digits, so anything else is refused before a request
 * is made with it.
 */
const TOKEN_PATTERN = /^[A-Za-z0-9]{32,256}$/

/**
 * State and token are read before replaceState removes them from the address bar and the history
 * entry. The text is hashed for the page's content policy, so it must go into the page exactly as
 * it stands here.
 */
const PAGE_SCRIPT = `
const state = new URLSearchParams(location.search).get('state') ?? ''
const fragment = new URLSearchParams(location.hash.slice(1))
const token = fragment.get('token')
history.replaceState(null, '', location.pathname)
const show = id => document.querySelectorAll('main').forEach(view => { view.hidden = view.id !== id })
const post = (path, body) =>
  fetch(path, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) })
if (!token || fragment.has('error')) {
  show('cancelled')
  post('/trello/cancelled', { state }).catch(() => {})
} else {
  post('/trello/token', { state, token })
    .then(async answer => show(answer.status === 409 ? 'handled' : (await answer.json()).ok ? 'connected' : 'failed'))
    .catch(() => show('failed'))
}`

/**
 * memberName is missing when Trello could not be asked for it, which does not stop the sign-in.
 */
interface TrelloGrant {
  token: string
  memberName?: string
}

export async function startTrelloOAuth(): Promise<TrelloGrant> {
  const state = generateOAuthState()
  const key = encodeURIComponent(appEnv('TRELLO_API_KEY'))
  // The return address is encoded as a whole, so its own ? and = don't mix with the outer query.
  // The state travels inside it and comes back in the query of the callback.
  const returnUrl = encodeURIComponent(`http://127.0.0.1:${CALLBACK_PORT}/trello/callback?state=${state}`)
  const query = `key=${key}&name=Pendravell&scope=read,write&expiration=never&callback_method=fragment&return_url=${returnUrl}`
  try {
    return await waitForBrowser(CALLBACK_PORT, serviceUrl('trello', `/1/authorize?${query}`), server(state))
  } catch (error) {
    // waitForBrowser has already ended an earlier sign-in of this app on the port, so what remains
    // is a port held by something else. Other errors pass through unchanged.
    if (fieldsOf(error).code !== 'EADDRINUSE') throw error
    throw new Error(
      'Trello callback port is already in use. Please close any other authorization windows and try again.',
    )
  }
}

function server(state: string): (visit: Visit<TrelloGrant>) => Promise<void> {
  // Lives as long as one sign-in and is shared by all its requests.
  let isUsed = false
  return async ({ url, request, response, finishWith }) => {
    const route = `${request.method} ${url.pathname}`
    // Loading the page uses nothing up, so it can be loaded again; only a post settles the
    // sign-in.
    if (route === 'GET /trello/callback') {
      const isOurs = isExpectedOAuthState(url.searchParams.get('state'), state)
      return isOurs ? sendPage(response) : answerText(response, 400, 'Invalid state.')
    }
    if (route !== 'POST /trello/token' && route !== 'POST /trello/cancelled')
      return answerText(response, 404, 'Not found')

    // This test is what makes the preflight necessary: a form or plain text post from another site
    // needs none and gets 415 here. A charset may follow, as in application/json; charset=utf-8,
    // but application/jsonp does not match.
    if (!/^\s*application\/json\s*(;|$)/i.test(request.headers['content-type'] ?? ''))
      return answerJson(response, 415, 'Unsupported content type.')
    const text = await readOAuthCallbackBody(request).catch(() => null)
    if (text === null) return answerJson(response, 413, 'Payload too large.')
    const body = parsedJson(text)
    if (!isRecord(body)) return answerJson(response, 400, 'Invalid request.')
    if (!isExpectedOAuthState(textOf(body.state), state)) return answerJson(response, 400, 'Invalid state.')
    // Checked after the state, so that a foreign request learns nothing about the progress of the
    // sign-in.
    if (isUsed) return answerJson(response, 409, 'Already handled.')
    // Set before the name is fetched. A second post that arrives during that wait gets 409, which
    // the page shows as already handled.
    isUsed = true

    // The caller gets the full reason, the page only the shorter text. The status stays 200, since
    // the page tells success from failure by the ok field. A cancellation passes no text, and its
    // page does not read the answer.
    const fail = (reason: string, shown?: string) => {
      finishWith(Promise.reject(new Error(reason)))
      answerJson(response, 200, shown)
    }
    if (route === 'POST /trello/cancelled') return fail('Authorization cancelled by user')
    const token = textOf(body.token)
    if (!TOKEN_PATTERN.test(token))
      return fail('No valid token received from Trello', 'No valid token received.')
    let memberName: string | undefined
    try {
      memberName = await fetchMemberName(token)
    } catch (error) {
      // Only a definite refusal fails the sign-in; a busy or unreachable Trello says nothing about the token.
      const status = error instanceof ServiceRefusal ? error.status : 0
      // A 401 ends the sign-in. A 429, a 503 or an error without a status, counted as 0, lets it
      // go on without a name.
      if (status >= 400 && status < 500 && status !== 429)
        return fail(`Trello rejected the token (${status})`, 'Trello rejected the token.')
    }
    finishWith(Promise.resolve({ token, memberName }))
    answerJson(response, 200)
  }
}

function answerJson(response: ServerResponse, status: number, error?: string): void {
  response.writeHead(status, {
    'Content-Type': 'application/json',
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
    Connection: 'close',
  })
  // JSON.stringify leaves out an undefined error, so success is just ok with the value true.
  response.end(JSON.stringify({ ok: !error, error }))
}

/**
 * All views are in the page from the start, and the script shows one by its id. The first has no
 * id, so it disappears as soon as any other is shown.
 */
function sendPage(response: ServerResponse): void {
  const body = [
    callbackView('Connecting...', 'Please wait while we finish connecting to Trello.'),
    callbackView('Trello connected!', RETURN_TO_APP, 'id="connected" hidden'),
    callbackView('Authorization cancelled', 'You can close this window.', 'id="cancelled" hidden'),
    callbackView(
      'Connection failed',
      'Please return to Pendravell and try again.',
      'id="failed" class="failed" hidden',
    ),
    callbackView('Already handled', RETURN_TO_APP, 'id="handled" hidden'),
    `<script>${PAGE_SCRIPT}</script>`,
  ]
  // Nothing is allowed but what the page needs: the one script, by the hash of its text, the
  // inline style from callbackHtml, and requests back to the same local server.
  const policy = [
    "default-src 'none'",
    `script-src 'sha256-${createHash('sha256').update(PAGE_SCRIPT).digest('base64')}'`,
    "style-src 'unsafe-inline'",
    "connect-src 'self'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ]
  sendCallbackPage(response, callbackHtml('Trello', body.join('\n')), policy.join('; '))
}
