import { existsSync, lstatSync } from 'node:fs'
import { join } from 'node:path'
import type { ProfileDataState } from '../shared/clients.ts'
import {
  isDirectory,
  isRefusal,
  isSqliteFile,
  namesIn,
  newestVersionFolder,
  orElse,
  probeFileAccess,
  statOf,
  textOf,
} from './fileProbes.ts'
import type { ProfileCandidate } from './linuxPrograms.ts'
import {
  asDefault,
  type FoundProfile,
  importable,
  newest,
  type Places,
  profileAt,
  withDefault,
} from './places.ts'
import { outlookProfileKeys } from './WindowsRegistry.ts'

const DEFAULT_NAME = 'Default Profile'
const AIRMAIL_BUNDLE = 'it.bloop.airmail2'

const holdsAny = (folder: string, ...names: string[]) => names.some(name => existsSync(join(folder, name)))
const onlyProfile = (path: string, state: ProfileDataState, datedBy?: string) => [
  asDefault(profileAt(DEFAULT_NAME, path, state, datedBy)),
]

/** It is the attempt to open a protected file that makes macOS list the app under Full Disk Access. */
const hasContent = (file: string) => probeFileAccess(file) === 'readable' && Boolean(statOf(file)?.size)

export function findAppleMailProfiles({ library }: Places): FoundProfile[] {
  if (!holdsAny('/', 'Applications/Mail.app', 'System/Applications/Mail.app')) return []
  const root = join(library, 'Mail')
  if (!existsSync(root)) return onlyProfile(root, 'no-data')
  let latest: string | undefined
  try {
    latest = newestVersionFolder(root)
  } catch (error) {
    return isRefusal(error) ? onlyProfile(root, 'permission-required') : []
  }
  if (!latest) return onlyProfile(root, 'no-data')
  const data = join(latest, 'MailData')
  if (!existsSync(data)) return []

  const accounts = join(data, 'Accounts.plist')
  if (existsSync(accounts))
    return onlyProfile(data, hasContent(accounts) ? 'ready' : 'permission-required', accounts)
  const preferences = join(library, 'Containers/com.apple.mail/Data/Library/Preferences')
  if (hasContent(join(preferences, 'com.apple.mail.plist'))) return onlyProfile(preferences, 'ready')
  const systemStore = join(library, 'Accounts', 'Accounts4.sqlite')
  if (existsSync(systemStore))
    return [
      asDefault(
        profileAt(`${DEFAULT_NAME} (System Accounts)`, join(library, 'Accounts'), 'ready', systemStore),
      ),
    ]
  return onlyProfile(data, holdsAny(data, 'SyncedRules.plist', 'RulesV4.plist') ? 'rules-only' : 'no-data')
}

export const findOutlookProfiles = (places: Places) =>
  places.platform === 'darwin' ? outlookOnMac(places) : outlookOnWindows(places)

function outlookOnMac({ library, applicationSupport }: Places): FoundProfile[] {
  const group = join(library, 'Group Containers/UBF8T346G9.Office/Outlook/Outlook 15 Profiles')
  const profiles = namesIn(group).flatMap(name => {
    const folder = join(group, name)
    if (!isDirectory(folder) || !holdsAny(folder, 'Profile.sqlite', 'Data')) return []
    return name === 'Main Profile' ? onlyProfile(folder, 'ready') : profileAt(name, folder, 'ready')
  })
  const container = join(library, 'Containers/com.microsoft.Outlook')
  const inner = join(container, 'Data/Library/Application Support/Microsoft')
  if (existsSync(inner) && !profiles.some(({ name }) => name === 'New Outlook'))
    profiles.push({
      ...profileAt('New Outlook', inner, outlookMacProfileState(inner), container),
      isDefault: profiles.length === 0,
    })
  const legacy = join(applicationSupport, 'Microsoft/Outlook')
  if (profiles.length > 0 || !existsSync(legacy)) return profiles
  return [asDefault(profileAt('Legacy Outlook', legacy, outlookMacProfileState(legacy)))]
}

function outlookMacProfileState(folder: string): ProfileDataState {
  if (holdsAny(folder, 'ProfilePreferences.plist', 'Data/Outlook.sqlite')) return 'ready'
  return holdsAny(folder, 'Data/Signatures', 'Data/Categories') ? 'rules-only' : 'no-data'
}

