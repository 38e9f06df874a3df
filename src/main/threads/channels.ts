import type { Mail } from '#main/foundation/records/Mail.ts'
import type { Thread } from '#main/foundation/records/Thread.ts'
import type { ThreadEvent } from '#main/foundation/records/ThreadEvent.ts'

/** The number of messages by thread id. */
export type ThreadCounts = Record<string, number>

/** The rows of one move or copy come as one event, with `count` and `mail_pids` in its data. */
export type TimelineItem =
  | { type: 'mail'; timestamp: number; mail: { pid: number; date: number | string | null } }
  | { type: 'event'; timestamp: number; event: ThreadEvent }

export interface StoredConversation {
  /**
   * Every stored copy of its messages, newest first: the JSON text of a list of what `ConversationMail` takes. One that
   * the page has as it is now stands there as its place among the digests that the page named.
   */
  mails: string
  events: ThreadEvent[]
}

/** What a reply may repeat. */
export interface EarlierTexts {
  /** The text of the mail that it answers, and those of the mails before that, newest first. */
  answered: string[]
  /** Texts that came from the same sender or domain before that mail: whatever stands there is no answer to it. */
  before: string[]
}

export interface ThreadRequests {
  'get-thread-for-threadid': (threadId: string) => Thread | undefined
  /** Newest first, with every folder copy of a message. Only the latest mails have their text. */
  'get-all-mails-for-threadid': (threadId: string) => Mail[]
  'get-conversation': (pid: number, knownDigests?: string[]) => StoredConversation
  /** A long text is left out, and `get-mail-text` answers it. */
  'get-open-mails': (pids: number[]) => Mail[]
  /** Null without the text of the mail that this one answers. */
  'get-earlier-texts': (pid: number) => EarlierTexts | null
  'rebuild-threads-for-account': (accountId: number) => boolean
  'get-thread-timeline': (threadId: string) => TimelineItem[]
  'get-thread-events': (threadId: string) => ThreadEvent[]
  'get-unsnoozed-events-by-pid': (pid: number) => ThreadEvent[]
  'get-unsnoozed-events-for-thread': (threadId: string) => ThreadEvent[]
  'dismiss-thread-event': (eventId: number) => boolean
}

export interface ThreadEvents {
  'thread-counts-updated': (update: { counts: ThreadCounts }) => void
}
