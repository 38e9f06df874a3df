import { shallowRef, watchEffect } from 'vue'
import { useQuery } from '#pages/composables/useQuery.ts'
import { combinedView, type MailView } from '../views.ts'
import { shownQuery } from './listState.ts'

/** By pid: when the mails of a list of snoozed mail come back, and when those of the follow-ups are due. */
export const dueTimes = shallowRef<ReadonlyMap<number | null, number>>(new Map())

/** Keeps them up to date for as long as the calling component lives. */
export function useDueTimes(): void {
  const { data } = useQuery(() => readDueTimes(shownQuery.value?.view), {
    staleOn: ['snooze-state-changed', 'follow-up-state-changed'],
  })
  watchEffect(() => {
    dueTimes.value = new Map(data.value)
  })
}

async function readDueTimes(view: MailView | undefined): Promise<[number | null, number][]> {
  if (view?.id === combinedView('follow-ups').id) {
    const followUps = await window.emailAPI.listPendingFollowUps()
    return followUps.map(({ mail_pid, remind_at }) => [mail_pid, remind_at])
  }
  const isSnoozed = view?.id === combinedView('snoozed').id || view?.role === 'snoozed'
  const snoozes = isSnoozed ? await window.emailAPI.listSnoozes() : []
  return snoozes.map(({ mail_pid, wake_at }) => [mail_pid, wake_at])
}
