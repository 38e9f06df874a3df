import {
  assertPublicHttpTarget,
  discardBody,
  PRIVATE_ADDRESS,
  requestGuardedHttps,
} from '#main/connections/web/GuardedHttps.ts'
import { safeOpenExternal } from '#main/connections/web/urlSafety.ts'
import { createContact, getContactByEmail } from '#main/contacts/store/ContactDAO.ts'
import { withoutPlusTag } from '#main/foundation/addresses/comparableAddress.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { resolveNewsletterUnsubscribeFrom } from '#main/intake/kinds/NewsletterIdentity.ts'
import { listByAccount } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { escapeHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { sendSMTPMail, wasCutOff } from '#main/sending/sendSMTPMail.ts'
import type { Newsletter, UnsubscribeMethod, UnsubscribeOutcome } from '../channels.ts'
import { markUnsubscribed } from './NewsletterDAO.ts'
import { sanitizeUnsubscribeMailto } from './NewsletterUnsubscribeAuth.ts'
import { resolveUnsubscribeSource } from './NewsletterUnsubscribeSource.ts'

const TAG = '[IPC-Newsletter]'
const ONE_CLICK_TIMEOUT_MS = 15_000

interface UnsubscribeOptions {
  /** The user clicked for this one newsletter; only then may the browser open. */
  interactive: boolean
  preferredMailPid?: number
}

/** "blocked": the target lies in a private network. */
type Attempt = 'done' | 'failed' | 'blocked'

/** Many lists have an address for each subscriber. A shop or club may name that under which one writes to it. */
const MADE_FOR_LEAVING = /^[^@]*(?:unsub|leave|remove|opt-?out|bounce|[\d+=])/i

/** By newsletter and clicked mail, as a sender may have several lists. */
const unsubscribesInFlight = new Map<string, Promise<UnsubscribeOutcome>>()

/** A second request during a run sends nothing again and gets that run's outcome. */
export function performUnsubscribe(
  newsletter: Newsletter,
  options: UnsubscribeOptions,
): Promise<UnsubscribeOutcome> {
  const key = `${newsletter.id} ${options.preferredMailPid ?? ''}`
  const run =
    unsubscribesInFlight.get(key) ??
    runUnsubscribe(newsletter, options).finally(() => unsubscribesInFlight.delete(key))
  unsubscribesInFlight.set(key, run)
  return run
}

async function runUnsubscribe(
  newsletter: Newsletter,
  options: UnsubscribeOptions,
): Promise<UnsubscribeOutcome> {
  const { verified, reason, browserUrl } = await resolveUnsubscribeSource(newsletter, options)
  // Neither a request nor a page in the browser would get anywhere.
  if (reason === 'offline') return { success: false, reason: 'failed', error: 'No network connection' }
  const routes: [UnsubscribeMethod, string | null | undefined, (target: string) => Promise<Attempt>][] = [
    ['one-click', verified?.oneClickUrl, postOneClickUnsubscribe],
    ['mailto', verified?.mailto, uri => sendMailtoUnsubscribe(newsletter, uri)],
    ['browser', options.interactive ? browserUrl : null, openUnsubscribePage],
  ]
  let wasBlocked = false
  for (const [method, target, attempt] of routes) {
    if (!target) continue
    const result = await attempt(target).catch(error => failureOf(method, error))
    if (result === 'done') {
      guarded(`${TAG} The list was left, but not marked as left:`, () => markUnsubscribed(newsletter.id))
      return { success: true, method }
    }
    wasBlocked ||= result === 'blocked'
  }
  if (wasBlocked)
    return { success: false, reason: 'blocked_target', error: 'Unsubscribe target is in a private network' }
  if (reason === 'no_target')
    return { success: false, reason: 'not_found', error: 'The mails name no way to unsubscribe' }
  if (reason === 'unverified')
    return { success: false, reason: 'unverified', error: 'No verified unsubscribe source' }
  return { success: false, reason: 'failed', error: `No unsubscribe method succeeded (${reason})` }
}

function failureOf(method: UnsubscribeMethod, error: unknown): Attempt {
  console.warn(`${TAG} Unsubscribe by ${method} failed:`, errorMessage(error))
  return errorMessage(error) === PRIVATE_ADDRESS ? 'blocked' : 'failed'
}

/** RFC 8058: the status alone decides, and a 303 points at a confirmation page that nobody needs. */
async function postOneClickUnsubscribe(url: string): Promise<Attempt> {
  const response = await requestGuardedHttps(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded', 'User-Agent': 'Pendravell' },
    body: 'List-Unsubscribe=One-Click',
    timeoutMs: ONE_CLICK_TIMEOUT_MS,
  })
  discardBody(response)
  const status = response.statusCode ?? 0
  return (status >= 200 && status < 300) || status === 303 ? 'done' : 'failed'
}

/** Sent once and never queued: the user is told now whether it worked. */
async function sendMailtoUnsubscribe(newsletter: Newsletter, uri: string): Promise<Attempt> {
  const mail = sanitizeUnsubscribeMailto(uri)
  const account = findAccount(newsletter.mail_account_id)
  if (!mail || !account || !getStoredCredentialsForMailAccount(account.id)) return 'failed'
  // The copy in Sent would make a contact of it.
  if (MADE_FOR_LEAVING.test(mail.to) && !getContactByEmail(mail.to, { includeDeleted: true }))
    createContact({ email: mail.to, is_deleted: true })
  const fromFor = (identity: string | null) =>
    resolveNewsletterUnsubscribeFrom(identity, account, listByAccount(account.id))
  const sendFrom = (from: string) =>
    sendSMTPMail({
      mail_account_id: account.id,
      from,
      to: [mail.to],
      subject: mail.subject,
      // A body goes out as HTML, and this one was written by the list.
      mail_body: escapeHtml(mail.body),
      headers: { 'Auto-Submitted': 'auto-generated' },
    })
  const identity = newsletter.recipient_identity
  const [from, untagged] = [fromFor(identity), fromFor(identity && withoutPlusTag(identity))]
  let result = await sendFrom(from)
  // Some providers let nobody send from "me+shop@…", and most lists know the subscriber by the text.
  if (!result.ok && !wasCutOff(result) && untagged !== from) result = await sendFrom(untagged)
  return result.ok ? 'done' : failureOf('mailto', result.error)
}

async function openUnsubscribePage(url: string): Promise<Attempt> {
  await assertPublicHttpTarget(url)
  return safeOpenExternal(url) ? 'done' : 'failed'
}
