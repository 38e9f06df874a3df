/*
 * Starts and ends the connection between the app and a task service, and guards stored data
 * against connections that change in the meantime. authorize runs the browser sign-in, stores the
 * grant under a fresh connectionId and then looks up the account's name where the service has a
 * test for it. disconnect clears the stored grant and then asks the service to void it. The
 * connectionId ties these together: keepWithConnection compares it before and after a slow load to
 * decide whether the result may still be stored.
 */
import { randomUUID } from 'node:crypto'
import { textOf } from '#main/connections/errorFields.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import type { AuthorizeAnswer, DisconnectAnswer, TaskServiceId } from '../../channels.ts'
import { type Grant, getConfig, patchSettings, type StoredSettings } from '../../configs.ts'
import { taskServices } from '../../IntegrationRegistry.ts'
import { revokeAsanaGrant } from '../services/asana.ts'
import { revokeNotionToken } from '../services/notion.ts'
import { revokeTodoistToken } from '../services/todoist.ts'
import { revokeTrelloToken } from '../services/trello.ts'
import { grantOf } from './grantRefresh.ts'
import { oauthClient } from './oauthClients.ts'
import { startOAuthFlow } from './oauthFlow.ts'
import { startTrelloOAuth } from './trelloFlow.ts'

/**
 * An expiry of 0 makes getValidToken hand out the token as it is, without trying a refresh.
 */
const NO_GRANT = { token: '', refreshToken: '', tokenExpiresAt: 0, connectionId: '' }

/** What belongs to one account and goes with it. Options, and whether the integration is on, stay. */
const DISCONNECTED: { [Id in TaskServiceId]: StoredSettings<Id> } = {
  trello: { ...NO_GRANT, memberName: '', defaultBoardId: '', defaultListId: '', cachedBoards: [] },
  todoist: { ...NO_GRANT, userName: '', defaultProjectId: '', cachedProjects: [] },
  asana: {
    ...NO_GRANT,
    userName: '',
    defaultWorkspaceId: '',
    defaultProjectId: '',
    cachedWorkspaces: [],
    cachedProjects: {},
  },
  jira: {
    ...NO_GRANT,
    userName: '',
    cloudId: '',
    cloudName: '',
    defaultProjectId: '',
    defaultIssueTypeId: '',
    cachedSites: [],
    cachedProjects: [],
  },
  notion: { ...NO_GRANT, workspaceName: '', defaultDatabaseId: '', cachedDatabases: [] },
}

export async function authorize(id: TaskServiceId): Promise<AuthorizeAnswer> {
  try {
    // Trello returns a token directly and has no code to exchange, so it has its own flow and
    // brings the member's name along.
    if (id === 'trello') {
      const grant = await startTrelloOAuth()
      storeGrant(id, grant)
      return { ok: true, memberName: grant.memberName }
    }
    const tokens = await startOAuthFlow(oauthClient(id))
    const names = id === 'notion' ? { workspaceName: textOf(tokens.workspace_name) } : {}
    // The grant is stored before the test below, because testConnection works with the stored
    // token.
    storeGrant(id, { ...grantOf(tokens), ...names })
    if (id === 'notion' || id === 'jira') return { ok: true, ...names }
    const test = () => taskServices()[id].testConnection()
    const { userName } = await keepWithConnection(id, test, found => ({ userName: found.userName }))
    return { ok: true, userName }
  } catch (error) {
    return { ok: false, error: errorMessage(error) }
  }
}

function storeGrant(id: TaskServiceId, grant: Partial<Grant>): void {
  const replaced = getConfig(id).settings
  // The order of the spreads matters. The cleared values come first, so a refresh token or default
  // project of the former account does not survive when the new grant lacks one, and the new
  // connectionId comes last to replace the empty one.
  patchSettings(id, { ...DISCONNECTED[id], ...grant, connectionId: randomUUID() })
  // A service may hand out the same token again, and revoking it would then void the grant just
  // stored. The refresh tokens are compared only when the new grant has one, since two missing
  // ones would otherwise count as equal.
  const isSameGrant =
    replaced.token === grant.token || (grant.refreshToken && replaced.refreshToken === grant.refreshToken)
  // Not awaited: the new sign-in does not depend on what becomes of the old grant.
  if (!isSameGrant) void revoke(id, replaced)
}

/** The grant is forgotten first, whatever the service says to its revocation. */
export async function disconnect(id: TaskServiceId): Promise<DisconnectAnswer> {
  try {
    const grant = getConfig(id).settings
    patchSettings(id, DISCONNECTED[id])
    return { ok: true, revoked: await revoke(id, grant) }
  } catch (error) {
    console.error('[integrations:disconnect]', error)
    return { ok: false, revoked: null, error: errorMessage(error) }
  }
}

/** Whether the service confirmed that the grant is void; null when there is none, or no way to revoke it. */
async function revoke(id: TaskServiceId, { token = '', refreshToken = '' }: Partial<Grant>) {
  if (id === 'jira' || (!token && !refreshToken)) return null
  // Asana's grant is revoked through the refresh token, the others through the access token.
  const revocations = {
    trello: () => revokeTrelloToken(token),
    todoist: () => revokeTodoistToken(token),
    asana: () => revokeAsanaGrant(refreshToken),
    notion: () => revokeNotionToken(token),
  }
  return guarded(`[integrations] ${id}: revoking the sign-in failed:`, revocations[id], false)
}

/** Loads something from a service and stores it, unless the connection was ended or replaced meanwhile. */
export async function keepWithConnection<Id extends TaskServiceId, Loaded>(
  id: Id,
  load: () => Promise<Loaded>,
  changesFor: (loaded: Loaded, stored: StoredSettings<Id>) => StoredSettings<Id> | null,
): Promise<Loaded> {
  const before = getConfig<TaskServiceId>(id).settings
  const loaded = await load()
  // The settings are read again after the wait. A disconnect has emptied the token and a new
  // sign-in has changed the connectionId, so either one discards the changes. A mere token refresh
  // leaves the connectionId alone and discards nothing.
  const now = getConfig<TaskServiceId>(id).settings
  const changes =
    now.token && now.connectionId === before.connectionId && changesFor(loaded, getConfig(id).settings)
  if (changes) patchSettings(id, changes)
  // The caller gets what was loaded even when it was not stored.
  return loaded
}
