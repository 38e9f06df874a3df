import type { IntegrationId, IntegrationView, UnsavedEntry } from '#main/integrations/channels.ts'
import { confirmDanger } from '#pages/composables/useConfirm.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'

/** One integration's configuration. The main process announces no change of it, so every save asks again. */
export function useIntegration<Id extends IntegrationId>(id: Id) {
  const { data: view, reload } = useQuery(
    () => window.integrationsAPI.get(id) as Promise<IntegrationView<Id> | null>,
  )

  let lastSave: Promise<unknown> = Promise.resolve()

  /**
   * Returns the entries that were left out as incomplete; null when nothing was saved. A list is stored whole, and would
   * take back what an earlier save still changes in it, so a function makes it from what that has left.
   */
  function save(settings: object | (() => object), enabled?: boolean): Promise<UnsavedEntry[] | null> {
    const saving = lastSave.then(() =>
      saveNow(
        typeof settings === 'function' ? settings() : settings,
        enabled ?? view.value?.enabled ?? false,
      ),
    )
    lastSave = saving.catch(() => {})
    return saving
  }

  async function saveNow(settings: object, enabled: boolean): Promise<UnsavedEntry[] | null> {
    // The bridge takes plain records only.
    const answer = await window.integrationsAPI.save(id, enabled, JSON.parse(JSON.stringify(settings)))
    await reload()
    if (answer.success) return answer.unsaved ?? []
    useToast().error(t('integrations.notSaved', { error: answer.error ?? answer.errors?.join(' ') ?? '' }))
    return null
  }
  return { view, reload, save }
}

export function withEntry<Entry extends { id: string }>(list: readonly Entry[], entry: Entry): Entry[] {
  const isNew = !list.some(({ id }) => id === entry.id)
  return isNew ? [...list, entry] : list.map(other => (other.id === entry.id ? entry : other))
}

export function confirmRemoval(name: string): Promise<boolean> {
  return confirmDanger(
    t('integrations.removeTitle', { name }),
    t('integrations.removeMessage'),
    t('integrations.remove'),
  )
}
