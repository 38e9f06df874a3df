import type { ImapFlow, ListOptions, ListResponse } from 'imapflow'
import { specialUse as detectRole, flags as ROLE_ATTRIBUTES } from 'imapflow/lib/special-use.js'
import { learnNamespaces, ownerOfFolder } from '#main/connections/namespaces.ts'
import { leaseImapClient, releaseImapClient } from '#main/connections/useImapflow.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { partition } from '../mails/mailPlaces.ts'
import { folderRoleOf, MAPPABLE_FOLDER_ROLES } from './MailboxDAO.ts'

type Entry = Pick<ListResponse, 'path' | 'name' | 'delimiter' | 'flags' | 'specialUse' | 'specialUseSource'>

interface RoleMove {
  role: string
  from: string
  to: string
}

/** The lower the surer. */
const NAME_SOURCE_ORDER = { name: 0, 'name-guess': 1 }

const loggedMoves = new Set<string>()

/** The one way to list a server's folders, so that everybody sees the same roles. Selects no folder. */
export async function listMailboxes(client: ImapFlow, options?: ListOptions): Promise<ListResponse[]> {
  await learnNamespaces(client)
  const entries = await client.list(options)
  if (client.capabilities.has('X-GM-EXT-1')) return withoutGuessedArchive(entries)
  const eligible = withoutMisplacedRoles(client, entries)
  for (const { role, from, to } of preferShallowestNamedRoles(eligible)) {
    const key = JSON.stringify([role, from, to])
    if (!loggedMoves.has(key))
      console.info(`[sync] folder role ${role} goes to ${maskName(to)} instead of ${maskName(from)}`)
    loggedMoves.add(key)
  }
  return entries.filter(({ path }) => ownerOfFolder(client, path))
}

/**
 * Gmail archives into All Mail. A label of the user that is called "Archive", at whatever depth, is no archive folder,
 * or every archived mail would get it. Changes the entries in place.
 */
function withoutGuessedArchive(entries: ListResponse[]): ListResponse[] {
  const guessed = entries.find(
    ({ specialUse, specialUseSource }) => specialUse === '\\Archive' && specialUseSource === 'name',
  )
  delete guessed?.specialUse
  delete guessed?.specialUseSource
  return entries
}

/**
 * The client gives each role to one folder, wherever it lies: the user's mail would go to the Archive or Trash of another
 * user, or into an Archive that other programs have put into the trash, as they do with deleted folders. Changes the
 * entries in place; returns those that may have a role.
 */
function withoutMisplacedRoles(client: ImapFlow, entries: ListResponse[]): ListResponse[] {
  const [others, own] = partition(entries, ({ path }) => ownerOfFolder(client, path) !== 'user')
  passRolesOn(others, own)
  const trash = own.find(({ specialUse }) => specialUse === '\\Trash')
  const [deleted, kept] = partition(own, ({ path }) =>
    Boolean(trash?.delimiter && path.startsWith(trash.path + trash.delimiter)),
  )
  passRolesOn(
    deleted.filter(({ specialUseSource }) => specialUseSource === 'name'),
    kept,
  )
  return kept
}

function passRolesOn(from: ListResponse[], heirs: ListResponse[]): void {
  for (const entry of from) {
    const { specialUse: role } = entry
    if (!role || !MAPPABLE_FOLDER_ROLES.some(mappable => mappable === folderRoleOf(role))) continue
    delete entry.specialUse
    delete entry.specialUseSource
    const marked = heirs.find(({ specialUse, flags }) => !specialUse && flags.has(role))
    const heir = marked ?? heirs.find(entry => nameCandidate(entry)?.role === role)
    if (heir) Object.assign(heir, { specialUse: role, specialUseSource: marked ? 'extension' : 'name' })
  }
}

/** A listing over the account's pooled connection; null when there is none or the server did not answer. */
export async function listMailboxesForAccount(accountId: number): Promise<ListResponse[] | null> {
  const client = await leaseImapClient(accountId)
  try {
    return client && (await listMailboxes(client))
  } catch (error) {
    console.warn(`listMailboxesForAccount: LIST failed for account ${accountId}:`, error)
    return null
  } finally {
    releaseImapClient(accountId, client)
  }
}

/**
 * A role taken from a name is a guess, and the client may give it to "Projects/Archive" although there is an
 * "Archive". Each such role goes to the shallowest folder that is named for it. Changes the entries in place.
 */
export function preferShallowestNamedRoles(entries: Entry[]): RoleMove[] {
  const candidates = entries.flatMap(entry => {
    const candidate = nameCandidate(entry)
    return candidate
      ? [{ entry, ...candidate, depth: entry.delimiter ? entry.path.split(entry.delimiter).length : 1 }]
      : []
  })
  const moves: RoleMove[] = []
  for (const [role, rivals] of Map.groupBy(candidates, ({ role }) => role)) {
    const holder = entries.find(entry => entry.specialUse === role)
    if (holder?.specialUseSource !== 'name') continue
    const { entry: best } = rivals.toSorted(
      (a, b) =>
        a.depth - b.depth ||
        NAME_SOURCE_ORDER[a.source] - NAME_SOURCE_ORDER[b.source] ||
        a.entry.path.localeCompare(b.entry.path),
    )[0]!
    if (best === holder) continue
    delete holder.specialUse
    delete holder.specialUseSource
    Object.assign(best, { specialUse: role, specialUseSource: 'name' })
    moves.push({ role, from: holder.path, to: best.path })
  }
  return moves
}

/** The role that a folder's name gives it, unless the server says that it is something else. */
function nameCandidate(entry: Entry): { role: string; source: keyof typeof NAME_SOURCE_ORDER } | null {
  if (!entry.path || !entry.name || entry.path.toUpperCase() === 'INBOX') return null
  const attributes = new Set([...(entry.flags ?? [])].map(flag => flag.toLowerCase()))
  if (attributes.has('\\noselect') || attributes.has('\\nonexistent')) return null
  const { flag: role, source } = detectRole(false, { flags: attributes, name: entry.name })
  if (!role || (source !== 'name' && source !== 'name-guess')) return null
  const isMarkedOtherwise = ROLE_ATTRIBUTES.some(
    other => other !== role && attributes.has(other.toLowerCase()),
  )
  return isMarkedOtherwise || (entry.specialUse && entry.specialUse !== role) ? null : { role, source }
}
