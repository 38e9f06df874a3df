import { followMailAccounts } from '#pages/composables/useMailAccounts.ts'

/** What the first frame of the settings needs. */
export const settingsStart = { lastPage: '' }

export async function loadSettingsStart(): Promise<void> {
  const [lastPage] = await Promise.all([window.store.get('lastSettingsPage'), followMailAccounts()])
  settingsStart.lastPage = String(lastPage ?? '')
}
