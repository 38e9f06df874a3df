/*
 * Supplies the notices shown with a mail that is snoozed or has an open follow-up. Each source
 * sets up a query that goes stale on its own event, then returns a function that builds the notice
 * from the latest data, or null when there is none to show. The actions call the API or the triage
 * helpers.
 */
import { AlarmClock, BellRing } from 'lucide'
import { computed } from 'vue'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import { roleOf } from '#pages/mailCommands/target.ts'
import { forgetUndoSteps } from '#pages/mailCommands/undoSteps.ts'
import type { NoticeSource } from '#pages/reading/notices/notice.ts'
import { shortTime } from '#pages/times.ts'
import { cancelFollowUp, dismissFollowUp, rescheduleFollowUp } from './triageActions.ts'

export const snoozeNotice: NoticeSource = ({ mail }) => {
  const { emailAPI } = window
  const { pid, thread_id } = mail.value
  const { data } = useQuery(
    async () => {
      const [snooze] = await emailAPI.listSnoozes(pid)
      // The second lookup is made just for a mail that has no snooze record, belongs to a thread
      // and still sits in the snoozed role.
      const mayBeOrphan = !snooze && thread_id && roleOf(mail.value) === 'snoozed'
      const orphans = mayBeOrphan ? await emailAPI.listSnoozeOrphansByThread(thread_id) : []
      // The orphans come for the whole thread, so this mail has to be found among them.
      return { snooze, isOrphan: orphans.some(orphan => orphan.pid === pid) }
    },
    { staleOn: ['snooze-state-changed'] },
  )

  return () => {
    // Before the first answer there is no data, which counts as no notice.
    const { snooze, isOrphan } = data.value ?? {}
    if (!snooze && !isOrphan) return null
    const wake = async () => {
      forgetUndoSteps()
      // A snooze record is woken by its own id, an orphan by the pid of the mail. A falsy result
      // shows an error.
      if (!(await (snooze ? emailAPI.unsnoozeNow(snooze.id) : emailAPI.wakeSnoozeOrphan(pid))))
        useToast().error(t('triage.snooze.wakeFailed'))
    }
    // A snooze that is 'pending' but whose sync 'failed' is stuck; one that is merely 'queued'
    // gets a line of its own without the warning.
    const isStuck = snooze && (snooze.status !== 'pending' || snooze.syncState === 'failed')
    return {
      icon: AlarmClock,
      tone: isStuck ? 'warning' : undefined,
      label: t('triage.snooze.label'),
      text: snooze
        ? t('reading.history.snoozed', { time: shortTime(snooze.wake_at) })
        : t('triage.snooze.orphan'),
      details: [
        snooze?.note,
        isStuck && t('triage.snooze.stuck'),
        snooze?.syncState === 'queued' && t('triage.snooze.queued'),
      ].filter(line => typeof line === 'string'),
      actions: [{ label: t('triage.snooze.wake'), run: wake }],
    }
  }
}

export const followUpNotice: NoticeSource = ({ mail }) => {
  const { emailAPI } = window
  const status = computed(() => mail.value.follow_up_status)
  const { data: open } = useQuery(
    async () => {
      // A mail without a follow-up status needs no request.
      const followUps = status.value ? await emailAPI.listPendingFollowUps() : []
      // One that is due stays open beside a new one of its mail.
      return followUps.sort((a, b) => b.created_at - a.created_at)
    },
    { initial: [], staleOn: ['follow-up-state-changed'] },
  )

  // As the list is sorted newest first, find picks the latest follow-up: first one of this mail,
  // then one of its thread.
  return () => {
    // Another mail of the conversation may have one of its own.
    const followUp =
      open.value.find(({ mail_pid }) => mail_pid === mail.value.pid) ??
      open.value.find(({ thread_id }) => thread_id === mail.value.thread_id)
    if (!followUp) return null
    const isDue = followUp.status === 'reminded'
    // Wrapping and flattening accepts a single recipient as well as a list.
    const from = [followUp.tracked_recipients].flat().join(', ')
    return {
      icon: BellRing,
      tone: isDue ? 'warning' : undefined,
      label: t('triage.followUp.label'),
      text: isDue
        ? t('triage.followUp.due', { from })
        : t('triage.followUp.waiting', { from, time: shortTime(followUp.remind_at) }),
      details: followUp.note ? [followUp.note] : [],
      actions: isDue
        ? [{ label: t('reading.history.dismiss'), run: () => dismissFollowUp(followUp) }]
        : [
            { label: t('triage.followUp.reschedule'), run: () => rescheduleFollowUp(followUp) },
            { label: t('triage.followUp.cancel'), run: () => cancelFollowUp(followUp) },
          ],
    }
  }
}
