import type { ImapFlow } from 'imapflow'
import { hasImapCapability, isMailboxSelected } from '#main/connections/imapMailbox.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { ownPrefixOf } from '#main/connections/namespaces.ts'
import { withOwnClient } from '#main/connections/useImapflow.ts'

/**
 * Drafts use a connection of their own, so that a large upload holds up no sync.
 * Null, without the work, when there is no connection to be had.
 */
export async function withDraftClient<T>(
  accountId: number,
  work: (client: ImapFlow) => Promise<T>,
): Promise<T | null> {
  return networkMonitor.isOnline ? withOwnClient(accountId, work, () => null) : null
}

export async function selectFolder(client: ImapFlow, path: string): Promise<void> {
  if (!isMailboxSelected(client, path)) await client.mailboxOpen(path)
}

/** The part of the IMAP client that its types leave out. */
interface RawCommands {
  exec(command: string, attributes: unknown[]): Promise<{ next(): void }>
}

/** With the role where the server takes one, so that other programs use the folder too. The client must not be idling. */
export async function createDraftsFolder(client: ImapFlow, path: string): Promise<void> {
  const raw = client as unknown as RawCommands
  // The client's own command knows how to encode any name, but it cannot ask for a role.
  const needsEncoding = /[^\w ]/.test(path) || ownPrefixOf(client) !== ''
  if (hasImapCapability(client, 'CREATE-SPECIAL-USE') && !needsEncoding) {
    const atom = (value: string) => ({ type: 'ATOM', value })
    const created = await raw
      .exec('CREATE', [atom(path), [atom('USE'), [atom('\\Drafts')]]])
      .catch(() => null)
    if (created) {
      created.next()
      await client.mailboxSubscribe(path)
      return
    }
  }
  await client.mailboxCreate(path)
}
