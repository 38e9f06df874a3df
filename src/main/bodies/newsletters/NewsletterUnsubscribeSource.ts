import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { guarded } from '#main/foundation/failures.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { fetchRawHeadersForPid } from '#main/localCopy/mails/MailRawSourceDAO.ts'
import type { Newsletter } from '../channels.ts'
import {
  getUnsubscribeCandidateByPid,
  listUnsubscribeCandidates,
  type UnsubscribeCandidate,
} from './NewsletterDAO.ts'
import { hasUnsubscribeHeader, readUnsubscribeHeaders } from './NewsletterUnsubscribeAuth.ts'
import { verifyHeaderBlock } from './signedHeaders.ts'

const MAX_CANDIDATES = 3
const DEADLINE_MS = 30_000

/** The targets of one header block that the sender's domain signed. */
interface VerifiedUnsubscribe {
  oneClickUrl: string | null
  mailto: string | null
}

interface UnsubscribeSource {
  verified: VerifiedUnsubscribe | null
  /** Why nothing was verified. "no_target": the mails name no way to unsubscribe. */
  reason: 'offline' | 'no_candidate' | 'no_target' | 'timeout' | 'unverified' | null
  /** A page that the user may be shown. Not necessarily signed, so nothing is ever sent to it. */
  browserUrl: string | null
}

/** The mail that the user clicked in, wherever it lies; then the newest outside Junk and Trash, each message once. */
function selectUnsubscribeCandidates(
  newsletter: Pick<Newsletter, 'sender_email' | 'mail_account_id'>,
  preferred: UnsubscribeCandidate | null,
  others: readonly UnsubscribeCandidate[],
): UnsubscribeCandidate[] {
  const sender = newsletter.sender_email.trim().toLowerCase()
  const kept = others.filter(
    mail => !/^(?:junk|spam|trash)$/i.test(mail.mailboxSpecialUse.replaceAll('\\', '').trim()),
  )
  const usable = [...(preferred ? [preferred] : []), ...kept].filter(
    mail => mail.senderEmail === sender && mail.mailAccountId === newsletter.mail_account_id,
  )
  const byMessage = Map.groupBy(usable, mail => mail.identity ?? mail.pid)
  return [...byMessage.values()].slice(0, MAX_CANDIDATES).map(copies => copies[0]!)
}

/** Reads the headers of a few of the sender's mails fresh from the server, until one is verified. Never rejects. */
export function resolveUnsubscribeSource(
  newsletter: Newsletter,
  { preferredMailPid, deadlineMs = DEADLINE_MS }: { preferredMailPid?: number; deadlineMs?: number } = {},
): Promise<UnsubscribeSource> {
  const { sender_email: sender, mail_account_id: accountId } = newsletter
  let firstUrl: string | null = null
  const unverified = (reason: UnsubscribeSource['reason']): UnsubscribeSource => ({
    verified: null,
    reason,
    browserUrl: firstUrl ?? newsletter.unsubscribe_url,
  })

  async function resolve(): Promise<UnsubscribeSource> {
    if (!networkMonitor.isOnline) return unverified('offline')
    if (findAccount(accountId)?.isLocal !== false) return unverified('no_candidate')
    const preferred = preferredMailPid ? getUnsubscribeCandidateByPid(preferredMailPid) : null
    const candidates = selectUnsubscribeCandidates(
      newsletter,
      preferred,
      listUnsubscribeCandidates(sender, accountId),
    )

    const deadline = performance.now() + deadlineMs
    let wasJudged = false
    let withoutTarget = 0
    let listId: string | undefined
    for (const { pid } of candidates) {
      const remaining = Math.floor(deadline - performance.now())
      if (remaining <= 0) return unverified('timeout')
      const fetched = await fetchRawHeadersForPid(pid, { deadlineMs: remaining })
      if (!fetched.success) {
        // Only it tells which of the sender's lists is meant.
        if (pid === preferredMailPid) return { ...unverified('no_candidate'), browserUrl: null }
        continue
      }
      if (!hasUnsubscribeHeader(fetched.source)) withoutTarget++
      const headers = readUnsubscribeHeaders(fetched.source, sender)
      if (!headers) continue
      // A sender may write for several lists, and only the first one read is meant.
      listId ??= headers.listId
      if (headers.listId !== listId) continue
      firstUrl ??= headers.httpUrl

      const verdict = await verifyHeaderBlock(fetched.source, headers.fromDomain, deadline)
      if (verdict === 'unknown') continue
      wasJudged = true
      if (!verdict) continue
      const oneClickUrl = headers.oneClickRequested && verdict.coversOneClick ? headers.httpsUrl : null
      const browserUrl = headers.httpUrl ?? firstUrl ?? newsletter.unsubscribe_url
      return { verified: { oneClickUrl, mailto: headers.mailto }, reason: null, browserUrl }
    }
    if (performance.now() >= deadline) return unverified('timeout')
    if (withoutTarget > 0 && withoutTarget === candidates.length) return unverified('no_target')
    return unverified(wasJudged ? 'unverified' : 'no_candidate')
  }
  return guarded('[NewsletterUnsubscribeSource] resolve failed:', resolve, unverified('no_candidate'))
}
