/*
 * Turns the recipients of a mail into short notes for the compose window, drawn from stored PGP
 * keys, past authentication results and DNS. Key notes are made per address, the others once per
 * domain. All of them land in one array that each step extends, so the DNS step can end early and
 * still return what was found before. DNS notes are added as their answers arrive, in no fixed
 * order.
 */
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { guarded } from '#main/foundation/failures.ts'
import { lookupPgpRecipientKeys } from '#main/openpgp/keys/PgpRecipientKeyLookup.ts'
import type { RecipientInsight } from '../channels.ts'
import { getDomainAuthHistories } from './domainAuthHistory.ts'
import { checkDomainDns } from './domainDns.ts'

const MIN_MAILS_FOR_WARNING = 3
const FAILED_SHARE_FOR_WARNING = 0.3
/** An answer to all may go to thousands, and the window shows a few notes. */
const MAX_DOMAINS_LOOKED_UP = 50

/** A source that fails only leaves its notes out. A domain's notes name the first of its addresses. */
export async function recipientInsights(
  emails: readonly string[],
  skipDns = false,
): Promise<RecipientInsight[]> {
  const firstAddresses = new Map<string, string>()
  for (const email of emails.map(address => address.trim().toLowerCase())) {
    const domain = email.split('@')[1]
    if (domain && !firstAddresses.has(domain)) firstAddresses.set(domain, email)
  }
  const about = (type: RecipientInsight['type'], domain: string) => ({
    id: `${type}:${domain}`,
    email: firstAddresses.get(domain)!,
    type,
    messageParams: { domain },
    dismissible: true,
  })

  // The fallback is a fresh array because the steps below push onto it.
  const insights = guarded(
    '[RecipientIntel] PGP key lookup failed:',
    () => keyInsights(emails),
    [] as RecipientInsight[],
  )
  for (const summary of await getDomainAuthHistories([...firstAddresses.keys()])) {
    const { totalChecked: total, failedChecks } = summary
    // Each mail stands for three checks: three mails that fail only SPF give 3 / 9 = 0.33 and a
    // warning, while 9 failures in ten mails give exactly 0.3 and none.
    if (total < MIN_MAILS_FOR_WARNING || failedChecks / (total * 3) <= FAILED_SHARE_FOR_WARNING) continue
    insights.push({
      ...about('domain_auth', summary.domain),
      severity: 'warning',
      messageKey: 'recipientIntelBar.insights.domainAuth',
      detailKey: 'recipientIntelBar.insights.domainAuthDetail',
      detailParams: { spf: summary.spfPass, dkim: summary.dkimPass, dmarc: summary.dmarcPass, total },
    })
  }
  // Before the sign-in to a public network, its name server knows no domain that takes mail.
  if (skipDns || !networkMonitor.isOnline) return insights

  // Null means that DNS gave no clear answer, so the comparisons are with 0 and 1 and an unknown
  // leads to no note.
  const addDnsInsights = async (domain: string) => {
    const { has_mx, has_spf } = await checkDomainDns(domain)
    if (has_mx === 0) {
      insights.push({
        ...about('no_mx', domain),
        severity: 'warning',
        messageKey: 'recipientIntelBar.insights.noMx',
        detailKey: 'recipientIntelBar.insights.noMxDetail',
      })
    }
    if (has_spf === 1)
      insights.push({
        ...about('has_spf', domain),
        severity: 'success',
        messageKey: 'recipientIntelBar.insights.hasSpf',
      })
  }
  // A Map keeps the order of insertion, so the domains named first are the ones looked up.
  await Promise.all(
    [...firstAddresses.keys()]
      .slice(0, MAX_DOMAINS_LOOKED_UP)
      .map(domain =>
        guarded(`[RecipientIntel] DNS check failed for ${domain}:`, () => addDnsInsights(domain)),
      ),
  )
  return insights
}

function keyInsights(emails: readonly string[]): RecipientInsight[] {
  return [...lookupPgpRecipientKeys(null, emails)]
    .filter(([, { status }]) => status === 'ok')
    .map(([email]) => ({
      id: `pgp:${email}`,
      email,
      type: 'pgp_available',
      severity: 'success',
      messageKey: 'recipientIntelBar.insights.pgpAvailable',
      dismissible: false,
    }))
}
