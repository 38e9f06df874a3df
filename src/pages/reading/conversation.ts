import { messagesNotShown } from '#main/foundation/mails/groupKeys.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import type { ThreadEvent } from '#main/foundation/records/ThreadEvent.ts'
import type { TimelineItem } from '#main/threads/channels.ts'
import { roleOf } from '#pages/mailCommands/target.ts'

/** Fills the pane, also when several of them are unread or copies of one message. */
export const LATEST_MAILS = 12

type Entry = { key: string; time: number } & (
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
  /** Only the latest messages are here. */
  isPartial: boolean
}

type Messages = [copies: Mail[], timeline: TimelineItem[]]

/**
 * Null when the mail is gone. A conversation that the caller names is asked for at once, and the mail alone only if it
 * is no longer there. `latestOnly` is granted when the mail is among the latest of its conversation.
 */
export async function loadConversation(
  { pid, thread_id }: { pid: number; thread_id?: string | null },
  { sender, latestOnly }: { sender?: string; latestOnly: boolean },
): Promise<Conversation | null> {
  const named = thread_id && !sender && !latestOnly ? await loadThread(thread_id) : null
  const member = named?.[0].find(copy => copy.pid === pid)
  const opened = member ?? (await window.emailAPI.getMailForMailPid(pid))
  if (!opened) return null
  const latest = latestOnly && !sender ? await loadLatestMessages(opened) : null
  const [stored, timeline] = (member && named) ?? latest ?? (await loadMessages(opened, sender))
  const first = stored.find(copy => copy.pid === pid) ?? opened
  // What was deleted is gone from the conversation, until somebody opens it from the trash.
  const copies = roleOf(first) === 'trash' ? stored : stored.filter(copy => roleOf(copy) !== 'trash')
  // Each message counts with its copy in the open folder, since the toolbar acts on that one.
  const [here, elsewhere] = [true, false].map(isHere =>
    copies.filter(copy => copy.pid !== pid && (copy.mailbox_id === first.mailbox_id) === isHere),
  )
  const others = messagesNotShown([...here!, ...elsewhere!], [first])
  // Messages of the same second keep the order in which they were stored.
  const messages = [first, ...others.filter(mail => !mail.is_reaction)].sort((a, b) => a.pid - b.pid)
  const events = timeline.flatMap(item => (item.type === 'event' ? [item.event] : []))
  const entries: Entry[] = [
    ...messages.map(mail => ({ key: `mail ${mail.pid}`, time: new Date(mail.date).getTime() || 0, mail })),
    ...events.map(event => ({ key: `event ${event.id}`, time: event.occurred_at, event })),
  ]
  return {
    opened: first,
    copies,
    entries: entries.sort((a, b) => a.time - b.time),
    reactions: others.filter(mail => mail.is_reaction),
    sender,
    isPartial: latest !== null,
  }
}

async function loadLatestMessages({ pid, thread_id: id }: Mail): Promise<Messages | null> {
  const timeline = id ? await window.threadhistoryAPI.getThreadTimeline(id) : []
  const mails = timeline.filter(item => item.type === 'mail').slice(-LATEST_MAILS)
  const pids = mails.map(({ mail }) => mail.pid)
  if (!pids.includes(pid)) return null
  return [await window.emailAPI.getMailsForPids(pids), timeline.slice(timeline.indexOf(mails[0]!))]
}

const loadThread = (id: string): Promise<Messages> =>
  Promise.all([window.emailAPI.getAllMailsForThreadId(id), window.threadhistoryAPI.getThreadTimeline(id)])

async function loadMessages(opened: Mail, sender?: string): Promise<Messages> {
  if (opened.thread_id && !sender) return loadThread(opened.thread_id)
  const latest = sender ? (await window.emailAPI.getAllMailsForSenderEmail(sender)).mails : []
  return [[opened, ...latest.filter(mail => mail.pid !== opened.pid)], []]
}
