import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { readBoundedFile } from '#main/foundation/boundedFile.ts'
import { allParts, bodyBytes, fieldOf, type SourcePart, splitSource } from '#main/mime/parts/splitSource.ts'
import { isGone } from '../missingFile.ts'
import { lineEndingOf } from './MboxFormat.ts'
import { MAX_MAIL_BYTES } from './MboxReader.ts'

const LEFT_OUT = 'x-apple-content-length'
const ENCODING = 'content-transfer-encoding'
const BASE64_LINE = /.{76}/g

/** Throws for a folder that is there and cannot be read. */
const entriesIn = (folder: string): Promise<Dirent[]> =>
  readdir(folder, { withFileTypes: true }).catch(error => {
    if (isGone(error)) return []
    throw error
  })

const foldersIn = async (folder: string, names: RegExp) =>
  (await entriesIn(folder))
    .filter(entry => entry.isDirectory() && names.test(entry.name))
    .map(({ name }) => join(folder, name))

const mailsIn = async (folder: string) =>
  (await entriesIn(folder)).filter(({ name }) => /\.emlx$/i.test(name)).map(({ name }) => join(folder, name))

/** A folder that cannot be read stands for its mails, and so counts as one that has failed. */
async function inEach(folders: string[], find: (folder: string) => Promise<string[]>): Promise<string[]> {
  return (await Promise.all(folders.map(folder => find(folder).catch(() => [folder])))).flat()
}

/** The folder may be a mailbox, its "Messages" folder, or the one that holds several mailboxes. */
export async function scanAppleMailDirectory(folder: string): Promise<string[]> {
  for (const find of [mailsOfMailbox, mailsIn]) {
    const found = await find(folder)
    if (found.length > 0) return found
  }
  return inEach(await foldersIn(folder, /./), mailsOfMailbox)
}

/** Newer versions keep a mailbox as "In.mbox/UUID/Data". Other mailboxes may lie inside it. */
async function mailsOfMailbox(mailbox: string): Promise<string[]> {
  const own = await mailsOfData(mailbox)
  if (own.length > 0) return own
  return inEach(await foldersIn(mailbox, /^(?!.*\.mbox$)/i), folder => mailsOfData(join(folder, 'Data')))
}

/** From the thousandth mail on, they lie by the digits of their number: "2/1/Messages/12345.emlx". */
async function mailsOfData(folder: string): Promise<string[]> {
  return [
    ...(await inEach([join(folder, 'Messages')], mailsIn)),
    ...(await inEach(await foldersIn(folder, /^\d$/), mailsOfData)),
  ]
}

/**
 * Mail takes the attachments out of "Messages/7.partial.emlx": that of the second part is the one file in
 * "Attachments/7/2". What is not there was never downloaded.
 */
export async function withStoredAttachments(source: Buffer, path: string): Promise<Buffer> {
  const number = /^(.+)\.partial\.emlx$/i.exec(basename(path))?.[1]
  if (!number) return source
  const attachments = join(dirname(dirname(path)), 'Attachments', number)
  const pieces: Buffer[] = []
  let copied = 0
  for (const part of allParts(splitSource(source))) {
    const isLeftOut =
      fieldOf(part, LEFT_OUT) !== null && !/\S/.test(bodyBytes(source, part).toString('latin1'))
    const content = isLeftOut && (await onlyFileIn(join(attachments, part.id)))
    if (!content) continue
    pieces.push(source.subarray(copied, part.start), partWith(part, content, lineEndingOf(source)))
    copied = Math.max(part.bodyStart, part.end)
  }
  return Buffer.concat([...pieces, source.subarray(copied)])
}

async function onlyFileIn(folder: string): Promise<Buffer | undefined> {
  const files = (await entriesIn(folder)).filter(entry => entry.isFile() && !entry.name.startsWith('.'))
  return files.length === 1 ? readBoundedFile(join(folder, files[0]!.name), MAX_MAIL_BYTES) : undefined
}

function partWith({ fields, contentType }: SourcePart, content: Buffer, ending: string): Buffer {
  // A mail inside a mail may not be encoded.
  const isMail = contentType.value === 'message/rfc822'
  const header = [
    ...fields.filter(({ lowerName }) => ![LEFT_OUT, ENCODING].includes(lowerName)).map(({ raw }) => raw),
    `Content-Transfer-Encoding: ${isMail ? '8bit' : 'base64'}`,
  ]
  const body = isMail ? content : Buffer.from(content.toString('base64').replace(BASE64_LINE, `$&${ending}`))
  const head = header.join('\r\n').replaceAll('\r\n', ending) + ending + ending
  return Buffer.concat([Buffer.from(head, 'latin1'), body, Buffer.from(ending)])
}
