/*
 * Keeps saved searches as one kind of view in the shared table and lets only criteria that a
 * search knows reach it. Requests from a page pass through withLastingNames, which cleans the
 * criteria and rewrites folder names, then through the view functions, which clean the record once
 * more with sanitizeSavedSearch. Renaming a tag, folder or account reads all the searches, swaps
 * the name where it is searched for or excluded, and writes back only the searches that it
 * touched.
 */
import { foldCase } from '#main/foundation/foldCase.ts'
import type { Row } from '#main/foundation/rowShaping.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type { SearchCriteria } from '../query/channels.ts'
import { lastingFolderName } from '../query/names.ts'
import { EXCLUDABLE_FIELDS, sanitizeExclusions } from '../shared/searchExclusions.ts'
import type { SavedSearch } from './channels.ts'
import {
  createView,
  deleteAllViews,
  deleteView,
  getView,
  listViews,
  rawCriteriaOf,
  reorderViews,
  sanitizeView,
  storeCounts,
  updateView,
  type ViewKind,
} from './savedViews.ts'

/**
 * A field of the other kind yields an empty array, which flatMap drops, so the result holds field
 * names alone.
 */
const fieldsWith = (kind: 'string' | 'flag') =>
  Object.entries(EXCLUDABLE_FIELDS).flatMap(([field, { value }]) => (value === kind ? field : []))
const TRIMMED_TEXTS = ['accountName', 'folderName', 'largerThan', 'smallerThan']

const SAVED_SEARCHES: ViewKind<SavedSearch> = {
  type: 'saved_search',
  sanitize: sanitizeSavedSearch,
  ownColumns: [],
}

export const savedSearchRequests = {
  'saved-searches:list': () => listViews(SAVED_SEARCHES),
  'saved-searches:get': (_event, id) => getView(SAVED_SEARCHES, id),
  'saved-searches:create': (_event, search) => createView(SAVED_SEARCHES, withLastingNames(search)),
  'saved-searches:update': (_event, search) => updateView(SAVED_SEARCHES, withLastingNames(search)),
  'saved-searches:delete': (_event, id) => deleteView(SAVED_SEARCHES, id),
  'saved-searches:reorder': (_event, ids) => reorderViews(SAVED_SEARCHES, ids),
  'saved-searches:update-cached-count': (_event, id, count) =>
    storeCounts(SAVED_SEARCHES, id, { cached_count: count }),
  'saved-searches:delete-all': () => deleteAllViews(SAVED_SEARCHES),
} satisfies Handlers

/** A search knows a tag, a folder or an account by its name alone. */
export function renameInSearches(
  kind: 'tagName' | 'folderName' | 'accountName',
  from: string,
  to: string,
): void {
  // Quotes and case don't count: "Work" in quotes and work are the same name here.
  const plain = (name: string) => foldCase(name.replaceAll('"', ''))
  const isRenamed = (name: unknown) => typeof name === 'string' && plain(name) === plain(from)
  for (const search of listViews(SAVED_SEARCHES)) {
    const { [kind]: name, exclude = [] } = search.criteria
    // One boolean for each exclusion, at the same index, so that the mapping below knows which
    // entries to rewrite without comparing again.
    const excludesIt = exclude.map(({ field, value }) => field === kind && isRenamed(value))
    if (!isRenamed(name) && !excludesIt.includes(true)) continue
    const criteria = {
      ...search.criteria,
      ...(isRenamed(name) && { [kind]: to }),
      exclude: exclude.map((entry, at) => (excludesIt[at] ? { ...entry, value: to } : entry)),
    }
    // The whole record goes back, because an update resets whatever it is not given. Each renamed
    // search is announced to the windows separately.
    updateView(SAVED_SEARCHES, { ...search, criteria })
  }
}

/**
 * Works on the included folder name and on the excluded ones. Fields outside the criteria pass
 * through untouched, since the view functions clean them afterwards.
 */
function withLastingNames(search: object): object {
  const { folderName, exclude, ...criteria } = sanitizeCriteria(rawCriteriaOf(search as Row))
  const lasting = exclude?.map(entry =>
    entry.field === 'folderName' ? { ...entry, value: lastingFolderName(entry.value!) } : entry,
  )
  return {
    ...search,
    criteria: {
      ...criteria,
      ...(folderName && { folderName: lastingFolderName(folderName) }),
      ...(lasting && { exclude: lasting }),
    },
  }
}

function sanitizeSavedSearch(input: object): SavedSearch {
  return {
    ...sanitizeView(input as Row, 'Saved Search'),
    criteria: sanitizeCriteria(rawCriteriaOf(input as Row)),
  }
}

/** Criteria from a backup or an older version bring no field into a search that it does not know. */
function sanitizeCriteria(raw: Row): SearchCriteria {
  // Null and undefined are left out before cleaning; otherwise String would turn them into the
  // words "null" and "undefined". False and an empty text are kept.
  const take = (fields: string[], clean: (value: unknown) => unknown) =>
    Object.fromEntries(fields.filter(field => raw[field] != null).map(field => [field, clean(raw[field])]))
  const { attachmentType } = raw
  const exclude = sanitizeExclusions(raw.exclude)
  return {
    ...take(fieldsWith('string'), String),
    ...take(TRIMMED_TEXTS, value => String(value).trim()),
    ...take(['subjectOnly', ...fieldsWith('flag')], Boolean),
    ...((attachmentType === 'pdf' || attachmentType === 'image') && { attachmentType }),
    ...(exclude.length > 0 && { exclude }),
  }
}
