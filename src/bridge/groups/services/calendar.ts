/*
 * Allows the channel for creating meetings and returns calendarAPI, four bound requests that pass
 * their arguments on unchanged.
 */
import type { Calls } from '../../calls.ts'

export function calendarBridge({ request, allow }: Calls) {
  allow('meeting:create')

  return {
    calendarAPI: {
      formerFacts: request('calendar:former-facts'),
      laterWord: request('calendar:later-word'),
      resolveReplyIdentity: request('calendar:resolve-reply-identity'),
      sendReply: request('calendar:send-reply'),
    },
  }
}
