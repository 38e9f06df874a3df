import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import { organizationOf } from '#main/foundation/addresses/organization.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { fetchRawSourceForPid } from '#main/localCopy/mails/MailRawSourceDAO.ts'
import { receivedAtOf } from '#main/smime/shared/SmimeSignatureVerdict.ts'
import type { DkimVerificationResult } from '../channels.ts'
import { domainOfAuthValue } from '../shared/alignment.ts'
import { CACHE_TTL_MS, clearDkimDnsCache, type KeyLookup, lookupDkimPublicKey } from './dkimKeys.ts'
import type { DkimSignature } from './dkimMessage.ts'
import { checkDkimSignatures, listDkimSignatures } from './dkimSource.ts'
import { besideServerVerdict, DKIM_COLUMNS, type DkimColumns, storedResultOf } from './storedResult.ts'

const MAX_CONCURRENT = 3
const MAX_SIGNATURES = 5
const KEY_ORDER_REASONS = ['signature_invalid', 'key_algorithm_mismatch', 'key_revoked']
const NOT_ASKED = { status: 'error', keys: [], error: 'not_asked' } satisfies KeyLookup
const NOTHING_TO_VERIFY = ['no_dkim_signature', 'no_sender_signature', NOT_ASKED.error]
const STORE_RESULT = `
  UPDATE mails SET dkim_client_result = @status, dkim_client_domain = @domain, dkim_client_selector = @selector,
    dkim_client_detail = @detail, dkim_client_checked = 1, dkim_client_checked_at = @checkedAt
  WHERE pid = @pid`
/** The mail or a key could not be had at the first try. A server that fails again is left in peace. */
export const MAY_BE_RETRIED_SQL = `dkim_client_detail LIKE '%"mayBeRetried":true%'`

type MailRow = DkimColumns & { date: unknown; mail_from: unknown }

const running = new Map<number, Promise<DkimVerificationResult>>()

const readMail = (pid: number) =>
  db.prepare<[number], MailRow>(`SELECT ${DKIM_COLUMNS}, date, mail_from FROM mails WHERE pid = ?`).get(pid)

/** For a mail that is being read: asks nobody. */
export function knownDkimResult(pid: number): DkimVerificationResult {
  const row = readMail(pid)
  const stored = row && storedResultOf(row)
  return stored && !isOutdated(stored) ? stored : unavailable('not_checked', row)
}

/**
 * Whose DNS may be asked for a key. Its owner can learn from it that somebody has this mail, so "all" takes the user's own
 * wish. Anybody can sign a mail in another's name: "sender" is the domain that the mail names as its sender's.
 */
type Asked = 'nobody' | 'sender' | 'all'

/** Verifies a mail's signatures independently of the server, once: the result stays in its row. Never rejects. */
export async function verifyDkim(
  pid: number,
  asked: Asked,
  readSource = fetchRawSourceForPid,
): Promise<DkimVerificationResult> {
  const isWished = asked === 'all'
  try {
    const row = readMail(pid)
    if (!row) return unavailable('Mail not found')
    const stored = storedResultOf(row)
    if (stored && !isWished && !isStale(stored)) return stored
    if (!running.has(pid)) {
      if (running.size >= MAX_CONCURRENT) return unavailable('rate_limited')
      running.set(
        pid,
        verify(pid, row, asked, readSource)
          .then(result =>
            stored && isOpen(result) && (isWished || !isOpen(stored))
              ? stored
              : store(pid, result, isOpen(result) && !stored),
          )
          .finally(() => running.delete(pid)),
      )
    }
    return await running.get(pid)!
  } catch (error) {
    console.error('[DKIM-Verifier] IPC error:', error)
    return unavailable(errorMessage(error) || 'internal_error')
  }
}

/** What was found before stands until a check comes to its end: without a network, no doubt is dispelled. */
export async function verifyDkimAgain(pid: number): Promise<DkimVerificationResult> {
  clearDkimDnsCache()
  const result = await verifyDkim(pid, 'all')
  return isOpen(result) ? knownDkimResult(pid) : result
}

export async function forgetDkimResults(): Promise<void> {
  await dbAsync.run(
    'UPDATE mails SET dkim_client_checked = 0, dkim_client_result = NULL, dkim_client_detail = NULL WHERE dkim_client_checked = 1',
  )
  clearDkimDnsCache()
}

function isStale(result: DkimVerificationResult): boolean {
  return isOutdated(result) || (isOpen(result) && wallAgeMs(result.checkedAt) > CACHE_TTL_MS.error)
}

