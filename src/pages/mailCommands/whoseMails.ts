/*
 * Finds out how many mails of which accounts a question concerns, and puts those lines above its
 * text. The counts come from mails at hand or, for a whole view, from the main process.
 */
import type { FolderRecord } from '#main/accounts/channels.ts'
import { accountDisplayName } from '#main/foundation/addresses/accountLabels.ts'
import type { AccountCount, BulkScope } from '#main/triage/channels.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { findAccount } from '#pages/folders/folderTree.ts'
import { counted } from '#pages/formats.ts'
import type { MailSummary } from './MailSummary.ts'

/** For a question about the mail of several accounts. Of a single one, nobody needs to hear. */
export function withAccounts(text: string, counts: readonly AccountCount[]): string {
  if (counts.length < 2) return text
  const lines = counts.map(({ accountId, count }) => {
    const name = accountDisplayName(findAccount(accountId) ?? {})
    return `${name} (${counted('mailList.mails', count)})`
  })
  // The trim removes the blank lines that an empty text would leave at the end.
  return `${lines.join('\n')}\n\n${text}`.trim()
}

/**
 * Accounts come in the order of their first mail, and one without mails is left out.
 */
export function accountsOf(mails: readonly MailSummary[]): AccountCount[] {
  const byAccount = Map.groupBy(mails, mail => mail.mail_account_id)
  return Array.from(byAccount, ([accountId, { length: count }]) => ({ accountId, count }))
}

/** A view without folders may hold mails of any account. */
export const accountIdsIn = (folders: readonly FolderRecord[]): number[] =>
  folders.length > 0
    ? folders.map(folder => folder.mail_account_id)
    : useMailAccounts().accounts.value.map(({ id }) => id)

export async function accountsInView(
  scope: BulkScope,
  folders: readonly FolderRecord[],
  filterTab?: string,
): Promise<AccountCount[]> {
  // Two folders of one account make a set of size 1, which spares the request, since withAccounts
  // would show nothing for it.
  if (new Set(accountIdsIn(folders)).size < 2) return []
  return window.emailAPI.bulkScopeAccounts(scope, filterTab)
}
