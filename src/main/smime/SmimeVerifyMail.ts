/*
 * Gives stored S/MIME mails their missing verdict and writes it to the mail row. A check loads the
 * row, gets the source, and either hands an opaque signature to the decryption of stored mails or
 * verifies a detached one itself. `store` then turns the result into columns, and `running` keeps
 * two checks of one mail from overlapping. Old verdicts are only reset here; the scheduled
 * follow-up comes later.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { settings } from '#main/foundation/settings.ts'
import { updateMailByPidInDB } from '#main/intake/rows/MailWriteDAO.ts'
import type { MailRow } from '#main/intake/rows/MailWriteSql.ts'
import type { VerifyAnswer } from '#main/mime/channels.ts'
import { scheduleCryptoFollowUp } from '#main/mime/crypto/cryptoFollowUp.ts'
import {
  checkedBodyColumns,
  fetchCheckedSource,
  loadCryptoMailRow,
  senderOfRow,
} from '#main/mime/crypto/cryptoMailRow.ts'
import { smimeSignedKindOfMessage } from '#main/mime/crypto/cryptoStructure.ts'
import { decryptStoredMail } from '#main/mime/crypto/MailCryptoContentDAO.ts'
import { shownBodyOf } from '#main/mime/mailColumns.ts'
import { parseWithSimpleParser } from '#main/mime/parser/parsedMessage.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { type IncomingSmimeResult, processIncomingSMIME } from './SMIMEMailProcessor.ts'

const AWAITS_CHECK = `smime_status = 'signed' AND smime_signature_valid IS NULL`

/**
 * Raising this number makes the resets below run once more on each installation.
 */
const RECHECK_VERSION = 1
const RECHECK_VERSION_KEY = 'smimeVerdictRecheckVersion'
const DECRYPTION_DELAY_MS = 1_500
const RECHECK_DELAY_MS = 5_000
/**
 * The first statement brings mails back under `AWAITS_CHECK`. Signed and encrypted ones never
 * match that condition, so they are marked as pending instead. The `LIKE` patterns depend on the
 * exact wording of stored errors.
 */
const RESET_OLD_VERDICTS = [
  `UPDATE mails SET smime_signature_valid = NULL, smime_error = NULL
  WHERE smime_status = 'signed' AND smime_signature_valid = 0
    AND (smime_error LIKE 'Signature verification failed (%' OR smime_error LIKE '%OID is not RSA%')`,
  `UPDATE mails SET crypto_content_status = 'pending'
  WHERE smime_status = 'signed+encrypted' AND smime_signature_valid = 0`,
  `UPDATE mails SET smime_signature_valid = NULL, smime_error = NULL, crypto_content_status = 'pending'
  WHERE smime_status = 'signed' AND smime_error = 'Opaque-signed S/MIME verification not yet implemented'`,
]

interface VerifyOptions {
  /** Saves the fetch. */
  source?: Buffer
  /** False when the caller tells the windows itself. */
  announce?: boolean
}

const running = new Map<number, Promise<VerifyAnswer>>()

/**
 * The condition becomes part of the SQL as it stands, so pass only constant text; the pid is
 * bound.
 */
function holds(pid: number, condition: string): boolean {
  return db.prepare(`SELECT 1 FROM mails WHERE pid = ? AND ${condition}`).get(pid) !== undefined
}

/** An opaque signed mail that waits to be opened gets its verdict then, not here. */
export function smimeAwaitsCheck(pid: number): boolean {
  // `IS NOT` also holds for NULL, where `<>` would drop the mail.
  return holds(pid, `${AWAITS_CHECK} AND crypto_content_status IS NOT 'pending'`)
}

/** Checks a mail that was stored without a verdict. A second call joins the running one. Never rejects. */
export async function verifyStoredSmimeSignature(
  pid: number,
  options: VerifyOptions = {},
): Promise<VerifyAnswer> {
  if (!Number.isInteger(pid) || pid <= 0) return { ok: false, error: 'Missing mail id.' }
  // A joining call gets the answer of the first one, and its own `source` and `announce` have no
  // effect.
  const check =
    running.get(pid) ??
    verify(pid, options)
      .catch((error): VerifyAnswer => {
        console.error(`[SmimeVerifyMail] checking the signature of pid=${pid} failed:`, error)
        return { ok: false, error: errorMessage(error) }
      })
      .finally(() => running.delete(pid))
  running.set(pid, check)
  return check
}

