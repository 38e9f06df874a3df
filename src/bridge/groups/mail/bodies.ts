/*
 * Gives the page its calls for loading mail bodies and for managing newsletters. Two body methods
 * share one channel and differ only in an option, and unsubscribing by mail wraps its pid in an
 * object. The remaining methods are bound directly to their channels, and newsletter changes and
 * regeneration progress come back through listeners.
 */
import type { Calls } from '../../calls.ts'

export function bodiesBridge({ request, subscription }: Calls) {
  const fetchBody = request('fetch-mail-body-on-demand')
  const unsubscribeFromMail = request('newsletters:unsubscribe-from-mail')
  return {
    emailAPI: {
      // Only the pid is passed on, so a second argument from a page cannot reach the options that
      // `fetchFullMailBody` uses.
      fetchMailBodyOnDemand: (mailPid: number) => fetchBody(mailPid),
      // `fetchFullMailBody(7)` sends 7 and `{ fullSource: true }` on the channel where
      // `fetchMailBodyOnDemand(7)` sends 7 alone.
      fetchFullMailBody: (mailPid: number) => fetchBody(mailPid, { fullSource: true }),
      fetchMailBodiesBatch: request('fetch-mail-bodies-batch'),
      getListBodyStatesForPids: request('get-list-body-states-for-pids'),
      getMailText: request('get-mail-text'),
      mailNeedsBodyFetch: request('mail-needs-body-fetch'),
      mailBodyState: request('mail-body-state'),
    },
    newsletterAPI: {
      list: request('newsletters:list'),
      get: request('newsletters:get'),
      getByMail: request('newsletters:get-by-mail'),
      stats: request('newsletters:stats'),
      unsubscribe: request('newsletters:unsubscribe'),
      unsubscribeBatch: request('newsletters:unsubscribe-batch'),
      // The pid travels as a named field here, `{ mailPid: 7 }` for 7.
      unsubscribeFromMail: (mailPid: number) => unsubscribeFromMail({ mailPid }),
      markUnsubscribed: request('newsletters:mark-unsubscribed'),
      delete: request('newsletters:delete'),
      regenerate: request('newsletters:regenerate'),
      regenerationStatus: request('newsletters:regeneration-status'),
      onUpdated: subscription('newsletter-updated'),
      onRegenerationProgress: subscription('newsletter-regeneration-progress'),
    },
  }
}
