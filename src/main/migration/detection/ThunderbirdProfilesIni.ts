import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { ClientId } from '../shared/clients.ts'
import { readBoundedText, statOf, textOf } from './fileProbes.ts'
import { type FoundProfile, newest, profileAt, withDefault } from './places.ts'

interface ProfilesIniEntry {
  name: string
  path: string
  installDefault: boolean
  legacyDefault: boolean
}

function readSections(text: string) {
  const sections: { name: string; values: Map<string, string> }[] = []
  for (const line of text.split('\n').map(raw => raw.trim())) {
    if (/^[;#]/.test(line)) continue
    const equals = line.indexOf('=')
    const values = sections.at(-1)?.values
    if (/^\[.+\]$/.test(line)) sections.push({ name: line.slice(1, -1).trim(), values: new Map() })
    else if (equals > 0 && values) {
      const key = line.slice(0, equals).trim()
      if (!values.has(key)) values.set(key, line.slice(equals + 1).trim())
    }
  }
  return sections
}

function parseThunderbirdProfilesIni(text: string, folder: string): ProfilesIniEntry[] {
  const sections = readSections(text)
  const named = (pattern: RegExp) =>
    sections.filter(({ name }) => pattern.test(name)).map(({ values }) => values)
  const installDefaults = new Set(named(/^Install[\da-fA-F]+$/).map(values => values.get('Default')))
  return named(/^Profile\d+$/).flatMap(values => {
    const [name, path] = [values.get('Name'), values.get('Path')]
    if (!name || !path) return []
    return {
      name,
      path: values.get('IsRelative') === '1' ? join(folder, path) : path,
      installDefault: installDefaults.has(path),
      legacyDefault: values.get('Default') === '1',
    }
  })
}

function prefsNameMailAccounts(prefs: string): boolean {
  return /user_pref\(\s*"mail\.accountmanager\.accounts"\s*,\s*"[^"]/.test(textOf(prefs))
}

/** The profiles that the profiles.ini files of these folders name, each once however it is reached. */
export function findProfilesIniProfiles(
  client: ClientId,
  roots: string[],
  { requiresMailAccounts = false } = {},
): FoundProfile[] {
  const entries = new Map<FoundProfile, ProfilesIniEntry>()
  const taken = new Set<string>()
  for (const root of roots) {
    const ini = join(root, 'profiles.ini')
    if (!existsSync(ini)) continue
    try {
      for (const entry of parseThunderbirdProfilesIni(readBoundedText(ini), root)) {
        const prefs = join(entry.path, 'prefs.js')
        const file = statOf(prefs)
        const identity = file?.ino ? `${file.dev}:${file.ino}` : entry.path
        if (!file || taken.has(identity) || (requiresMailAccounts && !prefsNameMailAccounts(prefs))) continue
        taken.add(identity)
        entries.set(profileAt(entry.name, entry.path, 'ready', prefs), entry)
      }
    } catch (error) {
      console.error(`Error reading ${client} profiles:`, error)
    }
  }
  // Newer versions leave "Default=1" on a profile that they no longer use. Of several installations, the one
  // used last has the newest prefs.js.
  const profiles = [...entries.keys()]
  const marked = (mark: 'installDefault' | 'legacyDefault') =>
    newest(profiles.filter(profile => entries.get(profile)![mark]))
  return withDefault(profiles, marked('installDefault') ?? marked('legacyDefault'))
}
