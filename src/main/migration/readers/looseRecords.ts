// Records of programs that have spelled their keys in several ways.
import { orElse } from '../detection/fileProbes.ts'
import { type Dictionary, scalar } from './values.ts'

/** The value of the first of these keys that holds anything but false, null, 0 or an empty text. */
export const firstOf = (record: Dictionary, ...keys: string[]): unknown =>
  keys.map(key => record[key]).find(Boolean)

export const firstText = (record: Dictionary, ...keys: string[]): string => scalar(firstOf(record, ...keys))

/** Not trimmed, as a rule's pattern or a signature must stay. Empty for anything that is no text. */
export const verbatim = (value: unknown): string => (typeof value === 'string' ? value : '')

/** The value of a JSON text; undefined when it does not parse. Anything but a text is returned as it is. */
export function fromJson(value: unknown): unknown {
  return typeof value === 'string' ? orElse(() => JSON.parse(value), undefined) : value
}
