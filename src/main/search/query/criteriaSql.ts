import { textContainsSql } from '#main/database/textMatching.ts'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { parseLocalDayBounds } from '#main/foundation/format/calendarDays.ts'
import { APP_MAILBOX_ID, mailboxPathSql, needsNoFolderRowSql } from '#main/foundation/mailboxIds.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { hasTagSql } from '#main/localCopy/columns/MailTagSql.ts'
import { HAS_NOTE_SQL } from '#main/localCopy/columns/NoteSql.ts'
import { IS_PINNED_SQL } from '#main/localCopy/columns/PinSql.ts'
import { IS_SNOOZED_SQL, SNOOZED_FOLDER_IDS_SQL } from '#main/localCopy/mails/SnoozeSql.ts'
import { fileRowSql } from '#main/mime/InlineAttachmentRule.ts'
import { beginningQuery } from '../ftsQuery.ts'
import { IS_FLAGGED_SQL, inPidSet } from '../lists/virtualMailboxes.ts'
import { searchSettings } from '../settings.ts'
import { addressBehindName } from '../shared/conditionValidation.ts'
import { type ExclusionField, exclusionCriteria, sanitizeExclusions } from '../shared/searchExclusions.ts'
import { unicodeForms } from '../shared/searchTerms.ts'
import { parseSizeQuery } from '../shared/sizeQuery.ts'
import {
  type AddressList,
  ALL_LISTS,
  addressPieceSql,
  RECIPIENT_LISTS,
  wholeAddressSql,
} from './addressClauses.ts'
import type { SearchCriteria } from './channels.ts'
import { folderRoleNamed, wholeFolderName, wholeTagName } from './names.ts'

/**
 * Everything of a search but its text, as conditions on the mail `m`. They read only its pid, date, folder and
 * account, which an index holds; whatever else they ask is a set of pids that other indexes deliver.
 */

/** Takes a value of the user and returns the name under which the statement gets it. */
export type Bind = (value: unknown) => string

/** Subjects, texts and names of files are stored as they were written. */
export function inAnyForm(text: string, bind: Bind, test: (reference: string) => string): string {
  return `(${unicodeForms(text)
    .map(form => test(bind(form)))
    .join(' OR ')})`
}

export function newParams(): { params: Record<string, unknown>; bind: Bind } {
  const params: Record<string, unknown> = {}
  let count = 0
  return {
    params,
    bind(value) {
      const name = `value${count++}`
      params[name] = value
      return `@${name}`
    },
  }
}

const FILE_TYPES = new Map([
  ['pdf', `lower(a.mime_type) = 'application/pdf'`],
  ['image', `a.mime_type LIKE 'image/%'`],
])

/** True or false for every mail; `condition` is on its file `a`. */
export const hasFileSql = (condition: string): string =>
  `m.pid IN (SELECT a.mail_pid FROM attachments a WHERE ${fileRowSql('a')} AND (${condition}))`

type FilterField = Exclude<ExclusionField, 'text'>
/** Null for a value that sets no filter. */
type Filter = (value: string, bind: Bind, options: FilterOptions) => string | null
interface FilterOptions {
  /** Of the full text. */
  avoidsIndex: boolean
}

