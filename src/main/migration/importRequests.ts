import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { syncContacts } from '#main/contacts/contactSync.ts'
import { closeSettingsWindow } from '#main/desktop/createSettingsWindow.ts'
import { guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { startImapLiveSyncForAccounts } from '#main/live/monitors/ImapLiveSync.ts'
import { broadcast, getMainWindow, sendTo } from '#main/runtime/MainProcessHelper.ts'
import { revealMainWindow } from '#main/runtime/mainWindowState.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { showNotification } from '#main/runtime/SystemNotifications.ts'
import { testMigrationAccounts } from './accountTests.ts'
import type { OfferedProfile } from './channels.ts'
import { detectClient } from './detection/ClientDetector.ts'
import { assertKnownProfilePath } from './detection/ProfilePathGuard.ts'
import { isAccountHere, isPerhapsHere } from './importers/AccountImport.ts'
import { cancelMailImport } from './importers/MailFolderImport.ts'
import { detectClients, executeMigration, scanProfile } from './MigrationManager.ts'
import type { ClientId, DetectedProfile } from './shared/clients.ts'

const listProfiles = (client: ClientId) => detectClient(client).profiles
const offered = (profile: DetectedProfile): OfferedProfile => ({
  ...profile,
  lastModified: profile.lastModified?.toISOString(),
})

export const importRequests = {
  'migration:open-wizard': () => guarded('[Migration] Failed to open the wizard:', openWizard, false),
  'migration:detect-clients': () =>
    detectClients().map(client => ({ ...client, profiles: client.profiles.map(offered) })),
  'migration:list-profiles': (_event, client) => listProfiles(client).map(offered),
  'migration:test-connection': (_event, accounts) =>
    testMigrationAccounts(Array.isArray(accounts) ? accounts : []),
  'migration:cancel-mail-import': cancelMailImport,

  'migration:scan-profile': async (_event, client, path) => {
    const { profilePath } = await assertKnownProfilePath(client, path, listProfiles)
    const scan = await scanProfile(client, profilePath)
    // The import makes no alias of an address that is an account here.
    const accounts = scan.accounts.map(account => ({
      ...account,
      aliases: account.aliases?.filter(({ email }) => !isAccountHere(email)),
      isPerhapsHere: isPerhapsHere(account),
    }))
    return withoutRawData({ ...scan, accounts })
  },

  'migration:execute': async (_event, client, path, options) => {
    const { profilePath } = await assertKnownProfilePath(client, path, listProfiles)
    const result = await executeMigration(client, profilePath, options)
    const { accountsImported } = result.summary
    broadcast('refresh-all-mail-data-from-db')
    if (accountsImported > 0) {
      void guarded('[Migration] Email sync failed:', () => syncImportedAccounts(accountsImported))
      startImapLiveSyncForAccounts()
    }
    return withoutRawData(result)
  },
} satisfies Handlers

/** What a reader keeps for itself, such as the paths of files, never reaches a page. */
function withoutRawData<Answer>(answer: Answer): Answer {
  return JSON.parse(JSON.stringify(answer, (key, value) => (key === 'rawData' ? undefined : value)))
}

function openWizard(): boolean {
  const window = getMainWindow()
  if (!window) return false
  closeSettingsWindow()
  revealMainWindow()
  sendTo(window.page, 'open-migration-wizard')
  return true
}

async function syncImportedAccounts(count: number): Promise<void> {
  console.info('[Migration] Starting email sync for imported accounts')
  const sync = () =>
    syncWhenFree('all', {}, { immediate: true }).finally(() => broadcast('refresh-all-mail-data-from-db'))
  await sync()
  const isSynced = await sync()
  await syncContacts()
  // The notification says that the mails are here.
  if (!isSynced) return
  console.info('[Migration] All syncs complete')
  showNotification('migration', 'main-window', {
    title: t('notifications.importCompleteTitle'),
    body: t(count === 1 ? 'notifications.importCompleteBodyOne' : 'notifications.importCompleteBodyMany', {
      count,
    }),
    silent: true,
  })
}
