/*
 * Settles the OpenPGP signature verdict of one stored mail, either for the first time or once more
 * after decryption. Both paths load the mail's row, obtain its source, parse it and pass verdict
 * columns to `write`. They meet in `runningChecks`: callers of the first check share an entry
 * there, and the recheck waits for that entry before it reads the row.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import { withoutBody } from '#main/mime/parser/parsedMessage.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { shownBodyOf } from '#main/mime/shownBody.ts'
import { awaitsCheck, keylessVerdict, pgpSignatureColumns } from '#main/openpgp/shared/verdicts.ts'
import { verificationContextOf } from '#main/openpgp/signatures/candidateKeys.ts'
import { getSessionKeys, putSessionKeys } from '#main/security/DecryptedContentCache.ts'
import type { RecheckAnswer, VerifyAnswer } from './channels.ts'
import {
  type CryptoMailRow,
  checkedBodyColumns,
  fetchCheckedSource,
  loadCryptoMailRow,
  senderOfRow,
  writeFindings,
} from './cryptoMailRow.ts'
import { checkSignedMessage, tryDecryptPgpMessage } from './pgpDecryption.ts'
import { type RunningChecks, sharedCheck } from './sharedCheck.ts'

/** The root's second part, else the last signature file that has no part id. */
const DELETE_SIGNATURE_FILE = `
  DELETE FROM attachments WHERE id = (
    SELECT id FROM attachments
    WHERE mail_pid = ? AND mime_type LIKE 'application/pgp-signature%' AND ifnull(part_id, '2') = '2'
    ORDER BY part_id IS NULL, id DESC LIMIT 1)`

const runningChecks: RunningChecks = new Map()

/** Checks a stored mail that owes it; callers at the same time share the check. `source` saves the fetch. Never rejects. */
export function verifyStoredMailSignature(
  pid: number,
  { source }: { source?: Buffer } = {},
): Promise<VerifyAnswer> {
  return sharedCheck(runningChecks, pid, () => checkStoredMail(pid, source))
}

async function checkStoredMail(pid: number, given: Buffer | undefined): Promise<VerifyAnswer> {
  const row = loadCryptoMailRow(pid)
  if (!row) return { ok: false, error: 'Mail not found' }
  if (!awaitsCheck(row)) return { ok: true, changed: false }
  const fetched = await fetchCheckedSource(row, given)
  if (!fetched.ok) {
    // Nothing is written while the source is merely unavailable, so the row stays as it was and a
    // later call can try again. Only 'no-source', which is final, goes on to a verdict.
    if (fetched.reason !== 'no-source') return { ok: false, error: fetched.error }
    // A mail with a `pgp_status`, such as 'signed', gets an error verdict that names the cause.
    // One without a status gets 'none'.
    return write(
      row,
      pgpSignatureColumns(
        row.pgp_status ? keylessVerdict('error', 'source-unavailable') : keylessVerdict('none'),
      ),
    )
  }
  const { source } = fetched
  if (row.pgp_status === 'decrypted') {
    // No passphrase is at hand here, so the mail opens only if the cached session keys or the
    // available keys suffice. Otherwise the verdict is 'error', and the stored text stays
    // untouched.
    const opened = await decryptAgain(row, source)
    return write(
      row,
      pgpSignatureColumns(opened?.status === 'decrypted' ? opened.signature : keylessVerdict('error')),
    )
  }

  const parsed = await parseMessage(source)
  const result = await checkSignedMessage(
    source,
    withoutBody(parsed),
    await verificationContextOf(parsed, row.mail_account_id, senderOfRow(row, parsed)),
  )
  // The mail may have been decrypted meanwhile, and then has a verdict of its own.
  if (!awaitsCheck(loadCryptoMailRow(pid) ?? row)) return { ok: true, changed: false }
  // Without a result there is no signature to report, so an earlier `pgp_status` is cleared
  // together with the verdict.
  if (!result) return write(row, { pgp_status: null, ...pgpSignatureColumns(keylessVerdict('none')) })
  // Verdict and body go into one write. The text that the check itself returned comes first; the
  // body of the parsed message stands in when there is none.
  const columns = {
    pgp_status: 'signed',
    ...pgpSignatureColumns(result.verdict),
    ...(await checkedBodyColumns(result.shown ?? shownBodyOf(parsed))),
  }
  return write(row, columns, { dropsSignatureFile: result.kind === 'pgp-mime' })
}

async function write(
  row: CryptoMailRow,
  columns: MailRow,
  { dropsSignatureFile = false } = {},
): Promise<VerifyAnswer> {
  // The deletion is handed over instead of run here, because `writeFindings` skips it along with
  // the columns when a draft has newer text.
  await writeFindings(row, columns, () => {
    if (dropsSignatureFile) db.prepare(DELETE_SIGNATURE_FILE).run(row.pid)
  })
  return { ok: true, changed: true }
}

/**
 * Stores nothing itself. The result may be missing or locked, so callers must test its status
 * before they use the signature.
 */
async function decryptAgain(row: CryptoMailRow, source: Buffer, passphrase?: string) {
  const parsed = await parseMessage(source)
  const context = await verificationContextOf(parsed, row.mail_account_id, senderOfRow(row, parsed))
  return tryDecryptPgpMessage(source, withoutBody(parsed), context, {
    passphrase,
    sessionKeys: getSessionKeys(row.pid),
  })
}

/**
 * For a decrypted mail whose signature could not be checked again without the passphrase. Writes the verdict
 * alone, and nothing on a failure. Never rejects.
 */
export function recheckDecryptedSignature(
  pid: number,
  { passphrase }: { passphrase?: string } = {},
): Promise<RecheckAnswer> {
  const recheck = async (): Promise<RecheckAnswer> => {
    // A first check may be about to write its verdict; the row loaded next must already show it.
    // With no entry in the map this goes straight on.
    await runningChecks.get(pid)
    const row = loadCryptoMailRow(pid)
    if (row?.pgp_status !== 'decrypted' || row.smime_status || row.pgp_signature_state !== 'error')
      return { ok: false, reason: 'not-applicable' }
    const fetched = await fetchCheckedSource(row)
    if (!fetched.ok) return { ok: false, reason: 'unavailable' }
    const opened = await decryptAgain(row, fetched.source, passphrase)
    if (opened?.status === 'encrypted-locked')
      return { ok: false, reason: opened.passphraseRejected ? 'wrong-passphrase' : 'needs-passphrase' }
    if (opened?.status !== 'decrypted')
      return { ok: false, reason: opened?.status === 'encrypted-key-missing' ? 'key-missing' : 'failed' }
    // Kept so that a later `decryptAgain` for this mail can try these keys without asking for the
    // passphrase.
    putSessionKeys(pid, opened.sessionKeys)
    await write(row, pgpSignatureColumns(opened.signature))
    return { ok: true, state: opened.signature?.state ?? null }
  }
  return guarded(`[PgpVerifyMail] checking the signature of pid=${pid} again failed:`, recheck, {
    ok: false,
    reason: 'failed',
  } as const)
}
