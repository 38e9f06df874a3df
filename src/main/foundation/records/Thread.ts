/** One conversation of one account. Times are epoch milliseconds. */
export class Thread {
  /** Account id, a colon and the root's Message-ID. */
  thread_id: string
  /** 0 when the root mail has no UID. */
  root_uid: number
  /** Messages, not copies in several folders. */
  number_of_mails: number
  created_at: number
  updated_at: number
  mail_account_id: number

  constructor(
    thread_id: string,
    root_uid: number,
    number_of_mails: number,
    created_at: number,
    updated_at: number,
    mail_account_id: number,
  ) {
    this.thread_id = thread_id
    this.root_uid = root_uid
    this.number_of_mails = number_of_mails
    this.created_at = created_at
    this.updated_at = updated_at
    this.mail_account_id = mail_account_id
  }
}
