import { readFile, stat } from 'node:fs/promises'
import type { MailComposerAttachment, MailComposerOptions } from 'nodemailer/lib/mail-composer'
import { detectMimeType } from 'nodemailer/lib/mime-funcs'
import { entityHeaderBlocks, headerBlocksOf } from '#main/mime/raw/MimeRaw.ts'
import { cryptoSendError } from '../shared/cryptoSendErrors.ts'

// A detached signature verifies only if no server on the way changes a byte of the signed part (RFC 3156,
// sections 3 and 5). So a mail to be signed is compiled in a form that gives no server a reason to, and the signed
// part is cut out of it as it stands.

const MESSAGE_ATTACHMENT_SCAN_LIMIT = 25 * 1024 * 1024

const PROBLEMS: [name: string, pattern: RegExp][] = [
  ['bare CR', /\r(?!\n)/],
  ['bare LF', /(?<!\r)\n/],
  ['line longer than 998 octets', /^.{999}/m],
  ['trailing whitespace', /[ \t]$/m],
  ['line starting with "From "', /^From /m],
  ['non 7-bit data', /[^\u0001-~]/],
]

const problemsOf = (text: string) => PROBLEMS.flatMap(([name, pattern]) => (pattern.test(text) ? name : []))

/** Texts go as quoted-printable and files as base64; a forwarded message stays readable where its bytes are safe. */
export async function signingMailOptions(options: MailComposerOptions): Promise<MailComposerOptions> {
  const attachments = await Promise.all(
    (options.attachments ?? []).map(async file => ({
      ...file,
      contentTransferEncoding: (await maySend7bit(file)) ? '7bit' : 'base64',
    })),
  )
  return { ...options, attachments, encoding: 'quoted-printable' }
}

async function maySend7bit({
  contentType,
  filename,
  path,
  content,
  encoding,
}: MailComposerAttachment): Promise<boolean> {
  if (!/^message\//i.test(contentType || detectMimeType(String(filename || path || 'bin')))) return false
  const inMemory = typeof content === 'string' ? Buffer.from(content, encoding as BufferEncoding) : content
  const bytes = typeof path === 'string' ? await readIfSmall(path).catch(() => null) : inMemory
  return Buffer.isBuffer(bytes) && problemsOf(bytes.toString('latin1').replace(/\r?\n/g, '\r\n')).length === 0
}

async function readIfSmall(path: string): Promise<Buffer | null> {
  return (await stat(path)).size <= MESSAGE_ATTACHMENT_SCAN_LIMIT ? readFile(path) : null
}

/** The root's Content fields and its body. Throws a typed error rather than have a signature sent that would not verify. */
export function buildSignableEntity(compiled: Buffer): Buffer {
  const headerEnd = compiled.indexOf('\r\n\r\n')
  const fields = entityHeaderBlocks(headerBlocksOf(compiled))
  if (headerEnd < 0 || !fields.some(field => field.lowerName === 'content-type'))
    throw cryptoSendError('SIGNED_ENTITY_INVALID')
  // With the signing options such a line can stand only in quoted-printable text.
  const entity =
    fields.map(field => field.raw).join('\r\n') +
    compiled.toString('latin1', headerEnd).replaceAll('\r\nFrom ', '\r\n=46rom ')
  const problems = [...problemsOf(entity), ...(entity.endsWith('\r\n') ? [] : ['no final line break'])]
  if (problems.length === 0) return Buffer.from(entity, 'latin1')
  console.error('[SignableEntity] refusing to sign a mail that would not verify:', problems.join(', '))
  throw cryptoSendError('SIGNED_ENTITY_INVALID')
}
