import type { FolderRecord } from '#main/accounts/channels.ts'
import type { PageHistory } from '#main/actions/channels.ts'
import { isOwnDraft } from '#main/compose/shared/isOwnDraft.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import type { ListTab } from '#main/search/channels.ts'
import type { BulkScope, BulkScopeGrouping } from '#main/triage/channels.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { findAccount, findFolder, folderRole } from '#pages/folders/folderTree.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'

/** What a command works on. A window without a list needs only the first two fields. */
export interface CommandTarget {
  /** One mail for each selected row: the one that the row shows. */
  leads: readonly MailSummary[]
  /** What an answer is for, in the open conversation; null when that is gone. Else it is the one that the row shows. */
  toAnswer?: MailSummary | null
  /** All that the rows stand for, as far as the page holds it. */
  mails: readonly MailSummary[]
  /** One mail for each row that shows a whole conversation. Tags go to all its mails, also in other folders. */
  conversationPids?: readonly number[]
  /** Loads the further mails of the rows' groups; null when the user does not want them touched after all. */
  loadRest?(): Promise<MailSummary[] | null>
  /** Tells of mail that has come since the user chose these, and that he has not read: it stays when the others go. */
  cameUnread?(mail: MailSummary): boolean
  /** `loadRest` may ask the user first. */
  mayAsk?: boolean
  /** The list shows a mail wherever it lies, as that of a tag does. */
  keepsMovedMails?: boolean
  /** Whose folder is open; 0 where the mail of several is mixed. */
  accountInView?: number
  /** The window shows nothing but this conversation. */
  isOwnWindow?: boolean
  /** Where it was opened with the user's own answer, the mails in the inbox. */
  answered?: readonly MailSummary[]
  /** Set when everything in the view is selected, loaded or not. */
  wholeView?: WholeView
}

interface ViewCount {
  /** Of rows, which are conversations in a grouped list. */
  count: number
  /** The newest of all mails when they were counted. */
  newestPid: number
}

export interface WholeView {
  /** Without what the user has just taken out of the list. */
  scope(): BulkScope
  filterTab: ListTab
  grouping?: BulkScopeGrouping
  /** None for a view that shows a mail wherever it lies. */
  folders: readonly FolderRecord[]
  /** Missing while the view is being counted. */
  count?: number
  counted: Promise<ViewCount>
  /** For what cannot be done as one job; of a very large view these are the first. */
  loadRows(): Promise<CommandTarget>
  /** For a view that goes on showing what was deleted: the next key would delete that for good. */
  deselect(): void
  /** Its list is still open, and shows a mail wherever it lies. */
  showsDeleted(): boolean
}

/** As the user has read it: to be answered, passed on or printed. */
export const withLatestRead = (target: CommandTarget): CommandTarget =>
  target.toAnswer ? { ...target, leads: [target.toAnswer] } : target

/** Every mail of the target; none when the user has called the command off. */
export async function allMailsOf(target: CommandTarget): Promise<MailSummary[]> {
  const rest = target.loadRest ? await target.loadRest() : []
  return rest ? [...target.mails, ...rest] : []
}

/** Who puts a conversation away or off behind his own answer means the mails that he has answered. */
export function withoutOwnAnswer(target: CommandTarget): CommandTarget {
  const { answered = [] } = target
  return answered.length > 0 ? { ...target, leads: answered, mails: answered } : target
}

export const pathOf = (mail: Pick<MailSummary, 'mailbox_id'>): string =>
  parseMailboxId(mail.mailbox_id)?.path ?? ''

/** The role of the folder that the mail lies in. */
export function roleOf(mail: MailSummary): string {
  const folder = findFolder(mail.mailbox_id)
  return folder ? folderRole(folder) : (mail.mb_special_use ?? '')
}

/** What happens in such a folder happens to other users, too. */
export const liesWithOthers = (mail: MailSummary): boolean => findFolder(mail.mailbox_id)?.is_of_others === 1

export const allLieIn = (role: string, { leads }: CommandTarget): boolean =>
  leads.length > 0 && leads.every(mail => roleOf(mail) === role)

export const isDraft = (mail: MailSummary): boolean =>
  roleOf(mail) === 'drafts' && isOwnDraft(mail, useMailAccounts().ownAddressesIn(mail.mail_account_id))

export const areDrafts = ({ leads }: CommandTarget): boolean => leads.length > 0 && leads.every(isDraft)

/** False for the mails that the app writes itself: they can only be read, marked and deleted. */
export const haveAccount = ({ leads }: CommandTarget): boolean =>
  leads.some(mail => findAccount(mail.mail_account_id))

/** Local Folders have no inbox, and as a rule neither an archive nor a junk folder. */
export const hasFolderFor = (role: string, { leads }: CommandTarget): boolean =>
  leads.some(mail => {
    const account = findAccount(mail.mail_account_id)
    return (
      account !== undefined &&
      (account.account_type !== 'local' || account.mailboxes.some(folder => folderRole(folder) === role))
    )
  })

/** The parallel lists by which requests name mails. */
export function columnsOf(mails: readonly MailSummary[]) {
  return {
    pids: mails.map(mail => mail.pid),
    uids: mails.map(mail => mail.uid),
    messageIds: mails.map(mail => mail.message_id),
    accountIds: mails.map(mail => mail.mail_account_id),
    paths: mails.map(pathOf),
  }
}

export function requestMove(
  mails: readonly MailSummary[],
  accountId: number,
  path: string,
  history: PageHistory,
) {
  const { pids, uids, messageIds, accountIds, paths } = columnsOf(mails)
  const { moveMessagesToMailbox } = window.emailAPI
  return moveMessagesToMailbox(pids, uids, messageIds, accountIds, paths, accountId, path, history)
}

/** A mail as the message context menu and its requests take it. */
export function selectionItemOf(mail: MailSummary & { pendingSnoozeId?: unknown }) {
  const snoozeId = Number(mail.pendingSnoozeId ?? Number.NaN)
  return {
    pid: Number(mail.pid),
    uid: Number(mail.uid),
    messageId: mail.message_id ?? '',
    mailAccountId: Number(mail.mail_account_id),
    mailboxId: mail.mailbox_id ?? '',
    mailboxPath: pathOf(mail),
    mailboxSpecialUse: roleOf(mail),
    from: mail.mail_from.map(({ address, name }) => ({ address: address ?? '', name: name ?? '' })),
    flagColor: mail.flag_color ?? '',
    pendingSnoozeId: Number.isFinite(snoozeId) ? snoozeId : null,
  }
}
