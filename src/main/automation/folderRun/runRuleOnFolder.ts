/*
 * Runs one rule over the mails of one mailbox as a bulk job. The rule becomes a plan, the mails
 * come from a preview or are collected anew, and one set of counters is shared by all chunks, so
 * that a streak of failures carries over from chunk to chunk. The report is read from the same
 * counters.
 */
import { runBulkRefsJob } from '#main/actions/bulk/bulkJob.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { AutomationRule } from '#main/search/shared/ruleTypes.ts'
import type { BulkJobAnswer } from '#main/triage/channels.ts'
import { notedMeanwhile } from '../engine/deferredQueue.ts'
import { collectForRun, takePreviewMatches } from './folderPreview.ts'
import { planFolderRun } from './folderRunPlan.ts'
import { runRuleFolderChunk } from './folderSteps.ts'
import { newRuleFolderCounters } from './runCounters.ts'

const CHUNK_SIZE = 500

/** Which mails match is decided once, before the first step. Shows nothing: the page presents the answer. */
export async function runRuleOnFolder(
  jobId: string,
  rule: AutomationRule,
  mailboxId: string,
  previewId = '',
): Promise<BulkJobAnswer> {
  const previewed = takePreviewMatches(previewId, rule, mailboxId)
  const plan = planFolderRun(rule)
  const counters = newRuleFolderCounters(rule)
  // A mailbox id that cannot be parsed leaves this undefined, so that every move target counts as
  // another account and the chunks hold one mail each.
  const accountId = parseMailboxId(mailboxId)?.accountId
  // Slow work goes mail by mail, so that progress and cancel come between two mails.
  const isSlow = plan.perMailWork || plan.moveTargetAccountIds.some(id => id !== accountId)

  const answer = await runBulkRefsJob({
    jobId,
    action: 'applyRule',
    origin: 'applyRule',
    collect: () => collectForRun(rule, mailboxId, previewed),
    custom: {
      chunkSize: isSlow ? 1 : CHUNK_SIZE,
      run(chunk, { signal }) {
        const runChunk = () => runRuleFolderChunk(plan, chunk, counters, signal)
        // What follows on a move is not found again by another run over the folder.
        const needsNote = plan.relocates && plan.steps.length > 1 && !plan.perMailWork
        return needsNote ? notedMeanwhile(chunk, plan.steps, runChunk) : runChunk()
      },
      probe: plan.touchesServer,
      probeAccountIds: plan.targetAccountIds,
      tracksMoves: plan.relocates,
      // Counts of zero are left out: five failures and no skipped call give { integrationFailures:
      // 5 }.
      report() {
        const { integrationFailures, integrationSkipped, unavailable, localKept, localSkipped } = counters
        const calls = Object.entries({ integrationFailures, integrationSkipped })
        return {
          extra: Object.fromEntries(calls.filter(([, count]) => count > 0)),
          skipped: Array.from(unavailable.values(), ({ account, pids }) => ({
            ...account,
            count: pids.size,
          })),
          localLeftOut: { count: localKept.size, skipped: localSkipped },
        }
      },
    },
  })
  // The chunks only set a flag, so the windows are told once after the job, however many mails got
  // a tag.
  if (counters.tagsChanged) broadcast('mail-tags-updated')
  return answer
}
