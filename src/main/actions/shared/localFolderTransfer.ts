/*
 * Collects why mails were held back from a transfer into local folders and words it for the user.
 * Skips are gathered as entries with a reason and a count, then turned into a total, one sentence
 * per mail reason, and the sentences that bulkSkipSentences makes of the account reasons.
 */
import { bulkSkipSentences } from '#main/foundation/skipReasons.ts'
import type { Translator } from '#main/queue/shared/moveRefusal.ts'
import type { AccountSkipReason, LocalTransferResult, LocalTransferSkip } from '../channels.ts'

type SkipReason = LocalTransferSkip['reason']

const MAIL_REASON_KEYS = {
  offline: 'localFolderTransfer.reason.offline',
  download: 'localFolderTransfer.reason.download',
  disk: 'localFolderTransfer.reason.disk',
  'pending-move': 'localFolderTransfer.reason.pendingMove',
} as const

export function isAccountSkipReason(reason: SkipReason): reason is AccountSkipReason {
  // The keys of MAIL_REASON_KEYS decide: a reason without an own key there counts as an account
  // reason.
  return !Object.hasOwn(MAIL_REASON_KEYS, reason)
}

/** Entries of one reason and account are merged. */
export function addLocalTransferSkip(
  skipped: LocalTransferSkip[],
  reason: SkipReason,
  count: number,
  accountName?: string,
): void {
  // Written as a negation so that NaN is turned away along with zero and negative counts.
  if (!(count > 0)) return
  const entry = skipped.find(skip => skip.reason === reason && skip.accountName === accountName)
  if (entry) entry.count += count
  else skipped.push({ reason, count, ...(accountName !== undefined && { accountName }) })
}

/** Tells how many mails a move or copy into Local Folders kept back, and why. */
function localLeftOutSentences(
  total: number,
  skipped: readonly LocalTransferSkip[],
  t: Translator,
): string[] {
  if (!(total > 0)) return []
  const mailKeys = skipped.flatMap(({ reason }) =>
    isAccountSkipReason(reason) ? [] : [MAIL_REASON_KEYS[reason]],
  )
  // A skip without an account name goes on with an empty one.
  const accounts = skipped.flatMap(({ reason, accountName = '' }) =>
    isAccountSkipReason(reason) ? [{ reason, accountName }] : [],
  )
  return [
    t(total === 1 ? 'localFolderTransfer.leftOutOne' : 'localFolderTransfer.leftOutMany', { count: total }),
    ...Array.from(new Set(mailKeys), key => t(key, {})),
    ...bulkSkipSentences(accounts, t),
  ]
}

export function localTransferMessages(
  { skipped, keptPids }: Pick<LocalTransferResult, 'skipped' | 'keptPids'>,
  t: Translator,
): string[] {
  // The larger number wins: skips of 2 and 1 with five kept pids tell of five mails.
  const counted = skipped.reduce((sum, { count }) => sum + count, 0)
  return localLeftOutSentences(Math.max(counted, keptPids.length), skipped, t)
}
