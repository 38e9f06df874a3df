import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { opener } from '#platform/opener.ts'
import type { OAuthTokens } from '../channels.ts'
import { readOAuthCallbackBody } from './OAuthCallbackBody.ts'
import { sendCallbackPage } from './OAuthCallbackPage.ts'
import { generatePkcePair, type PkcePair } from './OAuthPkce.ts'
import { generateOAuthState, isExpectedOAuthState } from './OAuthState.ts'

/** What differs between the providers that send the browser back to the loopback address. */
export interface LoopbackProvider {
  redirectHost: 'localhost' | '127.0.0.1'
  redirectPath: string
  authorizeUrl(request: { redirectUri: string; state: string; codeChallenge: string }): URL
  /** Throws when the provider gives no tokens. */
  exchange(request: { code: string; redirectUri: string; codeVerifier: string }): Promise<OAuthTokens>
  /** The failure behind the fields of a callback that carries an error. */
  describeError(fields: URLSearchParams): string
  timeoutMessage: string
  missingCodeMessage: string
  exchangeFailedPage: string
  /** What the browser shows in the end: a text, or a page when it begins with a tag. */
  successPage: string
}

/** Rejects when no listener can be opened; whatever else goes wrong is an answer. */
type SignInOutcome = { ok: true; tokens: OAuthTokens } | { ok: false; error: unknown; browserFailed?: true }

/** Thrown by an exchange whose failure has an answer of its own for the browser. */
export class TokensRefused extends Error {
  override readonly name = 'Error'
  readonly status: number
  readonly page: string

  constructor(message: string, status: number, page: string) {
    super(message)
    this.status = status
    this.page = page
  }
}

const SIGN_IN_TIMEOUT_MS = 180_000

/**
 * Signs the user in with their own browser: a short-lived server on the loopback address takes the
 * provider's redirect, and the code in it is exchanged while the browser waits. `onListening` runs
 * before the browser opens and gets the function that ends the sign-in early.
 */
export async function signInOverLoopback(
  provider: LoopbackProvider,
  onListening?: (end: (error: unknown) => void) => void,
): Promise<SignInOutcome> {
  const server = createServer()
  const port = await listenOnLoopback(server)
  const pkce = generatePkcePair()
  const state = generateOAuthState()
  const redirectUri = `http://${provider.redirectHost}:${port}${provider.redirectPath}`
  const { promise: outcome, resolve: settle } = Promise.withResolvers<SignInOutcome>()
  const fail = (error: unknown) => settle({ ok: false, error })

  const timer = setTimeout(() => fail(new Error(provider.timeoutMessage)), SIGN_IN_TIMEOUT_MS)
  server.on('request', callbackHandler(provider, { redirectUri, state, pkce }, settle))
  onListening?.(fail)
  const { codeChallenge } = pkce
  const url = provider.authorizeUrl({ redirectUri, state, codeChallenge })
  opener.openExternal(url.href).catch((error: unknown) => settle({ ok: false, error, browserFailed: true }))
  try {
    return await outcome
  } finally {
    clearTimeout(timer)
    server.close()
    server.closeAllConnections()
  }
}

async function listenOnLoopback(server: Server): Promise<number> {
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const address = server.address() as AddressInfo | null
  if (!address?.port) throw new Error('Failed to bind local OAuth port')
  return address.port
}

interface SignIn {
  redirectUri: string
  state: string
  pkce: PkcePair
}

/** Requests that don't belong to the sign-in are answered and change nothing; the first that does decides it. */
function callbackHandler(
  provider: LoopbackProvider,
  signIn: SignIn,
  settle: (outcome: SignInOutcome) => void,
): (request: IncomingMessage, response: ServerResponse) => void {
  let isAccepted = false

  const serve = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const url = URL.parse(request.url ?? '/', signIn.redirectUri)
    if (url?.pathname !== provider.redirectPath) return answer(response, 404, 'Not found')
    let fields = url.searchParams
    if (request.method?.toUpperCase() === 'POST') {
      try {
        fields = new URLSearchParams(await readOAuthCallbackBody(request))
      } catch {
        return answer(response, 413, 'Payload too large.')
      }
    }
    if (!isExpectedOAuthState(fields.get('state'), signIn.state)) {
      return answer(response, 400, 'Invalid state.')
    }
    if (isAccepted) return answer(response, 409, 'Already handled.')
    isAccepted = true
    await decide(provider, signIn, fields, response, settle)
  }

  return (request, response) => {
    serve(request, response).catch(async (error: unknown) => {
      await answer(response, 500, 'Internal error')
      settle({ ok: false, error })
    })
  }
}

async function decide(
  provider: LoopbackProvider,
  { redirectUri, pkce }: SignIn,
  fields: URLSearchParams,
  response: ServerResponse,
  settle: (outcome: SignInOutcome) => void,
): Promise<void> {
  const refuse = async (status: number, text: string, error: unknown) => {
    await answer(response, status, text)
    settle({ ok: false, error })
  }
  if (fields.get('error')) {
    const error = new Error(provider.describeError(fields))
    return refuse(400, 'Login failed. You can close this window.', error)
  }
  const code = fields.get('code')
  if (!code) return refuse(400, `${provider.missingCodeMessage}.`, new Error(provider.missingCodeMessage))
  let tokens: OAuthTokens
  try {
    tokens = await provider.exchange({ code, redirectUri, codeVerifier: pkce.codeVerifier })
  } catch (error) {
    const { status, page } =
      error instanceof TokensRefused ? error : { status: 500, page: provider.exchangeFailedPage }
    return refuse(status, page, error)
  }
  await answer(response, 200, provider.successPage)
  settle({ ok: true, tokens })
}

/** Resolves once the browser has it all, or has gone. */
function answer(response: ServerResponse, status: number, text: string): Promise<void> {
  return new Promise(resolve => {
    if (response.writableEnded || response.destroyed) return resolve()
    response.once('close', resolve)
    response.setHeader('Connection', 'close')
    if (text.startsWith('<')) sendCallbackPage(response, text)
    else response.writeHead(status, { 'Content-Type': 'text/plain; charset=utf-8' }).end(text)
  })
}
