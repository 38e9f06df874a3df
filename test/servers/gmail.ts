import { once } from 'node:events'
import { createRequire } from 'node:module'
import type { AddressInfo, Server, Socket } from 'node:net'
import { actOnLabels, type LabelServer, OWN_LABELS } from './gmailLabelFolders.ts'

export const ALL_MAIL = '[Gmail]/All Mail'

interface Message {
  raw: string
  flags: string[]
  MODSEQ: number
  'X-GM-MSGID': string
  'X-GM-LABELS': string[]
}

/** What is used of the library, which has no types. */
interface StandIn extends LabelServer {
  server: Server
  fetchHandlers: Record<string, (connection: unknown, message: Message) => unknown>
  registerCapability(name: string): void
}

interface Gmail {
  /** For `addAccount({ own })`. */
  login: { port: number; user: string; password: string; provider: 'gmail' }
  /**
   * Lists one message in All Mail and in `path`, an archived one in All Mail alone; returns how to change its labels as the
   * web site would.
   */
  deliver(
    raw: string,
    labels?: string[],
    path?: string,
    receivedAt?: Date,
  ): { setLabels(labels: string[]): void }
  stop(): Promise<void>
}

/** An IMAP server with Gmail's folders, ids and labels. Without `labelFolders` a label moves no mail by itself. */
export async function startGmail({ labelFolders = false } = {}): Promise<Gmail> {
  const [user, password] = ['alice@gmail.com', 'secret']
  const roles = {
    'All Mail': 'All',
    Drafts: 'Drafts',
    Important: 'Important',
    'Sent Mail': 'Sent',
    Spam: 'Junk',
    Starred: 'Flagged',
    Trash: 'Trash',
  }
  const system = Object.fromEntries(
    Object.entries(roles).map(([name, role]) => [name, { 'special-use': `\\${role}` }]),
  )
  const standIn: StandIn = createRequire(import.meta.url)('hoodiecrow-imap')({
    plugins: [
      'ID',
      'ENABLE',
      'CONDSTORE',
      'NAMESPACE',
      'IDLE',
      'LITERALPLUS',
      'UNSELECT',
      'SPECIAL-USE',
      'UIDPLUS',
      'MOVE',
      'X-GM-EXT-1',
    ],
    users: { [user]: { password } },
    storage: {
      INBOX: {},
      '': { separator: '/', folders: { Work: {}, '[Gmail]': { flags: ['\\Noselect'], folders: system } } },
    },
  })
  standIn.registerCapability('X-GM-EXT-1')
  for (const [index, folder] of Object.values(standIn.folderCache).entries()) folder.uidvalidity = index + 1
  // The library does not say what it has enabled.
  const enable = standIn.getCommandHandler('ENABLE')
  standIn.setCommandHandler('ENABLE', (session, command, data, done) => {
    const names = command.attributes.map(({ value }) => ({ type: 'ATOM', value }))
    session.send({ tag: '*', command: 'ENABLED', attributes: names }, 'ENABLED', command)
    enable(session, command, data, done)
  })
  // There the library sends the unchanged messages, too.
  const fetch = standIn.getCommandHandler('UID FETCH')
  standIn.setCommandHandler('UID FETCH', (session, command, data, done) => {
    const [wanted, , condition] = command.attributes
    const since = Number(Array.isArray(condition) ? condition[1]?.value : 0)
    if (since > 0 && wanted?.value === '1:*') {
      const changed = session.selectedMailbox.messages.filter(({ MODSEQ }) => MODSEQ > since)
      wanted.value = changed.map(({ uid }) => uid).join() || '4294967295'
    }
    fetch(session, command, data, done)
  })
  // Its timer for an idling connection outlives that, and would keep the test's process alive.
  const idle = standIn.getCommandHandler('IDLE')
  const idling = new Set<Parameters<typeof idle>[0]>()
  standIn.setCommandHandler('IDLE', (session, ...rest) => {
    idling.add(session)
    idle(session, ...rest)
  })
  standIn.fetchHandlers['X-GM-THRID'] = (_, message) => ({ type: 'ATOM', value: message['X-GM-MSGID'] })
  if (labelFolders) actOnLabels(standIn, ALL_MAIL)
  const sockets = new Set<Socket>()
  standIn.server.on('connection', socket => sockets.add(socket))
  await once(standIn.server.listen(0, '127.0.0.1'), 'listening')

  return {
    login: { port: (standIn.server.address() as AddressInfo).port, user, password, provider: 'gmail' },
    deliver(raw, labels = [], path = 'INBOX', receivedAt = new Date()) {
      const folders = [...new Set([ALL_MAIL, path])]
      const flags = OWN_LABELS[path] === '\\Draft' ? ['\\Draft'] : []
      const copies = folders.map(folder => standIn.appendMessage(folder, flags, receivedAt, raw).message)
      const setLabels = (names: string[]) => {
        for (const [index, copy] of copies.entries()) {
          copy.MODSEQ = ++standIn.folderCache[folders[index]!]!.HIGHESTMODSEQ
          copy['X-GM-MSGID'] = copies[0]!['X-GM-MSGID']
          copy['X-GM-LABELS'] = [OWN_LABELS[path] ?? [], names].flat()
        }
      }
      setLabels(labels)
      return { setLabels }
    },
    async stop() {
      for (const session of idling) if (session.inputHandler) session.inputHandler('DONE')
      for (const socket of sockets) socket.destroy()
      await once(standIn.server.close(), 'close')
    },
  }
}
