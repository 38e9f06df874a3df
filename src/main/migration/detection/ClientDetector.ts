// Finds the other mail programs' profiles. It only looks, and keeps nothing between calls.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import {
  CLIENT_PLATFORM_SUPPORT,
  type ClientDetectionResult,
  type ClientId,
  isClientId,
} from '../shared/clients.ts'
import { namesIn } from './fileProbes.ts'
import {
  distinctFolders,
  findClawsMailProfiles,
  findEvolutionProfiles,
  findGearyProfiles,
  findKMailProfiles,
  linuxConfigCandidates,
} from './linuxPrograms.ts'
import {
  findAirmailProfiles,
  findAppleMailProfiles,
  findEmClientProfiles,
  findMailbirdProfiles,
  findMailMateProfiles,
  findOutlookProfiles,
  findSparkProfiles,
} from './macAndWindowsPrograms.ts'
import {
  type DetectorSettings,
  type FoundProfile,
  importable,
  type Places,
  placesOf,
  profileAt,
  withDefault,
} from './places.ts'
import { findProfilesIniProfiles } from './ThunderbirdProfilesIni.ts'

/** Betterbird shares Thunderbird's profiles, except inside its own sandbox. */
const THUNDERBIRD_FLATPAKS = [
  'org.mozilla.Thunderbird',
  'org.mozilla.thunderbird',
  'org.mozilla.thunderbird_esr',
  'eu.betterbird.Betterbird',
]

/** In the order in which the programs are reported. */
const FINDERS: Record<ClientId, (places: Places) => FoundProfile[]> = {
  thunderbird: places => findProfilesIniProfiles('thunderbird', thunderbirdRoots(places)),
  'apple-mail': findAppleMailProfiles,
  outlook: findOutlookProfiles,
  'em-client': findEmClientProfiles,
  mailbird: findMailbirdProfiles,
  mailspring: findMailspringProfiles,
  evolution: findEvolutionProfiles,
  'claws-mail': findClawsMailProfiles,
  geary: findGearyProfiles,
  kmail: findKMailProfiles,
  spark: findSparkProfiles,
  airmail: findAirmailProfiles,
  mailmate: findMailMateProfiles,
  postbox: places =>
    findProfilesIniProfiles(
      'postbox',
      ['PostboxApp', 'Postbox'].map(name => join(dataFolder(places), name)),
    ),
  // SeaMonkey's profiles also serve its browser.
  seamonkey: places =>
    findProfilesIniProfiles('seamonkey', [seaMonkeyRoot(places)], { requiresMailAccounts: true }),
}

export function detectAllClients(settings?: DetectorSettings): ClientDetectionResult[] {
  return (Object.keys(FINDERS) as ClientId[]).map(client => detectClient(client, settings))
}

/** Throws for an unknown program, never because of the disk. */
export function detectClient(client: ClientId, settings: DetectorSettings = {}): ClientDetectionResult {
  if (!isClientId(client)) throw new Error(`Unknown migration client: ${client}`)
  const places = placesOf(settings)
  const runsHere = CLIENT_PLATFORM_SUPPORT[client].some(platform => platform === places.platform)
  const profiles = runsHere ? FINDERS[client](places).map(profile => ({ client, ...profile })) : []
  return {
    client,
    detected: profiles.length > 0,
    importable: importable(profiles).length > 0,
    permissionBlocked: profiles.some(({ dataState }) => dataState === 'permission-required'),
    profileCount: profiles.length,
    profiles,
  }
}

const dataFolder = (places: Places) =>
  places.platform === 'darwin' ? places.applicationSupport : places.appData

function thunderbirdRoots({
  platform,
  home,
  library,
  appData,
  localAppData,
  xdgConfig,
  flatpak,
}: Places): string[] {
  if (platform === 'darwin') return [join(library, 'Thunderbird')]
  if (platform === 'win32') {
    const packages = join(localAppData, 'Packages')
    const fromStore = namesIn(packages).filter(name => name.startsWith('MozillaThunderbird'))
    return [appData, ...fromStore.map(name => join(packages, name, 'LocalCache', 'Roaming'))].map(folder =>
      join(folder, 'Thunderbird'),
    )
  }
  return [
    join(home, '.thunderbird'),
    join(xdgConfig, 'thunderbird'),
    join(home, 'snap/thunderbird/common/.thunderbird'),
    ...['.thunderbird', 'config/thunderbird'].flatMap(folder =>
      THUNDERBIRD_FLATPAKS.map(id => join(flatpak, id, folder)),
    ),
  ]
}

function seaMonkeyRoot({ platform, home, applicationSupport, appData }: Places): string {
  if (platform === 'darwin') return join(applicationSupport, 'SeaMonkey')
  return platform === 'win32' ? join(appData, 'Mozilla', 'SeaMonkey') : join(home, '.mozilla', 'seamonkey')
}

function findMailspringProfiles(places: Places): FoundProfile[] {
  const candidates =
    places.platform === 'linux'
      ? linuxConfigCandidates(places, 'Mailspring', 'Mailspring', 'com.getmailspring.Mailspring').map(
          (candidate, index) => (index === 0 ? { ...candidate, name: 'Mailspring (Native)' } : candidate),
        )
      : [{ name: 'Default Profile', path: join(dataFolder(places), 'Mailspring') }]
  const profiles = distinctFolders(candidates).flatMap(({ name, path }) => {
    const config = join(path, 'config.json')
    return existsSync(config) ? profileAt(name, path, 'ready', config) : []
  })
  return withDefault(profiles, profiles[0])
}
