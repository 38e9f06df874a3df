/*
 * Rebuilds a DKIM result from the columns of a mail's row and sets it beside what the server
 * reported. The outcome comes from the dkim_client columns and their JSON detail, the server's
 * verdict from the auth_dkim ones. Both ways in end in the same comparison, so a discrepancy is
 * worked out anew each time and not read from the row.
 */
import type { DkimDiscrepancy, DkimSignatureResult, DkimVerificationResult } from '../channels.ts'
import { finding } from '../findings.ts'
import { domainOfAuthValue } from '../shared/alignment.ts'

export const DKIM_COLUMNS = `auth_dkim_result, auth_dkim_domain, dkim_client_result, dkim_client_domain,
  dkim_client_selector, dkim_client_detail, dkim_client_checked, dkim_client_checked_at`

export interface DkimColumns {
  auth_dkim_result: string | null
  auth_dkim_domain: string | null
  dkim_client_result: DkimVerificationResult['status'] | null
  dkim_client_domain: string | null
  dkim_client_selector: string | null
  dkim_client_detail: string | null
  dkim_client_checked: number | null
  dkim_client_checked_at: number | null
}

/** Signatures that are whole but prove too little. Servers still let them pass, and honest senders have them. */
const WEAK_REASONS = ['body_not_covered', 'key_too_short']

type Outcome = Omit<DkimVerificationResult, 'serverResult' | 'serverDomain' | 'discrepancy'>

/** Undefined for a mail that was never verified. */
export function storedResultOf(row: DkimColumns): DkimVerificationResult | undefined {
  // Null and 0 both count as not verified; the other columns are not looked at then.
  if (row.dkim_client_checked !== 1) return undefined
  const detail = detailOf(row.dkim_client_detail)
  const outcome = {
    status: row.dkim_client_result ?? 'unavailable',
    domain: row.dkim_client_domain,
    selector: row.dkim_client_selector,
    signatures: Array.isArray(detail.signatures) ? detail.signatures.filter(Boolean) : [],
    arcPresent: detail.arcPresent === true,
    checkedAt: row.dkim_client_checked_at ?? 0,
    verifiedAt: detail.verifiedAt,
  }
  // A reason stored for the whole result wins over one taken from a signature.
  return besideServerVerdict({ ...outcome, reason: detail.reason ?? signatureReason(outcome) }, row)
}

function detailOf(text: string | null): Partial<Outcome> {
  try {
    // Null becomes an empty text, which JSON.parse rejects, so it ends in the catch like damaged
    // JSON. The text "null" parses well, and the ?? turns it into an empty object too.
    return JSON.parse(text ?? '') ?? {}
  } catch {
    return {}
  }
}

function signatureReason({ status, signatures, domain, selector }: Outcome): string | undefined {
  // Looks for the signature that the result was based on, by domain and selector. If none matches,
  // the first one gives the reason; with no signatures at all it stays undefined.
  const isChosen = (result: DkimSignatureResult) => result.domain === domain && result.selector === selector
  return status === 'pass' ? undefined : (signatures.find(isChosen) ?? signatures[0])?.reason
}

export function besideServerVerdict(outcome: Outcome, row?: DkimColumns): DkimVerificationResult {
  // Without a row both server values are null, and then no comparison below can report a
  // discrepancy.
  const server = { serverResult: row?.auth_dkim_result ?? null, serverDomain: row?.auth_dkim_domain ?? null }
  return { ...outcome, ...server, discrepancy: detectDiscrepancy({ ...outcome, ...server }) }
}

function detectDiscrepancy(result: Omit<DkimVerificationResult, 'discrepancy'>): DkimDiscrepancy | null {
  const { status, domain, signatures, serverResult, serverDomain } = result
  const isOfServer = (signature: DkimSignatureResult) =>
    domainOfAuthValue(signature.domain) === domainOfAuthValue(serverDomain)
  // Where the key of the signature that the server speaks of is not known here, the others can't contradict it.
  if (signatures.some(signature => signature.status === 'temperror' && isOfServer(signature))) return null
  const discrepancy = (
    type: DkimDiscrepancy['type'],
    severity: DkimDiscrepancy['severity'],
    stem: 'forwarding' | 'serverMismatch' | 'serverDiffers' | 'domainMismatch',
    params?: Record<string, string>,
  ) => ({
    type,
    ...finding(
      severity,
      `conversation.item.dkimDiscrepancy.${stem}Title`,
      `conversation.item.dkimDiscrepancy.${stem}Detail`,
      params,
    ),
  })
  if (serverResult === 'pass' && status === 'fail') {
    // Forwarders often alter a mail and so break its signature, which an ARC chain makes
    // plausible: that gives only an info. Otherwise the reason decides: key_too_short gives a
    // warning, body_hash_mismatch a danger.
    return result.arcPresent
      ? discrepancy('server_pass_client_fail', 'info', 'forwarding')
      : discrepancy(
          'server_pass_client_fail',
          WEAK_REASONS.includes(result.reason ?? '') ? 'warning' : 'danger',
          'serverMismatch',
        )
  }
  if (status !== 'pass') return null
  if (serverResult === 'fail') return discrepancy('server_fail_client_pass', 'warning', 'serverDiffers')
  // Compares whole names, ignoring case only: Example.com equals example.com, but mail.example.com
  // against example.com is a mismatch.
  if (
    serverResult === 'pass' &&
    serverDomain &&
    domain &&
    serverDomain.toLowerCase() !== domain.toLowerCase()
  )
    return discrepancy('domain_mismatch', 'warning', 'domainMismatch', { serverDomain, clientDomain: domain })
  return null
}
