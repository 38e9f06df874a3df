/*
 * Builds small MIME messages as strings and follows them through the app until a test can look at
 * the stored row. The builders nest: text and file parts go into a multipart body, and that goes
 * into a whole message. Receiving appends the message to an account, syncs, finds the new row and
 * opens it; opening runs the follow-up pass before it calls the verify handler. Rows and
 * attachments are read from the database afresh.
 */
import { randomUUID } from 'node:crypto'
import { readAttachmentBytes } from '#main/attachments/reading/attachmentBytes.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { runCryptoFollowUp } from '#main/decryption/cryptoFollowUp.ts'
import { cryptoRequests } from '#main/decryption/cryptoRequests.ts'
import type { SendCryptoOptions } from '#main/sending/channels.ts'
import type { RequestEvent } from '#platform/types.ts'
import { type TestAccount, until } from '../syncedAccount.ts'

/** For handlers that do not look at who asks. */
export const NOBODY = {} as RequestEvent

export const TEXT = 'Grüße aus 東京'
/**
 * Holds a CR LF pair and bytes that are not valid UTF-8, so a detour through text or a change of
 * line endings would show.
 */
export const FILE = Buffer.from([0, 255, 13, 10, 128, 7])

export const textPart = (text: string, type = 'text/plain') =>
  `Content-Type: ${type}; charset=utf-8\r\n\r\n${text}`
/**
 * The boundary is fixed, so one result cannot be a part of another: the inner end would also end
 * the outer.
 */
export const mixed = (...parts: string[]) =>
  `Content-Type: multipart/mixed; boundary="mix"\r\n\r\n${parts.map(part => `--mix\r\n${part}\r\n`).join('')}--mix--\r\n`
export const filePart = (name: string, content: Buffer, type = 'application/octet-stream') =>
  `Content-Type: ${type}\r\nContent-Disposition: attachment; filename="${name}"\r\nContent-Transfer-Encoding: base64\r\n\r\n${content.toString('base64').replace(/.{76}/g, '$&\r\n')}`

/** Text beyond ASCII, and a file. */
export const ENTITY = mixed(textPart(TEXT), filePart('data.bin', FILE))

/** A whole message around content fields and body; further header fields may stand before them. */
export function mailFrom(from: string, content: string, subject: string = randomUUID()): string {
  // `content` has to bring its own empty line between header and body; none is added here.
  return `From: ${from}\r\nTo: you@example.test\r\nSubject: ${subject}\r\nMessage-ID: <${randomUUID()}@example.org>\r\nMIME-Version: 1.0\r\n${content}`
}

export const cryptoOptions = (wishes: Partial<SendCryptoOptions>): SendCryptoOptions => ({
  ...{
    method: 'pgp',
    encrypt: false,
    sign: false,
    signingKeyId: null,
    passphrase: null,
    allowFromMismatch: false,
  },
  ...wishes,
})

type CryptoRow = { pid: number; mail_body: string } & Record<string, string | number | null>

export const rowOf = (pid: number) =>
  db.prepare<[number], CryptoRow>('SELECT * FROM mails WHERE pid = ?').get(pid)!

/** The row once the background pass has been through and the user has opened the mail. */
export async function opened(pid: number): Promise<CryptoRow> {
  // The condition itself runs the pass, so the status is read after the pass has had its chance to
  // change it.
  await until(async () => {
    await runCryptoFollowUp()
    return rowOf(pid).crypto_content_status !== 'pending'
  })
  await cryptoRequests['pgp:verify-mail'](NOBODY, { mailPid: pid })
  return rowOf(pid)
}

export async function receive(
  account: TestAccount,
  message: string | Buffer,
  path = 'INBOX',
): Promise<CryptoRow> {
  // The uid from the append picks out the new row, which the lookup can find after the sync.
  const uid = await account.append(path, message)
  await account.sync()
  return opened(account.rows(path).find(row => row.uid === uid)!.pid)
}

/** By name; null for a file that cannot be read. */
export async function filesOf(pid: number): Promise<Record<string, Buffer | null>> {
  const files: Record<string, Buffer | null> = {}
  const rows = db.prepare<[number], { id: number; filename: string }>(
    'SELECT * FROM attachments WHERE mail_pid = ?',
  )
  for (const { id, filename } of rows.all(pid)) {
    const read = await readAttachmentBytes(id)
    files[filename] = read.kind === 'bytes' ? read.buf : null
  }
  return files
}
