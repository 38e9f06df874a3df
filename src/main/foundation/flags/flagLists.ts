import { parsedJson, parseRowJsonArray } from '../rowShaping.ts'

/**
 * Flag lists as `mails.flags` stores them: lower-case keywords without
 * backslashes, each once ("seen", "$forwarded").
 */

/** IMAP's \Recent belongs to one connection and is never stored. */
const SESSION_ONLY_FLAGS: ReadonlySet<string> = new Set(['recent'])

/** A flag or folder role in stored form ("\Trash" gives "trash"); what is no text comes back unchanged. */
export function normalizeImapflowValue<T>(value: T): T {
  return (typeof value === 'string' ? value.replaceAll('\\', '').toLowerCase() : value) as T
}

/** Any flag list (a set, a list, another sequence) in stored form; a text is no list. */
export function normalizeFlagList(raw: unknown): string[] {
  const flags = new Set<string>()
  for (const element of elementsOf(raw)) {
    const flag = storedForm(element)
    if (!SESSION_ONLY_FLAGS.has(flag)) flags.add(flag)
  }
  return [...flags]
}

/** JSON text of the stored form; also takes JSON text, where unreadable text holds no flags. */
export function normalizeFlagsToJson(raw: unknown): string {
  return JSON.stringify(normalizeFlagList(typeof raw === 'string' ? parseRowJsonArray(raw) : raw))
}

/** Whether a stored value and a list made by `normalizeFlagList` hold the same flags in any order. */
export function flagsJsonEquivalent(stored: unknown, incoming: Iterable<unknown>): boolean {
  const known = new Set(parseRowJsonArray(stored).map(storedForm))
  const reported = new Set(Array.from(incoming, storedForm))
  return known.size === reported.size && reported.isSubsetOf(known)
}

export function isDraftsSpecialUse(role: unknown): boolean {
  return normalizeImapflowValue(role) === 'drafts'
}

/** "$seen" is somebody's keyword, not the flag. */
const SYSTEM_FLAGS = ['seen', 'answered', 'flagged', 'deleted', 'draft']

/**
 * Whether a flags value in any form holds the flag or keyword `name`, given without
 * its dollar sign: servers report some keywords with it and some without.
 */
export function hasMailFlag(flags: unknown, name: string): boolean {
  const wanted = name.toLowerCase()
  if (flags instanceof Set && flags.has(wanted)) return true
  if (isFlagCollection(flags)) return holdsFlag(flags, wanted)
  if (typeof flags !== 'string') return false
  const parsed = parsedJson(flags)
  if (Array.isArray(parsed)) return holdsFlag(parsed, wanted)
  return flags.toLowerCase().includes(wanted)
}

function holdsFlag(flags: Iterable<unknown>, wanted: string): boolean {
  const prefix = SYSTEM_FLAGS.includes(wanted) ? /^\\+/ : /^[\\$]+/
  for (const flag of flags) {
    if (typeof flag === 'string' && flag.trim().toLowerCase().replace(prefix, '') === wanted) return true
  }
  return false
}

function isFlagCollection(value: unknown): value is unknown[] | Set<unknown> {
  return Array.isArray(value) || value instanceof Set
}

function storedForm(flag: unknown): string {
  return normalizeImapflowValue(String(flag))
}

function elementsOf(raw: unknown): unknown[] {
  if (typeof raw !== 'object' || raw === null || !(Symbol.iterator in raw)) return []
  try {
    return Array.from(raw as Iterable<unknown>)
  } catch {
    return []
  }
}
