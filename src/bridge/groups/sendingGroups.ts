import type { Calls } from '../calls.ts'

export function smtpGroup({ request }: Calls) {
  return {
    testSmtpConnection: request('test-smtp-connection'),
  }
}
