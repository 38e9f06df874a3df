/*
 * Describes what pages and the main process say to each other about integrations: the settings a
 * page may see, the mail and target it sends, and the answers it gets. `IntegrationRequests` ties
 * these shapes to channel names, and `IntegrationEvents` holds what is announced unasked. There is
 * no runtime code here, so handlers still have to check what a page really sends. The ids and
 * `VisibleSettings` also shape the stored configuration, so a change here reaches the database
 * code too.
 */
import type {
  CalDAVAccountView,
  CalDAVAuthMethod,
  CalDAVDiscovery,
  CalDAVPending,
  CalDAVQueueStatus,
  StoreInvitationAnswer,
  StoreInvitationRequest,
} from '#main/calendar/channels.ts'

/**
 * The registry's tables are records over these ids, so a new one does not compile until a service
 * is entered there.
 */
export type TaskServiceId = 'trello' | 'todoist' | 'asana' | 'jira' | 'notion'
export type IntegrationId = TaskServiceId | 'webhooks' | 'caldav' | 'script_runner'

export interface Named {
  id: string
  name: string
}
/**
 * Kept apart from `Named` because its key is `gid`; code that looks for `id` finds nothing here.
 */
export interface AsanaEntry {
  gid: string
  name: string
}
export type TrelloBoard = Named & { lists: Named[] }
export type TodoistProject = Named & { color: string }
export type JiraSite = Named & { url: string }
/**
 * The literal `false` makes the compiler refuse an issue type that is known to be a subtask, so a
 * list must be filtered before it fits.
 */
export type JiraIssueType = Named & { subtask: false }
export type JiraProject = Named & { key: string; issueTypes: JiraIssueType[] }
/**
 * Has `title` in place of `name`, so it cannot be passed where a `Named` is wanted.
 */
export interface NotionDatabase {
  id: string
  title: string
  icon?: string
}

export interface WebhookEndpoint {
  id: string
  name: string
  url: string
  method?: 'POST' | 'PUT'
  headers?: Record<string, string>
  /** The key of the signature; without one requests go unsigned. */
  secret?: string
  payloadTemplate?: string
  timeoutMs?: number
  retryCount?: number
  /**
   * Belongs to this endpoint alone. The integration has its own flag in its row, which
   * `executeAction` checks before the provider is called.
   */
  enabled?: boolean
}

export interface UserScript {
  id: string
  name: string
  /** The path of a program; it is not looked up on the search path. */
  command: string
  args?: string[]
  workingDirectory?: string
  timeoutMs?: number
  passEmailData?: 'none' | 'env' | 'stdin_json'
  /**
   * `switchScriptsOff` clears only the flag of the whole integration and leaves this one as
   * stored, so the user's choice for each script outlasts it.
   */
  enabled?: boolean
}

/** What a page sees of each integration's settings; any of it may be missing. */
export interface VisibleSettings {
  /**
   * Webhooks and scripts are stored in the same shape as a page sees, so a field added to either
   * also becomes part of the stored settings.
   */
  webhooks: { endpoints: WebhookEndpoint[] }
  /**
   * The stored side uses `CalDAVAccount` instead, so an account has to be converted before it goes
   * to a page.
   */
  caldav: { accounts: CalDAVAccountView[] }
  script_runner: { securityAcknowledged: boolean; scripts: UserScript[] }
  /**
   * For task services the stored settings are these fields plus a `Grant` with the tokens. Whoever
   * builds a view must take the tokens out by hand: TypeScript accepts an object variable that has
   * more fields than its target type.
   */
  trello: {
    memberName: string
    defaultBoardId: string
    defaultListId: string
    attachPdf: boolean
    descriptionFormat: 'markdown' | 'plain'
    cachedBoards: TrelloBoard[]
  }
  todoist: {
    userName: string
    defaultProjectId: string
    defaultPriority: number
    includeBody: boolean
    cachedProjects: TodoistProject[]
  }
  asana: {
    userName: string
    defaultWorkspaceId: string
    defaultProjectId: string
    includeBody: boolean
    attachPdf: boolean
    cachedWorkspaces: AsanaEntry[]
    /** By workspace. */
    cachedProjects: Record<string, AsanaEntry[]>
  }
  jira: {
    userName: string
    cloudId: string
    cloudName: string
    defaultProjectId: string
    defaultIssueTypeId: string
    includeBody: boolean
    attachPdf: boolean
    cachedSites: JiraSite[]
    cachedProjects: JiraProject[]
  }
  notion: {
    workspaceName: string
    defaultDatabaseId: string
    includeBody: boolean
    cachedDatabases: NotionDatabase[]
  }
}

