import type { LocalTransferSkip, UnavailableAccount } from '#main/actions/channels.ts'
import { addLocalTransferSkip } from '#main/actions/shared/localFolderTransfer.ts'
import type { AutomationRule, RuleAction } from '#main/search/shared/ruleTypes.ts'
import { newHistoryActionId, ruleHistory } from '#main/threads/MoveHistory.ts'

/** So many failures in a row stop an integration for the rest of the run: of the target itself, or of single mails. */
const BREAKERS = { target: 5, item: 25 }

export interface RuleFolderCounters {
  history: ReturnType<typeof ruleHistory>
  tagsChanged: boolean
  integrationFailures: number
  integrationSkipped: number
  streaks: Map<string, { scope: keyof typeof BREAKERS; length: number }>
  /** Accounts that are not dialled again, with the mails that were left alone for them. */
  unavailable: Map<number, { account: UnavailableAccount; pids: Set<number> }>
  /** Mails that did not get into Local Folders for a reason of their own. */
  localKept: Set<number>
  localSkipped: LocalTransferSkip[]
}

export function newRuleFolderCounters(rule: AutomationRule): RuleFolderCounters {
  return {
    history: ruleHistory(rule, newHistoryActionId()),
    tagsChanged: false,
    integrationFailures: 0,
    integrationSkipped: 0,
    streaks: new Map(),
    unavailable: new Map(),
    localKept: new Set(),
    localSkipped: [],
  }
}

export function noteUnavailable(
  { unavailable }: RuleFolderCounters,
  account: UnavailableAccount,
  pids: readonly number[],
): void {
  const entry = unavailable.get(account.accountId) ?? { account, pids: new Set() }
  unavailable.set(account.accountId, entry)
  for (const pid of pids) entry.pids.add(pid)
}

/** True when one of the accounts is unavailable; the mails are then counted for it. */
export function leftAloneFor(
  counters: RuleFolderCounters,
  accountIds: readonly number[],
  pids: readonly number[],
): boolean {
  const entry = accountIds.map(id => counters.unavailable.get(id)).find(Boolean)
  if (entry) noteUnavailable(counters, entry.account, pids)
  return entry !== undefined
}

/** A local folder needs no sign-in, so a reason that concerns an account concerns the source. */
export function noteLocalTransfer(
  counters: RuleFolderCounters,
  accountId: number,
  keptPids: readonly number[],
  skipped: readonly LocalTransferSkip[],
): void {
  if (keptPids.length === 0) return
  for (const { reason, accountName = '' } of skipped) {
    if (reason !== 'offline' && reason !== 'download' && reason !== 'disk' && reason !== 'pending-move')
      return noteUnavailable(counters, { accountId, accountName, reason }, keptPids)
  }
  for (const pid of keptPids) counters.localKept.add(pid)
  for (const { reason, count, accountName } of skipped)
    addLocalTransferSkip(counters.localSkipped, reason, count, accountName)
}

const integrationTargetKey = ({ type, value }: RuleAction) => JSON.stringify([type, value])

export function isIntegrationStopped({ streaks }: RuleFolderCounters, action: RuleAction): boolean {
  const streak = streaks.get(integrationTargetKey(action))
  return streak !== undefined && streak.length >= BREAKERS[streak.scope]
}

export function noteIntegrationCall(
  counters: RuleFolderCounters,
  action: RuleAction,
  result: { success: boolean; failureScope?: string },
): void {
  const key = integrationTargetKey(action)
  if (result.success) return void counters.streaks.delete(key)
  counters.integrationFailures++
  const scope = result.failureScope === 'item' ? 'item' : 'target'
  const before = counters.streaks.get(key)
  const length = before?.scope === scope ? before.length + 1 : 1
  counters.streaks.set(key, { scope, length })
  if (length !== BREAKERS[scope]) return
  const what = scope === 'item' ? `turned ${length} emails in a row away` : `failed ${length} times in a row`
  console.warn(`[rule-folder-run] ${action.type} ${what}, not called again in this run`)
}
