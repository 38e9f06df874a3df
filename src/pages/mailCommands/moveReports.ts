/*
 * Turns the answers to move requests into one report of which mails stayed where they were and
 * why, and tells the user about it. Each request is awaited by itself, its answer is read into a
 * report of its own, and the reports are then joined. Joined reports have the same shape, so a
 * caller can join those of several batches again before it shows the notices.
 */
import type { MoveOutcome } from '#main/actions/channels.ts'
import { localTransferMessages } from '#main/actions/shared/localFolderTransfer.ts'
import type { MailOrigin } from '#main/desktop/channels.ts'
import { guarded } from '#main/foundation/failures.ts'
import { bulkSkipSentences } from '#main/foundation/skipReasons.ts'
import { MOVE_REFUSAL_MESSAGE_KEYS } from '#main/queue/shared/moveRefusal.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { counted } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'

/** What became of the requests of one move. */
export interface MoveReport {
  /** Still where they were, for whatever reason. */
  stayedPids: number[]
  /**
   * A part of `stayedPids`, as are `queuedPids` and `keptPids`; these are counted in the error
   * notice.
   */
  failedPids: number[]
  queuedPids: number[]
  /** The provider has nothing to archive there. */
  keptPids: number[]
  mergedPids: number[]
  fromInbox: MailOrigin[]
  /** Why mails failed, as sentences. */
  reasons: string[]
}

/** Never rejects: a request that failed has moved nothing. */
export async function reportOf(
  requests: { mails: readonly MailSummary[]; answer: Promise<boolean | MoveOutcome> }[],
): Promise<MoveReport> {
  // A rejected request becomes `false` here, so it counts all its own mails as failed and leaves
  // the other reports intact.
  const reports = requests.map(async ({ mails, answer }) =>
    readAnswer(mails, await guarded('A move failed:', () => answer, false)),
  )
  return joinReports(await Promise.all(reports))
}

/**
 * Lists of pids are strung together, while a sentence that several batches give is kept once. No
 * reports give an empty one.
 */
export function joinReports(reports: readonly MoveReport[]): MoveReport {
  return {
    stayedPids: reports.flatMap(report => report.stayedPids),
    failedPids: reports.flatMap(report => report.failedPids),
    queuedPids: reports.flatMap(report => report.queuedPids),
    keptPids: reports.flatMap(report => report.keptPids),
    mergedPids: reports.flatMap(report => report.mergedPids),
    fromInbox: reports.flatMap(report => report.fromInbox),
    reasons: [...new Set(reports.flatMap(report => report.reasons))],
  }
}

function readAnswer(mails: readonly MailSummary[], answer: boolean | MoveOutcome): MoveReport {
  const outcome: MoveOutcome = typeof answer === 'boolean' ? { ok: answer } : answer
  const {
    ok,
    refusal,
    partial,
    queuedPids = [],
    keptInPlacePids = [],
    mergedPids = [],
    fromInbox = [],
  } = outcome
  const named = [...(outcome.failedPids ?? []), ...(partial?.keptPids ?? [])]
  const namesNone = named.length + queuedPids.length + keptInPlacePids.length === 0
  // A refusal, or a failure that names no mail, counts for the whole request. Otherwise only named
  // mails fail: for mails 7 and 8, `{ ok: false, queuedPids: [7] }` gives no failed pids, 7 stays
  // as queued and 8 counts as moved.
  const failedPids = refusal || (!ok && namesNone) ? mails.map(mail => mail.pid) : [...new Set(named)]
  return {
    stayedPids: [...failedPids, ...queuedPids, ...keptInPlacePids],
    failedPids,
    queuedPids,
    keptPids: keptInPlacePids,
    mergedPids,
    fromInbox,
    reasons: reasonsOf(outcome),
  }
}

function reasonsOf({ refusal, partial, skipped }: MoveOutcome): string[] {
  if (refusal) return [t(MOVE_REFUSAL_MESSAGE_KEYS[refusal.reason], { account: refusal.accountName })]
  // The first of these sentences gives the number, which the notice has in its title.
  return partial ? localTransferMessages(partial, t).slice(1) : bulkSkipSentences(skipped, t)
}

/**
 * Both notices can appear for one move. Mails in `keptPids` get none here.
 */
export function tellOfStayedMails({ failedPids, queuedPids, reasons }: MoveReport): void {
  const toast = useToast()
  if (failedPids.length > 0) {
    const title = counted('mailActions.toasts.moveLeftOut', failedPids.length)
    toast.error(reasons.join(' ') || t('mailCommands.moveFailedAdvice'), title)
  }
  if (queuedPids.length > 0) toast.warning(counted('mailActions.toasts.retryLater', queuedPids.length))
}
