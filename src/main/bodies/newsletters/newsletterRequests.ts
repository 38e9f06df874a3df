import { smtpSignInGate } from '#main/connections/AccountSignInGate.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type { UnsubscribeOutcome } from '../channels.ts'
import {
  deleteNewsletter,
  findBySenderAndAccount,
  getNewsletter,
  getStats,
  getUnsubscribeCandidateByPid,
  listNewsletters,
  markUnsubscribed,
} from './NewsletterDAO.ts'
import { broadcastNewsletters, regenerationStatus, startNewsletterRegeneration } from './regeneration.ts'
import { performUnsubscribe } from './unsubscribe.ts'

const notFound = (error: string): UnsubscribeOutcome => ({ success: false, reason: 'not_found', error })

function unsubscribe(...args: Parameters<typeof performUnsubscribe>): Promise<UnsubscribeOutcome> {
  return performUnsubscribe(...args).catch(error => {
    console.error('[IPC-Newsletter] unsubscribe failed:', error)
    return { success: false, reason: 'failed', error: errorMessage(error) }
  })
}

/** Tells the windows of a change that worked. */
function announced<Result extends { success: boolean }>(result: Result): Result {
  if (result.success) broadcastNewsletters()
  return result
}

export const newsletterRequests = {
  'newsletters:list': (_event, filter) => listNewsletters(filter),
  'newsletters:get': (_event, id) => getNewsletter(id),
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
    return announced(await unsubscribe(newsletter, { interactive: true }))
  },

  async 'newsletters:unsubscribe-batch'(_event, ids) {
    const rows = (Array.isArray(ids) ? ids : []).map(id => ({ id, newsletter: getNewsletter(id) }))
    smtpSignInGate.allowRetry(new Set(rows.flatMap(({ newsletter }) => newsletter?.mail_account_id ?? [])))
    const outcomes = []
    for (const { id, newsletter } of rows) {
      outcomes.push({
        id,
        ...(newsletter ? await unsubscribe(newsletter, { interactive: false }) : notFound('Not found')),
      })
    }
    broadcastNewsletters()
    return outcomes
  },

  async 'newsletters:unsubscribe-from-mail'(_event, request) {
    const mailPid = Number(request?.mailPid)
    if (!Number.isInteger(mailPid) || mailPid <= 0) return notFound('Missing parameters')
    const mail = getUnsubscribeCandidateByPid(mailPid)
    if (!mail?.senderEmail || !mail.mailAccountId) return notFound('Mail not found')
    const newsletter = findBySenderAndAccount(mail.senderEmail, mail.mailAccountId)
    if (!newsletter) return notFound('Newsletter not found')
    return announced(await unsubscribe(newsletter, { interactive: true, preferredMailPid: mailPid }))
  },
} satisfies Handlers
