/*
 * Describes each task service as data: the places to choose on the way to a new item, the options
 * it starts with and the call that creates the item. The places form a chain, in which the id
 * chosen in one step goes to `load` of the next. All calls go through the window's integrations
 * API, and answers in another form are first turned into ids with names.
 */
import type { MessageKey } from '#main/i18n/mainI18n.ts'
import type { AsanaEntry, ItemTexts, Named, SentMail, TaskServiceId } from '#main/integrations/channels.ts'
import { t } from '#pages/i18n.ts'

/** One step on the way to where an item goes; it offers what lies in the choice of the step before. */
export interface Place {
  label: MessageKey
  /** Under this name the dialog sends the choice; a place without one is chosen only in the settings. */
  field?: string
  /** The setting that holds its default. */
  setting?: string
  isOptional?: boolean
  /**
   * `parentId` is the choice of the step before. A first step has none, and its `load` takes no
   * argument.
   */
  load(parentId: string): Promise<Named[]>
}

type Item = SentMail & ItemTexts

interface ServicePage {
  places: Place[]
  /** What a new connection starts with, and so which options the service has. */
  options: {
    includeBody?: boolean
    attachPdf?: boolean
    defaultPriority?: number
    descriptionFormat?: string
  }
  hasDueDate?: boolean
  create(item: Item): Promise<{ success: boolean; error?: string }>
}

/**
 * Read at each call, so that loading this module does not need the API yet.
 */
const api = () => window.integrationsAPI
/**
 * Asana calls its ids `gid`; the places expect `id`.
 */
const named = (entries: AsanaEntry[]) => entries.map(({ gid, name }) => ({ id: gid, name }))

/**
 * The Record type makes the compiler ask for an entry here as soon as a service id is added.
 */
export const TASK_SERVICES: Record<TaskServiceId, ServicePage> = {
  trello: {
    places: [
      {
        label: 'integrations.places.board',
        field: 'boardId',
        setting: 'defaultBoardId',
        load: () => api().trelloBoards(),
      },
      {
        label: 'integrations.places.list',
        field: 'listId',
        setting: 'defaultListId',
        load: id => api().trelloLists(id),
      },
    ],
    options: { attachPdf: false, descriptionFormat: 'markdown' },
    // Trello's call reads title and description under names of its own, so they are added to the
    // item.
    create: item =>
      api().trelloCreateCard({ ...item, cardTitle: item.title, cardDescription: item.description }),
  },
  todoist: {
    places: [
      {
        label: 'integrations.places.project',
        field: 'projectId',
        setting: 'defaultProjectId',
        isOptional: true,
        load: () => api().todoistProjects(),
      },
      {
        label: 'integrations.places.section',
        field: 'sectionId',
        isOptional: true,
        // Without a `setting` a section can have no stored default and is chosen anew for each
        // item.
        load: id => api().todoistSections(id),
      },
    ],
    options: { includeBody: true, defaultPriority: 1 },
    hasDueDate: true,
    create: item => api().todoistCreateTask(item),
  },
  asana: {
    places: [
      {
        label: 'integrations.places.workspace',
        field: 'workspaceGid',
        setting: 'defaultWorkspaceId',
        load: () => api().asanaWorkspaces().then(named),
      },
      {
        label: 'integrations.places.project',
        field: 'projectGid',
        setting: 'defaultProjectId',
        isOptional: true,
        load: id => api().asanaProjects(id).then(named),
      },
      {
        label: 'integrations.places.section',
        field: 'sectionGid',
        isOptional: true,
        load: id => api().asanaSections(id).then(named),
      },
    ],
    options: { includeBody: true, attachPdf: false },
    hasDueDate: true,
    create: item => api().asanaCreateTask(item),
  },
  jira: {
    places: [
      { label: 'integrations.places.site', setting: 'cloudId', load: () => api().jiraSites() },
      {
        label: 'integrations.places.project',
        field: 'projectId',
        setting: 'defaultProjectId',
        // The site is not passed on: it has no `field` and is chosen only in the settings. The
        // issue types after it do depend on the project's id.
        load: () => api().jiraProjects(),
      },
      {
        label: 'integrations.places.issueType',
        field: 'issueTypeId',
        setting: 'defaultIssueTypeId',
        load: id => api().jiraIssueTypes(id),
      },
    ],
    options: { includeBody: true, attachPdf: false },
    create: item => api().jiraCreateIssue(item),
  },
  notion: {
    places: [
      {
        label: 'integrations.places.database',
        field: 'databaseId',
        setting: 'defaultDatabaseId',
        // An icon goes before the title, so "📌" and "Plans" become "📌 Plans". Without one the
        // title stands alone, with no leading space.
        load: async () =>
          (await api().notionDatabases()).map(({ id, title, icon }) => ({
            id,
            name: icon ? `${icon} ${title}` : title,
          })),
      },
    ],
    options: { includeBody: true },
    create: item => api().notionCreatePage(item),
  },
}

/**
 * In the order of the table above; the cast is needed because Object.keys promises only strings.
 */
export const TASK_SERVICE_IDS = Object.keys(TASK_SERVICES) as TaskServiceId[]

/** Todoist counts upwards to the most urgent. */
export const priorityOptions = () =>
  (['normal', 'medium', 'high', 'urgent'] as const).map((name, index) => ({
    value: index + 1,
    label: t(`integrations.priorities.${name}`),
  }))
