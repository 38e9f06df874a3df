/*
 * Turns the counts of a bulk job into translated sentences in a fixed order: the outcome with its
 * done and total numbers, then going offline, failures, skips and integration calls. The optional
 * parts are spread from arrays, so an empty one adds no sentence.
 */
import { localTransferMessages } from '#main/actions/shared/localFolderTransfer.ts'
import { bulkSkipSentences } from '#main/foundation/skipReasons.ts'
import type { Translator } from '#main/queue/shared/moveRefusal.ts'
import type { BulkJobResult } from '#main/triage/channels.ts'

/** What came of a rule's run over a folder, for its dialog or, when that is gone, for a notice. */
export function folderRunSentences(
  { done, total, failed, cancelled, skipped, stoppedOffline, extra = {}, localLeftOut }: BulkJobResult,
  t: Translator,
  format: (count: number) => string = String,
): string[] {
  // A count of 1 picks the key ending in One and 2 picks Many, while zero or undefined gives no
  // sentence.
  const counted = (what: 'failed' | 'callsFailed' | 'callsSkipped', count = 0) =>
    count > 0 ? [t(`rules.folderRun.${what}${count === 1 ? 'One' : 'Many'}`, { count: format(count) })] : []
  return [
    t(`rules.folderRun.${cancelled ? 'cancelled' : 'finished'}`, {
      done: format(done),
      total: format(total),
    }),
    ...(stoppedOffline ? [t('rules.folderRun.wentOffline', {})] : []),
    ...counted('failed', failed),
    ...bulkSkipSentences(skipped, t),
    ...(localLeftOut?.skipped
      ? localTransferMessages({ skipped: localLeftOut.skipped, keptPids: [] }, t)
      : []),
    ...counted('callsFailed', extra.integrationFailures),
    ...counted('callsSkipped', extra.integrationSkipped),
  ]
}
