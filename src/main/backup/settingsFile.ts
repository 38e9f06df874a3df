/*
 * Exports the app settings and the last seen changelog version as JSON, and imports them in two
 * steps. Picking reads and checks a file, then holds its payload under a token for five minutes;
 * applying takes the payload by that token and writes it to the store. Values bound to this
 * installation, such as its account lists and encryption state, are put back after or kept out of
 * the import. The language, log level and windows are brought up to date last, once the store has
 * its final values.
 */
import { composeSettings } from '#main/compose/settings.ts'
import { dockSettings } from '#main/desktop/settings.ts'
import { folderSettings } from '#main/folders/settings.ts'
import { readBoundedFile } from '#main/foundation/boundedFile.ts'
import { answerOrFailure } from '#main/foundation/failures.ts'
import { isRecord } from '#main/foundation/isRecord.ts'
import { updateLogLevel } from '#main/foundation/log/Logger.ts'
import { writeFileOntoStick } from '#main/foundation/moveFile.ts'
import { parsedJson } from '#main/foundation/rowShaping.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { applyLanguage, broadcastAppSettings } from '#main/runtime/IPC-Store.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { store } from '#main/runtime/Store.ts'
import { searchSettings } from '#main/search/settings.ts'
import type { BackupRequests, FileMeta, Picked, Saved } from './channels.ts'
import {
  askForFile,
  askWhereToSave,
  CANCELED,
  currentMeta,
  fileMetaText,
  JSON_FILES,
  newStamp,
  PendingPick,
  refused,
} from './fileChoice.ts'

/** The user's preferences as a small file. Accounts, credentials and mail move only with the full backup. */

const SETTINGS_IMPORT_TTL_MS = 5 * 60_000
/** An export has some kilobytes; reading a large file would hold every window. */
const MAX_SETTINGS_FILE_BYTES = 2 * 1024 * 1024

/** They name accounts and folders, which each installation numbers by itself. */
const OWN_LISTS = [
  composeSettings.lastUsedSender,
  searchSettings.excludedFolders,
  dockSettings.badgeAccountIds,
  dockSettings.badgeMailboxIds,
  { key: 'sidebar.collapsedAccounts' },
  { key: 'sidebar.collapsedFolders' },
]
/** They may name one, or stand for such a list. */
const CHOICES = [composeSettings.senderMode, folderSettings.startingMailboxId, dockSettings.badgeSource]
/**
 * Matches '3-INBOX', 'acct:3' and exactly 'accounts', but neither 'accounts2' nor 'INBOX'.
 */
const NAMES_OWN = /^(\d+-|acct:|alias:|accounts$|mailboxes$)/

type Settings = Record<string, unknown>

/** Null deletes. */
interface Payload {
  /**
   * Left out means that the file says nothing about it, and the stored value stays.
   */
  appSettings?: Settings | null
  lastSeenChangelogVersion?: string | null
}

const pendingSettingsImport = new PendingPick<Payload>(SETTINGS_IMPORT_TTL_MS)

export const settingsFileRequests = {
  'settings:export': () => answerOrFailure('settings:export error:', exportSettings),
  'settings:import-pick': () => answerOrFailure('settings:import-pick error:', pickSettings),
  'settings:import-cancel': (_event, token) => void pendingSettingsImport.take(token),
  'settings:import-apply': (_event, token) =>
    answerOrFailure('settings:import-apply error:', () => applySettings(token)),
} satisfies Handlers

async function exportSettings(): Promise<Saved> {
  const path = await askWhereToSave(`pendravell-settings-${newStamp()}.json`, {
    title: t('mainProcess.fileDialog.exportSettings'),
    filters: [JSON_FILES],
  })
  if (!path) return CANCELED
  const meta = currentMeta()
  // Null for what is not set, so that importing the file deletes the value elsewhere too.
  const data = {
    appSettings: store.get('appSettings') ?? null,
    lastSeenChangelogVersion: store.get('lastSeenChangelogVersion') || null,
  }
  await writeFileOntoStick(path, JSON.stringify({ ...meta, data }, null, 2))
  return { success: true, path, meta }
}

