import type { ImapFlow } from 'imapflow'

type Command = (client: ImapFlow, ...args: unknown[]) => Promise<unknown>

/**
 * The CLOSE command removes every message of the folder that is marked as deleted, whoever marked
 * it. The client sends it by itself, before it renames the selected folder on a server without
 * UNSELECT; here the folder is then opened for reading only, from which CLOSE removes nothing.
 */
export function closeWithoutExpunging(client: ImapFlow): void {
  const internals = client as unknown as { commands: Map<string, Command> }
  const close = internals.commands.get('CLOSE')!
  // The client shares its commands with all others.
  internals.commands = new Map(internals.commands).set('CLOSE', async () => {
    const { mailbox, capabilities } = client
    if (mailbox && !mailbox.readOnly && !capabilities.has('UNSELECT')) {
      await client.mailboxOpen(mailbox.path, { readOnly: true })
    }
    return close(client, { unselect: true })
  })
}
