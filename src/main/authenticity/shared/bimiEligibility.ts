import type { DkimVerificationResult } from '../channels.ts'
import { domainOfAuthValue, isRelaxedAligned } from './alignment.ts'

/** The verdicts of the receiving server, as `mails` stores them. */
export interface StoredAuthResults {
  auth_spf_result?: string | null
  auth_spf_domain?: string | null
  auth_dkim_result?: string | null
  auth_dkim_domain?: string | null
  auth_dmarc_result?: string | null
  auth_dmarc_domain?: string | null
}

/** DMARC passed, by an aligned DKIM or SPF pass. */
export function isBimiAuthEligible(
  auth: StoredAuthResults | null | undefined,
  sender: string | null | undefined,
): boolean {
  return auth?.auth_dmarc_result === 'pass' && hasAlignedPass(auth, domainOfAuthValue(sender))
}

/** Whether the receiving server has found that the mail comes from the sender's domain. */
function hasAlignedPass(auth: StoredAuthResults, domain: string): boolean {
  if (!domain) return false
  if ([auth.auth_dmarc_domain, auth.auth_dkim_domain, auth.auth_spf_domain].some(isMisread)) return false
  if (auth.auth_dmarc_domain && !isRelaxedAligned(auth.auth_dmarc_domain, domain)) return false
  return (
    (auth.auth_dkim_result === 'pass' && isRelaxedAligned(auth.auth_dkim_domain, domain)) ||
    (auth.auth_spf_result === 'pass' && isRelaxedAligned(auth.auth_spf_domain, domain))
  )
}

/** Whether the receiving server or the app's own DKIM check proves that the mail comes from the sender's domain. */
export function isProvenSender(
  auth: StoredAuthResults,
  domain: string,
  dkim: Pick<DkimVerificationResult, 'signatures' | 'discrepancy'> | undefined,
): boolean {
  const { type, severity } = dkim?.discrepancy ?? {}
  if (auth.auth_dmarc_result === 'fail' || (type === 'server_pass_client_fail' && severity !== 'info'))
    return false
  const isSigned = dkim?.signatures.some(
    signature => signature.status === 'pass' && isRelaxedAligned(signature.domain, domain),
  )
  // Many senders publish no DMARC policy.
  return isSigned || hasAlignedPass(auth, domain)
}

/** Whether the receiving server found against the sender. Without DMARC, one check that passed makes up for another. */
export function hasFailedSenderCheck(auth: StoredAuthResults): boolean {
  if (auth.auth_dmarc_result === 'fail') return true
  const results = [auth.auth_spf_result, auth.auth_dkim_result, auth.auth_dmarc_result]
  return results.includes('fail') && !results.includes('pass')
}

/** Such characters in a stored domain are the trace of a header that was read wrongly. */
function isMisread(value: unknown): boolean {
  return typeof value === 'string' && /["();\\\s]/.test(value.replace(/^"(.*)"$/s, '$1'))
}
