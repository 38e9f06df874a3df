import { isDraftOnlyHere } from '#main/compose/upload/draftsOnlyHere.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { mailboxPathSql } from '#main/foundation/mailboxIds.ts'
import { UNAVAILABLE_MAIL_BODY } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { TRAIT_COLUMNS } from '#main/identity/compareMails.ts'
import { checkEnvelopeIdentity } from '#main/identity/envelopeIdentity.ts'
import { normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import { WAS_DECRYPTED } from '#main/localCopy/columns/decryptedSql.ts'
import { updateMailOnWorker } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import { fetchSourceForUnlock, type StoredMailRow } from '#main/localCopy/mails/storedMessage.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { type DescribedText, descriptionOf } from '#main/mime/parser/parseMessage.ts'
import { TEXTLESS_MAIL_BODY } from '#main/mime/TextlessMailBody.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { CryptoContentStatus } from './channels.ts'

export interface CryptoMailRow extends StoredMailRow {
  mail_identity: string | null
  /** The body is empty, or the mark of one that could not be read. */
  lacks_body: number
  pgp_status: string | null
  pgp_signature_state: string | null
  smime_status: string | null
  crypto_content_status: CryptoContentStatus | null
  was_decrypted: 0 | 1
}

type CheckedSource =
  { ok: true; source: Buffer } | { ok: false; reason: 'unavailable' | 'no-source'; error: string }

/** Short: a user may be waiting for the text. */
const GATHER_MS = 150

/** The length comes first: it is known without reading a long text. */
const LACKS_BODY = `CASE WHEN octet_length(m.mail_body) > ${UNAVAILABLE_MAIL_BODY.length} THEN 0
  ELSE ifnull(m.mail_body, '') IN ('', '${UNAVAILABLE_MAIL_BODY}') END`

/** Rows of `mails AS m`; a condition follows. */
export const CRYPTO_MAIL_ROWS = `
  SELECT ${TRAIT_COLUMNS}, m.pid, m.mail_account_id, m.mailbox_id, m.mail_identity, m.mail_from,
    ${LACKS_BODY} AS lacks_body, m.pgp_status, m.pgp_signature_state, m.smime_status, m.crypto_content_status,
    ${WAS_DECRYPTED} AS was_decrypted,
    ifnull(folder.path, ${mailboxPathSql('m.mailbox_id')}) AS mailbox_path, account.account_type
  FROM mails AS m
  LEFT JOIN mailboxes AS folder ON folder.id = m.mailbox_id
  LEFT JOIN mail_accounts AS account ON account.id = m.mail_account_id`

export function loadCryptoMailRow(pid: number): CryptoMailRow | undefined {
  return db.prepare<[number], CryptoMailRow>(`${CRYPTO_MAIL_ROWS} WHERE m.pid = ?`).get(pid)
}

/** The user has written on in the draft since the row was loaded, or before any server had the text: it is no longer that of a copy. */
export function hasTextOfItsOwn({ pid, date }: CryptoMailRow): boolean {
  return isDraftOnlyHere(pid) || loadCryptoMailRow(pid)?.date !== date
}

/** Stores what was found in the mail's copy, but for a draft with a text of its own, and tells the windows. */
export async function writeFindings(
  row: CryptoMailRow,
  columns: MailRow,
  alongWith?: () => void,
): Promise<void> {
  const { pid, date } = row
  const isWritten = await withTransactionLock(async () => {
    if (hasTextOfItsOwn(row)) return false
    // Before the row: after a crash in between, the mail is opened or checked once more.
    if (alongWith) db.transaction(alongWith)()
    return updateMailOnWorker(pid, columns, 'AND date IS ?', date)
  })
  if (isWritten) announceContent(pid)
}

/** Mails whose news waits for that of the next ones: the background pass opens many. */
const unannounced = new Set<number>()
let gathering: NodeJS.Timeout | undefined

/** The text, a verdict or the files of the mail were written again. */
export function announceContent(pid: number): void {
  unannounced.add(pid)
  if (!gathering) tellWindows()
}

function tellWindows(): void {
  gathering = undefined
  if (unannounced.size === 0) return
  gathering = setTimeout(tellWindows, GATHER_MS).unref()
  broadcast('mail-crypto-content-updated', { pids: [...unannounced] })
  unannounced.clear()
}

/** The one sender that a signature must belong to: the one that the reader is shown. */
export function senderOfRow(row: CryptoMailRow, parsed: ParsedMessage): string | null {
  return displayedSenderAddress(row.mail_from) ?? normalizeAddress(parsed.from?.[0]?.address)
}

/**
 * Written with every verdict, so that what stands beside it is what was checked: the stored body may stem from
 * single parts, or from another mail with the same Message-ID.
 */
export async function checkedBodyColumns(shown: DescribedText) {
  const { preview, searchText } = await descriptionOf(shown)
  return {
    mail_body: shown.html || TEXTLESS_MAIL_BODY,
    mail_preview: preview,
    body_search_text: searchText,
  }
}

/**
 * The whole message of a stored mail, and never that of another one. The caller may have it already. "no-source" is
 * final. Never rejects.
 */
export async function fetchCheckedSource(row: CryptoMailRow, given?: Buffer): Promise<CheckedSource> {
  if (given) return { ok: true, source: given }
  const unavailable = (error: string): CheckedSource => ({ ok: false, reason: 'unavailable', error })
  try {
    const result = await fetchSourceForUnlock(row)
    if (!result.ok)
      return { ok: false, reason: result.isGone ? 'no-source' : 'unavailable', error: result.error }
    if (!result.fetched?.source) return unavailable('Unable to fetch raw message from server.')
    if (checkEnvelopeIdentity(row.mail_identity, result.fetched.envelope) === 'mismatch')
      return unavailable('The server holds another message under this uid.')
    return { ok: true, source: result.fetched.source }
  } catch (error) {
    return unavailable(errorMessage(error))
  }
}
