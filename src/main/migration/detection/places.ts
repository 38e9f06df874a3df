import { homedir } from 'node:os'
import { join } from 'node:path'
import { type DetectedProfile, isImportableState, type ProfileDataState } from '../shared/clients.ts'
import { statOf } from './fileProbes.ts'

/** Stands in for the running system, so that the rules of every system can be tried on any. */
export interface DetectorSettings {
  platform?: string
  home?: string
  env?: Record<string, string | undefined>
}

export type Places = ReturnType<typeof placesOf>
export type FoundProfile = Omit<DetectedProfile, 'client'>

export function placesOf({
  platform = process.platform,
  home = homedir(),
  env = process.env,
}: DetectorSettings) {
  return {
    platform,
    home,
    library: join(home, 'Library'),
    applicationSupport: join(home, 'Library', 'Application Support'),
    appData: env.APPDATA || join(home, 'AppData', 'Roaming'),
    localAppData: env.LOCALAPPDATA || join(home, 'AppData', 'Local'),
    xdgConfig: env.XDG_CONFIG_HOME || join(home, '.config'),
    flatpak: join(home, '.var', 'app'),
  }
}

export function profileAt(
  name: string,
  path: string,
  dataState: ProfileDataState,
  datedBy = path,
): FoundProfile {
  return { name, path, dataState, isDefault: false, lastModified: statOf(datedBy)?.mtime }
}

export const asDefault = (profile: FoundProfile): FoundProfile => ({ ...profile, isDefault: true })

export const importable = (profiles: FoundProfile[]) =>
  profiles.filter(({ dataState }) => isImportableState(dataState))

export const modifiedAt = (profile: Pick<FoundProfile, 'lastModified'>) =>
  profile.lastModified?.getTime() || 0

/** The first of several that are equally new. */
export const newest = (profiles: FoundProfile[]) =>
  profiles.toSorted((a, b) => modifiedAt(b) - modifiedAt(a))[0]

export const withDefault = (profiles: FoundProfile[], chosen: FoundProfile | undefined) =>
  profiles.map(profile => (profile === chosen ? asDefault(profile) : profile))
