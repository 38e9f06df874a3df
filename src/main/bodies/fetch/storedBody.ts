import type { ServerPlace } from '#main/attachments/reading/readRows.ts'
import { fieldsOf } from '#main/connections/errorFields.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { settleCryptoOfSource } from '#main/decryption/onDemandCrypto.ts'
import { guarded } from '#main/foundation/failures.ts'
import { mailboxPathSql } from '#main/foundation/mailboxIds.ts'
import {
  type BodyState,
  bodyStateSql,
  MAX_EMAIL_SIZE_INITIAL_SYNC,
  TOO_LARGE_PLACEHOLDER,
  UNAVAILABLE_MAIL_BODY,
} from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { getWaitingLocalMails } from '#main/intake/hydration/placeholderQueries.ts'
import { storedEnvelopeOf } from '#main/intake/mailKind.ts'
import { storeContent } from '#main/intake/storeContent.ts'
import { readRawForPid } from '#main/localCopy/mails/LocalMailStore.ts'
import { isLeaving } from '#main/runtime/exitState.ts'

const TAG = '[fetchMailBodyOnDemand]'

/** A body that arrived meanwhile stays: it may be a decrypted one, or a draft that the user has changed. */
const MARK_MISSING_BODY = `UPDATE mails SET mail_body = @marker, body_search_text = ''
  WHERE pid = @pid AND ${bodyStateSql('mail_body')} != 'present'`

/** A mail with what a fetch of its body must know. */
export interface BodyRow extends ServerPlace {
  size: number | null
  state: BodyState
  account_type: string | null
}

export function readBodyRows(pids: readonly number[]): BodyRow[] {
  const sql = `SELECT m.pid, m.uid, m.uid_validity, m.mail_identity, m.mail_account_id, m.mailbox_id, m.size,
      ${bodyStateSql('m.mail_body')} AS state, ${mailboxPathSql('m.mailbox_id')} AS mailbox_path, ma.account_type
    FROM mails m LEFT JOIN mail_accounts ma ON ma.id = m.mail_account_id
    WHERE m.pid IN (SELECT value FROM json_each(@pids))`
  return db.prepare(sql).all({ pids: JSON.stringify(pids) }) as BodyRow[]
}

async function writeLocalBody(pid: number, source: Buffer, replacesBody: boolean): Promise<boolean> {
  const [row] = readBodyRows([pid])
  const mail = storedEnvelopeOf(pid)
  if (!row || !mail) return false
  // The pipeline takes no message without a uid, and leaves that of a stored row alone.
  const message = { uid: 1, seq: 0, source, size: source.length, envelope: mail.envelope }
  const written = await storeContent(row, message, 0, { replacesBody })
  if (written) await settleCryptoOfSource(pid, source, written.parsed)
  return written !== null
}

async function markBody(pid: number, marker: string, meaning: string): Promise<void> {
  await guarded(`${TAG} could not mark pid=${pid} as ${meaning}:`, () =>
    dbAsync.run(MARK_MISSING_BODY, [{ pid, marker }]),
  )
}

export function markBodyTooLarge(pid: number): Promise<void> {
  return markBody(pid, TOO_LARGE_PLACEHOLDER, 'too large')
}

/**
 * Fills the body of a Local Folders mail from its stored message. Without one there will never be a body; one that
 * cannot be read now is tried again.
 */
export function hydrateLocalBody(
  pid: number,
  { replacesBody = false } = {},
): Promise<'hydrated' | 'failed' | 'unavailable'> {
  const hydrate = async () => {
    const source = await readRawForPid(pid).catch(error => {
      if (fieldsOf(error).code === 'ENOENT') return null
      throw error
    })
    if (source) return (await writeLocalBody(pid, source, replacesBody)) ? 'hydrated' : 'failed'
    await markBody(pid, UNAVAILABLE_MAIL_BODY, 'unavailable')
    return 'unavailable'
  }
  return guarded(
    `${TAG} the body of pid=${pid} could not be taken from its stored message:`,
    hydrate,
    'failed',
  )
}

/**
 * What a crash or a busy database has left in Local Folders without its body. Until somebody looks at such a mail, no
 * search finds it. The largest ones wait for that.
 */
export async function hydrateWaitingLocalBodies(): Promise<void> {
  for (const { pid } of await getWaitingLocalMails(MAX_EMAIL_SIZE_INITIAL_SYNC)) {
    if (isLeaving()) return
    await hydrateLocalBody(pid)
  }
}
