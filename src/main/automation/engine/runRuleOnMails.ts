/*
 * Runs one rule over the given mails and returns how many it applied to, failed on, did not match,
 * left undecided or skipped. Accounts are checked once before the loop, then each mail is judged
 * and acted on before the next one is judged.
 */
import { readScopeRefsByPids } from '#main/actions/bulk/scopeRefs.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { checkBatchSignIn } from '#main/localCopy/accounts/BatchSignInCheck.ts'
import type { AutomationRule } from '#main/search/shared/ruleTypes.ts'
import type { BulkSkip } from '#main/triage/channels.ts'
import type { RuleOnMailsResult } from '../channels.ts'
import { planFolderRun } from '../folderRun/folderRunPlan.ts'
import { actOn, judgeMail } from './ruleRun.ts'

/**
 * Only this rule runs, and nothing waits for a body. One mail after the other, since each move takes a mailbox lock; the
 * oldest first, since a mail may change the event that an earlier one brings.
 */
export async function runRuleOnMails(
  rule: AutomationRule,
  given: readonly number[],
  { online }: { online: boolean },
): Promise<RuleOnMailsResult> {
  const pids = new Set(given)
  const onServer = [...readScopeRefsByPids(db, pids).values()].filter(ref => ref.uid > 0)
  // Repeated pids count once: for 5, 5, 7 and 9, where 9 has no row or no positive uid, this is 3
  // - 2 = 1.
  const skipped = pids.size - onServer.length
  const result = { applied: 0, failed: 0, notMatched: 0, undecided: 0, skipped }

  const { touchesServer, targetAccountIds } = planFolderRun(rule)
  const signIn =
    online && touchesServer && onServer.length > 0
      ? await checkBatchSignIn(
          targetAccountIds,
          onServer.map(ref => ref.mail_account_id),
          { label: `runRuleOnMails ${rule.id}` },
        )
      : null

  const leftAlone = new Map<number, BulkSkip>()
  for (const { pid, mail_account_id } of onServer) {
    // A blocked target is looked up for every mail, whatever its own account, so it stops them
    // all; otherwise only mails of a blocked account are left alone.
    const blocked = signIn?.blocked.get(signIn.blockedTarget ?? mail_account_id)
    if (blocked) {
      leftAlone.set(blocked.accountId, {
        ...blocked,
        count: (leftAlone.get(blocked.accountId)?.count ?? 0) + 1,
      })
      continue
    }
    const judgement = judgeMail(pid, () => undefined, [rule])
    const verdict = judgement?.results[0]
    // No judgement means that the rule is switched off or the mail has gone since the refs were
    // read.
    if (!judgement) result.skipped++
    else if (!verdict) result.notMatched++
    else if (verdict.undecided) result.undecided++
    else {
      // Counted before the actions run, so a mail whose actions fail is in both applied and
      // failed.
      result.applied++
      if (!(await actOn(judgement))) result.failed++
    }
  }
  return leftAlone.size > 0 ? { ...result, skippedAccounts: [...leftAlone.values()] } : result
}
