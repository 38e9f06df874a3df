/*
 * Filters the settings of task services in both directions between the store and the renderer.
 * Each service has a policy that names the keys it shows and a test for each key that may be
 * changed. Outgoing settings are reduced to those keys, while incoming ones are merged one by one
 * into a copy of the stored settings. Defaults are looked up in the cached lists, and a last step
 * clears defaults that no longer fit a changed parent.
 */
import { recordsOf } from '#main/foundation/isRecord.ts'
import type { TaskServiceId } from '../channels.ts'

/** What a page may read and write of a task service's settings: never a token, and as a default only what the service offered. */

type Settings = Record<string, unknown>
/** `next` holds the keys that were merged before. */
type Test = (value: unknown, next: Settings) => boolean

interface FieldPolicy {
  /**
   * Shown to the renderer but ignored when sent back, because the merge goes only through the
   * writable keys.
   */
  readOnly: string[]
  /** In the order of merging: a place comes before what lies in it. */
  writable: Record<string, Test>
  /**
   * Runs on the merged copy and may change it; the stored settings are there to see what has
   * changed.
   */
  afterMerge?(next: Settings, stored: Settings): void
}

const isBoolean: Test = value => typeof value === 'boolean'
/**
 * Entries are found by id or, where they have none, by gid, which is the key that Asana uses.
 */
const entryOf = (list: unknown, id: unknown) => recordsOf(list).find(entry => (entry.id ?? entry.gid) === id)

/** The empty text clears a default. */
const cachedId =
  (listOf: (settings: Settings) => unknown): Test =>
  (value, next) =>
    typeof value === 'string' &&
    Boolean(next.token) &&
    (value === '' || Boolean(entryOf(listOf(next), value)))

/**
 * Looks in the board as merged so far, so a new board and one of its lists can be saved together.
 */
const trelloLists = (next: Settings) => entryOf(next.cachedBoards, next.defaultBoardId)?.lists
/**
 * The cache maps a workspace id to its projects. Object() turns a missing cache into an empty
 * object, so the lookup gives undefined instead of throwing.
 */
const asanaProjects = (next: Settings): unknown =>
  Object(next.cachedProjects)[String(next.defaultWorkspaceId)]
const jiraIssueTypes = (next: Settings) => entryOf(next.cachedProjects, next.defaultProjectId)?.issueTypes

const POLICIES: Record<TaskServiceId, FieldPolicy> = {
  trello: {
    readOnly: ['memberName', 'cachedBoards'],
    writable: {
      attachPdf: isBoolean,
      descriptionFormat: value => value === 'markdown' || value === 'plain',
      defaultBoardId: cachedId(next => next.cachedBoards),
      defaultListId: cachedId(trelloLists),
    },
  },
  todoist: {
    readOnly: ['userName', 'cachedProjects'],
    writable: {
      includeBody: isBoolean,
      // The comparison is strict: 4 passes, while the text "4" is dropped.
      defaultPriority: value => [1, 2, 3, 4].includes(value as number),
      defaultProjectId: cachedId(next => next.cachedProjects),
    },
  },
  asana: {
    readOnly: ['userName', 'cachedWorkspaces', 'cachedProjects'],
    writable: {
      includeBody: isBoolean,
      attachPdf: isBoolean,
      defaultWorkspaceId: cachedId(next => next.cachedWorkspaces),
      defaultProjectId: cachedId(asanaProjects),
    },
    afterMerge(next, stored) {
      const hasMoved = next.defaultWorkspaceId !== stored.defaultWorkspaceId
      // A project that also belongs to the new workspace is kept, for instance one sent in the
      // same save.
      if (hasMoved && !entryOf(asanaProjects(next), next.defaultProjectId)) next.defaultProjectId = ''
    },
  },
  jira: {
    readOnly: ['userName', 'cloudName', 'cachedSites', 'cachedProjects'],
    writable: {
      includeBody: isBoolean,
      attachPdf: isBoolean,
      cloudId: cachedId(next => next.cachedSites),
      defaultProjectId: cachedId(next => next.cachedProjects),
      defaultIssueTypeId: cachedId(jiraIssueTypes),
    },
    afterMerge(next, stored) {
      // The cached projects belong to the former site. They are emptied along with both defaults,
      // even defaults sent in the same save, since those were tested against the old list.
      if (next.cloudId !== stored.cloudId) {
        const cloudName = entryOf(next.cachedSites, next.cloudId)?.name ?? ''
        Object.assign(next, { cloudName, cachedProjects: [], defaultProjectId: '', defaultIssueTypeId: '' })
      } else if (next.defaultProjectId !== stored.defaultProjectId) {
        // Within the same site the issue type stays if the new project offers it too.
        if (!entryOf(jiraIssueTypes(next), next.defaultIssueTypeId)) next.defaultIssueTypeId = ''
      }
    },
  },
  notion: {
    readOnly: ['workspaceName', 'cachedDatabases'],
    writable: { includeBody: isBoolean, defaultDatabaseId: cachedId(next => next.cachedDatabases) },
  },
}

export function toRendererSettings(id: TaskServiceId, stored: Settings): Settings {
  const { readOnly, writable } = POLICIES[id]
  return Object.fromEntries(
    Object.entries(stored).filter(([key]) => readOnly.includes(key) || Object.hasOwn(writable, key)),
  )
}

/** A value that fails its test is dropped, and the stored one stays. */
export function mergeRendererSettings(id: TaskServiceId, stored: Settings, sent: Settings): Settings {
  const { writable, afterMerge } = POLICIES[id]
  const next = { ...stored }
  for (const [key, accepts] of Object.entries(writable)) {
    // A key that was not sent is undefined, which fails each of these tests, so a partial save
    // leaves the rest as stored.
    if (accepts(sent[key], next)) next[key] = sent[key]
  }
  afterMerge?.(next, stored)
  return next
}
