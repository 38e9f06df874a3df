import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { ProfileDataState } from '../shared/clients.ts'
import { isDirectory, listDirectory, probeFileAccess, textOf } from './fileProbes.ts'
import { type FoundProfile, importable, type Places, profileAt, withDefault } from './places.ts'

export interface ProfileCandidate {
  name: string
  path: string
}

export function linuxConfigCandidates(
  places: Places,
  folder: string,
  name: string,
  applicationId: string,
): ProfileCandidate[] {
  return [
    { name, path: join(places.xdgConfig, folder) },
    { name: `${name} (Flatpak)`, path: join(places.flatpak, applicationId, 'config', folder) },
  ]
}

export function distinctFolders(candidates: ProfileCandidate[]): ProfileCandidate[] {
  return candidates
    .map(({ name, path }) => ({ name, path: resolve(path) }))
    .filter(
      ({ path }, index, all) => all.findIndex(other => other.path === path) === index && isDirectory(path),
    )
}

function linuxProfiles(
  candidates: ProfileCandidate[],
  stateOf: (folder: string) => ProfileDataState,
): FoundProfile[] {
  const profiles = distinctFolders(candidates).map(({ name, path }) => profileAt(name, path, stateOf(path)))
  return withDefault(profiles, importable(profiles)[0])
}

const hasLine = (file: string, line: RegExp) => line.test(textOf(file))

export const findEvolutionProfiles = (places: Places) =>
  linuxProfiles(linuxConfigCandidates(places, 'evolution', 'Evolution', 'org.gnome.Evolution'), folder => {
    const names = listDirectory(join(folder, 'sources'))
    if (names === 'denied') return 'permission-required'
    const sources = names.filter(name => name.endsWith('.source')).map(name => join(folder, 'sources', name))
    if (sources.some(file => hasLine(file, /^BackendName=(imapx|imap|pop)[ \t]*$/m))) return 'ready'
    const hasSignature = sources.some(file => textOf(file).includes('[Mail Signature]'))
    return hasSignature || textOf(join(folder, 'mail', 'filters.xml')).includes('<rule')
      ? 'rules-only'
      : 'no-data'
  })

/** Older versions wrote 3 for IMAP, which newer ones write for a mailbox on this computer. */
const isFormerClawsImap = (accounts: string) =>
  /^protocol=3[ \t]*$/m.test(accounts) &&
  /^receive_server=\S/m.test(accounts) &&
  !/^config_version=([2-9]|\d\d)/m.test(accounts)

export function findClawsMailProfiles({ home, flatpak }: Places): FoundProfile[] {
  const candidates = [
    { name: 'Claws Mail', path: join(home, '.claws-mail') },
    { name: 'Claws Mail (Flatpak)', path: join(flatpak, 'org.claws_mail.Claws-Mail', '.claws-mail') },
  ]
  return linuxProfiles(candidates, folder => {
    const accounts = join(folder, 'accountrc')
    if (probeFileAccess(accounts) === 'denied') return 'permission-required'
    if (hasLine(accounts, /^protocol=[01][ \t]*$/m) || isFormerClawsImap(textOf(accounts))) return 'ready'
    const hasRules = textOf(join(folder, 'matcherrc')).includes('rulename')
    return hasRules || hasLine(join(folder, 'tagsrc'), /^\d+\t./m) ? 'rules-only' : 'no-data'
  })
}

export const findGearyProfiles = (places: Places) =>
  linuxProfiles(linuxConfigCandidates(places, 'geary', 'Geary', 'org.gnome.Geary'), folder => {
    const names = listDirectory(folder)
    if (names === 'denied') return 'permission-required'
    const isAccount = (name: string) =>
      /^(account_\d+$|goa_)/.test(name) &&
      textOf(join(folder, name, 'geary.ini')).includes('sender_mailboxes=')
    return names.some(isAccount) ? 'ready' : 'no-data'
  })

/** KMail's files lie among the desktop's settings, and the identities are there also where it never ran. */
export const findKMailProfiles = (places: Places) =>
  linuxProfiles(linuxConfigCandidates(places, '', 'KMail', 'org.kde.kmail2'), folder => {
    const names = listDirectory(folder)
    if (names === 'denied') return 'permission-required'
    const isAccount = (name: string) =>
      /^akonadi_(imap|pop3)_resource_\d+rc$/.test(name) &&
      hasLine(join(folder, name), /^(ImapServer|host)=\S/m)
    if (names.some(isAccount)) return 'ready'
    const hasRules = textOf(join(folder, 'akonadi_mailfilter_agentrc')).includes('[Filter #')
    const hasSignature = hasLine(join(folder, 'emailidentities'), /^Signature Enabled=true[ \t]*$/m)
    return hasRules || hasSignature ? 'rules-only' : 'no-data'
  }).filter(({ dataState, path }) => dataState !== 'no-data' || existsSync(join(path, 'kmail2rc')))
