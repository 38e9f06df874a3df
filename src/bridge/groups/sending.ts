import type { Calls } from '../calls.ts'

export function sendingBridge({ request }: Calls) {
  return {
    smtpAPI: {
      testSmtpConnection: request('test-smtp-connection'),
    },
  }
}
