/*
 * Tells which domain a stored mail shows as its sender's and whether the stored verdicts or the
 * DKIM result prove it. Callers select the columns named here, and the row then goes through both
 * steps.
 */
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import { DKIM_COLUMNS, type DkimColumns, storedResultOf } from '../dkim/storedResult.ts'
import { domainOfAuthValue } from '../shared/alignment.ts'
import { isProvenSender, type StoredAuthResults } from '../shared/bimiEligibility.ts'

export interface SenderDomain {
  domain: string
  isProven: boolean
}

export const SENDER_COLUMNS = `mail_from, ${DKIM_COLUMNS}, auth_spf_result, auth_spf_domain, auth_dmarc_result,
  auth_dmarc_domain`

export type SenderRow = { mail_from: unknown } & DkimColumns & StoredAuthResults

export function senderDomainOf(row: SenderRow): SenderDomain {
  const domain = domainOfAuthValue(displayedSenderAddress(row.mail_from))
  // An empty domain aligns with nothing, so it is never proven, even when a signature passed.
  return { domain, isProven: isProvenSender(row, domain, storedResultOf(row)) }
}
