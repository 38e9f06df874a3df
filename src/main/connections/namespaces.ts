import iconv from 'iconv-lite'
import type { ImapFlow, NamespaceObject } from 'imapflow'

// Some servers keep the user's folders below a prefix such as "INBOX.", and those of other users and of everybody beside
// it. The client by itself puts the prefix before every path that lacks it, and so finds no folder of others. Here, only
// paths that lie in none of the server's namespaces get it.

type Command = (client: ImapFlow, ...args: unknown[]) => Promise<unknown>
/** The parts of the IMAP client that its types leave out. */
interface Internals {
  commands: Map<string, Command>
  run(command: string): Promise<unknown>
}

/** Which arguments of the client's commands are paths. */
const PATHS = Object.entries({
  SELECT: [0],
  STATUS: [0],
  CREATE: [0],
  RENAME: [0, 1],
  DELETE: [0],
  SUBSCRIBE: [0],
  UNSUBSCRIBE: [0],
  QUOTA: [0],
  APPEND: [0],
  COPY: [1],
  MOVE: [1],
})

/** What stands before the user's own folders, apart from the inbox; empty on most servers. */
export function ownPrefixOf({ namespaces }: ImapFlow): string {
  return namespaces?.personal[0]?.prefix ?? ''
}

/** Whose folder this is; null for one that the server's namespaces leave out. */
export function ownerOfFolder(client: ImapFlow, path: string): 'user' | 'others' | null {
  const { personal, other, shared } = client.namespaces ?? {}
  const isBelow = (group?: NamespaceObject[] | false) =>
    (group || []).some(({ prefix }) => prefix !== '' && path.startsWith(prefix))
  if (isBelow(other) || isBelow(shared)) return 'others'
  return ownPrefixOf(client) === '' || path.toUpperCase() === 'INBOX' || isBelow(personal) ? 'user' : null
}

/** Asks again where the server refused to name them when the connection was made. */
export async function learnNamespaces(client: ImapFlow): Promise<void> {
  if (!client.namespaces) await (client as unknown as Internals).run('NAMESPACE')
}

export function leavePathsToUs(client: ImapFlow): void {
  const internals = client as unknown as Internals
  // The client shares its commands with all others.
  const commands = new Map(internals.commands)
  const askNamespaces = commands.get('NAMESPACE')!
  commands.set('NAMESPACE', async () => {
    const answer = await askNamespaces(client)
    const { personal = [], other, shared } = client.namespaces ?? {}
    for (const namespace of [...personal, ...(other || []), ...(shared || [])])
      if (namespace.prefix.includes('&'))
        namespace.prefix = iconv.decode(Buffer.from(namespace.prefix), 'utf-7-imap')
    if (client.namespace) client.namespace = { ...client.namespace, prefix: '' }
    return answer
  })
  const fullPath = (path: unknown) =>
    typeof path === 'string' && !ownerOfFolder(client, path) ? ownPrefixOf(client) + path : path
  for (const [name, positions] of PATHS) {
    const command = commands.get(name)!
    commands.set(name, (_client, ...args) =>
      command(client, ...args.map((value, index) => (positions.includes(index) ? fullPath(value) : value))),
    )
  }
  internals.commands = commands
}
