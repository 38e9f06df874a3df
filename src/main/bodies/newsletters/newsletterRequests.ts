/*
 * Answers the newsletter requests of the windows from stored rows, and changes those rows on
 * demand. Listing replaces the stored counts with those of the mails present now, and folds the
 * senders of one mailing list into one entry. The ways to unsubscribe first find a stored row,
 * then go through one wrapper that turns a rejection into an outcome. A change that worked is
 * broadcast, so that the windows can show it.
 */
import { smtpSignInGate } from '#main/connections/AccountSignInGate.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { newsletterEntryOf } from '#main/intake/kinds/NewsletterArrival.ts'
import { storedEnvelopeOf } from '#main/intake/mailKind.ts'
import { listByAccount } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type { ListedNewsletter, Newsletter, UnsubscribeOutcome } from '../channels.ts'
import { listAddressOf } from '../shared/listAddress.ts'
import {
  deleteNewsletter,
  findBySenderAndAccount,
  getNewsletter,
  getStats,
  getUnsubscribeCandidateByPid,
  listNewsletters,
  markUnsubscribed,
  newsletterKey,
  type UnsubscribeCandidate,
  upsertSubscription,
} from './NewsletterDAO.ts'
import { broadcastNewsletters, regenerationStatus, startNewsletterRegeneration } from './regeneration.ts'
import { performUnsubscribe } from './unsubscribe.ts'

const notFound = (error: string): UnsubscribeOutcome => ({ success: false, reason: 'not_found', error })

/**
 * In the batch, a rejection that came through would end the loop and lose the outcomes gathered
 * before it, so it becomes an outcome with the reason 'failed'.
 */
function unsubscribe(...args: Parameters<typeof performUnsubscribe>): Promise<UnsubscribeOutcome> {
  return performUnsubscribe(...args).catch(error => {
    console.error('[IPC-Newsletter] unsubscribe failed:', error)
    return { success: false, reason: 'failed', error: errorMessage(error) }
  })
}

/** The copies of a message in several folders count once. */
const PRESENT_MAILS = `
  SELECT mail_account_id, sender_email, count(*) AS email_count, sum(is_seen) AS read_count FROM (
    SELECT mail_account_id, sender_email, max(is_seen) AS is_seen FROM mails
    WHERE is_newsletter = 1
      AND mailbox_id NOT IN (SELECT id FROM mailboxes WHERE special_use IN ('trash', 'junk'))
    GROUP BY mail_account_id, sender_email, ifnull(mail_identity, pid))
  GROUP BY mail_account_id, sender_email`

async function countPresentMails(newsletters: Newsletter[]): Promise<ListedNewsletter[]> {
  type Counts = Pick<Newsletter, 'mail_account_id' | 'sender_email' | 'email_count' | 'read_count'>
  // It reads every newsletter, which no mail list may wait for.
  const rows = await dbAsync.all<Counts>(PRESENT_MAILS, [], { lane: 'search' })
  // Sender and account form the key together, since the same sender may write to several accounts.
  const counts = new Map(rows.map(row => [newsletterKey(row.sender_email, row.mail_account_id), row]))
  // The stored count has to move to arrived_count before email_count is overwritten. A newsletter
  // whose mails all lie in Trash has no row in counts: it gets 0 and stays listed. With two mails
  // arrived and one of them in Trash, email_count is 1 and arrived_count 2.
  const rowsOfSenders = newsletters.map(newsletter => {
    const present = counts.get(newsletterKey(newsletter.sender_email, newsletter.mail_account_id))
    return {
      ...newsletter,
      arrived_count: newsletter.email_count,
      email_count: present?.email_count ?? 0,
      read_count: present?.read_count ?? 0,
    }
  })
  // Groups and their members keep the order of listNewsletters, and asOneNewsletter relies on
  // that.
  const lists = Map.groupBy(rowsOfSenders, row => newsletterKey(listAddressOf(row), row.mail_account_id))
  return [...lists.values()].map(asOneNewsletter)
}

/** The latest leads. */
function asOneNewsletter(senders: ListedNewsletter[]): ListedNewsletter {
  // Map.groupBy makes no empty group, so there is a first sender. Nothing is sorted here; the id
  // and all fields not merged below come from whichever row was listed first.
  const [latest] = senders as [ListedNewsletter]
  const sum = (key: 'arrived_count' | 'email_count' | 'read_count') =>
    senders.reduce((total, sender) => total + sender[key], 0)
  // One sender marked as unsubscribed marks the whole list. Missing dates count as 0 for the
  // maximum, and a maximum of 0 turns back into null: null and 5_000 give 5_000, null and null
  // give null.
  return {
    ...latest,
    sender_email: listAddressOf(latest),
    first_seen_date: Math.min(...senders.map(sender => sender.first_seen_date)),
    is_unsubscribed: senders.some(sender => sender.is_unsubscribed),
    unsubscribed_at: Math.max(...senders.map(sender => sender.unsubscribed_at ?? 0)) || null,
    arrived_count: sum('arrived_count'),
    email_count: sum('email_count'),
    read_count: sum('read_count'),
  }
}

