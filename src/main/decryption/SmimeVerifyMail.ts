import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { smimeSignedKindOfMessage } from '#main/mime/parts/cryptoStructure.ts'
import { plainTextToHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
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

interface VerifyOptions {
  /** Saves the fetch. */
  source?: Buffer
  /** False when the caller tells the windows itself. */
  announce?: boolean
}

const running: RunningChecks = new Map()

function holds(pid: number, condition: string): boolean {
  return db.prepare(`SELECT 1 FROM mails WHERE pid = ? AND ${condition}`).get(pid) !== undefined
}

/** An opaque signed mail that waits to be opened gets its verdict then, not here. */
export function smimeAwaitsCheck(pid: number): boolean {
  return holds(pid, `${AWAITS_CHECK} AND crypto_content_status IS NOT 'pending'`)
}

/** Checks a mail that was stored without a verdict. A second call joins the running one. Never rejects. */
export async function verifyStoredSmimeSignature(
  pid: number,
  options: VerifyOptions = {},
): Promise<VerifyAnswer> {
  if (!Number.isInteger(pid) || pid <= 0) return { ok: false, error: 'Missing mail id.' }
  return sharedCheck(running, pid, () => verify(pid, options))
}

async function verify(pid: number, { source: given, announce = true }: VerifyOptions): Promise<VerifyAnswer> {
  const row = loadCryptoMailRow(pid)
  if (!row) return { ok: false, error: 'Mail not found' }
  const isUnmarked = !row.smime_status && !row.pgp_status && !row.pgp_signature_state
  if (
    !holds(pid, AWAITS_CHECK) &&
    !(isUnmarked && smimeSignedKindOfMessage({ source: given }) === 'detached')
  )
    return { ok: true, changed: false }

  const fetched = given ? ({ ok: true, source: given } as const) : await fetchCheckedSource(row)
  if (!fetched.ok) {
    if (fetched.reason === 'no-source') return store(row, { status: 'not-smime' }, announce)
    return { ok: false, error: fetched.error || fetched.reason }
  }
  const { source } = fetched
  if (smimeSignedKindOfMessage({ source }) === 'opaque') return open(pid, source, announce)
  const parsed = await parseMessage(source)
  const senderAddress = senderOfRow(row, parsed)
  const result = await processIncomingSMIME(source, row.mail_account_id ?? 0, { senderAddress })
  const stored = await store(row, result, announce, await checkedBody(result))
  return isEncrypted(result) ? open(pid, source, announce) : stored
}

/** Decrypts the mail, or takes it out of its opaque signature, and stores text and verdict. */
async function open(pid: number, source: Buffer, announce: boolean): Promise<VerifyAnswer> {
  const opened = await decryptStoredMail(pid, { source, mode: 'follow-up', announce })
  if (opened.ok || opened.status !== 'unavailable') return { ok: true, changed: true }
  return { ok: false, error: opened.error ?? 'unavailable' }
}

/** Nothing for a mail whose signed bytes are not told apart. */
async function checkedBody(result: IncomingSmimeResult): Promise<MailRow> {
  if (result.status !== 'signed' || result.html === undefined) return {}
  const text = result.text ?? null
  return checkedBodyColumns({ html: result.html || plainTextToHtml(text, { flowed: false }), text })
}

function isEncrypted({ status }: IncomingSmimeResult): boolean {
  return !['signed', 'error', 'not-smime'].includes(status)
}

async function store(
  row: CryptoMailRow,
  result: IncomingSmimeResult,
  announce: boolean,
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
    ...(isEncrypted(result) && { crypto_content_status: 'pending' }),
  })
  if (announce)
    guarded('[SmimeVerifyMail] telling the windows failed:', () =>
      broadcast('mail-crypto-content-updated', { pids: [row.pid] }),
    )
  return { ok: true, changed: true }
}