const FILTERS: Record<FilterField, Filter> = {
  fromEmail: addressFilter('from'),
  toEmail: addressFilter(...RECIPIENT_LISTS),
  ccEmail: addressFilter('cc'),
  subject: trimmed((value, bind, options) => {
    const contained = inPidSet(inAnyForm(value, bind, reference => textContainsSql('m.subject', reference)))
    const spelled = spelledOtherwise(value, ['subject'], bind, options)
    return spelled ? `(${contained} OR m.pid IN (${spelled}))` : contained
  }),
  dateFrom(value, bind) {
    const day = parseLocalDayBounds(value)
    return day ? `m.date >= ${bind(day.start)}` : ignore('dateFrom', value)
  },
  dateTo(value, bind) {
    const day = parseLocalDayBounds(value)
    return day ? `m.date <= ${bind(day.end)}` : ignore('dateTo', value)
  },
  hasAttachments: () => inPidSet('m.amount_attachments > 0'),
  tagName: (value, bind) => inPidSet(hasTagSql(isNamed(bind(wholeTagName(value) ?? value)))),
  isSnoozed: () => inPidSet(IS_SNOOZED_SQL),
  hasNote: () => inPidSet(HAS_NOTE_SQL),
  largerThan: sizeFilter('>'),
  smallerThan: sizeFilter('<'),
  isUnread: () => inPidSet('m.is_seen = 0'),
  isRead: () => inPidSet('m.is_seen = 1'),
  isFlagged: () => inPidSet(`${IS_FLAGGED_SQL} AND lower(m.flag_color) != 'none'`),
  isPinned: () => inPidSet(IS_PINNED_SQL),
  attachmentType(value) {
    const isOfType = FILE_TYPES.get(value)
    return isOfType ? hasFileSql(isOfType) : null
  },
  accountName(value, bind) {
    const isNamed = namedBy(['account.internal_name', 'account.name', 'account.email_address'], bind(value))
    return `m.mail_account_id IN (SELECT id FROM mail_accounts account WHERE ${isNamed})`
  },
  folderName(typed, bind) {
    const value = wholeFolderName(typed) ?? typed
    const role = bind(folderRoleNamed(value))
    return `m.mailbox_id IN (SELECT id FROM mailboxes folder
      WHERE ${namedBy(['folder.name', 'folder.path'], bind(value))} OR folder.special_use = ${role}
        OR (${role} = 'snoozed' AND folder.id IN (${SNOOZED_FOLDER_IDS_SQL})))`
  },
}

const FILTER_FIELDS = Object.keys(FILTERS) as FilterField[]

const hasFolderSql = (id: string) =>
  `(+${id} IN (SELECT id FROM mailboxes) OR +${id} = '${APP_MAILBOX_ID}' OR ${needsNoFolderRowSql(mailboxPathSql(id))})`
const HAS_FOLDER = hasFolderSql('m.mailbox_id')

/**
 * The pids of the mails that a search without any filter leaves out. It looks at the folders, not at each mail: the
 * recursion steps from one folder of the index to the next.
 */
export function leftOutMailsSql(bind: Bind): string {
  const leftOut = bind(JSON.stringify(getExcludedMailboxIds()))
  return `
    WITH RECURSIVE folders (id) AS (
      SELECT min(mailbox_id) FROM mails
      UNION ALL
      SELECT (SELECT min(mailbox_id) FROM mails WHERE mailbox_id > folders.id) FROM folders WHERE id IS NOT NULL
    )
    SELECT pid FROM mails WHERE mailbox_id IS NULL
    UNION ALL
    SELECT pid FROM mails WHERE mailbox_id IN (
      SELECT id FROM folders WHERE NOT ${hasFolderSql('folders.id')} OR id IN (SELECT value FROM json_each(${leftOut})))`
}

/** To be joined with AND. An invalid date or size is logged and sets no filter. */
export function buildCriteriaWhereParts(criteria: SearchCriteria, bind: Bind): string[] {
  const options = { avoidsIndex: criteria.useFTS === false }
  const filterOf = (field: FilterField, value: unknown) =>
    value ? FILTERS[field](String(value), bind, options) : null
  const negations = sanitizeExclusions(criteria.exclude).map(exclusion => {
    const { field } = exclusion
    const filter = field !== 'text' && filterOf(field, exclusionCriteria(exclusion)[field])
    return filter && negated(filter)
  })
  const leftOut = criteria.skipExclusions ? [] : getExcludedMailboxIds()
  return [
    HAS_FOLDER,
    criteria.mailAccountId && `m.mail_account_id = ${bind(criteria.mailAccountId)}`,
    criteria.excludeReactions && '+m.pid NOT IN (SELECT pid FROM mails WHERE is_reaction = 1)',
    contactFilter(criteria, bind, options),
    ...FILTER_FIELDS.map(field => filterOf(field, criteria[field])),
    ...negations,
    leftOut.length > 0 &&
      `m.mailbox_id NOT IN (SELECT value FROM json_each(${bind(JSON.stringify(leftOut))}))`,
  ].filter(part => typeof part === 'string')
}

