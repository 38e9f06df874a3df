import { db } from '#main/database/sqliteDatabase.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { isEncryptedContainerStructure, smimeSignedKindOfMessage } from '#main/mime/parts/cryptoStructure.ts'
import { plainTextToHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { type IncomingSmimeResult, processIncomingSMIME } from '#main/smime/SMIMEMailProcessor.ts'
import type { VerifyAnswer } from './channels.ts'
import {
  type CryptoMailRow,
  checkedBodyColumns,
  fetchCheckedSource,
  loadCryptoMailRow,
  senderOfRow,
  writeFindings,
} from './cryptoMailRow.ts'
import { decryptStoredMail } from './MailCryptoContentDAO.ts'
import { type RunningChecks, sharedCheck } from './sharedCheck.ts'

const AWAITS_CHECK = `smime_status = 'signed' AND smime_signature_valid IS NULL`

const running: RunningChecks = new Map()

function holds(pid: number, condition: string): boolean {
  return db.prepare(`SELECT 1 FROM mails WHERE pid = ? AND ${condition}`).get(pid) !== undefined
}

/** An opaque signed mail that waits to be opened gets its verdict then, not here. */
export function smimeAwaitsCheck(pid: number): boolean {
  return holds(pid, `${AWAITS_CHECK} AND crypto_content_status IS NOT 'pending'`)
}

/** Checks a mail that was stored without a verdict; `source` saves the fetch. A second call joins the running one. Never rejects. */
export function verifyStoredSmimeSignature(
  pid: number,
  { source }: { source?: Buffer } = {},
): Promise<VerifyAnswer> {
  return sharedCheck(running, pid, () => verify(pid, source))
}

async function verify(pid: number, given: Buffer | undefined): Promise<VerifyAnswer> {
  const row = loadCryptoMailRow(pid)
  if (!row) return { ok: false, error: 'Mail not found' }
  const isUnmarked = !row.smime_status && !row.pgp_status && !row.pgp_signature_state
  if (
    !holds(pid, AWAITS_CHECK) &&
    !(isUnmarked && smimeSignedKindOfMessage({ source: given }) === 'detached')
  )
    return { ok: true, changed: false }

  const fetched = await fetchCheckedSource(row, given)
  if (!fetched.ok) {
    // S/MIME has no verdict for what can never be checked: an error would warn of a forged mail.
    if (fetched.reason === 'no-source') return store(row, { status: 'not-smime' })
    return { ok: false, error: fetched.error || fetched.reason }
  }
  const { source } = fetched
  const parsed = await parseMessage(source)
  if (isEncryptedContainerStructure(parsed.structure)) return open(pid, source)
  const senderAddress = senderOfRow(row, parsed)
  const result = await processIncomingSMIME(source, row.mail_account_id ?? 0, { senderAddress })
  return store(row, result, await checkedBody(result))
}

/** Decrypts the mail, or takes it out of its opaque signature, and stores text and verdict. */
async function open(pid: number, source: Buffer): Promise<VerifyAnswer> {
  const opened = await decryptStoredMail(pid, { source, mode: 'follow-up' })
  if (opened.ok || opened.status !== 'unavailable') return { ok: true, changed: true }
  return { ok: false, error: opened.error ?? 'unavailable' }
}

/** Nothing for a mail whose signed bytes are not told apart. */
async function checkedBody(result: IncomingSmimeResult): Promise<MailRow> {
  if (result.status !== 'signed' || result.html === undefined) return {}
  const text = result.text ?? null
  return checkedBodyColumns({ html: result.html || plainTextToHtml(text), text })
}

async function store(
  row: CryptoMailRow,
  result: IncomingSmimeResult,
  body: MailRow = {},
): Promise<VerifyAnswer> {
  const isSigned = result.status === 'signed' || result.status === 'error'
  const findings = result.status === 'signed' ? result : undefined
  await writeFindings(row, {
    ...body,
    smime_status: isSigned ? 'signed' : null,
    smime_signed_by: findings?.signerFingerprint ?? null,
    smime_signature_valid: isSigned ? Number(findings?.signatureValid === true) : null,
    smime_error: (isSigned && result.reason) || null,
  })
  return { ok: true, changed: true }
}