async function verify(pid: number, { source: given, announce = true }: VerifyOptions): Promise<VerifyAnswer> {
  const row = loadCryptoMailRow(pid)
  if (!row) return { ok: false, error: 'Mail not found' }
  // A row without any crypto mark is checked too, if the source shows a detached signature.
  const isUnmarked = !row.smime_status && !row.pgp_status && !row.pgp_signature_state
  if (
    !holds(pid, AWAITS_CHECK) &&
    !(isUnmarked && smimeSignedKindOfMessage({ source: given }) === 'detached')
  )
    return { ok: true, changed: false }

  const fetched = given ? ({ ok: true, source: given } as const) : await fetchCheckedSource(row)
  if (!fetched.ok) {
    // Without a source the S/MIME columns are cleared, so the mail stops waiting. Other failures
    // leave the row alone and it can be tried again.
    if (fetched.reason === 'no-source') return store(pid, { status: 'not-smime' }, announce)
    return { ok: false, error: fetched.error || fetched.reason }
  }
  const { source } = fetched
  if (smimeSignedKindOfMessage({ source }) === 'opaque') {
    const opened = await decryptStoredMail(pid, { source, mode: 'follow-up', announce })
    if (opened.ok || opened.status !== 'unavailable') return { ok: true, changed: true }
    return { ok: false, error: opened.error ?? 'unavailable' }
  }
  const parsed = await parseWithSimpleParser(source)
  const senderAddress = senderOfRow(row, parsed)
  const result = await processIncomingSMIME(source, row.mail_account_id ?? 0, { senderAddress })
  // The body columns are replaced only under a valid signature.
  const isValid = result.status === 'signed' && result.signatureValid
  return store(pid, result, announce, isValid ? checkedBodyColumns(shownBodyOf(parsed)) : {})
}

async function store(
  pid: number,
  result: IncomingSmimeResult,
  announce: boolean,
  body: MailRow = {},
): Promise<VerifyAnswer> {
  // An error is stored as signed with validity 0, not NULL, so the mail no longer awaits a check.
  // A valid signature gets 1 and may still carry a reason, that of its chain.
  const isSigned = result.status === 'signed' || result.status === 'error'
  // Encrypted content behind the signature clears the verdict and leaves the mail to the
  // decryption, which is scheduled once the row is written.
  const isEncrypted = !isSigned && result.status !== 'not-smime'
  const findings = result.status === 'signed' ? result : undefined
  await withTransactionLock(() =>
    updateMailByPidInDB(pid, {
      ...body,
      smime_status: isSigned ? 'signed' : null,
      smime_signed_by: findings?.signerFingerprint ?? null,
      smime_signature_valid: isSigned ? Number(findings?.signatureValid === true) : null,
      smime_error: (isSigned && result.reason) || null,
      ...(isEncrypted && { crypto_content_status: 'pending' }),
    }),
  )
  if (isEncrypted) scheduleCryptoFollowUp(DECRYPTION_DELAY_MS)
  // The verdict is already stored, so a failed broadcast does not change the answer.
  if (announce)
    guarded('[SmimeVerifyMail] telling the windows failed:', () =>
      broadcast('mail-crypto-content-updated', { pids: [pid] }),
    )
  return { ok: true, changed: true }
}

/** Once for each installation: what an older checker got wrong is checked again. */
export async function recheckStaleSmimeVerdicts(): Promise<void> {
  // A missing setting gives 0 or NaN, neither of which reaches the version, so the first run goes
  // on.
  if (Number(settings().get(RECHECK_VERSION_KEY)) >= RECHECK_VERSION) return
  let count = 0
  for (const sql of RESET_OLD_VERDICTS) count += (await dbAsync.run(sql)).changes
  // Set after the updates: if one throws, the next call runs them all again.
  settings().set(RECHECK_VERSION_KEY, RECHECK_VERSION)
  if (count === 0) return
  console.info(`[SmimeVerifyMail] ${count} S/MIME verdicts of an older version are checked again`)
  scheduleCryptoFollowUp(RECHECK_DELAY_MS)
}
