/*
 * Finds out which accounts of a bulk job cannot be reached before the job starts. Accounts are
 * probed one after another through withImapClient, and each that fails is recorded with a reason
 * and a name. Cancellation or a lost network stops the loop early, and the verdict then still
 * carries what was found so far.
 */
import type { AccountSkipReason, UnavailableAccount } from '#main/actions/channels.ts'
import type { LeaseFailureReason } from '#main/connections/leaseErrors.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { accountDisplayName } from '#main/foundation/addresses/accountLabels.ts'
import { guarded } from '#main/foundation/failures.ts'
import { bulkSkipReasonFromLeaseCause } from '#main/foundation/skipReasons.ts'
import { accountNameOf, findAccount } from './MailAccountDAO.ts'

/**
 * At most one of blockedTarget and stopped is set. When both are null the loop went through all
 * accounts, though blocked may still hold sources.
 */
interface SignInVerdict {
  blocked: Map<number, UnavailableAccount>
  blockedTarget: number | null
  stopped: 'cancelled' | 'offline' | null
}

interface SignInCheckOptions {
  label?: string
  isCancelled?: () => boolean
  isOnline?: () => boolean
}

export function unavailableAccount(accountId: number, cause: LeaseFailureReason): UnavailableAccount {
  return { accountId, accountName: accountNameOf(accountId), reason: bulkSkipReasonFromLeaseCause(cause) }
}

/** The pool keeps the connection for a while, so the job that follows costs no second sign-in. */
async function probeAccountSignIn(
  accountId: number,
): Promise<{ ok: true } | { ok: false; reason: AccountSkipReason; accountName: string }> {
  // The mails that the app writes itself.
  if (accountId === 0) return { ok: true }
  const account = findAccount(accountId)
  // No account record means no name to give, hence the empty string.
  if (!account) return { ok: false, reason: 'missing', accountName: '' }
  if (account.isLocal) return { ok: true }
  return withImapClient(
    accountId,
    async () => ({ ok: true as const }),
    ({ cause }) => ({
      ok: false as const,
      reason: bulkSkipReasonFromLeaseCause(cause),
      accountName: accountDisplayName(account),
    }),
  )
}

/** Asks each account once before a job over many mails, the targets first; a blocked target ends the check. */
export async function checkBatchSignIn(
  targetIds: Iterable<number>,
  sourceIds: Iterable<number>,
  { label = 'batch', isCancelled, isOnline }: SignInCheckOptions = {},
): Promise<SignInVerdict> {
  const targets = new Set(Array.from(targetIds, Number))
  const blocked = new Map<number, UnavailableAccount>()
  const verdict = { blocked, blockedTarget: null, stopped: null }
  // The Set keeps insertion order and drops repeats: targets 2 and sources 1, 2 are probed as 2,
  // then 1. Ids that did not convert to a finite number are left out.
  for (const accountId of new Set([...targets, ...Array.from(sourceIds, Number)].filter(Number.isFinite))) {
    if (isCancelled?.()) return { ...verdict, stopped: 'cancelled' }
    if (isOnline && !isOnline()) return { ...verdict, stopped: 'offline' }
    const probe = await guarded(`${label}: sign-in check for account ${accountId} failed`, () =>
      probeAccountSignIn(accountId),
    )
    // A missing result is passed over like a good one; only a definite failure blocks an account.
    if (!probe || probe.ok) continue
    blocked.set(accountId, { accountId, accountName: probe.accountName, reason: probe.reason })
    if (targets.has(accountId)) return { ...verdict, blockedTarget: accountId }
  }
  return verdict
}
