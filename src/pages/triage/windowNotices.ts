import { watch } from 'vue'
import { bulkSkipSentences } from '#main/foundation/skipReasons.ts'
import type { LabelFoldersReport } from '#main/tags/channels.ts'
import type { BulkJobAnswer } from '#main/triage/channels.ts'
import { triageSettings } from '#main/triage/settings.ts'
import { attempt } from '#pages/composables/attempt.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { formatCount } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { setFollowUp, takeOverSnoozes } from './triageActions.ts'

const SUGGESTION_MS = 10_000
/** Fewer labels are adopted before anybody could read of it. */
const LABELS_TOLD_FROM = 100

/** What the main window tells of follow-ups and of the jobs that the main process starts by itself. */
export function useTriageNotices(): void {
  const toast = useToast()
  const suggestsFollowUps = useSetting(triageSettings.followUpEnabled)
  const running = new Map<string, number>()
  takeOverSnoozes()

  useEvent(
    'followup-suggest-after-send',
    ({ mail_account_id, message_id, thread_id, subject, recipients, hasReachedAll }) => {
      if (!suggestsFollowUps.value) return
      const callback = () =>
        void attempt(() =>
          setFollowUp({ mail_account_id, thread_id, tracked_message_id: message_id }, recipients),
        )
      toast.add({
        type: hasReachedAll ? 'success' : 'info',
        title: t('triage.followUp.sent'),
        message: subject || t('outboxPanel.noSubject'),
        timeoutMs: SUGGESTION_MS,
        action: { label: t('triage.followUp.suggest'), callback },
      })
    },
  )
  // The offer says that the mail was sent, so the plain notice of it goes, whichever comes first.
  watch(toast.toasts, toasts => {
    const offers = toasts.filter(({ title, action }) => action && title === t('triage.followUp.sent'))
    const plain = toasts.find(
      ({ title, message, action }) =>
        !action &&
        title === t('compose.send_.sentTitle') &&
        offers.some(offer => message === t('outboxPanel.toast.sentMessage', { subject: offer.message })),
    )
    if (plain) toast.remove(plain.id)
  })
  useEvent('followup-reminder-fired', ({ id, subject }) => {
    const title = t('reading.history.followUp.reminded')
    toast.add({ type: 'info', title, message: subject, timeoutMs: 0, key: `follow-up ${id}` })
  })

  useEvent('bulk-scope-action-progress', ({ jobId, origin, state, done, total }) => {
    if (origin !== 'blockedSender' && !(origin === 'gmailLabels' && total >= LABELS_TOLD_FROM)) return
    const message = t('mailList.scopeSelection.progress', {
      done: formatCount(done),
      total: formatCount(total),
    })
    const action = {
      label: t('common.cancel'),
      callback: () => void window.emailAPI.bulkScopeCancel(jobId),
      keepOpen: true,
    }
    const id =
      running.get(jobId) ??
      toast.add({ type: 'info', title: t(`triage.jobs.${origin}`), message, timeoutMs: 0, action })
    running.set(jobId, id)
    toast.update(id, { message })
    if (state === 'running') return
    toast.remove(id)
    running.delete(jobId)
  })
  useEvent('blocked-sender-move-finished', ({ result }) => tellResult(t('triage.jobs.blockedSender'), result))
  useEvent('gmail-label-backfill-finished', ({ result }) => {
    if (result.total >= LABELS_TOLD_FROM) tellResult(t('triage.jobs.gmailLabels'), result)
  })
  useEvent('gmail-label-folders-retired', tellRetiredFolders)
}

function tellResult(title: string, result: BulkJobAnswer): void {
  const toast = useToast()
  if ('error' in result) return void toast.error(t(`mailList.scopeSelection.refused.${result.error}`), title)
  if (result.total === 0) return
  const counts = t('mailList.scopeSelection.finished', {
    done: formatCount(result.done),
    total: formatCount(result.total),
  })
  const message = [counts, ...bulkSkipSentences(result.skipped ?? [], t)].join(' ')
  toast[result.done < result.total ? 'warning' : 'success'](message, title)
}

function tellRetiredFolders(report: LabelFoldersReport): void {
  const listed = (kind: 'rewritten' | 'needAttention' | 'rolesDropped', names: string[]) =>
    names.length > 0 ? [t(`gmailLabelFolders.${kind}`, { names: names.join(', ') })] : []
  const sentences = [
    t('gmailLabelFolders.retired', { account: report.accountName }),
    ...listed('rewritten', [...report.rulesRewritten, ...report.smartFoldersRewritten]),
    ...listed('needAttention', [...report.rulesNeedingAttention, ...report.smartFoldersNeedingAttention]),
    ...listed('rolesDropped', report.mappingsDropped),
  ]
  useToast().add({ type: 'info', message: sentences.join(' '), timeoutMs: 0 })
}
