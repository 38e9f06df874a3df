import { createReadStream } from 'node:fs'
import { createInterface } from 'node:readline'
import { Readable } from 'node:stream'
import { StringDecoder } from 'node:string_decoder'
import iconv from 'iconv-lite'
import { readStart } from '#main/foundation/boundedFile.ts'
import { systemCodePage } from '#main/mime/content/systemCodePage.ts'
import type { SourceRow } from '../channels.ts'

/** What a reader finds out beside the rows; complete once the last row is out. */
export interface FileFacts {
  headers: string[]
  photosSkipped: number
}

/** Streams the file, and closes it also when the caller stops early. Throws for a file that is not of its kind. */
export type ContactFileReader = (filePath: string, facts: FileFacts) => AsyncGenerator<SourceRow>

const CARDS_SCANNED = 64 * 1024
const SYSTEM_GROUPS = ['mycontacts', 'starred']

/** The text in pieces of any length. */
export async function* textOf(filePath: string): AsyncGenerator<string> {
  if (await isUtf16(filePath)) yield* createReadStream(filePath, 'utf16le')
  else if (!(await isInCodePage(filePath))) yield* utf8TextOf(filePath)
  else {
    const decoder = iconv.getDecoder((await namedCharset(filePath)) ?? systemCodePage())
    for await (const bytes of createReadStream(filePath)) yield decoder.write(bytes)
    yield decoder.end() ?? ''
  }
}

/** Simple programs fold the lines of a card in the middle of a character. */
async function* utf8TextOf(filePath: string): AsyncGenerator<string> {
  const decoder = new StringDecoder()
  let held = ''
  for await (const chunk of createReadStream(filePath, 'latin1')) {
    const text = (held + chunk).replace(/\r?\n[ \t](?=[\x80-\xbf])/g, '')
    held = text.slice(-3)
    yield decoder.write(Buffer.from(text.slice(0, -3), 'latin1'))
  }
  yield decoder.end(Buffer.from(held, 'latin1'))
}

/** What Excel calls "Unicode Text". */
async function isUtf16(filePath: string): Promise<boolean> {
  return (await readStart(filePath, 2)).toString('latin1') === '\xff\xfe'
}

/** The one of the first value in a card that names one. */
async function namedCharset(filePath: string): Promise<string | undefined> {
  const start = (await readStart(filePath, CARDS_SCANNED)).toString('latin1')
  const [, charset] = /^[^:\r\n]*;CHARSET="?(?!utf)([a-z][\w-]+)/im.exec(start) ?? []
  return charset && iconv.encodingExists(charset) ? charset : undefined
}

/** Outlook still writes one. As UTF-8 nearly all its special characters are broken; in a damaged UTF-8 file few are. */
async function isInCodePage(filePath: string): Promise<boolean> {
  let special = 0
  let broken = 0
  for await (const chunk of utf8TextOf(filePath)) {
    const found = chunk.replace(/[\0-\x7f]+/g, '')
    special += found.length
    broken += found.split('\uFFFD').length - 1
  }
  return broken > special / 2
}

export async function* linesOf(filePath: string): AsyncGenerator<string> {
  const input = Readable.from(textOf(filePath))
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
