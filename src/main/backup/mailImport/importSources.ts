import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { readBoundedFile, readStart } from '#main/foundation/boundedFile.ts'
import { withoutDeletedFlag } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import type { ImportPosition, MailFile } from '../channels.ts'
import { scanAppleMailDirectory, withStoredAttachments } from '../mailFiles/appleMailFolder.ts'
import { parseEmlxFile } from '../mailFiles/EmlxFormat.ts'
import {
  HEADER_FIELD,
  MAX_MAIL_BYTES,
  mboxMessagesOf,
  readMboxFile,
  withoutByteOrderMark,
} from '../mailFiles/MboxReader.ts'
import { type MboxStatus, readMboxStatus } from '../mailFiles/MboxStatus.ts'

const HEAD_BYTES = 4096

export interface FileMail {
  raw: Buffer
  /** Nothing when the file does not tell. */
  state?: MboxStatus
  fallbackDate?: Date
}

export interface SourceEntry {
  /** Throws for this mail alone. */
  read(): FileMail | Promise<FileMail>
  position: ImportPosition
}

/** One file after the other; one that cannot be read costs only itself. */
export async function* entriesOfAll(files: readonly MailFile[]): AsyncGenerator<SourceEntry> {
  for (const [index, file] of files.entries()) {
    const positionAt = (share: number) => ({ filesDone: index + share, filesTotal: files.length })
    try {
      const entries = await entriesOf(file)
      if (!entries) throw new Error('No .emlx files found')
      for await (const { read, position } of entries) yield { read, position: positionAt(shareOf(position)) }
    } catch (error) {
      yield { read: () => Promise.reject(error), position: positionAt(1) }
    }
  }
}

const shareOf = (position: ImportPosition) =>
  'bytesDone' in position
    ? position.bytesDone / position.bytesTotal
    : position.filesDone / position.filesTotal

/** The mails that a file holds, none of them read yet. Null for an Apple Mail folder without any. */
export async function entriesOf(
  request: MailFile,
): Promise<Iterable<SourceEntry> | AsyncIterable<SourceEntry> | null> {
  const { filePath, fileContent = '', isDirectory } = request
  const ownMails =
    request.format === 'emlx' && isDirectory && filePath ? await scanAppleMailDirectory(filePath) : null
  // Apple Mail exports a mailbox as a folder that holds a file of this name. Its own folders may have an old one too.
  const exported = filePath && !ownMails?.length && join(filePath, 'mbox')
  if (exported && (await isFile(exported))) return mboxEntries({ ...request, filePath: exported })
  const format = request.format === 'emlx' ? 'emlx' : await formatOfContent(request)
  if (format === 'mbox') return mboxEntries(request)
  const paths = ownMails ?? [filePath]
  if (paths.length === 0) return null
  const mailOf = format === 'emlx' ? emlxMail : emlMail
  return paths.map((path, index) => ({
    read: async () =>
      mailOf(path ? await readBoundedFile(path, MAX_MAIL_BYTES) : Buffer.from(fileContent, 'base64'), path),
    position: { filesDone: index + 1, filesTotal: paths.length },
  }))
}

const isFile = (path: string) =>
  stat(path).then(
    found => found.isFile(),
    () => false,
  )

/** The name of a file is a guess: a mail of a maildir has no extension, and some programs call an mbox file ".eml". */
async function formatOfContent({ format, filePath, fileContent = '' }: MailFile) {
  const start = filePath
    ? await readStart(filePath, HEAD_BYTES)
    : Buffer.from(fileContent.slice(0, HEAD_BYTES), 'base64')
  const text = withoutByteOrderMark(start).toString('latin1')
  if (text.startsWith('From ')) return 'mbox'
  return HEADER_FIELD.test(text) ? 'eml' : format
}

async function* mboxEntries({ filePath, fileContent = '' }: MailFile): AsyncGenerator<SourceEntry> {
  const dropped = Buffer.from(filePath ? '' : fileContent, 'base64')
  const bytesTotal = filePath ? (await stat(filePath)).size : dropped.length
  for await (const { raw, separatorDate, endOffset } of filePath
    ? readMboxFile(filePath)
    : mboxMessagesOf([dropped])) {
    yield {
      read: () => ({ raw, state: readMboxStatus(raw), fallbackDate: separatorDate }),
      position: { bytesDone: endOffset, bytesTotal },
    }
  }
}

/** Whoever picks a single mail wants it, whatever mark it carries. */
function emlMail(file: Buffer): FileMail {
  const raw = withoutByteOrderMark(file)
  const header = raw
    .toString('latin1', 0, HEAD_BYTES)
    .trimStart()
    .split(/\r?\n\r?\n/, 1)[0]!
  if (!header.split('\n').some(line => HEADER_FIELD.test(line))) throw new Error('The file holds no mail')
  const state = readMboxStatus(raw)
  return { raw, state: state && { flags: state.flags, keywords: state.keywords, deleted: false } }
}

async function emlxMail(file: Buffer, path = ''): Promise<FileMail> {
  const { rawBuffer, flags } = parseEmlxFile(file)
  // With its mark, it would go from the server at the next clean-up.
  const state = { flags: withoutDeletedFlag(flags), deleted: false }
  return { raw: await withStoredAttachments(rawBuffer, path), state }
}
