import { groupKeyOf, messagesNotShown, SENDER_GROUP_KEY_PREFIX } from '#main/foundation/mails/groupKeys.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import type { ThreadEvent } from '#main/foundation/records/ThreadEvent.ts'
import { listSettings } from '#main/search/settings.ts'
import { ConversationMail } from '#main/threads/shared/ConversationMail.ts'
import { turn } from '#pages/composables/turns.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { roleOf } from '#pages/mailCommands/target.ts'
import { isShownEvent } from './history/eventText.ts'
import { readTextEarly } from './useMessageBody.ts'

/** The JSON of hundreds of mails: read, sorted and drawn in one go, these would hold up whatever is typed. */
const LONG_TEXT = 100_000
/** Every open message is a frame of its own. The others open as they come into sight. */
const MAX_OPEN_UNREAD = 5

export type Entry = { key: string; time: number } & (
  | { mail: ConversationMail; event?: undefined }
  | { event: ThreadEvent; mail?: undefined }
)

export type OpenMails = ReadonlyMap<number, Mail>

export interface Conversation {
  /** The mail that was asked for. */
  opened: ConversationMail
  /** All that is stored of it, shown or not. */
  stored: ConversationMail[]
  /** Without what lies in the trash, unless it was opened from there, and without reactions that another account holds. */
  copies: ConversationMail[]
  /** Each message once, between the events of the history, oldest first. */
  entries: Entry[]
  reactions: ConversationMail[]
  /** Set when these are the latest mails exchanged with that address, whatever their subjects. */
  sender?: string
  /** Its row in the list stands for all of its messages. */
  isReadAsWhole: boolean
  /** With their texts, unless these are long: the opened mail, and the others that are shown open unasked. */
  openMails: OpenMails
}

/**
 * Null when the mail is gone. With `sender` these are the latest mails exchanged with that address, whatever their
 * subjects. What has not changed since `before` is neither sent nor drawn again.
 */
export async function loadConversation(
  pid: number,
  sender?: string,
  before?: Conversation | null,
): Promise<Conversation | null> {
  const { getConversation, getSenderConversation } = window.emailAPI
  const known = before?.opened.pid === pid ? before.stored : []
  const digests = known.map(mail => mail.digest)
  const [{ mails, events }, openMails] = await Promise.all([
    sender ? getSenderConversation(pid, sender, digests) : getConversation(pid, digests),
    loadOpenMails([pid]).then(mails => {
      if (known.length === 0) mails.values().forEach(readTextEarly)
      return mails
    }),
  ])
  const pause = () => (mails.length > LONG_TEXT ? turn() : undefined)
  await pause()
  const stored = (JSON.parse(mails) as (unknown[] | number)[]).map(mail =>
    typeof mail === 'number' ? known[mail]! : new ConversationMail(mail),
  )
  const opened = stored.find(copy => copy.pid === pid)
  if (!opened || openMails.size === 0) return null
  // What was deleted is gone from the conversation, until somebody opens it from the trash.
  const copies = roleOf(opened) === 'trash' ? stored : stored.filter(copy => roleOf(copy) !== 'trash')
  // Each message counts with its copy in the open folder, since the toolbar acts on that one.
  const [here, elsewhere] = [true, false].map(isHere =>
    copies.filter(copy => copy.pid !== pid && (copy.mailbox_id === opened.mailbox_id) === isHere),
  )
  const others = messagesNotShown([...here!, ...elsewhere!], [opened])
  // Messages of the same second keep the order in which they were stored.
  const messages = [opened, ...others.filter(mail => !mail.is_reaction)].sort((a, b) => a.pid - b.pid)
  const entries: Entry[] = [
    ...messages.map(mail => ({ key: `mail ${mail.pid}`, time: mail.date.getTime() || 0, mail })),
    ...events
      .filter(isShownEvent)
      .map(event => ({ key: `event ${event.id}`, time: event.occurred_at, event })),
  ]
  entries.sort((a, b) => a.time - b.time)
  await pause()

  const isReadAsWhole = !sender && (await isGroupedWithConversation(opened))
  const unread = isReadAsWhole ? firstOf(entries, mail => !mail.isSeen).filter(mail => mail !== opened) : []
  return {
    opened,
    stored,
    copies: copies.filter(copy => !copy.is_reaction || copy.mail_account_id === opened.mail_account_id),
    entries,
    reactions: others.filter(mail => mail.is_reaction),
    sender,
    isReadAsWhole,
    openMails:
      unread.length > 0
        ? new Map([...openMails, ...(await loadOpenMails(unread.map(mail => mail.pid)))])
        : openMails,
  }
}

async function isGroupedWithConversation(mail: ConversationMail): Promise<boolean> {
  const grouping = useSetting(listSettings.groupingMode).value
  if (grouping !== 'hybrid') return grouping === 'thread'
  const senders = new Set(await window.contactAPI.getEmailsWithGroupBySender())
  return !groupKeyOf(mail, grouping, senders).startsWith(SENDER_GROUP_KEY_PREFIX)
}

/** As many of these messages as a conversation opens by itself. */
export function firstOf(
  entries: readonly Entry[],
  isMeant: (mail: ConversationMail) => boolean,
): ConversationMail[] {
  return entries.flatMap(({ mail }) => (mail && isMeant(mail) ? mail : [])).slice(0, MAX_OPEN_UNREAD)
}

/** Without those that are gone. Long texts are left out, and read by `useMessageBody.ts`. */
export async function loadOpenMails(pids: number[]): Promise<OpenMails> {
  const mails = await window.emailAPI.getOpenMails(pids)
  return new Map(mails.map(mail => [mail.pid, mail]))
}
