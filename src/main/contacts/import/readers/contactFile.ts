import { createReadStream } from 'node:fs'
import { createInterface } from 'node:readline'
import type { SourceRow } from '../channels.ts'

/** What a reader finds out beside the rows; complete once the last row is out. */
export interface FileFacts {
  headers: string[]
  photosSkipped: number
}

/** Streams the file, and closes it also when the caller stops early. Throws for a file that is not of its kind. */
export type ContactFileReader = (filePath: string, facts: FileFacts) => AsyncGenerator<SourceRow>

const SYSTEM_GROUPS = ['mycontacts', 'starred']

export async function* linesOf(filePath: string): AsyncGenerator<string> {
  const input = createReadStream(filePath, 'utf8')
  try {
    yield* createInterface({ input, crlfDelay: Number.POSITIVE_INFINITY })
  } finally {
    input.destroy()
  }
}

export const emptyRow = (columns: readonly string[]): SourceRow =>
  Object.fromEntries(columns.map(name => [name, '']))

/** The value is dropped when all the columns are taken. */
export function fillFirstEmpty(
  row: Record<string, unknown>,
  columns: readonly string[],
  value: string,
): void {
  const column = columns.find(name => !row[name])
  if (column) row[column] = value
}

/** The first name that the user gave, as opposed to those that a service puts everybody in. */
export function pickContactGroup(names: string[]): string {
  const plain = names.map(name => name.trim().replace(/^\*\s*/, ''))
  return plain.find(name => name && !SYSTEM_GROUPS.includes(name.toLowerCase())) ?? ''
}
