/*
 * Describes how the app is registered with each OAuth service and trades codes or refresh tokens
 * for access tokens. The sign-in flow builds its authorize address and redirect address from an
 * OAuthClient, then passes the same client to requestTokens; the refresh of a stored grant uses
 * that function too. Differences between services are expressed as optional fields, so the code
 * that uses a client need not ask which service it has. Trello is left out of the table because
 * its sign-in gives a token without an exchange.
 */
import { parsedJson } from '#main/foundation/rowShaping.ts'
import { appEnv } from '#main/security/AppEnvironment.ts'
import type { TaskServiceId } from '../../channels.ts'
import { basicAuthorization } from '../../httpRequest.ts'
import { askService, serviceUrl } from '../serviceRequests.ts'

type OAuthServiceId = Exclude<TaskServiceId, 'trello'>

export interface OAuthClient {
  serviceName: string
  clientId: string
  clientSecret: string
  authorizeUrl: URL
  /**
   * Merged into the authorize query after the standard fields but before the state, so an entry
   * here can replace the former and never the latter.
   */
  authorizeParams?: Record<string, string>
  tokenUrl: URL
  /**
   * When set, the sign-in sends a challenge with the authorize address and the matching verifier
   * with the code.
   */
  pkce?: boolean
  /** The services take only the redirect address that was registered, port included. */
  port: number
  redirectHost?: 'localhost'
  /** The secret goes into a header, not into the form. */
  basicAuth?: boolean
}

/**
 * Each entry is a function, so the environment and the service addresses are read when a client is
 * asked for and not when the module loads.
 */
const CLIENTS: Record<OAuthServiceId, () => OAuthClient> = {
  todoist: () => ({
    serviceName: 'Todoist',
    clientId: appEnv('TODOIST_CLIENT_ID'),
    clientSecret: appEnv('TODOIST_CLIENT_SECRET'),
    authorizeUrl: serviceUrl('todoist', '/oauth/authorize'),
    authorizeParams: { scope: 'data:read_write' },
    tokenUrl: serviceUrl('todoist', '/oauth/access_token'),
    pkce: true,
    port: 17552,
  }),
  asana: () => ({
    serviceName: 'Asana',
    clientId: appEnv('ASANA_CLIENT_ID'),
    clientSecret: appEnv('ASANA_CLIENT_SECRET'),
    authorizeUrl: serviceUrl('asana', '/-/oauth_authorize'),
    tokenUrl: serviceUrl('asana', '/-/oauth_token'),
    pkce: true,
    port: 17549,
  }),
  // The offline_access scope is what makes Atlassian issue a refresh token; without it the
  // connection would end with the first access token.
  jira: () => ({
    serviceName: 'Jira',
    clientId: appEnv('JIRA_CLIENT_ID'),
    clientSecret: appEnv('JIRA_CLIENT_SECRET'),
    authorizeUrl: serviceUrl('atlassianAuth', '/authorize'),
    authorizeParams: {
      audience: serviceUrl('atlassianApi', '/').host,
      prompt: 'consent',
      scope: 'write:jira-work read:jira-user read:jira-work offline_access',
    },
    tokenUrl: serviceUrl('atlassianAuth', '/oauth/token'),
    port: 17550,
  }),
  notion: () => ({
    serviceName: 'Notion',
    clientId: appEnv('NOTION_CLIENT_ID'),
    clientSecret: appEnv('NOTION_CLIENT_SECRET'),
    authorizeUrl: serviceUrl('notion', '/v1/oauth/authorize'),
    authorizeParams: { owner: 'user' },
    tokenUrl: serviceUrl('notion', '/v1/oauth/token'),
    port: 17551,
    redirectHost: 'localhost',
    basicAuth: true,
  }),
}

export const oauthClient = (id: OAuthServiceId): OAuthClient => CLIENTS[id]()

/** Whether this build has a registration with the service. */
export function isOffered(id: TaskServiceId): boolean {
  if (id === 'trello') return appEnv('TRELLO_API_KEY') !== ''
  // Both values are needed, since requestTokens sends the secret either in the form or in the
  // header.
  const { clientId, clientSecret } = oauthClient(id)
  return clientId !== '' && clientSecret !== ''
}

export interface Tokens {
  access_token: string
  /**
   * Absent when the service keeps the former refresh token valid. grantOf then leaves the key out,
   * so a refresh does not overwrite the stored one.
   */
  refresh_token?: string
  /**
   * In seconds from now: 3600 is stored as an expiry 3,600,000 ms ahead.
   */
  expires_in?: number
  /** Only Notion tells it. */
  workspace_name?: string
}

/** Throws the service's reason when it gives no access token. */
export async function requestTokens(client: OAuthClient, grant: Record<string, string>): Promise<Tokens> {
  const { clientId, clientSecret, basicAuth } = client
  const form = { ...grant, client_id: clientId, ...(!basicAuth && { client_secret: clientSecret }) }
  // Serves both kinds of grant. Only a sign-in carries a code, so its presence picks the timeout
  // message.
  const { status, body } = await askService(client.tokenUrl, {
    headers: {
      'Content-Type': 'application/x-www-form-urlencoded',
      ...(basicAuth && { Authorization: basicAuthorization(clientId, clientSecret) }),
    },
    body: new URLSearchParams(form).toString(),
    timeoutMessage: grant.code ? 'Token exchange timed out' : 'Token refresh timed out',
  })
  // An answer that cannot be read may still hold tokens, so none of it enters a message.
  const answer = parsedJson(body) as (Tokens & { error?: string; error_description?: string }) | undefined
  // Valid JSON can also be null, a number or a text, and none of these has fields to read.
  if (!answer || typeof answer !== 'object') throw new Error('Failed to parse token response')
  // The body decides, not the HTTP status, so an error field fails the request even with status
  // 200. The message prefers the description, then the error code, then the bare status.
  if (answer.error || !answer.access_token)
    throw new Error(answer.error_description || answer.error || `No access token received (${status})`)
  return answer
}
