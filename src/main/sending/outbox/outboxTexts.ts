import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { SendRequest } from '../sendRequest.ts'
import type { OutboxRow } from './OutboxDAO.ts'

// A text with photos has many megabytes. It is written and read beside the main thread, and apart from its mail's row,
// which every change of a status writes again.

const LONG_TEXT = 256 * 1024

/** Mails that are about to follow their stored texts. */
let beingAdded = 0
/** Most mails leave soon, and reading such a text again takes a moment. */
const lately = new Map<number, string>()
const KEPT_MS = 60_000

/** `add` puts the mail into the outbox, with the id of its text when that is long. */
export async function withTextStored<Result>(
  { mail_body, composeBody }: SendRequest,
  add: (textId?: number) => Promise<Result>,
): Promise<Result> {
  if (mail_body.length + (composeBody?.length ?? 0) < LONG_TEXT) return add()
  beingAdded++
  try {
    const { lastInsertRowid } = await dbAsync.run(
      'INSERT INTO outbox_texts (mail_body, compose_body) VALUES (?, ?)',
      [mail_body, composeBody || null],
    )
    const id = Number(lastInsertRowid)
    lately.set(id, mail_body)
    setTimeout(() => lately.delete(id), KEPT_MS).unref()
    return await add(id)
  } finally {
    beingAdded--
  }
}

type Texts = Pick<OutboxRow, 'mail_body' | 'compose_body' | 'text_id'>

/** What is sent. */
export async function textOf({ mail_body, text_id }: Texts): Promise<string> {
  if (!text_id) return mail_body
  const known = lately.get(text_id)
  if (known !== undefined) return known
  const sql = 'SELECT mail_body AS text FROM outbox_texts WHERE id = ?'
  const row = await dbAsync.get<{ text: string }>(sql, [text_id], { lane: 'ui' })
  if (!row) throw new Error('The text of the mail is missing')
  return row.text
}

/** What the compose window had. */
export function writtenTextOf({ mail_body, compose_body, text_id }: Texts): string {
  if (!text_id) return compose_body || mail_body
  const sql = 'SELECT ifnull(compose_body, mail_body) AS text FROM outbox_texts WHERE id = ?'
  return prepared<{ text: string }>(db, sql).get(text_id)!.text
}

/** Those whose mail has left the outbox, or never came there. */
export function removeUnusedTexts(): void {
  if (beingAdded > 0 || !prepared(db, 'SELECT 1 FROM outbox_texts LIMIT 1').get()) return
  const sql =
    'DELETE FROM outbox_texts WHERE id NOT IN (SELECT text_id FROM outbox WHERE text_id IS NOT NULL)'
  void guarded('[Outbox] texts that nobody needs could not be removed:', () => dbAsync.run(sql))
}
