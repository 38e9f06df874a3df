import type { ServerPlace } from '#main/attachments/reading/readRows.ts'
import { storeAuthResults } from '#main/authenticity/storedAuthResults.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { readRawForPid } from '#main/folders/local/LocalMailStore.ts'
import { guarded } from '#main/foundation/failures.ts'
import { mailboxPathSql } from '#main/foundation/mailboxIds.ts'
import {
  type BodyState,
  bodyStateSql,
  TOO_LARGE_PLACEHOLDER,
  UNAVAILABLE_MAIL_BODY,
} from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { noteBodyArrivals } from '#main/intake/bodyArrivals.ts'
import { settleCryptoOfSource } from '#main/mime/crypto/onDemandCrypto.ts'
import { parseMailInWorker } from '#main/mime/parser/nativeParserPool.ts'
import { bodyForTextlessSource } from '#main/mime/TextlessMailBody.ts'
import { mailBodySearchText } from '#main/search/mailSearchText.ts'
import { mailPreview } from '../content/MailPreviewText.ts'
import { plainTextToHtml } from '../shared/PlainTextToHtml.ts'

const TAG = '[fetchMailBodyOnDemand]'

const SET_BODY_SQL = `UPDATE mails SET mail_body = @body, body_search_text = @searchText,
  mail_preview = ifnull(@preview, mail_preview) WHERE pid = @pid`
/** A body that arrived meanwhile stays: it may be a decrypted one, or a draft that the user has changed. */
const SET_MISSING_BODY_SQL = `${SET_BODY_SQL} AND ${bodyStateSql('mail_body')} != 'present'`

/** A mail with what a fetch of its body must know. */
export interface BodyRow extends ServerPlace {
  pid: number
  size: number | null
  state: BodyState
  account_type: string | null
}

interface FetchedBody {
  pid: number
  body: string
  /** Null keeps the stored one. */
  preview: string | null
}

export function readBodyRows(pids: readonly number[]): BodyRow[] {
  const sql = `SELECT m.pid, m.uid, m.uid_validity, m.mail_identity, m.mail_account_id, m.mailbox_id, m.size,
      ${bodyStateSql('m.mail_body')} AS state, ${mailboxPathSql('m.mailbox_id')} AS mailbox_path, ma.account_type
    FROM mails m LEFT JOIN mail_accounts ma ON ma.id = m.mail_account_id
    WHERE m.pid IN (SELECT value FROM json_each(@pids))`
  return db.prepare(sql).all({ pids: JSON.stringify(pids) }) as BodyRow[]
}

/** In one transaction, each only while its mail has no body. */
function writeMissingBodies(bodies: readonly FetchedBody[]): Promise<void> {
  return writeBodies(SET_MISSING_BODY_SQL, bodies)
}

async function writeBodies(sql: string, bodies: readonly FetchedBody[]): Promise<void> {
  const params = bodies.map(({ pid, body, preview }) => [
    { pid, body, preview, searchText: mailBodySearchText(body) },
  ])
  await dbAsync.preparedBatch(sql, params)
}

/** Its kind and files were stored with its import. False when nothing was written. */
async function writeLocalBody(pid: number, source: Buffer): Promise<boolean> {
  const parsed = await parseMailInWorker(source, 0, true)
  // What was too much for a parser thread is never tried on this one, which every window waits for.
  if (parsed.error) return false
  const html = parsed.html || plainTextToHtml(parsed.text, { flowed: false })
  const body = html || bodyForTextlessSource(source)
  await writeBodies(SET_BODY_SQL, [{ pid, body, preview: mailPreview({ html, text: parsed.text }) }])
  await storeAuthResults(pid, parsed.headers)
  await settleCryptoOfSource(pid, source, parsed)
  noteBodyArrivals()
  return true
}

function markBody(pid: number, marker: string, meaning: string): Promise<void> {
  return guarded(`${TAG} could not mark pid=${pid} as ${meaning}:`, () =>
    writeMissingBodies([{ pid, body: marker, preview: null }]),
  )
}

export function markBodyTooLarge(pid: number): Promise<void> {
  return markBody(pid, TOO_LARGE_PLACEHOLDER, 'too large')
}

/** Fills the body of a Local Folders mail from its stored message. Without one there will never be a body. */
export async function hydrateLocalBody(pid: number): Promise<'hydrated' | 'failed' | 'unavailable'> {
  const source = await guarded(`${TAG} stored message of pid=${pid} not readable:`, async () =>
    readRawForPid(pid),
  )
  if (source) {
    const isWritten = await guarded(`${TAG} pid=${pid}: body not written:`, () => writeLocalBody(pid, source))
    return isWritten ? 'hydrated' : 'failed'
  }
  await markBody(pid, UNAVAILABLE_MAIL_BODY, 'unavailable')
  return 'unavailable'
}