async function pickSettings(): Promise<Picked<FileMeta>> {
  // Done before the dialog, so even a canceled choice ends an earlier pick.
  pendingSettingsImport.forget()
  const path = await askForFile(t('mainProcess.fileDialog.importSettings'), JSON_FILES)
  if (!path) return CANCELED
  const text = await readBoundedFile(path, MAX_SETTINGS_FILE_BYTES).catch(() => '')
  const file = parsedJson(text.toString())
  // An export nests its values under data; a file without such an object is read as the values
  // themselves.
  const payload = isRecord(file) && readSettingsImportPayload(isRecord(file.data) ? file.data : file)
  if (!payload) return refused(t('mainProcess.settingsImport.invalidFile'), path)
  return { success: true, token: pendingSettingsImport.hold(payload), path, meta: fileMetaText(file) }
}

function readSettingsImportPayload({
  appSettings,
  lastSeenChangelogVersion: version,
}: Settings): Payload | null {
  // App settings of a wrong type refuse the whole file, while a version of a wrong type is passed
  // over: settings {} with version 5 give a payload of settings alone. A file with neither value
  // is refused.
  const payload: Payload = {}
  if (appSettings === null || isRecord(appSettings)) payload.appSettings = appSettings
  else if (appSettings !== undefined) return null
  if (version === null || typeof version === 'string') payload.lastSeenChangelogVersion = version
  return Object.keys(payload).length > 0 ? payload : null
}

function applySettings(token: string): ReturnType<BackupRequests['settings:import-apply']> {
  // A string here is the reason why there is no payload, and completes the key of the message.
  const payload = pendingSettingsImport.take(token)
  if (typeof payload === 'string') return refused(t(`mainProcess.settingsImport.${payload}`))
  const values = { ...payload }
  const keysOf = (settings: { key: string }[]) => settings.map(({ key }) => `appSettings.${key}`)
  // Has to be read before the loop below overwrites the app settings.
  const own = new Map(keysOf([...OWN_LISTS, ...CHOICES]).map(key => [key, store.get(key)]))
  if (payload.appSettings !== undefined)
    values.appSettings = keepDeviceBoundAppSettings(payload.appSettings, Object(store.get('appSettings')))
  for (const [key, value] of Object.entries(values)) {
    if (value === null) store.delete(key)
    else store.set(key, value)
  }
  if (payload.appSettings !== undefined) {
    // Read after the import, so these are the imported choices. One like '3-INBOX' gives way to
    // this installation's own, while one that names no account or folder is kept. The lists in
    // OWN_LISTS are put back in either case.
    const foreign = keysOf(CHOICES).filter(key => NAMES_OWN.test(String(store.get(key))))
    for (const key of [...keysOf(OWN_LISTS), ...foreign]) {
      // Without an own value the imported one is removed, since it would point to accounts of
      // another installation.
      if (own.get(key) !== undefined) store.set(key, own.get(key))
      else if (store.has(key)) store.delete(key)
    }
    applyLanguage(store.get('appSettings.language'))
    updateLogLevel()
    broadcastAppSettings()
  }
  // Names the top-level keys that were in the file, including those whose null deleted the value.
  return { success: true, applied: Object.keys(values) }
}

/** Whether the first run is over and whether the database is encrypted belong to this installation. */
function keepDeviceBoundAppSettings(imported: Settings | null, current: Settings): Settings | null {
  const { hasCompletedFirstRun } = current
  // Object() turns a missing security section into an empty object, which can be taken apart
  // without an error.
  const { databaseEncryption } = Object(current.security)
  // Null would delete all app settings, which is right only while there is nothing to keep.
  // Otherwise an import of null leaves an object with just the kept values.
  if (!imported && hasCompletedFirstRun === undefined && databaseEncryption === undefined) return null
  // What is undefined is not written.
  const kept: Settings = { ...imported, hasCompletedFirstRun }
  // The own value replaces an imported one even when it is undefined, so a file cannot bring in a
  // state of encryption that this database does not have.
  if (isRecord(kept.security)) kept.security = { ...kept.security, databaseEncryption }
  else if (databaseEncryption !== undefined) kept.security = { databaseEncryption }
  return kept
}
