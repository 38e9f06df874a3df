import { createHash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

/**
 * Stands in for the sign-in servers of all providers, whose paths differ: OAuth 2.0 with PKCE where the
 * provider has it, codes that work once, and refresh tokens that rotate where the provider's do.
 */
interface SignInServer {
  /** For `ZV_SIGN_IN_SERVER`. */
  readonly url: string
  /** Who signs in. */
  user: string
  /** Set for a user who refuses: the provider sends the browser back with it, and revokes nothing. */
  refusal: { error: string; error_description?: string } | null
  /** By default a random text; a mail server may want one of its own. */
  newAccessToken(user: string): string
  /** Ends a grant: its refresh tokens, and those that came of them, stop working. */
  revoke(refreshToken: string): void
  /** The form fields of every request for tokens or for their revocation. */
  readonly requests: Record<string, string>[]
  stop(): void
}

interface Grant {
  user: string
  revoked: boolean
}

interface Code {
  grant: Grant
  redirectUri: string
  challenge: string | null
}

class Refusal extends Error {}

export async function startSignInServer(): Promise<SignInServer> {
  const codes = new Map<string, Code>()
  const refreshTokens = new Map<string, Grant>()
  const accessTokens = new Map<string, Grant>()

  /** Returns where the browser goes next. */
  function authorize(fields: URLSearchParams): string {
    const back = new URL(fields.get('redirect_uri')!)
    back.searchParams.set('state', fields.get('state')!)
    if (self.refusal) {
      for (const [name, value] of Object.entries(self.refusal)) back.searchParams.set(name, value)
    } else {
      const code = randomUUID()
      codes.set(code, {
        grant: { user: self.user, revoked: false },
        redirectUri: fields.get('redirect_uri')!,
        challenge: fields.get('code_challenge'),
      })
      back.searchParams.set('code', code)
    }
    return back.href
  }

  function grantOf(form: Record<string, string>, rotates: boolean): Grant {
    if (form.grant_type === 'refresh_token') {
      const grant = refreshTokens.get(form.refresh_token!)
      if (!grant || grant.revoked) throw new Refusal('invalid_grant')
      if (rotates) refreshTokens.delete(form.refresh_token!)
      return grant
    }
    const code = codes.get(form.code!)
    codes.delete(form.code!)
    const verifier = form.code_verifier && createHash('sha256').update(form.code_verifier).digest('base64url')
    if (!code || code.redirectUri !== form.redirect_uri || (code.challenge ?? undefined) !== verifier) {
      throw new Refusal('invalid_grant')
    }
    return code.grant
  }

  function tokensFor(path: string, form: Record<string, string>): object {
    // Google keeps its refresh tokens as they are.
    const rotates = path !== '/token'
    const grant = grantOf(form, rotates)
    const access_token = self.newAccessToken(grant.user)
    accessTokens.set(access_token, grant)
    if (form.grant_type === 'refresh_token' && !rotates) return { access_token, expires_in: 3600 }
    const refresh_token = randomUUID()
    refreshTokens.set(refresh_token, grant)
    return { access_token, refresh_token, expires_in: 3600, scope: form.scope }
  }

  /** Returns the status. */
  function revoke(token: string): number {
    const grant = refreshTokens.get(token) ?? accessTokens.get(token)
    if (!grant || self.refusal) return 400
    grant.revoked = true
    return 200
  }

  const server = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, self.url)
    const answer = (status: number, json: object) => {
      response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(json))
    }
    if (/\/auth(orize)?$/.test(pathname)) {
      response.writeHead(302, { Location: authorize(searchParams) }).end()
    } else if (/\/(token|revoke)$/.test(pathname)) {
      const chunks: Buffer[] = []
      for await (const chunk of request) chunks.push(chunk)
      const form = Object.fromEntries(new URLSearchParams(Buffer.concat(chunks).toString()))
      self.requests.push(form)
      if (form.token) return answer(revoke(form.token), self.refusal ?? {})
      try {
        answer(200, tokensFor(pathname, form))
      } catch (error) {
        answer(400, { error: (error as Error).message })
      }
    } else {
      const grant = accessTokens.get(request.headers.authorization?.replace('Bearer ', '') ?? '')
      if (!grant) return answer(401, { error: 'invalid_token' })
      const { user } = grant
      answer(200, { id: `id of ${user}`, displayName: user, first_name: user, mail: user, email: user })
    }
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  server.unref()

  const self: SignInServer = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    user: 'alice@example.test',
    refusal: null,
    newAccessToken: () => randomUUID(),
    revoke(refreshToken) {
      const grant = refreshTokens.get(refreshToken)
      if (grant) grant.revoked = true
    },
    requests: [],
    stop() {
      server.close()
      server.closeAllConnections()
    },
  }
  return self
}
