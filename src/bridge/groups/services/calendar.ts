import type { Calls } from '../../calls.ts'

export function calendarBridge({ request, allow }: Calls) {
  allow('meeting:create')

  return {
    calendarAPI: {
      resolveReplyIdentity: request('calendar:resolve-reply-identity'),
      sendReply: request('calendar:send-reply'),
    },
  }
}