/** The accounts are in the registry; the folder only gives the profile a path. */
function outlookOnWindows({ localAppData }: Places): FoundProfile[] {
  const packages = join(localAppData, 'Packages')
  const folder = [
    join(localAppData, 'Microsoft', 'Outlook'),
    ...namesIn(packages)
      .filter(name => /^Microsoft\.(OutlookForWindows|Office\.Outlook)_/.test(name))
      .map(name => join(packages, name, 'LocalState')),
    join(localAppData, 'Microsoft', 'Office', 'Outlook'),
  ].find(path => existsSync(path))
  return folder ? onlyProfile(folder, outlookProfileKeys().length > 0 ? 'ready' : 'no-data') : []
}

export function findEmClientProfiles({ platform, applicationSupport, appData }: Places): FoundProfile[] {
  const folder = join(platform === 'darwin' ? applicationSupport : appData, 'eM Client')
  if (!existsSync(folder)) return []
  const accounts = join(folder, 'accounts.dat')
  return isSqliteFile(accounts) ? onlyProfile(folder, 'ready', accounts) : onlyProfile(folder, 'no-data')
}

export function findMailbirdProfiles({ platform, home, library, localAppData }: Places): FoundProfile[] {
  const inner = (folder: string, name: string) => (holdsAny(folder, name) ? join(folder, name) : folder)
  if (platform === 'win32') {
    const folder = join(localAppData, 'Mailbird')
    return existsSync(folder) ? onlyProfile(folder, mailbirdProfileState(folder), inner(folder, 'Store')) : []
  }
  const profiles = [
    { name: 'Mailbird (Standalone)', path: home },
    {
      name: 'Mailbird (App Store)',
      path: join(library, 'Containers/com.getmailbird.mailbird.appstore/Data'),
    },
  ].flatMap(({ name, path }) => {
    const folder = inner(join(path, '.local/share/MailbirdNext'), 'Release')
    return existsSync(folder) ? profileAt(name, folder, mailbirdProfileState(folder)) : []
  })
  return withDefault(profiles, profiles[0])
}

function mailbirdProfileState(folder: string): ProfileDataState {
  const files = ['Store/Store.db', 'settings.json', 'config.json', 'accounts.json', 'Store/settings.json']
  return holdsAny(folder, ...files) ? 'ready' : 'no-data'
}

function databaseProfiles(candidates: ProfileCandidate[], database: string): FoundProfile[] {
  const profiles = candidates.flatMap(({ name, path }) => {
    const file = join(path, database)
    const access = probeFileAccess(file)
    if (access === 'missing') return []
    if (access === 'denied') return profileAt(name, path, 'permission-required', file)
    return profileAt(name, path, isSqliteFile(file) ? 'ready' : 'no-data', file)
  })
  return withDefault(profiles, newest(importable(profiles)))
}

export function findSparkProfiles({ library }: Places): FoundProfile[] {
  const desktop = 'Application Support/Spark Desktop/core-data'
  const candidates = [
    { name: 'Spark Desktop', path: join(library, desktop) },
    {
      name: 'Spark Desktop (App Store)',
      path: join(library, 'Containers/com.readdle.SparkDesktop.appstore/Data/Library', desktop),
    },
    {
      name: 'Spark Classic',
      path: join(library, 'Group Containers/3L68KQB4HG.group.com.readdle.smartemail/databases'),
    },
  ]
  return databaseProfiles(candidates, 'messages.sqlite')
}

export function findAirmailProfiles({ library }: Places): FoundProfile[] {
  const root = join(library, 'Group Containers/2E337YPCZY.airmail/Library/Application Support')
  const further = namesIn(root).filter(
    name => name !== AIRMAIL_BUNDLE && orElse(() => lstatSync(join(root, name)).isDirectory(), false),
  )
  const candidates = [AIRMAIL_BUNDLE, ...further].map(bundle => ({
    name: bundle === AIRMAIL_BUNDLE ? 'Airmail' : `Airmail (${bundle})`,
    path: join(root, bundle, 'Airmail'),
  }))
  return databaseProfiles(candidates, 'General/Accounts.db')
}

export function findMailMateProfiles({ applicationSupport }: Places): FoundProfile[] {
  const folder = join(applicationSupport, 'MailMate')
  const sources = join(folder, 'Sources.plist')
  const access = probeFileAccess(sources)
  if (access === 'denied') return [profileAt('MailMate', folder, 'permission-required', sources)]
  const profile = (state: ProfileDataState) =>
    profileAt('MailMate', folder, state, access === 'missing' ? folder : sources)
  const names = (file: string, key: string) => textOf(join(folder, file)).includes(key)
  if (names('Sources.plist', 'serverURL')) return [asDefault(profile('ready'))]
  if (
    names('Signatures.plist', 'uuid') ||
    names('Tags.plist', 'displayName') ||
    names('Mailboxes.plist', 'rules')
  )
    return [asDefault(profile('rules-only'))]
  return existsSync(folder) ? [profile('no-data')] : []
}
