/** One entry of a conversation's timeline. */
export class ThreadEvent {
  id: number
  thread_id: string
  /** Null for an event of the whole conversation, or when its mail is gone. */
  mail_pid: number | null
  event_type: string
  /** "user", "system" or "imap_sync". */
  actor: string
  /** Epoch milliseconds. */
  occurred_at: number
  tag_id: number | null
  /** A record when the row was shaped, JSON text otherwise. */
  data: unknown
  /** Shared by the events of one action on several mails. */
  action_id: string | null

  constructor(source: object) {
    const row = source as ThreadEvent
    this.id = row.id
    this.thread_id = row.thread_id
    this.mail_pid = row.mail_pid ?? null
    this.event_type = row.event_type
    this.actor = row.actor ?? 'user'
    this.occurred_at = row.occurred_at
    this.tag_id = row.tag_id ?? null
    this.data = row.data ?? undefined
    this.action_id = row.action_id ?? null
  }

  static fromDB(row: object): ThreadEvent {
    return new ThreadEvent(row)
  }
}
