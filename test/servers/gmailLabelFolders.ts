/*
 * Replaces command handlers of an IMAP server so that the folders and the label lists of messages
 * follow each other. One mail lies in several folders as separate objects with UIDs of their own,
 * tied together by X-GM-MSGID. LIST and SELECT first rebuild the label folders from the labels in
 * All Mail. Storing, expunging, appending, moving and copying run the server's own handler and
 * then carry the result to the other copies, while RENAME and DELETE are answered here entirely.
 */
import { isDeepStrictEqual } from 'node:util'

/** Makes the stand-in for Gmail treat labels as Gmail does: each is a folder, and a message is one wherever it shows. */

interface Message {
  uid?: number
  /**
   * The source text, by which a mail is recognised when a new copy does not yet have the id of the
   * others.
   */
  raw?: string
  MODSEQ: number
  flags: string[]
  'X-GM-MSGID': string
  'X-GM-LABELS': string[]
}

interface Folder {
  path: string
  uidnext: number
  uidvalidity: number
  /**
   * Raised before it is handed out: at 7, the next changed message gets 8 and the folder stands at
   * 8.
   */
  HIGHESTMODSEQ: number
  messages: Message[]
  flags: string[]
}

interface Command {
  tag: string
  attributes: { value: string }[]
}

interface Session {
  selectedMailbox: Folder
  /** Only while it idles. */
  inputHandler?: false | ((line: string) => void)
  send(response: object, description: string, command: Command): void
}

type Handler = (session: Session, command: Command, data: unknown, done: () => void) => void

export interface LabelServer {
  folderCache: Record<string, Folder>
  createMailbox(path: string): void
  appendMessage(
    folder: Folder | string,
    flags: string[],
    date: Date,
    raw: string,
    ...more: unknown[]
  ): { message: Message }
  deleteMailbox(path: string): void
  /** Tells the sessions that have the folder selected. */
  notify(response: object, folder: Folder): void
  getCommandHandler(name: string): Handler
  setCommandHandler(name: string, handler: Handler): void
}

const STARRED = '[Gmail]/Starred'

/** What Gmail calls the places that are no labels of the user. */
export const OWN_LABELS: Record<string, string> = {
  INBOX: '\\Inbox',
  '[Gmail]/Sent Mail': '\\Sent',
  '[Gmail]/Drafts': '\\Draft',
  [STARRED]: '\\Starred',
}

/**
 * Wraps the handlers that are set at the time of the call, so others for these commands have to be
 * in place before it. `allMail` must be the path of an existing folder.
 */
