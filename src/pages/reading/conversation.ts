import type { Mail } from '#main/foundation/Mail.ts'
import { messagesNotShown } from '#main/foundation/mails/groupKeys.ts'
import type { ThreadEvent } from '#main/foundation/ThreadEvent.ts'

export type Entry = { key: string; time: number } & (
  | { mail: Mail; event?: undefined }
  | { event: ThreadEvent; mail?: undefined }
)

export interface Conversation {
  /** The mail that was asked for. */
  opened: Mail
  /** Every stored copy of its messages. */
  copies: Mail[]
  /** Each message once, between the events of the history, oldest first. */
  entries: Entry[]
  reactions: Mail[]
  /** Set when these are the latest mails exchanged with that address, whatever their subjects. */
  sender?: string
}

/** Null when the mail is gone. */
export async function loadConversation(pid: number, sender?: string): Promise<Conversation | null> {
  const opened = await window.emailAPI.getMailForMailPid(pid)
  if (!opened) return null
  const [copies, timeline] = await loadMessages(opened, sender)
  // Of the opened message the copy in the open folder counts, since that is what the toolbar acts on.
  const first = copies.find(copy => copy.pid === pid) ?? opened
  const others = messagesNotShown(
    copies.filter(copy => copy.pid !== pid),
    [first],
  )
  const messages = [first, ...others.filter(mail => !mail.is_reaction)]
  const events = timeline.flatMap(item => (item.type === 'event' ? [item.event] : []))
  const entries: Entry[] = [
    ...messages.map(mail => ({ key: `mail ${mail.pid}`, time: new Date(mail.date).getTime(), mail })),
    ...events.map(event => ({ key: `event ${event.id}`, time: event.occurred_at, event })),
  ]
  return {
    opened: first,
    copies,
    entries: entries.sort((a, b) => a.time - b.time),
    reactions: others.filter(mail => mail.is_reaction),
    sender,
  }
}

async function loadMessages(opened: Mail, sender?: string) {
  const { emailAPI, threadhistoryAPI } = window
  const { thread_id: id } = opened
  if (id && !sender)
    return Promise.all([emailAPI.getAllMailsForThreadId(id), threadhistoryAPI.getThreadTimeline(id)])
  const latest = sender ? (await emailAPI.getAllMailsForSenderEmail(sender)).mails : []
  return [[opened, ...latest.filter(mail => mail.pid !== opened.pid)], []] as [Mail[], never[]]
}
