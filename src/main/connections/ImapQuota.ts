/*
 * Asks mail servers for the storage quota of INBOX, keeps the last answer of each account and
 * tells the windows when it changes. Requests from a window and the round over all accounts take
 * the same path through a client of the account. A failed attempt becomes null and touches neither
 * the cache nor the windows.
 */
import type { ImapFlow } from 'imapflow'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { accountServices } from './accountServices.ts'
import type { AccountQuotaStatus, QuotaStatus } from './channels.ts'
import { imapConnectionGoneError, isImapConnectionClosed } from './imapErrors.ts'
import { logConnectionFailure } from './networkErrors.ts'
import { withImapClient } from './withImapClient.ts'

/** The last answer of each account, for the life of the process. */
const accountQuotaStatus = new Map<number, QuotaStatus>()

export const quotaRequests = {
  'quota:get-all-statuses': () => getAccountQuotaStatuses(),
  'quota:fetch-for-account': (_event, accountId) => fetchQuotaForAccount(Number(accountId)),
} satisfies Handlers

export function getAccountQuotaStatuses(): AccountQuotaStatus[] {
  return [...accountQuotaStatus].map(([accountId, status]) => ({ accountId, ...status }))
}

/** Null when the server cannot be asked; the last answer then stays. */
export async function fetchQuotaForAccount(accountId: number): Promise<QuotaStatus | null> {
  try {
    return await withImapClient(
      accountId,
      client => askQuota(accountId, client),
      () => null,
    )
  } catch (error) {
    // The failure ends here, so one account does not spoil the round over all of them.
    logConnectionFailure(`[ImapQuota] Failed to fetch quota for account ${accountId}:`, error)
    return null
  }
}

async function askQuota(accountId: number, client: ImapFlow): Promise<QuotaStatus> {
  const quota = await client.getQuota('INBOX')
  // A lost line is answered like a server that knows no quota.
  if (!quota && isImapConnectionClosed(client)) throw imapConnectionGoneError()
  // No quota and a quota without storage both end as 0 of 0. A usage without a limit counts as
  // unsupported, too.
  const { usage = 0, limit = 0 } = (quota ? quota.storage : undefined) ?? {}
  const status = { usage, limit, supported: limit > 0 }
  updateQuotaStatus(accountId, status)
  return status
}

function updateQuotaStatus(accountId: number, status: QuotaStatus): void {
  const last = accountQuotaStatus.get(accountId)
  const { usage, limit, supported } = status
  // Without an earlier answer the usage compared is undefined, so the first one is stored and sent
  // even when it is 0 of 0.
  if (last?.usage === usage && last.limit === limit && last.supported === supported) return
  accountQuotaStatus.set(accountId, status)
  broadcast('quota:status', { accountId, ...status })
}

/** Does nothing while the database is closed. */
export async function fetchQuotaForAllAccounts(): Promise<void> {
  if (!db) return
  const accounts = accountServices().findAllAccounts()
  // Accounts of the type local are left out, and the others are asked at the same time.
  const online = accounts.filter(({ account_type }) => account_type !== 'local')
  await Promise.all(online.map(({ id }) => fetchQuotaForAccount(id)))
}