/** Who has taken a newsletter off the list may still leave it, before its next mail brings the row back. */
function listAgain({
  pid,
  senderEmail,
  mailAccountId,
  isNewsletter,
}: UnsubscribeCandidate): Newsletter | null {
  const account = findAccount(mailAccountId)
  const envelope = storedEnvelopeOf(pid)?.envelope
  // Null lets the request answer 'not_found' instead of storing a row without an account or an
  // envelope.
  if (!isNewsletter || !account || !envelope) return null
  const newsletter = {
    confidence: 'low',
    listId: null,
    listUnsubscribeUrl: null,
    listUnsubscribeMailto: null,
    hasOneClickUnsubscribe: false,
  } as const
  // Being last, isSeen overrides what the envelope may say, so the mail counts as read.
  const mail = { ...envelope, isSeen: true }
  upsertSubscription(newsletterEntryOf({ newsletter, headers: {} }, mail, account, listByAccount(account.id)))
  return findBySenderAndAccount(senderEmail, mailAccountId)
}

/** Tells the windows of a change that worked. */
function announced<Result extends { success: boolean }>(result: Result): Result {
  if (result.success) broadcastNewsletters()
  return result
}

export const newsletterRequests = {
  'newsletters:list': (_event, filter) => countPresentMails(listNewsletters(filter)),
  'newsletters:get': (_event, id) => getNewsletter(id),
  'newsletters:get-by-mail': (_event, mailPid) => {
    const mail = getUnsubscribeCandidateByPid(Number(mailPid))
    return mail && findBySenderAndAccount(mail.senderEmail, mail.mailAccountId)
  },
  'newsletters:stats': () => getStats(),
  'newsletters:mark-unsubscribed': (_event, id) => announced({ success: markUnsubscribed(id) }),
  'newsletters:delete': (_event, id) => announced({ success: deleteNewsletter(id) }),
  'newsletters:regenerate': () => startNewsletterRegeneration(),
  'newsletters:regeneration-status': () => regenerationStatus(),

  async 'newsletters:unsubscribe'(_event, id) {
    const newsletter = getNewsletter(id)
    if (!newsletter) return notFound('Newsletter not found')
    // Sending may be paused after a refused sign-in; the user's click is worth one more attempt.
    smtpSignInGate.allowRetry([newsletter.mail_account_id])
    // With interactive set, a target that could not be verified may still open in the browser. The
    // batch passes false and reports 'unverified' instead.
    return announced(await unsubscribe(newsletter, { interactive: true }))
  },

  async 'newsletters:unsubscribe-batch'(_event, ids) {
    // An unknown id keeps its place without a row, so the outcomes match the ids in number and
    // order.
    const rows = (Array.isArray(ids) ? ids : []).map(id => ({ id, newsletter: getNewsletter(id) }))
    // The empty array drops unknown newsletters from the flattened list, and the Set names each
    // account once.
    smtpSignInGate.allowRetry(new Set(rows.flatMap(({ newsletter }) => newsletter?.mail_account_id ?? [])))
    const outcomes = []
    for (const { id, newsletter } of rows) {
      outcomes.push({
        id,
        ...(newsletter ? await unsubscribe(newsletter, { interactive: false }) : notFound('Not found')),
      })
    }
    // Sent once after the loop, whether or not one of the newsletters was left.
    broadcastNewsletters()
    return outcomes
  },

  async 'newsletters:unsubscribe-from-mail'(_event, request) {
    const mailPid = Number(request?.mailPid)
    // A missing pid becomes NaN and null becomes 0; both are refused here. The source resolver
    // would take 0 for no preferred mail and pick one by itself.
    if (!Number.isInteger(mailPid) || mailPid <= 0) return notFound('Missing parameters')
    const mail = getUnsubscribeCandidateByPid(mailPid)
    if (!mail?.senderEmail || !mail.mailAccountId) return notFound('Mail not found')
    const newsletter = findBySenderAndAccount(mail.senderEmail, mail.mailAccountId) ?? listAgain(mail)
    if (!newsletter) return notFound('Newsletter not found')
    // The clicked mail is read first, and its List-Id decides which of the sender's lists is left.
    return announced(await unsubscribe(newsletter, { interactive: true, preferredMailPid: mailPid }))
  },
} satisfies Handlers