/** Whether the text alone decides what is found, in all folders that are searched. */
export function hasNoFilters(criteria: SearchCriteria): boolean {
  const { mailAccountId, excludeReactions, contactEmail, skipExclusions, exclude } = criteria
  const others = [mailAccountId, excludeReactions, contactEmail, skipExclusions]
  return (
    !others.some(Boolean) &&
    !FILTER_FIELDS.some(field => criteria[field]) &&
    sanitizeExclusions(exclude).length === 0
  )
}

export function getExcludedMailboxIds(): string[] {
  const stored = readSetting(searchSettings.excludedFolders)
  return Array.isArray(stored) ? stored.filter(id => typeof id === 'string') : []
}

/** A mail of which the condition cannot be told, such as one without a date, stays in the result. */
export const negated = (condition: string): string => `NOT ifnull(${condition}, 0)`

function addressFilter(...lists: AddressList[]): Filter {
  return trimmed((typed, bind, options) => {
    const value = addressBehindName(typed) ?? typed
    if (isValidEmail(value)) return `m.pid IN (${wholeAddressSql(value, lists, bind, options)})`
    const found = unicodeForms(value).map(form => addressPieceSql(form, lists, bind))
    const columns = lists.map(list => `${list}_text`)
    const all = [...found, spelledOtherwise(value, columns, bind, options)].filter(Boolean)
    return `m.pid IN (${all.join(' UNION ALL ')})`
  })
}

/** The pids of the mails that have the words without their accents, or as others write them. A piece of an address has only one spelling. */
function spelledOtherwise(
  value: string,
  columns: string[],
  bind: Bind,
  { avoidsIndex }: FilterOptions,
): string | null {
  const query = avoidsIndex || !/^[\p{L}\p{M}\p{N}\s'’ʼ-]{1,100}$/u.test(value) ? null : beginningQuery(value)
  return (
    query &&
    `SELECT rowid FROM mails_fts WHERE mails_fts MATCH ${bind(`{${columns.join(' ')}} : (${query})`)}`
  )
}

function contactFilter({ contactEmail, direction }: SearchCriteria, bind: Bind, options: FilterOptions) {
  const address = contactEmail?.trim()
  if (!address) return null
  const lists: AddressList[] =
    direction === 'from' ? ['from'] : direction === 'to' ? RECIPIENT_LISTS : ALL_LISTS
  return `m.pid IN (${wholeAddressSql(address, lists, bind, options)})`
}

function sizeFilter(operator: '<' | '>'): Filter {
  return (value, bind) => {
    const size = parseSizeQuery(value)
    return size.ok ? inPidSet(`ifnull(m.size, 0) ${operator} ${bind(size.bytes)}`) : ignore('size', value)
  }
}

function trimmed(filter: Filter): Filter {
  return (value, bind, options) => (value.trim() ? filter(value.trim(), bind, options) : null)
}

function namedBy(columns: string[], reference: string): string {
  return columns.map(isNamed(reference)).join(' OR ')
}

/** Whatever quotes the name holds: the search field has none inside a value. */
function isNamed(reference: string): (column: string) => string {
  const plain = (text: string) => `zv_lower(replace(${text}, '"', ''))`
  return column => `${plain(column)} = (SELECT ${plain(reference)})`
}

function ignore(filter: string, value: string): null {
  console.warn(`[MailSearchDAO] Ignoring invalid ${filter} filter:`, value)
  return null
}
