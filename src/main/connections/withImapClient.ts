import type { ImapFlow } from 'imapflow'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { type LeaseResult, leaseImapClientResult, releaseImapClient } from './useImapflow.ts'

type LeaseRefusal = Extract<LeaseResult, { client: null }>

/** How long a change of the user's waits for a connection. The queue can wait longer. */
export const CHANGE_PATIENCE_MS = 10_000

/**
 * Runs the work with the account's pooled client, which others may use meanwhile, and releases the
 * lease whatever happens. Without a client the result is what `whenRefused` returns or throws. Work
 * that leaves the connection in doubt calls `closeAfterwards`. What the queue can do as well passes
 * `leaseSoon`.
 */
export async function withImapClient<T, Refused>(
  accountId: number,
  work: (client: ImapFlow, closeAfterwards: () => void) => Promise<T>,
  whenRefused: (refusal: LeaseRefusal) => Refused,
  leaseClient: (accountId: number) => Promise<LeaseResult> = leaseImapClientResult,
): Promise<T | Awaited<Refused>> {
  const lease = await leaseClient(accountId)
  if (!lease.client) return await whenRefused(lease)
  let forceClose = false
  try {
    return await work(lease.client, () => {
      forceClose = true
    })
  } finally {
    releaseImapClient(accountId, lease.client, { forceClose })
  }
}

/** A server that does not answer soon counts as out of reach. */
export function leaseSoon(accountId: number): Promise<LeaseResult> {
  const leasing = leaseImapClientResult(accountId)
  return withTimeout(leasing, CHANGE_PATIENCE_MS, (): LeaseResult => {
    void leasing.then(({ client }) => releaseImapClient(accountId, client))
    return { client: null, cause: 'connect-failed' }
  })
}
