import { resolve } from 'node:path'
import { currentSettingsWindow } from '#main/desktop/createSettingsWindow.ts'
import { guarded } from '#main/foundation/failures.ts'
import { revealMainWindow } from '#main/runtime/mainWindowState.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast, getMainWindow, sendTo } from '#main/runtime/windowEvents.ts'
import { testMigrationAccounts } from './accountTests.ts'
import type { OfferedProfile } from './channels.ts'
import { detectClient } from './detection/ClientDetector.ts'
import { isAccountHere } from './importers/AccountImport.ts'
import { cancelMailImport } from './importers/MailFolderImport.ts'
import type { MigrationSessionResult } from './importResults.ts'
import { detectClients, executeMigration, scanProfile } from './MigrationManager.ts'
import type { ClientId, DetectedProfile } from './shared/clients.ts'
import { forgetUnfinishedImport, type UnfinishedImport, unfinishedImport } from './unfinishedImport.ts'

const listProfiles = (client: ClientId) => detectClient(client).profiles
const isOffered = (client: ClientId, profilePath: string) =>
  listProfiles(client).some(({ path }) => resolve(path) === profilePath)
const offered = (profile: DetectedProfile): OfferedProfile => ({
  ...profile,
  lastModified: profile.lastModified?.toISOString(),
})

/** A main window that was closed and opened again joins it. */
let running: Promise<MigrationSessionResult> | null = null

export const importRequests = {
  'migration:open-wizard': () => guarded('[Migration] Failed to open the wizard:', openWizard, false),
  'migration:detect-clients': () =>
    detectClients().map(client => ({ ...client, profiles: client.profiles.map(offered) })),
  'migration:list-profiles': (_event, client) => listProfiles(client).map(offered),
  'migration:test-connection': (_event, accounts) =>
    testMigrationAccounts(Array.isArray(accounts) ? accounts : []),
  'migration:cancel-mail-import': cancelMailImport,

  'migration:scan-profile': async (_event, client, path) => {
    const profilePath = checkedPath(client, path)
    const scan = await scanProfile(client, profilePath)
    // The import makes no alias of an address that is an account here.
    const accounts = scan.accounts.map(account => ({
      ...account,
      aliases: account.aliases?.filter(({ email }) => !isAccountHere(email)),
      isHere: isAccountHere(account.email),
    }))
    return withoutRawData({ ...scan, accounts })
  },

  'migration:execute': (_event, client, path, options) => {
    const profilePath = checkedPath(client, path)
    forgetUnfinishedImport()
    return startImport({ client, profilePath, options })
  },
  'migration:get-unfinished': () => {
    const { client, profilePath } = unfinishedImport() ?? {}
    // On a disk that is not there, or gone with its program, there is nothing to go on with.
    return client && isOffered(client, profilePath!) ? { client, isRunning: running !== null } : null
  },
  'migration:go-on': () => running ?? startImport(unfinishedImport()!),
} satisfies Handlers

/** Keeps a page from making up a path: throws unless detection offers that profile for that program right now. */
function checkedPath(client: ClientId, profilePath: string): string {
  const path = resolve(profilePath)
  if (isOffered(client, path)) return path
  console.error(`[Migration] Rejected profile path not offered by the detector: ${profilePath}`)
  throw new Error('Unknown migration profile path')
}

function startImport({ client, profilePath, options }: UnfinishedImport): Promise<MigrationSessionResult> {
  running = executeMigration(client, profilePath, options)
    .then(withoutRawData)
    .finally(() => {
      running = null
      broadcast('refresh-all-mail-data-from-db')
    })
  return running
}

/** What a reader keeps for itself, such as the paths of files, never reaches a page. */
function withoutRawData<Answer>(answer: Answer): Answer {
  return JSON.parse(JSON.stringify(answer, (key, value) => (key === 'rawData' ? undefined : value)))
}

function openWizard(): boolean {
  const window = getMainWindow()
  if (!window) return false
  currentSettingsWindow()?.close()
  revealMainWindow()
  sendTo(window.page, 'open-migration-wizard')
  return true
}
