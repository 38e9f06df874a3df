import { adopt, defineLinkedList } from '../linkedList.ts'
import type { MailAccountCredentials } from './MailAccountCredentials.ts'
import { Mailbox } from './Mailbox.ts'

const credentials = new WeakMap<object, MailAccountCredentials>()

/** One row of `mail_accounts`: an IMAP account, or the Local Folders. */
export class MailAccount {
  /** Absent until the account has been saved. */
  declare id: number
  name: string
  email_address: string
  default_signature_id?: number | null
  hide_from_compose?: number
  /** 1 keeps the account's folders out of the combined ones. */
  exclude_from_grouped_mailboxes?: number
  notifications_enabled?: number | null
  /** The label the user gave the account. */
  internal_name?: string | null
  account_type: 'imap' | 'local' = 'imap'
  order_number = 0
  color?: string | null
  /** The preference that the account announces in Autocrypt headers. */
  autocrypt_prefer_encrypt: 'mutual' | 'nopreference' = 'nopreference'
  /** From the credentials row; only records of the account lists carry it. */
  declare provider?: string
  /** Assigning a list links its folders to this account. */
  declare mailboxes: Mailbox[]

  constructor(name: string, email_address: string) {
    this.name = name
    this.email_address = email_address
    defineLinkedList<Mailbox>(this, 'mailboxes', mailbox => {
      adopt(mailbox, Mailbox)
      mailbox.mailAccount = this
    })
  }

  get isLocal(): boolean {
    return this.account_type === 'local'
  }

  /** Not serialised with the record: no secret crosses to a page along with an account. */
  get credentials(): MailAccountCredentials | undefined {
    return credentials.get(this)
  }

  set credentials(assigned: MailAccountCredentials | null | undefined) {
    if (!assigned) {
      credentials.delete(this)
      return
    }
    assigned.mailAccount = this
    credentials.set(this, assigned)
  }

  static fromDbRow(source: object): MailAccount {
    const row = source as Partial<MailAccount>
    const account = new MailAccount(row.name as string, row.email_address as string)
    account.id = row.id as number
    account.default_signature_id = row.default_signature_id ?? null
    account.hide_from_compose = row.hide_from_compose ?? 0
    account.exclude_from_grouped_mailboxes = row.exclude_from_grouped_mailboxes ?? 0
    account.notifications_enabled = row.notifications_enabled === undefined ? 1 : row.notifications_enabled
    account.internal_name = row.internal_name ?? null
    account.account_type = row.account_type || 'imap'
    account.order_number = row.order_number ?? 0
    account.color = row.color ?? null
    account.autocrypt_prefer_encrypt = row.autocrypt_prefer_encrypt === 'mutual' ? 'mutual' : 'nopreference'
    if (row.mailboxes) account.mailboxes = row.mailboxes
    return account
  }

  /** From an object with the row's keys, such as a record that crossed to a page and back. */
  static fromObject(object: object): MailAccount {
    return MailAccount.fromDbRow(object)
  }
}