export function actOnLabels(server: LabelServer, allMail: string): void {
  const folders = () => Object.values(server.folderCache)
  const messages = () => folders().flatMap(folder => folder.messages)
  const labelOf = ({ path }: Folder) => OWN_LABELS[path] ?? path
  // True for Work, but also for Sent Mail, Drafts and Starred, whose labels start with a
  // backslash. INBOX is excluded by path, so its messages are not rebuilt from labels.
  const isLabel = (folder: Folder) => folder.path !== 'INBOX' && !labelOf(folder).startsWith('[Gmail]')
  const holdsAlone = ({ path }: Folder) => /\/(Trash|Spam)$/.test(path)
  const labelFolder = (name: string) =>
    folders().find(folder => isLabel(folder) && folder.path.toLowerCase() === name.toLowerCase())
  const answer = (session: Session, command: Command, status: string, value: string) =>
    session.send(
      { tag: command.tag, command: status, attributes: [{ type: 'TEXT', value }] },
      status,
      command,
    )

  const byId = ({ messages }: Folder) => new Map(messages.map(message => [message['X-GM-MSGID'], message]))

  function expunge(folder: Folder, message: Message): void {
    // EXPUNGE names the position before the removal, counted from 1: index 2 is announced as 3.
    // The message must be in the folder, since an index of -1 would remove the last one.
    const at = folder.messages.indexOf(message)
    folder.messages.splice(at, 1)
    server.notify({ tag: '*', attributes: [at + 1, { type: 'ATOM', value: 'EXPUNGE' }] }, folder)
  }

  function fillLabelFolders(): void {
    const all = server.folderCache[allMail]!.messages
    for (const label of all.flatMap(message => message['X-GM-LABELS'])) {
      // The folders are looked up anew for each label, so one that several messages carry gets a
      // single folder.
      if (!label.startsWith('\\') && !labelFolder(label)) server.createMailbox(label)
    }
    for (const folder of folders().filter(folder => isLabel(folder) || folder.path === STARRED)) {
      const carriers = all.filter(({ flags, 'X-GM-LABELS': labels }) =>
        folder.path === STARRED ? flags.includes('\\Flagged') : labels.includes(labelOf(folder)),
      )
      const copies = byId(folder)
      // A copy that is already there stays the same object and keeps its UID; a new one takes
      // uidnext. Messages that lost the label drop out without an EXPUNGE.
      folder.messages = carriers.map(
        message => copies.get(message['X-GM-MSGID']) ?? { ...message, uid: folder.uidnext++ },
      )
    }
  }

  // The handler gets an empty `done`, and the real one is called after `around`, so the command
  // counts as finished only when the copies agree. This relies on the handler doing its work
  // before it returns. An `around` that never calls `run` replaces the command.
  function wrap(name: string, around: (run: () => void, session: Session, command: Command) => void): void {
    const handler = server.getCommandHandler(name)
    server.setCommandHandler(name, (session, command, data, done) => {
      around(() => handler(session, command, data, () => {}), session, command)
      done()
    })
  }

  for (const name of ['LIST', 'SELECT']) {
    wrap(name, run => {
      fillLabelFolders()
      run()
    })
  }

  for (const name of ['STORE', 'UID STORE']) {
    wrap(name, (run, session) => {
      run()
      for (const folder of folders()) {
        const copies = byId(folder)
        for (const stored of session.selectedMailbox.messages) {
          const copy = copies.get(stored['X-GM-MSGID'])
          const { flags, 'X-GM-LABELS': labels } = stored
          // Skips the stored message itself and copies that already agree, whose MODSEQ must not
          // rise without a change.
          if (!copy || isDeepStrictEqual([copy.flags, copy['X-GM-LABELS']], [flags, labels])) continue
          Object.assign(copy, {
            flags: [...flags],
            'X-GM-LABELS': [...labels],
            MODSEQ: ++folder.HIGHESTMODSEQ,
          })
        }
      }
    })
  }

  // A message that is deleted under a label keeps its others.
  for (const name of ['EXPUNGE', 'UID EXPUNGE']) {
    wrap(name, (run, { selectedMailbox: folder }) => {
      // The command may change the array in place, so only a copy of it can tell what has gone.
      const before = [...folder.messages]
      run()
      for (const { 'X-GM-MSGID': id } of before.filter(message => !folder.messages.includes(message))) {
        for (const twin of messages().filter(message => message['X-GM-MSGID'] === id)) {
          twin['X-GM-LABELS'] = twin['X-GM-LABELS'].filter(label => label !== labelOf(folder))
          // STORE has carried \Deleted to the other copies, where a later EXPUNGE would remove
          // them, too. For Starred the flag must go as well, or the next filling would bring the
          // message back.
          const gone = folder.path === STARRED ? ['\\Deleted', '\\Flagged'] : ['\\Deleted']
          twin.flags = twin.flags.filter(flag => !gone.includes(flag))
        }
      }
    })
  }

  // What is stored anywhere but in Trash and Spam is in All Mail as well, a draft like any other, and nothing is stored twice.
  wrap('APPEND', (run, _session, command) => {
    const target = server.folderCache[command.attributes[0]!.value]
    const [copy] = landedWhile(run)
    // Nothing lands when the server refuses the command. Mail in Trash or Spam gets no copy in All
    // Mail.
    if (!copy || !target || holdsAlone(target)) return
    const all = server.folderCache[allMail]!
    // When the target is All Mail itself, the new copy is already in this list and must not be
    // found as its own predecessor.
    const stored = all.messages.find(message => message.raw === copy.raw && message !== copy)
    const own = labelOf(target)
    const labels = new Set([...(stored?.['X-GM-LABELS'] ?? []), ...(own.startsWith('[Gmail]') ? [] : [own])])
    const id = stored?.['X-GM-MSGID'] ?? copy['X-GM-MSGID']
    Object.assign(copy, { 'X-GM-MSGID': id, 'X-GM-LABELS': [...labels] })
    if (!stored && target !== all)
      all.messages.push({ ...copy, uid: all.uidnext++, MODSEQ: ++all.HIGHESTMODSEQ })
    else if (stored) Object.assign(stored, { 'X-GM-LABELS': [...labels], MODSEQ: ++all.HIGHESTMODSEQ })
  })

  // A message is in All Mail once and keeps its UID there, whatever labels come and go. In Trash and Spam it is alone.
  for (const name of ['UID MOVE', 'UID COPY']) {
    wrap(name, (run, session, command) => {
      const source = session.selectedMailbox
      const target = server.folderCache[command.attributes[1]!.value]
      // Taken before the command runs, since a move takes the originals out of the source.
      const before = [...source.messages]
      const landed = landedWhile(run)
      if (!target) return
      const isAlone = holdsAlone(target)
      for (const copy of landed) {
        const original = before.find(message => message.raw === copy.raw)!
        const id = original['X-GM-MSGID']
        const labels = new Set(original['X-GM-LABELS'])
        // Moving from Work to Plans turns the labels \Inbox and Work into \Inbox and Plans;
        // copying keeps Work as well.
        if (name === 'UID MOVE') labels.delete(labelOf(source))
        if (!labelOf(target).startsWith('[Gmail]')) labels.add(labelOf(target))
        copy['X-GM-MSGID'] = id
        // The star is a flag as well as a label.
        const flags = new Set(original.flags)
        if (name === 'UID MOVE' && source.path === STARRED) flags.delete('\\Flagged')
        if (target.path === STARRED) flags.add('\\Flagged')
        const all = server.folderCache[allMail]!
        // A mail that comes back from Trash or Spam is missing from All Mail and enters it with a
        // new UID.
        if (!isAlone && !all.messages.some(message => message['X-GM-MSGID'] === id))
          all.messages.push({ ...copy, uid: all.uidnext++ })
        for (const folder of folders()) {
          // The target keeps just the landed copy, and for Trash and Spam the other folders lose
          // theirs. The loop after this runs for every folder and gives the remaining copies the
          // same flags and labels.
          if (folder === target || isAlone)
            for (const twin of folder.messages.filter(message => message['X-GM-MSGID'] === id))
              if (twin !== copy) expunge(folder, twin)
          for (const twin of folder.messages.filter(message => message['X-GM-MSGID'] === id))
            Object.assign(twin, {
              flags: [...flags],
              'X-GM-LABELS': [...labels],
              MODSEQ: ++folder.HIGHESTMODSEQ,
            })
        }
      }
    })
  }

  /** The messages that a command puts into its target, or that are there already. */
  function landedWhile(run: () => void): Message[] {
    // Puts a substitute in place of the server's method while the command runs, to note what is
    // appended. A text that the folder already holds yields the existing message, so no second
    // copy arises.
    const { appendMessage } = server
    const landed: Message[] = []
    server.appendMessage = (folder, flags, date, raw, ...more) => {
      const present = (folder as Folder).messages.find(message => message.raw === raw)
      const result = present
        ? { mailbox: folder, message: present }
        : appendMessage.call(server, folder, flags, date, raw, ...more)
      landed.push(result.message)
      return result
    }
    try {
      run()
    } finally {
      // Restored even after an error: the substitute expects a folder object and would fail on the
      // paths that other callers pass.
      server.appendMessage = appendMessage
    }
    return landed
  }

  for (const name of ['RENAME', 'DELETE']) {
    wrap(name, (_run, session, command) => {
      // A label set since the last LIST may have no folder yet and would otherwise be reported as
      // unknown.
      fillLabelFolders()
      const [from = '', to] = command.attributes.map(attribute => attribute.value)
      const source = labelFolder(from)
      if (!source) return answer(session, command, 'NO', 'Unknown source folder (Failure)')
      // A name that differs from the old one only in case finds the source itself and is allowed.
      if (to && (labelFolder(to) ?? source) !== source)
        return answer(session, command, 'NO', 'Folder already exists')
      for (const message of messages()) {
        // DELETE has no second attribute, so `to` is undefined and the label vanishes; RENAME puts
        // the new name in its place.
        message['X-GM-LABELS'] = message['X-GM-LABELS'].flatMap(label =>
          label === source.path ? (to ?? []) : label,
        )
      }
      server.deleteMailbox(source.path)
      // The new folder gets its messages, with new UIDs, when the label folders are next filled.
      if (to) server.createMailbox(to)
      answer(session, command, 'OK', 'Success')
    })
  }
}
