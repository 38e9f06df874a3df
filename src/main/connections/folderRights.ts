import type { ImapFlow } from 'imapflow'

/** The parts of the IMAP client that its types leave out. */
interface Internals {
  commands: Map<string, (client: ImapFlow) => Promise<unknown>>
  /** Its first argument is the folder, encoded as this server wants it. */
  currentSelectCommand: { arguments: [folder: unknown] } | false
  run(command: string): Promise<unknown>
  exec(
    command: string,
    attributes: unknown[],
    options: { untagged: Record<string, (answer: { attributes?: { value?: unknown }[] }) => Promise<void>> },
  ): Promise<{ next(): void }>
}

/** By connection and folder. */
const answers = new WeakMap<ImapFlow, Map<string, string | null>>()

/**
 * False in a shared folder whose mails the user may mark as deleted, but not remove: there a delete or a move between
 * servers is answered with OK, and the mails stay. No answer counts as true.
 */
export async function mayExpungeSelected(client: ImapFlow): Promise<boolean> {
  const rights = await rightsInSelected(client)
  return rights === null || includesExpunge(rights)
}

/** False in a shared folder that takes no mail from the user. No answer counts as true. */
export async function mayInsertIntoSelected(client: ImapFlow): Promise<boolean> {
  const rights = await rightsInSelected(client)
  return rights === null || rights.includes('i')
}

/** Asks once for each folder and connection. Null when the server does not tell. */
async function rightsInSelected(client: ImapFlow): Promise<string | null> {
  if (!client.mailbox || !client.capabilities?.has('ACL')) return null
  const { path } = client.mailbox
  const known = answers.get(client)?.get(path)
  if (known !== undefined) return known
  const internals = client as unknown as Internals
  // Only a command that the client knows by name ends its IDLE first.
  internals.commands = new Map(internals.commands).set('MYRIGHTS', askRights)
  const answer = await internals.run('MYRIGHTS')
  const rights = typeof answer === 'string' ? answer : null
  answers.set(client, new Map(answers.get(client)).set(path, rights))
  return rights
}

async function askRights(client: ImapFlow): Promise<unknown> {
  const internals = client as unknown as Internals
  if (!internals.currentSelectCommand) return
  let rights: unknown
  const hear = async ({ attributes }: { attributes?: { value?: unknown }[] }) => {
    rights = attributes?.[1]?.value
  }
  const [folder] = internals.currentSelectCommand.arguments
  const answer = await internals
    .exec('MYRIGHTS', [folder], { untagged: { MYRIGHTS: hear } })
    .catch(() => null)
  answer?.next()
  return rights
}

/** Servers before RFC 4314 have one right, "d", for marking and removing. */
function includesExpunge(rights: string): boolean {
  return rights.includes('e') || (!rights.includes('t') && rights.includes('d'))
}
