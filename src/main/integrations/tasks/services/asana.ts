/*
 * Creates Asana tasks from mails, lists the workspaces, projects and sections to choose from, and
 * revokes a grant. A rule enters through `executeAction`, which reads its target and calls
 * `createAsanaTask`; direct callers can also give texts, a due date and a section. Creating and
 * listing get a token from `getValidToken` first and send JSON through `api`, while the PDF goes
 * through `uploadPdf`. The section and the PDF need the id of the finished task, so they follow
 * it, each under its own guard.
 */
import { textOf } from '#main/connections/errorFields.ts'
import { truncateWithEllipsis } from '#main/foundation/cutText.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { AsanaEntry, AsanaTarget, ItemTexts } from '../../channels.ts'
import { getConfig } from '../../configs.ts'
import { type ActionContext, actionFields, type IntegrationActionResult, notSetUp } from '../../provider.ts'
import { askService, bearer, callApi, serviceUrl, uploadPdf } from '../serviceRequests.ts'
import { getValidToken } from '../signIn/grantRefresh.ts'
import { isOffered, oauthClient } from '../signIn/oauthClients.ts'
import { connectedAs, notSignedIn, type TaskService, testWithToken } from '../taskService.ts'
import { generateEmailPdf } from '../texts/mailPdf.ts'
import { itemTitle, mailDescription } from '../texts/mailTexts.ts'

/**
 * The markdown limit is for a description made from the mail; the limit for notes then holds for
 * the whole text, also for one that the caller gives.
 */
const MAX_NOTES = 25_000
const MAX_MARKDOWN = 10_000

const settings = () => getConfig('asana').settings
const apiUrl = (path: string) => serviceUrl('asana', `/api/1.0/${path}`)

/** Asana wraps what is sent and what it answers in `data`. */
async function api<Answer>(path: string, token: string, data?: object): Promise<Answer> {
  // Without `data` the last argument is undefined and `callApi` sends a GET; with it, a POST.
  return (await callApi<{ data: Answer }>(apiUrl(path), bearer(token), data && { data })).data
}

export const asanaService: TaskService = {
  name: 'Asana',
  description: 'Create Asana tasks from emails.',
  executeAction(value, context) {
    const { projectGid, workspaceGid } = actionFields(value, 'projectGid')
    return createAsanaTask(context, { projectGid: textOf(projectGid), workspaceGid: textOf(workspaceGid) })
  },
  describeMail: context =>
    mailDescription(context, { includeBody: settings().includeBody, markdownLimit: MAX_MARKDOWN }),
  testConnection: async () =>
    testWithToken('Asana', await getValidToken('asana'), async token => {
      const user = await api<{ name?: string; email?: string }>('users/me?opt_fields=name,email', token)
      return connectedAs(user.name || user.email)
    }),
}

export async function createAsanaTask(
  context: ActionContext,
  task: AsanaTarget & ItemTexts,
): Promise<IntegrationActionResult> {
  const token = await getValidToken('asana')
  if (!token) return notSignedIn('Asana', settings())
  const { defaultWorkspaceId, defaultProjectId, attachPdf } = settings()
  const workspace = task.workspaceGid || defaultWorkspaceId
  if (!workspace) return notSetUp('No Asana workspace specified')
  // The default project lies in the default workspace; Asana would refuse it for another.
  const fitsWorkspace = !defaultWorkspaceId || workspace === defaultWorkspaceId
  // With the default workspace `1` and default project `7`, a task for workspace `2` gets no
  // project unless it names one. If no default workspace is set, the default project is used for
  // any workspace.
  const project = task.projectGid || (fitsWorkspace && defaultProjectId)
  const name = itemTitle(context, task)
  // The mail is described only if the caller gives no description at all; an empty one stands.
  // Fields that end as undefined are dropped from the JSON, so Asana never gets an empty text or
  // date for them.
  const created = await api<AsanaEntry | undefined>('tasks', token, {
    name,
    workspace,
    notes:
      truncateWithEllipsis(task.description ?? (await asanaService.describeMail(context)), MAX_NOTES) ||
      undefined,
    projects: project ? [project] : undefined,
    due_on: task.dueDate || undefined,
  })

  const gid = created?.gid
  // Without an id in the answer both extras are skipped, and the action still counts as a success.
  if (gid && task.sectionGid) {
    const path = `sections/${encodeURIComponent(task.sectionGid)}/addTask`
    await guarded('[asana] Failed to add task to section:', () => api(path, token, { task: gid }))
  }
  if (gid && attachPdf) {
    // The PDF is made inside the guard too, so that a failure in making it is handled like one in
    // sending it.
    await guarded('[asana] PDF attachment failed (task was still created):', async () => {
      const url = apiUrl(`tasks/${encodeURIComponent(gid)}/attachments`)
      await uploadPdf(url, bearer(token), await generateEmailPdf(context, name))
    })
  }
  return { success: true }
}

export const getAsanaWorkspaces = () => list('workspaces?opt_fields=name')

export const getAsanaProjects = (workspaceGid: string) =>
  list(`workspaces/${encodeURIComponent(workspaceGid)}/projects?opt_fields=name&limit=100`)

export const getAsanaSections = (projectGid: string) =>
  list(`projects/${encodeURIComponent(projectGid)}/sections?opt_fields=name`)

/**
 * Without a token the list is empty and nothing is asked; a refusal by Asana is thrown by
 * `callApi`.
 */
async function list(path: string): Promise<AsanaEntry[]> {
  const token = await getValidToken('asana')
  return token ? (await api<AsanaEntry[]>(path, token)).map(({ gid, name }) => ({ gid, name })) : []
}

/** Ends every access token that came from the refresh token; an access token alone cannot be revoked. */
export async function revokeAsanaGrant(refreshToken: string): Promise<boolean> {
  // With no refresh token, or with Asana not on offer, nothing is sent and the grant counts as not
  // revoked.
  if (!refreshToken || !isOffered('asana')) return false
  const { clientId, clientSecret } = oauthClient('asana')
  // `askService` hands back a refusal as an answer, where `callApi` would throw, so the status is
  // checked below. The body is a form and not JSON, as the header has to say.
  const { status } = await askService(serviceUrl('asana', '/-/oauth_revoke'), {
    headers: { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json' },
    body: new URLSearchParams({
      client_id: clientId,
      client_secret: clientSecret,
      token: refreshToken,
    }).toString(),
  })
  return status === 200
}
