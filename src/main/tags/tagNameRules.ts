import { MAIL_FLAG_BIT_TAG_NAMES } from '#main/foundation/flags/flagColors.ts'
import { canonicalTagName } from './TagKeywordCodec.ts'

export const DEFAULT_TAG_COLOR = '000000'
/** The colour of a tag that was made for a Gmail label. */
export const LABEL_TAG_COLOR = '2563eb'

const RESERVED_TAG_NAMES = new Set([
  ...['seen', 'answered', 'flagged', 'draft', 'deleted', 'recent', 'junk', 'nonjunk', 'notjunk'],
  ...MAIL_FLAG_BIT_TAG_NAMES.map(name => name.toLowerCase()),
])

/** Names of flags: no tag may carry one, whether the user or a server proposes it. */
export function isReservedTagName(name: string): boolean {
  return RESERVED_TAG_NAMES.has(name.trim().replace(/^\$/, '').toLowerCase())
}

/** The form in which a name is stored. */
export function cleanTagName(name: unknown): string {
  return canonicalTagName(String(name ?? '')).replace(/\s+/g, ' ')
}

/** The form in which two tag names are compared. */
export function tagNameKey(name: string): string {
  return canonicalTagName(name).toLowerCase()
}

/** The form in which keywords and labels are compared: servers report them in a letter case of their own. */
export function normalizeLabel(text: unknown): string {
  return String(text ?? '')
    .trim()
    .toLowerCase()
}

/** The six hexadecimal digits of a color, with or without "#"; null for anything else. */
export function tagColorOf(color: unknown): string | null {
  return /^#?([0-9a-f]{6})$/i.exec(String(color ?? ''))?.[1] ?? null
}
