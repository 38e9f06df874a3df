import type { ImapFlow } from 'imapflow'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import {
  gmailTagLabelsEnabled,
  isWritableGmailLabel,
  labelTagAccountIds,
} from '#main/localCopy/accounts/GmailAccount.ts'
import { invalidateMailboxListCache } from '#main/localCopy/folders/MailboxListCache.ts'
import { enqueueAction, hasUnfinishedLabelAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { WorkInProgress } from '#main/queue/WorkInProgress.ts'
import {
  dropLabelAliases,
  labelToWrite,
  renameLabelsInStore,
  tagIdForLabel,
} from '../keywords/TagKeywordStore.ts'
import {
  deleteGmailLabel,
  type LabelOutcome,
  renameOrMergeGmailLabel,
  settled,
  withLabelClient,
} from './GmailLabelOps.ts'

/**
 * A renamed or deleted tag takes its label along on every Gmail account. These operations reach Gmail in the order
 * in which they were asked for: one at a time, and never ahead of an earlier one that waits in the offline queue.
 */

interface LabelRenameReport {
  /** Both count accounts. */
  queued: number
  failed: number
  /** The tag's label, when it cannot follow the new name. */
  keptLabel?: string
}

interface LabelOperation {
  run(client: ImapFlow): Promise<LabelOutcome>
  enqueue(accountId: number): number
}

type OperationState = 'settled' | 'queued' | 'failed'

let labelOps: Promise<unknown> = Promise.resolve()

/** Call it once the tag has its new name. */
export function renameTagLabels(tagId: number, newName: string): Promise<LabelRenameReport> {
  return serially(() => renameInTurn(tagId, newName.trim()))
}

/** Call it once the tag is gone. Returns the labels that remain on some account. */
export function deleteTagLabels(labels: readonly string[]): Promise<string[]> {
  return serially(() => deleteInTurn([...new Set(labels.map(label => label.trim()))].filter(Boolean)))
}

function serially<T>(body: () => Promise<T>): Promise<T> {
  const result = labelOps.then(body)
  labelOps = result.catch(() => {})
  return result
}

async function renameInTurn(tagId: number, to: string): Promise<LabelRenameReport> {
  const accounts = labelTagAccountIds(db)
  const writing = accounts.filter(accountId => gmailTagLabelsEnabled(db, accountId))
  const from = labelToWrite(tagId)
  const report = { queued: 0, failed: 0 }
  if (writing.length === 0 || !from || !to || from === to) return report
  const isTaken = (tagIdForLabel(to) ?? tagId) !== tagId
  if (isTaken || !isWritableGmailLabel(from) || !isWritableGmailLabel(to))
    return { ...report, keptLabel: from }

  const aliases = renameLabelsInStore(from, to)
  const rename: LabelOperation = {
    run: client => renameOrMergeGmailLabel(client, from, to),
    enqueue: accountId => enqueueAction('rename_label', accountId, { tag_id: tagId, from, to, aliases }),
  }
  for (const accountId of writing) {
    const [state] = await runOrQueue(accountId, 'rename', [rename])
    if (state === 'queued' || state === 'failed') report[state]++
  }
  // An account that has not seen the rename still carries the old spellings.
  if (writing.length === accounts.length && report.queued + report.failed === 0) dropLabelAliases(aliases)
  return report
}

async function deleteInTurn(labels: string[]): Promise<string[]> {
  const doomed = labels.filter(label => isWritableGmailLabel(label) && tagIdForLabel(label) === null)
  const accounts = labelTagAccountIds(db)
  if (doomed.length === 0 || accounts.length === 0) return labels

  const deletions = doomed.map(
    (label): LabelOperation => ({
      run: client => deleteGmailLabel(client, label),
      enqueue: accountId => enqueueAction('delete_label', accountId, { label }),
    }),
  )
  let gone = new Set(doomed)
  for (const accountId of accounts) {
    const states = gmailTagLabelsEnabled(db, accountId)
      ? await runOrQueue(accountId, 'delete', deletions)
      : []
    gone = gone.intersection(new Set(doomed.filter((_label, index) => states[index] === 'settled')))
  }
  return labels.filter(label => !gone.has(label))
}

/** All are in the queue until they are done. From the first network failure on, the remaining ones stay there. */
async function runOrQueue(
  accountId: number,
  verb: string,
  operations: LabelOperation[],
): Promise<OperationState[]> {
  const states: OperationState[] = []
  const isBehindQueue = hasUnfinishedLabelAction(accountId)
  const queued = operations.map(operation => new WorkInProgress(() => operation.enqueue(accountId)))
  if (!isBehindQueue && networkMonitor.isOnline) {
    await withLabelClient(accountId, async client => {
      for (const operation of operations) {
        const outcome = await operation.run(client)
        if (outcome.state === 'network-error') break
        queued[states.length]!.end()
        states.push(settled(outcome) ? 'settled' : 'failed')
        if (settled(outcome)) continue
        console.warn(
          `[gmail-labels] account ${accountId} did not ${verb} a label:`,
          outcome.error ?? outcome.state,
        )
      }
      invalidateMailboxListCache(accountId)
    })
  }

  const waiting = queued.slice(states.length)
  for (const work of waiting) work.leaveToQueue()
  if (isBehindQueue) void guarded('[gmail-labels] queue run failed:', () => processQueue())
  return [...states, ...waiting.map(() => 'queued' as const)]
}
