import { foldCase } from '#main/foundation/foldCase.ts'

interface ExcludableField {
  /**
   * How a search negates the field: against the text, as the set of mails that the positive
   * filter finds, as its negated row condition, or on the search's scope.
   */
  form: 'text' | 'set' | 'inline' | 'scope'
  value: 'string' | 'flag' | 'attachmentType'
  /** What follows the minus sign in a search text. */
  token: string
}

/** By the names of the positive criteria, so that an exclusion is the negation of a search for one field. */
export const EXCLUDABLE_FIELDS = {
  text: { form: 'text', value: 'string', token: '' },
  fromEmail: { form: 'set', value: 'string', token: 'from:' },
  toEmail: { form: 'set', value: 'string', token: 'to:' },
  ccEmail: { form: 'set', value: 'string', token: 'cc:' },
  subject: { form: 'set', value: 'string', token: 'subject:' },
  dateFrom: { form: 'inline', value: 'string', token: 'after:' },
  dateTo: { form: 'inline', value: 'string', token: 'before:' },
  hasAttachments: { form: 'set', value: 'flag', token: 'has:attachment' },
  tagName: { form: 'set', value: 'string', token: 'tag:' },
  attachmentType: { form: 'set', value: 'attachmentType', token: 'has:' },
  hasNote: { form: 'set', value: 'flag', token: 'has:note' },
  largerThan: { form: 'set', value: 'string', token: 'larger:' },
  smallerThan: { form: 'set', value: 'string', token: 'smaller:' },
  isUnread: { form: 'set', value: 'flag', token: 'is:unread' },
  isRead: { form: 'set', value: 'flag', token: 'is:read' },
  isFlagged: { form: 'set', value: 'flag', token: 'is:flagged' },
  isPinned: { form: 'set', value: 'flag', token: 'is:pinned' },
  isSnoozed: { form: 'set', value: 'flag', token: 'is:snoozed' },
  folderName: { form: 'scope', value: 'string', token: 'in:' },
  accountName: { form: 'scope', value: 'string', token: 'account:' },
} as const satisfies Record<string, ExcludableField>

export type ExclusionField = keyof typeof EXCLUDABLE_FIELDS

export interface SearchExclusion {
  field: ExclusionField
  /** Absent for a flag. */
  value?: string
}

const MAX_SEARCH_EXCLUSIONS = 20

function isExcludableField(field: unknown): field is ExclusionField {
  return typeof field === 'string' && Object.hasOwn(EXCLUDABLE_FIELDS, field)
}

/** Every list that comes from a page or from storage passes here. Of equal entries the first one stays. */
export function sanitizeExclusions(raw: unknown): SearchExclusion[] {
  const accepted = new Map<string, SearchExclusion>()
  for (const entry of Array.isArray(raw) ? raw : []) {
    const exclusion = exclusionOf(entry)
    if (!exclusion) continue
    const key = `${exclusion.field}\0${foldCase(exclusion.value ?? '')}`
    if (!accepted.has(key)) accepted.set(key, exclusion)
    if (accepted.size === MAX_SEARCH_EXCLUSIONS) break
  }
  return [...accepted.values()]
}

function exclusionOf(entry: unknown): SearchExclusion | null {
  const { field, value } = Object(entry) as Record<string, unknown>
  if (!isExcludableField(field)) return null
  const kind = EXCLUDABLE_FIELDS[field].value
  if (kind === 'flag') return { field }
  if (kind === 'attachmentType') return value === 'pdf' || value === 'image' ? { field, value } : null
  return typeof value === 'string' && value.trim() ? { field, value: value.trim() } : null
}

/** The criteria whose matches the exclusion removes. */
export function exclusionCriteria({ field, value }: SearchExclusion): {
  [Field in ExclusionField]?: string | true
} {
  return { [field]: EXCLUDABLE_FIELDS[field].value === 'flag' ? true : value }
}

/**
 * Whoever names a person, a date or a state looks for the newest such mail, not for the best match. A folder or an
 * account only says where to look.
 */
export function hasNonTextFilters(
  criteria: { [Field in ExclusionField]?: unknown } & { contactEmail?: string; exclude?: SearchExclusion[] },
): boolean {
  const excluded = sanitizeExclusions(criteria.exclude).map(({ field }) => field)
  const filters = Object.entries(EXCLUDABLE_FIELDS).filter(
    ([, { form }]) => form === 'set' || form === 'inline',
  )
  return (
    Boolean(criteria.contactEmail) ||
    filters.some(([field]) => criteria[field as ExclusionField] || excluded.includes(field as ExclusionField))
  )
}
