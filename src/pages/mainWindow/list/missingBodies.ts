import { computed, type Ref, watch } from 'vue'
import { useOnlineState } from '#pages/composables/useOnlineState.ts'
import type { MailGroup } from './grouping.ts'
import type { ListRow } from './ListRow.ts'
import { editRows } from './listState.ts'
import { openedMail } from './selection.ts'

/** Rows that only scroll by ask no server. */
const REST_MS = 300

/** Fetches the text of the rows in sight that have none yet, ahead of the background download. */
export function useMissingBodies(groups: Ref<readonly MailGroup<ListRow>[]>): void {
  const { isOnline } = useOnlineState()
  // Compared as text: rows that are read again and still lack their bodies start no further fetch.
  const missing = computed(() => {
    const leads = isOnline.value ? groups.value.map(({ mails }) => mails[0]!) : []
    return leads.flatMap(({ pid, listBodyState }) => (listBodyState === 'pending' ? pid : [])).join()
  })
  let isFetching = false

  async function fetchMissing(): Promise<void> {
    const asked = missing.value
    if (!asked || isFetching) return
    isFetching = true
    await fetchBodies(asked.split(',').map(Number)).catch(error =>
      console.error('The bodies could not be fetched:', error),
    )
    isFetching = false
    if (missing.value !== asked) await fetchMissing()
  }

  watch(
    missing,
    (_now, _before, onCleanup) => {
      const timer = setTimeout(fetchMissing, REST_MS)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
}

async function fetchBodies(pids: number[]): Promise<void> {
  await window.emailAPI.fetchMailBodiesBatch(pids, openedMail.value?.pid)
  const states = new Map((await window.emailAPI.getListBodyStatesForPids(pids)).map(row => [row.pid, row]))
  editRows(row => {
    const state = states.get(row.pid)
    if (!state || state.body_state === row.listBodyState) return row
    return row.with({ listBodyState: state.body_state, mail_preview: state.mail_preview })
  })
}
