export interface MailLine {
  pid: number
  subject: string
  date: number
  sender_email: string | null
}

export interface ActivityRow {
  id: number
  event_type: string
  occurred_at: number
  mail_pid: number | null
  tag_id: number | null
  data: unknown
  /** The events of one action on several mails are one row. */
  group_count: number
  thread_count: number
  /** Empty, like `resolved_mail_pid`, when the action spans several conversations. */
  subject: string
  resolved_mail_pid: number | null
}

export interface VolumeTrend {
  /** `day_bucket` numbers the calendar days from 1 January 1970 on. */
  days: { day_bucket: number; date_label: string; received: number; sent: number }[]
  totalReceived: number
  totalSent: number
}

export interface Summary {
  received: number
  sent: number
  unread_received: number
  with_attachments: number
  total_size: number
}

export type Granularity = 'day' | 'week' | 'month'

/** Keys are local days as "YYYY-MM-DD", for a week its Monday; months are "YYYY-MM". */
export interface Series<Figure extends string> {
  granularity: Granularity
  buckets: ({ key: string } & Record<Figure, number>)[]
}

export interface StatisticsParts {
  /** No `previous` unless mail older than that period shows that it is complete. */
  summary: { current: Summary; previous: Summary | null }
  volume: Series<'received' | 'sent'>
  /** Sunday is weekday 0. */
  heatmap: { cells: { weekday: number; hour: number; count: number }[]; max: number }
  senders: {
    senders: { sender_email: string; count: number }[]
    domains: { domain: string; count: number }[]
  }
  recipients: {
    recipients: { recipient_email: string; count: number }[]
    ownAddresses: { address: string; count: number }[]
  }
  /** Always of all accounts. */
  accounts: { mail_account_id: number; name: string; received: number; sent: number }[]
  replyRate: {
    received: number
    answered: number
    senders: { sender_email: string; received: number; answered: number }[]
  }
  calendar: { days: { day: string; count: number }[]; max: number }
  firstContacts: Series<'count'>
}

export type StatisticsPart = keyof StatisticsParts
/** Null for a part that was not asked for. */
export type StatisticsOverview = { [Part in StatisticsPart]: StatisticsParts[Part] | null }

export interface StatisticsRequest {
  /** Without it, the whole history. */
  startMs?: number
  endMs?: number
  accountId?: number
  parts?: StatisticsPart[]
  calendar?: { startMs: number; endMs: number }
}

export interface OverviewRequests {
  'dashboard:upcoming-snoozes': () => {
    id: number
    mail_pid: number | null
    wake_at: number
    note: string | null
    subject: string
  }[]
  'dashboard:account-stats': () => {
    mail_account_id: number
    name: string
    email_address: string
    unread_count: number
  }[]
  'dashboard:attachment-stats': () => {
    total_count: number
    total_size: number
    top_largest: { filename: string; size: number; mime_type: string | null }[]
  }
  'dashboard:recent-notes': () => { mail_pid: number; subject: string; note: string; date: number }[]
  'dashboard:top-contacts': () => {
    email: string | null
    name: string
    total_count: number
    profile_image: string | null
    background_color_hex: string | null
    font_color_hex: string | null
  }[]
  'dashboard:recent-activity': () => ActivityRow[]
  'dashboard:bounce-stats': () => { hard_bounces: number; soft_bounces: number; read_receipts: number }
  'dashboard:auth-stats': () => { verified: number; partial: number; failed: number; unchecked: number }
  'dashboard:pgp-stats': () => { encrypted: number; signed: number; total_keys: number }
  'dashboard:unanswered-mails': () => MailLine[]
  'dashboard:outbox-overview': () => {
    id: number
    subject: string
    status: 'pending' | 'failed' | 'sending'
    attempts: number
    max_attempts: number
    created_at: number
    delay_until: number | null
    last_error: string | null
  }[]
  'dashboard:email-volume-trend': () => VolumeTrend
  'dashboard:priority-mails': () => (MailLine & { priority: string })[]
  'statistics:overview': (request: StatisticsRequest) => StatisticsOverview
}
