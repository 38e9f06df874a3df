/*
 * Treats smart folders as one kind of saved view: shared view functions do the storing, and a
 * single descriptor hands them the folder's own columns and the function that shapes its record.
 * Creating and updating first check that every condition's operator can be evaluated for its
 * field, and throw before anything is written. The shaping function instead fills gaps with
 * defaults, condition by condition.
 */
import { randomUUID } from 'node:crypto'
import type { Row } from '#main/foundation/rowShaping.ts'
import type { SmartFolder } from '../saved/channels.ts'
import {
  createView,
  getView,
  listViews,
  numberIfGiven,
  rawCriteriaOf,
  sanitizeView,
  updateView,
  type ViewKind,
} from '../saved/savedViews.ts'
import {
  INVALID_CONDITION_ERROR_PREFIX,
  isEvaluableOperatorForField,
  operatorsForField,
  withBareAddress,
} from '../shared/conditionValidation.ts'
import { MATCH_MODES, type RuleCondition } from '../shared/ruleTypes.ts'

const DEFAULT_REFRESH_SECONDS = 300

export const SMART_FOLDERS: ViewKind<SmartFolder> = {
  type: 'smart_folder',
  sanitize: sanitizeSmartFolder,
  ownColumns: [
    'show_in_sidebar',
    'auto_refresh',
    'refresh_interval_seconds',
    'cached_unread_count',
    'last_refreshed_at',
  ],
}

export const listSmartFolders = (): SmartFolder[] => listViews(SMART_FOLDERS)

export const getSmartFolder = (id: string): SmartFolder | null => getView(SMART_FOLDERS, id)

export function createSmartFolder(folder: Partial<SmartFolder>): SmartFolder {
  // Must come before createView, and sees the conditions as the caller sent them, without the
  // defaults of sanitizeCondition.
  assertConditionsAreEvaluable(folder)
  return createView(SMART_FOLDERS, folder)
}

/** Takes the whole record: a field that is left out falls back to its default. */
export function updateSmartFolder(folder: SmartFolder): SmartFolder {
  assertConditionsAreEvaluable(folder)
  return updateView(SMART_FOLDERS, folder)
}

/** Only on writing: to correct a stored folder would silently change what it means. */
function assertConditionsAreEvaluable({ criteria }: Partial<SmartFolder>): void {
  // Criteria that are missing, or whose conditions are no array, have nothing to check and pass.
  for (const condition of Array.isArray(criteria?.conditions) ? criteria.conditions : []) {
    // Object() turns a null entry into an empty object, which can be destructured.
    const { field, operator } = Object(condition) as RuleCondition
    if (isEvaluableOperatorForField(field, operator)) continue
    // Behind the prefix, colons separate the field, the operator and the comma-separated list of
    // operators that the field allows.
    throw new Error(
      `${INVALID_CONDITION_ERROR_PREFIX}${field}:${operator}:${operatorsForField(field).join(', ')}`,
    )
  }
}

function sanitizeSmartFolder(source: object): SmartFolder {
  const input = source as Row
  const { matchMode, conditions, withoutTrashAndJunk } = rawCriteriaOf(input)
  // A switch that was not given is on; a given null, 0 or false turns it off.
  const isOn = (value: unknown) => value === undefined || Boolean(value)
  // The common view fields are spread first, so that the folder's own values below replace them
  // where names collide.
  return {
    ...sanitizeView(input, 'Smart Folder'),
    folder_type: 'smart_folder',
    color_hex: smartFolderColorHex(input.color_hex),
    criteria: {
      matchMode: MATCH_MODES.find(mode => mode === matchMode) ?? 'ALL',
      conditions: Array.isArray(conditions) ? conditions.map(sanitizeCondition) : [],
      ...(withoutTrashAndJunk === true && { withoutTrashAndJunk }),
    },
    show_in_sidebar: isOn(input.show_in_sidebar),
    auto_refresh: isOn(input.auto_refresh),
    refresh_interval_seconds: Number(input.refresh_interval_seconds ?? DEFAULT_REFRESH_SECONDS),
    cached_unread_count: numberIfGiven(input.cached_unread_count),
    last_refreshed_at: numberIfGiven(input.last_refreshed_at),
  }
}

function smartFolderColorHex(raw: unknown): string | undefined {
  // " #1a2b3c " becomes "1A2B3C", without the hash; a short form such as "#abc" gives undefined.
  return /^#*([0-9A-F]{6})$/.exec(
    String(raw ?? '')
      .trim()
      .toUpperCase(),
  )?.[1]
}

function sanitizeCondition(raw: unknown): RuleCondition {
  const { id, field, operator, value, secondaryValue, options } = Object(raw) as RuleCondition
  // A missing id is replaced by a new random one on each pass, so a condition keeps its identity
  // only if its id is kept.
  return withBareAddress({
    id: String(id || randomUUID()),
    field: field || 'subject',
    operator: operator || 'contains',
    value,
    secondaryValue,
    options,
  })
}
