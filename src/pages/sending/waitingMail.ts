import { computed } from 'vue'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'

/** The entry of the outbox that sends this draft, as long as it waits there. */
export function useWaitingDraft(draftPid: () => number | undefined) {
  const { data } = useQuery(
    async () => (draftPid() === undefined ? [] : window.channelAPI.invoke('outbox:list')),
    { staleOn: ['outbox:changed'], initial: [] },
  )
  return computed(() => data.value.find(({ draft_pid }) => draft_pid === draftPid()))
}

/** Takes the mail out of the outbox and opens it for writing. */
export async function editWaitingMail(id: number): Promise<void> {
  const { ok } = await window.channelAPI.invoke('outbox:edit', id)
  if (!ok) useToast().warning(t('compose.undo.tooLate'))
}
