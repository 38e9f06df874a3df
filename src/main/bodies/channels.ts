import type { BodyState } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'

export interface ListBodyState {
  pid: number
  body_state: BodyState
  mail_preview: string | null
}

/** The text of a mail that came without it. */
export interface MailText {
  html: string
  /** False when only the beginning was asked for and more follows. */
  isWhole: boolean
  /** Where the next portion of a long text begins: all at once would hold the window. */
  next: number | null
}

/** Times are epoch milliseconds. */
export interface Newsletter {
  id: number
  list_id: string | null
  sender_email: string
  sender_name: string | null
  /** This and the next two come from the latest mail, which nothing authenticated: never send to them unasked. */
  unsubscribe_url: string | null
  unsubscribe_mailto: string | null
  has_one_click_unsubscribe: boolean
  mail_account_id: number
  first_seen_date: number
  last_seen_date: number
  email_count: number
  read_count: number
  is_unsubscribed: boolean
  unsubscribed_at: number | null
  detection_confidence: 'high' | 'medium' | 'low'
  /** The own address that the list writes to. */
  recipient_identity: string | null
  created_at: number
  updated_at: number
}

/** Counts the mails that are still here, outside Trash and Junk. */
export interface ListedNewsletter extends Newsletter {
  /** All that ever came. */
  arrived_count: number
}

export interface NewsletterFilter {
  mailAccountId?: number
  /** True unless given. */
  includeUnsubscribed?: boolean
}

export interface NewsletterStats {
  total: number
  active: number
  unsubscribed: number
}

export type UnsubscribeMethod = 'one-click' | 'mailto' | 'browser'

export type UnsubscribeOutcome =
  | { success: true; method: UnsubscribeMethod }
  | { success: false; reason: 'not_found' | 'blocked_target' | 'unverified' | 'failed'; error: string }

export interface RegenerationStatus {
  isRunning: boolean
  processed: number
  total: number
  errors: string[]
}

export type RegenerationStart = { started: true } | { started: false; reason: 'already-running' | 'offline' }

export interface BodyRequests {
  /** Null when the body cannot be had now. Only `fullSource` downloads a mail that is too large. */
  'fetch-mail-body-on-demand': (mailPid: number, options?: { fullSource?: boolean }) => Mail | null
  /** The records of those mails that exist, with or without a body, in any order. */
  'fetch-mail-bodies-batch': (mailPids: number[], priorityPid?: number | null) => Mail[]
  'get-list-body-states-for-pids': (mailPids: number[]) => ListBodyState[]
  'mail-needs-body-fetch': (mailPid: number) => boolean
  'get-mail-text': (pid: number, inFull: boolean, from?: number) => MailText | null
  'mail-body-state': (mailPid: number) => BodyState | null

  'newsletters:list': (filter?: NewsletterFilter) => ListedNewsletter[]
  'newsletters:get': (id: number) => Newsletter | null
  'newsletters:get-by-mail': (mailPid: number) => Newsletter | null
  'newsletters:stats': () => NewsletterStats
  'newsletters:unsubscribe': (id: number) => UnsubscribeOutcome
  /** Never opens the browser. */
  'newsletters:unsubscribe-batch': (ids: number[]) => (UnsubscribeOutcome & { id: number })[]
  'newsletters:unsubscribe-from-mail': (mail: { mailPid: number }) => UnsubscribeOutcome
  'newsletters:mark-unsubscribed': (id: number) => { success: boolean }
  'newsletters:delete': (id: number) => { success: boolean }
  'newsletters:regenerate': () => RegenerationStart
  'newsletters:regeneration-status': () => RegenerationStatus
}

export interface BodyEvents {
  'newsletter-updated': (newsletters: Newsletter[]) => void
  'newsletter-regeneration-progress': (status: RegenerationStatus) => void
}