/**
 * With a single id, as in `IntegrationView<'jira'>`, the settings are those of that integration.
 * With the default, checking `id` does not narrow `settings`, because the two are separate unions.
 */
export interface IntegrationView<Id extends IntegrationId = IntegrationId> {
  id: Id
  name: string
  description: string
  enabled: boolean
  updatedAt: number
  settings: Partial<VisibleSettings[Id]>
  /** For a task service: it holds a sign-in. */
  connected?: boolean
  /** For a task service: this build has a registration with it. */
  offered?: boolean
}

/** An entry that lacks something; its stored version, if any, was kept. */
export interface UnsavedEntry {
  /**
   * An entry with an empty id matches nothing stored, so `storableEntries` reports it and keeps no
   * older version in its place.
   */
  id: string
  /**
   * The names of the checks that the entry failed: `{ name: true, url: false }` gives `['name']`.
   * An entry with problems that equals its stored version is not reported at all.
   */
  problems: string[]
}

/**
 * Success does not mean that everything was stored: look at `unsaved` as well, which lists the
 * entries that were held back.
 */
export type SaveAnswer =
  | { success: true; unsaved?: UnsavedEntry[] }
  | { success: false; error?: string; errors?: string[]; switchedOff?: true }

export interface TestResult {
  success: boolean
  message: string
}

/**
 * Which name comes along depends on the service; the three match the name fields in
 * `VisibleSettings`.
 */
export type AuthorizeAnswer =
  { ok: true; userName?: string; memberName?: string; workspaceName?: string } | { ok: false; error: string }

/** `revoked` is null where there was nothing to revoke, or no way to. */
export interface DisconnectAnswer {
  ok: boolean
  revoked: boolean | null
  error?: string
}

/**
 * Either part may be missing or null, so a reader needs a fallback for both.
 */
export interface MailAddress {
  name?: string | null
  address?: string | null
}

/** The open mail, as a page hands it over. */
export interface SentMail {
  mailPid?: number
  subject?: string | null
  from?: MailAddress[]
  to?: MailAddress[]
  bodyHtml?: string | null
  bodyText?: string
  preview?: string | null
  date?: number
}

/** What the user wrote in the dialog. An empty description counts; a missing one is built from the mail. */
export interface ItemTexts {
  title?: string
  description?: string | null
}

/**
 * Names a list without its board, although the settings keep a default for each.
 */
export interface TrelloTarget {
  listId?: string
  attachPdf?: boolean
}
export interface TodoistTarget {
  projectId?: string
  priority?: number
  sectionId?: string
  dueDate?: string
}
export interface AsanaTarget {
  workspaceGid?: string
  projectGid?: string
  sectionGid?: string
  dueDate?: string
}
/**
 * The site is not part of the target; its `cloudId` is kept in the settings.
 */
export interface JiraTarget {
  projectId?: string
  issueTypeId?: string
}
export interface NotionTarget {
  databaseId?: string
}

/**
 * Narrower than `IntegrationActionResult`: a page learns neither the failure scope nor whether the
 * mail went unsent.
 */
export interface CreateAnswer {
  success: boolean
  error?: string
}

/** An empty password stands for the stored one. */
type CalDAVForm = [
  accountId: string,
  serverUrl: string,
  username: string,
  password: string,
  authMethod: CalDAVAuthMethod,
]

type Switchable = Named & { enabled: boolean }

/**
 * Each key is a channel, its parameters what the page sends, and its return type the settled
 * answer. A handler gets the event as an extra first argument and may return a promise.
 * `CalDAVForm` is spread into positional arguments, the first four of them plain strings, so two
 * in the wrong order still compile.
 */
