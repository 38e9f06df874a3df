import type { Subsystem } from '#main/runtime/requests.ts'
import type { SendingRequests } from './channels.ts'
import { smtpTestRequests } from './smtpConnectionTest.ts'

export const sendingSubsystem: Subsystem<SendingRequests> = {
  requests: smtpTestRequests,
}
