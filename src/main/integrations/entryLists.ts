import { isDeepStrictEqual } from 'node:util'
import { textOf } from '#main/connections/errorFields.ts'
import { recordsOf } from '#main/foundation/isRecord.ts'
import type { UnsavedEntry } from './channels.ts'

type Entry = Record<string, unknown>

export interface EntryListRule {
  /** The setting that holds the list. */
  key: string
  /** Each problem by its name, and whether the entry has it. */
  checks(entry: Entry): Record<string, boolean>
}

export const isBlank = (value: unknown): boolean => typeof value !== 'string' || value.trim() === ''

/** Absent and 0 stand for the default, and are never outside. */
export const isOutside = (value: unknown, min: number, max: number): boolean =>
  Boolean(value) && !(Number(value) >= min && Number(value) <= max)

/** An entry that lacks something is never stored half: its stored version, if any, stays with its `sealed` secrets. */
export function storableEntries(
  rule: EntryListRule,
  stored: unknown,
  sealed: unknown,
  sent: unknown[],
): { entries: Entry[]; unsaved: UnsavedEntry[] } {
  const unsaved: UnsavedEntry[] = []
  const entries = recordsOf(sent).flatMap(entry => {
    const problems = Object.entries(rule.checks(entry)).flatMap(([name, has]) => (has ? [name] : []))
    if (problems.length === 0) return [entry]
    const id = textOf(entry.id)
    const isSame = (other: Entry) => id !== '' && other.id === id
    // Compared as they would be stored, where a key without a value is no key.
    if (!isDeepStrictEqual(recordsOf(stored).find(isSame), JSON.parse(JSON.stringify(entry))))
      unsaved.push({ id, problems })
    return recordsOf(sealed).filter(isSame)
  })
  return { entries, unsaved }
}