export interface IntegrationRequests {
  'integrations:list': () => IntegrationView[]
  'integrations:get': (id: IntegrationId) => IntegrationView | null
  'integrations:save': (id: IntegrationId, enabled: boolean, settings: object) => SaveAnswer
  'integrations:test': (id: IntegrationId, settings?: object) => TestResult
  'integrations:disconnect': (id: Exclude<TaskServiceId, 'trello'>) => DisconnectAnswer
  'integrations:mail-description': (
    id: TaskServiceId,
    mail: SentMail,
  ) => { ok: true; description: string } | { ok: false }

  'integrations:webhooks:list-endpoints': () => Switchable[]
  'integrations:webhooks:test-endpoint': (endpoint: WebhookEndpoint) => TestResult

  'integrations:scripts:list': () => Switchable[]
  'integrations:scripts:enable': () => { success: boolean; enabled: boolean }
  'integrations:scripts:test': (script: UserScript) => TestResult

  'integrations:caldav:discover': (...form: CalDAVForm) => CalDAVDiscovery
  'integrations:caldav:test': (...form: CalDAVForm) => TestResult
  'integrations:caldav:list-calendars': () => {
    /**
     * The handler joins the calendars of all accounts into one flat list, so each carries the
     * account it belongs to.
     */
    id: string
    displayName: string
    color: string
    accountId: string
    accountName: string
  }[]
  'integrations:caldav:queue-status': () => CalDAVQueueStatus[]
  'integrations:caldav:pending-for-event': (uid: string) => CalDAVPending
  'integrations:caldav:invitation-target': () => { available: boolean; calendars: string[] }
  'integrations:caldav:add-invitation': (request: StoreInvitationRequest) => StoreInvitationAnswer
  'integrations:caldav:remove-invitation': (request: StoreInvitationRequest) => StoreInvitationAnswer
  'integrations:caldav:queue-retry': (accountId?: string) => CalDAVQueueStatus[]
  'integrations:caldav:queue-discard': (accountId: string) => { success: boolean; discarded: number }

  'integrations:trello:authorize': () => AuthorizeAnswer
  'integrations:trello:disconnect': () => DisconnectAnswer
  'integrations:trello:boards': () => TrelloBoard[]
  'integrations:trello:lists': (boardId: string) => Named[]
  'integrations:trello:create-card': (
    card: SentMail & TrelloTarget & { cardTitle?: string; cardDescription?: string | null },
  ) => CreateAnswer

  'integrations:todoist:authorize': () => AuthorizeAnswer
  'integrations:todoist:projects': () => TodoistProject[]
  'integrations:todoist:sections': (projectId: string) => (Named & { projectId: string })[]
  'integrations:todoist:create-task': (task: SentMail & TodoistTarget & ItemTexts) => CreateAnswer

  'integrations:asana:authorize': () => AuthorizeAnswer
  'integrations:asana:workspaces': () => AsanaEntry[]
  'integrations:asana:projects': (workspaceGid: string) => AsanaEntry[]
  'integrations:asana:sections': (projectGid: string) => AsanaEntry[]
  'integrations:asana:create-task': (task: SentMail & AsanaTarget & ItemTexts) => CreateAnswer

  'integrations:jira:authorize': () => AuthorizeAnswer
  'integrations:jira:sites': () => JiraSite[]
  'integrations:jira:projects': () => JiraProject[]
  'integrations:jira:issue-types': (projectId: string) => JiraIssueType[]
  'integrations:jira:create-issue': (issue: SentMail & JiraTarget & ItemTexts) => CreateAnswer

  'integrations:notion:authorize': () => AuthorizeAnswer
  'integrations:notion:databases': () => NotionDatabase[]
  'integrations:notion:create-page': (page: SentMail & NotionTarget & ItemTexts) => CreateAnswer
}

/**
 * The payload has no declared content; a listener that wants the new state has to ask for
 * `queue-status`.
 */
export interface IntegrationEvents {
  'integrations:caldav:queue-changed': (nothing: object) => void
}
