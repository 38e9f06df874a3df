import { textOf } from '#main/connections/errorFields.ts'
import { truncateWithEllipsis } from '#main/foundation/cutText.ts'
import type { ItemTexts, Named, TodoistProject, TodoistTarget } from '../../channels.ts'
import { getConfig } from '../../configs.ts'
import { type ActionContext, actionFields, type IntegrationActionResult } from '../../provider.ts'
import { askService, bearer, callApi, serviceUrl } from '../serviceRequests.ts'
import { getValidToken } from '../signIn/grantRefresh.ts'
import { isOffered, oauthClient } from '../signIn/oauthClients.ts'
import { connectedAs, notSignedIn, type TaskService, testWithToken } from '../taskService.ts'
import { itemTitle, mailDescription } from '../texts/mailTexts.ts'

const MAX_DESCRIPTION = 16_000
const MAX_MARKDOWN = 8000
/** The most that Todoist gives at once. */
const MAX_LISTED = 200

const settings = () => getConfig('todoist').settings
const api = <Answer>(path: string, token: string, json?: object) =>
  callApi<Answer>(serviceUrl('todoistApi', `/api/v1/${path}`), bearer(token), json)

export const todoistService: TaskService = {
  name: 'Todoist',
  description: 'Create Todoist tasks from emails.',
  executeAction(value, context) {
    const { projectId, priority } = actionFields(value, 'projectId')
    // A missing priority becomes NaN here, which is falsy, so createTodoistTask falls back to the
    // default priority.
    return createTodoistTask(context, { projectId: textOf(projectId), priority: Number(priority) })
  },
  describeMail: context =>
    mailDescription(context, {
      includeBody: settings().includeBody,
      boldLabels: true,
      markdownLimit: MAX_MARKDOWN,
    }),
  testConnection: async () =>
    testWithToken('Todoist', await getValidToken('todoist'), async token => {
      const user = await api<{ full_name?: string; email?: string }>('user', token)
      return connectedAs(user.full_name || user.email)
    }),
}

export async function createTodoistTask(
  context: ActionContext,
  task: TodoistTarget & ItemTexts,
): Promise<IntegrationActionResult> {
  const token = await getValidToken('todoist')
  const { defaultProjectId, defaultPriority } = settings()
  if (!token) return notSignedIn('Todoist', settings())
  // Ids and priority fall back with ||, so an empty text or 0 also takes the default. The
  // description uses ??, so a caller's empty text is kept and not replaced by the mail's text.
  const fields = {
    content: itemTitle(context, task),
    description: truncateWithEllipsis(
      task.description ?? (await todoistService.describeMail(context)),
      MAX_DESCRIPTION,
    ),
    project_id: task.projectId || defaultProjectId,
    section_id: task.sectionId,
    priority: task.priority || defaultPriority,
    due_date: task.dueDate,
  }
  await api('tasks', token, Object.fromEntries(Object.entries(fields).filter(([, value]) => value)))
  return { success: true }
}

export async function getTodoistProjects(): Promise<TodoistProject[]> {
  return (await list<TodoistProject>('projects?')).map(({ id, name, color }) => ({ id, name, color }))
}

export async function getTodoistSections(projectId: string): Promise<(Named & { projectId: string })[]> {
  const sections = await list<Named>(`sections?project_id=${encodeURIComponent(projectId)}&`)
  return sections.map(({ id, name }) => ({ id, name, projectId }))
}

/**
 * The path must end in ? or &, because the limit is appended as it stands: project 7 gives
 * sections?project_id=7&limit=200.
 */
async function list<Entry>(path: string): Promise<Entry[]> {
  const token = await getValidToken('todoist')
  return token ? (await api<{ results: Entry[] }>(`${path}limit=${MAX_LISTED}`, token)).results : []
}

export async function revokeTodoistToken(token: string): Promise<boolean> {
  // The request below needs the client's id and secret, so without them nothing is sent and the
  // grant counts as not revoked.
  if (!isOffered('todoist')) return false
  const { clientId, clientSecret } = oauthClient('todoist')
  const query = new URLSearchParams({ client_id: clientId, client_secret: clientSecret, access_token: token })
  const { status } = await askService(serviceUrl('todoistApi', `/api/v1/access_tokens?${query}`), {
    method: 'DELETE',
  })
  return status === 200
}
