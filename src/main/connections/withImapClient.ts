import type { ImapFlow } from 'imapflow'
import { type LeaseResult, useImapflow } from './useImapflow.ts'

type LeaseRefusal = Extract<LeaseResult, { client: null }>

/**
 * Runs the work with the account's pooled client and releases the lease whatever happens.
 * Without a client the result is what `whenRefused` returns or throws. Work that leaves the
 * connection in doubt calls `closeAfterwards`.
 */
export async function withImapClient<T, Refused>(
  accountId: number,
  work: (client: ImapFlow, closeAfterwards: () => void) => Promise<T>,
  whenRefused: (refusal: LeaseRefusal) => Refused,
): Promise<T | Awaited<Refused>> {
  const pool = useImapflow()
  const lease = await pool.leaseImapClientResult(accountId)
  if (!lease.client) return await whenRefused(lease)
  let forceClose = false
  try {
    return await work(lease.client, () => {
      forceClose = true
    })
  } finally {
    pool.releaseImapClient(accountId, lease.client, { forceClose })
  }
}
