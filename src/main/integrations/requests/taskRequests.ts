/*
 * Carries the requests of the task services: signing in and out, loading the choices for a form,
 * and creating a task from a mail. Loaded lists pass through orNone, many of them by way of
 * keepWithConnection with a callback that names what to cache. Created items pass through sendTo,
 * which first has buildMinimalContext turn the sent mail into the context that the services
 * expect, fetching its body if needed. Both paths turn a failure into an answer.
 */
import { fetchMailBodyOnDemand } from '#main/bodies/fetch/missingBodies.ts'
import { answerOrFailure, guarded } from '#main/foundation/failures.ts'
import { contentBodyOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { mailBodySearchText } from '#main/mime/text/mailSearchText.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type { CreateAnswer, SentMail } from '../channels.ts'
import { getConfig } from '../configs.ts'
import { isTaskServiceId, taskServices } from '../IntegrationRegistry.ts'
import { type ActionContext, contextOf } from '../provider.ts'
import {
  createAsanaTask,
  getAsanaProjects,
  getAsanaSections,
  getAsanaWorkspaces,
} from '../tasks/services/asana.ts'
import { createJiraIssue, getJiraIssueTypes, getJiraProjects, getJiraSites } from '../tasks/services/jira.ts'
import { createNotionPage, getNotionDatabases } from '../tasks/services/notion.ts'
import { createTodoistTask, getTodoistProjects, getTodoistSections } from '../tasks/services/todoist.ts'
import { createTrelloCard, getTrelloBoards, getTrelloLists } from '../tasks/services/trello.ts'
import { authorize, disconnect, keepWithConnection } from '../tasks/signIn/connections.ts'

/**
 * Trello has a disconnect channel of its own, so the general one refuses it. Asana's projects are
 * cached per workspace, and only while that workspace is among the cached ones; otherwise the
 * callback gives null in place of a cache entry.
 */
export const taskRequests = {
  'integrations:disconnect': (_event, id) =>
    isTaskServiceId(id) && String(id) !== 'trello'
      ? disconnect(id)
      : { ok: false, revoked: null, error: 'Unknown integration' },
  'integrations:mail-description': (_event, id, mail) =>
    guarded(
      '[integrations:mail-description]',
      async () => ({
        ok: true as const,
        description: await taskServices()[id].describeMail(await buildMinimalContext(mail)),
      }),
      { ok: false as const },
    ),

  'integrations:trello:authorize': () => authorize('trello'),
  'integrations:trello:disconnect': async () => {
    // When "revoked" is null, the answer falls back to "ok": { ok: true, revoked: null } becomes
    // revoked true. A false stays false, because ?? replaces only null and undefined.
    const answer = await disconnect('trello')
    return { ...answer, revoked: answer.revoked ?? answer.ok }
  },
  'integrations:trello:boards': () =>
    orNone(keepWithConnection('trello', getTrelloBoards, cachedBoards => ({ cachedBoards }))),
  'integrations:trello:lists': (_event, boardId) => orNone(getTrelloLists(boardId)),
  'integrations:trello:create-card': (_event, card) =>
    sendTo(card, context =>
      createTrelloCard(context, { ...card, title: card.cardTitle, description: card.cardDescription }),
    ),

  'integrations:todoist:authorize': () => authorize('todoist'),
  'integrations:todoist:projects': () =>
    orNone(keepWithConnection('todoist', getTodoistProjects, cachedProjects => ({ cachedProjects }))),
  'integrations:todoist:sections': (_event, projectId) => orNone(getTodoistSections(projectId)),
  'integrations:todoist:create-task': (_event, task) => sendTo(task, createTodoistTask),

  'integrations:asana:authorize': () => authorize('asana'),
  'integrations:asana:workspaces': () =>
    orNone(keepWithConnection('asana', getAsanaWorkspaces, cachedWorkspaces => ({ cachedWorkspaces }))),
  'integrations:asana:projects': (_event, workspaceGid) =>
    orNone(
      keepWithConnection(
        'asana',
        () => getAsanaProjects(workspaceGid),
        (projects, { cachedWorkspaces, cachedProjects }) =>
          cachedWorkspaces?.some(({ gid }) => gid === workspaceGid)
            ? { cachedProjects: { ...cachedProjects, [workspaceGid]: projects } }
            : null,
      ),
    ),
  'integrations:asana:sections': (_event, projectGid) => orNone(getAsanaSections(projectGid)),
  'integrations:asana:create-task': (_event, task) => sendTo(task, createAsanaTask),

  'integrations:jira:authorize': () => authorize('jira'),
  'integrations:jira:sites': () =>
    orNone(keepWithConnection('jira', getJiraSites, cachedSites => ({ cachedSites }))),
  'integrations:jira:projects': () => {
    // The site is noted before the loading starts. If the user changes from site A to site B
    // meanwhile, cloudId no longer equals it, and the projects of A are not cached under B.
    const site = getConfig('jira').settings.cloudId
    return orNone(
      keepWithConnection('jira', getJiraProjects, (cachedProjects, { cloudId }) =>
        cloudId === site ? { cachedProjects } : null,
      ),
    )
  },
  'integrations:jira:issue-types': (_event, projectId) => orNone(getJiraIssueTypes(projectId)),
  'integrations:jira:create-issue': (_event, issue) => sendTo(issue, createJiraIssue),

  'integrations:notion:authorize': () => authorize('notion'),
  'integrations:notion:databases': () =>
    orNone(keepWithConnection('notion', getNotionDatabases, cachedDatabases => ({ cachedDatabases }))),
  'integrations:notion:create-page': (_event, page) => sendTo(page, createNotionPage),
} satisfies Handlers

/**
 * The page gets an empty list on failure, so it cannot tell that from a service that has no
 * entries.
 */
function orNone<Entry>(loading: Promise<Entry[]>): Promise<Entry[]> {
  return guarded('[integrations] Loading the choices failed:', () => loading, [])
}

/**
 * The item goes to the service twice: as the mail behind the context, and whole, with the fields
 * that only this service knows.
 */
function sendTo<Item extends SentMail>(
  item: Item,
  create: (context: ActionContext, item: Item) => Promise<CreateAnswer>,
): Promise<CreateAnswer> {
  // The context is built inside the callback, so an error there also becomes an answer and does
  // not reject the request.
  return answerOrFailure('[integrations] Sending a mail failed:', async () =>
    create(await buildMinimalContext(item), item),
  )
}

/**
 * Fills each gap a page may leave. A mailPid of 0 stands for a mail without one, and a missing or
 * zero date becomes the present time.
 */
async function buildMinimalContext(mail: SentMail): Promise<ActionContext> {
  // Awaited first, because both contextOf and the getter below work on this same body.
  const bodyHtml = await ensuredBodyHtml(mail)
  const context = contextOf({
    mailPid: mail.mailPid ?? 0,
    subject: mail.subject ?? '',
    from: mail.from ?? [],
    to: mail.to ?? [],
    bodyHtml,
    preview: mail.preview ?? '',
    date: mail.date || Date.now(),
  })
  // The getter must come after the spread to take the place of any bodyText in it. Copying the
  // returned object with another spread would run the getter at once and lose the delay.
  return {
    ...context,
    // Of a long mail it takes a while, and few descriptions need it.
    get bodyText() {
      // Nothing is remembered: without a sent text, each read searches the body again. An empty
      // text counts as missing.
      return mail.bodyText || mailBodySearchText(bodyHtml)
    },
  }
}

/** A body that cannot be fetched does not stop the action: subject and sender still go. */
async function ensuredBodyHtml({ bodyHtml, mailPid }: SentMail): Promise<string> {
  const shown = contentBodyOf(bodyHtml)
  // A body of blanks counts as none. Without a mailPid there is nothing to fetch by, so even an
  // empty body is returned as it is.
  if (shown.trim() || !mailPid) return shown
  const fetched = await guarded('[integrations] Fetching the body failed:', () =>
    fetchMailBodyOnDemand(mailPid),
  )
  // The fetched body goes through the same filter as the sent one. If the fetch gave nothing, the
  // filter gets undefined.
  return contentBodyOf(fetched?.mail_body)
}