/** The mail or a key could not be had. */
function isOpen({ status, reason = '' }: DkimVerificationResult): boolean {
  return status === 'temperror' || (status === 'unavailable' && !NOTHING_TO_VERIFY.includes(reason))
}

function isOutdated({ status, signatures, verifiedAt }: DkimVerificationResult): boolean {
  // Older versions judged an expiry by the time of reading, and tried only the first of a selector's keys.
  const expiredAgainstOpeningTime =
    verifiedAt === undefined && signatures.some(({ reason }) => reason === 'expired')
  const checkedAgainstOneKeyOnly =
    status !== 'pass' &&
    signatures.some(
      ({ reason = '', keysTried }) => KEY_ORDER_REASONS.includes(reason) && keysTried === undefined,
    )
  return expiredAgainstOpeningTime || checkedAgainstOneKeyOnly
}

function unavailable(reason: string, row?: MailRow): DkimVerificationResult {
  const outcome = {
    domain: null,
    selector: null,
    signatures: [],
    arcPresent: false,
    checkedAt: Date.now(),
    reason,
  }
  return besideServerVerdict({ status: 'unavailable', ...outcome }, row)
}

async function verify(
  pid: number,
  row: MailRow,
  asked: Asked,
  readSource: typeof fetchRawSourceForPid,
): Promise<DkimVerificationResult> {
  const checkedAt = Date.now()
  const fetched = await readSource(pid)
  if (!fetched.success) return unavailable(fetched.error || 'imap_error', row)
  const { source } = fetched
  const { signatures: all, arcPresent } = await listDkimSignatures(source)
  const senderDomain = domainOfAuthValue(displayedSenderAddress(row.mail_from))
  const chosen = signaturesWorthChecking(all, senderDomain, domainOfAuthValue(row.auth_dkim_domain))

  // A signature had to be valid when the mail came, not when it is read.
  const verifiedAt = Math.floor(Math.min(receivedAtOf(row.date) ?? checkedAt, checkedAt) / 1000)
  const candidates = []
  for (const signature of chosen) {
    const mayAsk = asked === 'all' || (asked === 'sender' && isSendersDomain(signature.domain, senderDomain))
    const found = mayAsk ? await lookupDkimPublicKey(signature.domain, signature.selector) : NOT_ASKED
    candidates.push({ signature, found })
  }
  const signatures = candidates.length > 0 ? await checkDkimSignatures(source, candidates, verifiedAt) : []
  const judged = signatures.filter(({ reason }) => reason !== NOT_ASKED.error)
  const best = judged.find(({ status }) => status === 'pass') ?? judged[0]
  if (!best && asked === 'nobody' && chosen.length > 0) return unavailable(NOT_ASKED.error, row)
  if (!best) return unavailable(all.length > 0 ? 'no_sender_signature' : 'no_dkim_signature', row)
  const status =
    (['pass', 'temperror'] as const).find(wanted => judged.some(({ status }) => status === wanted)) ?? 'fail'
  const { domain, selector, reason } = best
  return besideServerVerdict(
    { status, domain, selector, reason, signatures, arcPresent, checkedAt, verifiedAt },
    row,
  )
}

const isSendersDomain = (domain: string, senderDomain: string) =>
  domain.includes('.') && organizationOf(domainOfAuthValue(domain)) === organizationOf(senderDomain)

/** First those that the server's verdict is about, then the sender's. What a third party signed says nothing. */
function signaturesWorthChecking(
  all: DkimSignature[],
  senderDomain: string,
  serverDomain: string,
): DkimSignature[] {
  const ofServer = all.filter(({ domain }) => domainOfAuthValue(domain) === serverDomain)
  const ofSender = all.filter(({ domain }) => isSendersDomain(domain, senderDomain))
  return [...new Set([...ofServer, ...ofSender])].slice(0, MAX_SIGNATURES)
}

async function store(
  pid: number,
  result: DkimVerificationResult,
  mayBeRetried: boolean,
): Promise<DkimVerificationResult> {
  const { status, domain, selector, checkedAt, signatures, arcPresent, discrepancy, reason, verifiedAt } =
    result
  const detail = JSON.stringify({ signatures, arcPresent, discrepancy, reason, verifiedAt, mayBeRetried })
  await guarded('[DKIM-Verifier] Cache write failed:', () =>
    dbAsync.run(STORE_RESULT, [{ pid, status, domain, selector, detail, checkedAt }]),
  )
  // The analysis draws on this result.
  await guarded('[DKIM-Verifier] Phishing cache drop failed:', () =>
    dbAsync.run('DELETE FROM phishing_cache WHERE mail_pid = ?', [pid]),
  )
  return result
}
