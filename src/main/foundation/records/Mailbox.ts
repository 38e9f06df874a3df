import { normalizeImapflowValue } from '../flags/flagLists.ts'
import { adopt, defineLinkedList } from '../linkedList.ts'
import { formatMailboxId } from '../mailboxIds.ts'
import { parseRowJsonArray } from '../rowShaping.ts'
import { Mail } from './Mail.ts'
import type { MailAccount } from './MailAccount.ts'

type FlagCollection = Set<string> | string[]

const accounts = new WeakMap<object, MailAccount>()

/** One folder: a row of `mailboxes`, an entry of a server's folder list, or a folder of the app's own. */
export class Mailbox {
  /** Always computed from path and account, never taken from a row. */
  id: string
  path: string
  name: string
  delimiter: string
  flags: FlagCollection
  permanentFlags: FlagCollection
  /** Lower case without backslash when it comes from the table, the raw form when from a server's list. */
  specialUse: string | null | undefined
  isExists: boolean | number
  mail_account_id: number
  amountMessages: number
  amountUnseen: number
  parent_path: string
  /** Names of the ancestors, outermost first. */
  parents: string[]
  orderNumber: number
  uid_validity: number | null | undefined
  /** 1 when new mail in this folder is announced. */
  notifications_enabled: number
  /** 1 once a folder listing of the server included it: only such folders are ever pruned. */
  server_confirmed = 0
  /** 1 when the user chose the role by hand. Only ever read: no upsert writes it through the record. */
  special_use_override: 0 | 1 = 0
  /** 1 for another user's folder or a public one. Only ever read, too. */
  is_of_others: 0 | 1 = 0
  /** Assigning a list links its mails to this folder. */
  declare mails: Mail[]

  constructor(
    path: string,
    name: string,
    delimiter: string,
    flags: FlagCollection,
    permanentFlags: FlagCollection,
    specialUse: string | null | undefined,
    isExists: boolean | number,
    mail_account_id: number,
    amountMessages: number,
    amountUnseen: number,
    parent_path: string,
    parents: string[],
    orderNumber: number,
    uid_validity: number | null | undefined,
    mails?: Mail[] | null,
    notifications_enabled = 0,
  ) {
    this.id = formatMailboxId(path, mail_account_id)
    this.path = path
    this.name = name
    this.delimiter = delimiter
    this.flags = flags
    this.permanentFlags = permanentFlags
    this.specialUse = specialUse
    this.isExists = isExists
    this.mail_account_id = mail_account_id
    this.amountMessages = amountMessages
    this.amountUnseen = amountUnseen
    this.parent_path = parent_path
    this.parents = parents
    this.orderNumber = orderNumber
    this.uid_validity = uid_validity
    this.notifications_enabled = notifications_enabled
    defineLinkedList<Mail>(this, 'mails', mail => {
      adopt(mail, Mail)
      if (!mail.mailbox) mail.mailbox = this
      if (mail.mailAccount) mail.mail_account_id ??= mail.mailAccount.id
    })
    this.mails = mails ?? []
  }

  /** Not serialised with the record. */
  get mailAccount(): MailAccount | undefined {
    return accounts.get(this)
  }

  set mailAccount(account: MailAccount | null | undefined) {
    if (account) accounts.set(this, account)
    else accounts.delete(this)
  }

  setId(path: string, mailAccountId: number): void {
    this.id = formatMailboxId(path, mailAccountId)
  }

  static fromDatabase(source: object): Mailbox {
    const row = source as Record<string, unknown>
    const mailbox = new Mailbox(
      row.path as string,
      row.name as string,
      row.delimiter as string,
      flagCollection(row.flags),
      flagCollection(row.permanent_flags),
      normalizeImapflowValue(row.special_use) as string | null,
      row.is_exists as number,
      row.mail_account_id as number,
      row.amount_messages as number,
      row.amount_unseen as number,
      row.parent_path as string,
      parseRowJsonArray(row.parents),
      row.order_number as number,
      row.uid_validity as number | null,
      null,
      (row.notifications_enabled as number | null) ?? 0,
    )
    mailbox.server_confirmed = Number(row.server_confirmed ?? 0)
    mailbox.special_use_override = Number(row.special_use_override ?? 0) === 1 ? 1 : 0
    mailbox.is_of_others = Number(row.is_of_others ?? 0) === 1 ? 1 : 0
    mailbox.mails = mailsOf(row)
    return mailbox
  }

  /** From an object with the record's own field names; the user's choice of role is not taken. */
  static fromObject(source: object): Mailbox {
    const object = source as Mailbox
    const mailbox = new Mailbox(
      object.path,
      object.name,
      object.delimiter,
      object.flags,
      object.permanentFlags,
      object.specialUse,
      object.isExists,
      object.mail_account_id,
      object.amountMessages,
      object.amountUnseen,
      object.parent_path,
      object.parents,
      object.orderNumber,
      object.uid_validity,
      null,
      object.notifications_enabled ?? 0,
    )
    mailbox.server_confirmed = Number(object.server_confirmed ?? 0)
    mailbox.mails = mailsOf(object)
    mailbox.mailAccount = object.mailAccount
    return mailbox
  }

  /** The folder of a mail row that carries the folder's columns as `mb_…`; a placeholder without a row. */
  static fromAliasedRow(source: object | null | undefined): Mailbox {
    if (!source)
      return new Mailbox('', '', '/', new Set(), new Set(), '', true, 0, 0, 0, '', [], 0, undefined)
    const row = source as Record<string, unknown>
    return new Mailbox(
      row.mb_path as string,
      row.mb_name as string,
      row.mb_delimiter as string,
      flagCollection(row.mb_flags),
      flagCollection(row.mb_permanent_flags),
      String(row.mb_special_use || ''),
      Boolean(row.mb_is_exists),
      Number(row.mb_mail_account_id || 0),
      Number(row.mb_amount_messages || 0),
      Number(row.mb_amount_unseen || 0),
      String(row.mb_parent_path || ''),
      parseRowJsonArray(row.mb_parents),
      Number(row.mb_order_number || 0),
      row.mb_uid_validity as number | null,
    )
  }
}

function flagCollection(column: unknown): FlagCollection {
  return column instanceof Set ? column : parseRowJsonArray<string>(column)
}

function mailsOf(source: { mails?: unknown }): Mail[] {
  return Array.isArray(source.mails) ? source.mails.map(mail => new Mail(mail)) : []
}
