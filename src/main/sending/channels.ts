import type { ConnectionTestResult, SubmittedCredentials } from '#main/accounts/channels.ts'

export interface SendingRequests {
  /** Signs in to the outgoing server; no mail is sent. */
  'test-smtp-connection': (credentials: SubmittedCredentials) => ConnectionTestResult
}
