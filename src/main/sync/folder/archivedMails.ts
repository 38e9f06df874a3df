import type { FetchMessageObject } from 'imapflow'
import { isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { UidEnumeration } from '#main/intake/uidCollection.ts'
import { isSnoozedFolderLabel } from '#main/localCopy/accounts/GmailAccount.ts'
import type { FolderRow } from '#main/localCopy/folders/FolderRowSnapshot.ts'
import { findAllForMailAccount, folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import { type DeletionOrder, deleteMissingMessagesAsync } from '../reconcile/guardedDeletion.ts'
import type { FolderPass } from './folderPass.ts'

// Gmail's All Mail holds nearly every message, and those have their rows there that are archived: that lie in no other
// folder here. Their labels tell. A search for them would lag behind what another device has just done.

export const LABEL_ITEMS = { uid: true, labels: true, flags: true }

type IsArchived = (message: Pick<FetchMessageObject, 'labels' | 'flags'>, hasRow: boolean) => boolean

/**
 * The user may have hidden any of Gmail's folders from mail programs. What he has sent to himself and then archived here
 * keeps its row, which nobody could tell from its labels. A star is no place: its folder repeats what lies elsewhere. Of a
 * draft, All Mail also has the versions before the last, which no longer have its label; one with a row was moved there.
 */
export function archivedMailsOf(accountId: number): IsArchived {
  const folders = findAllForMailAccount(accountId).map(
    ({ name, specialUse }) => folderRoleOf(specialUse) || name.toLowerCase(),
  )
  const isInFolder = (label: string, hasRow: boolean) => {
    const name = label.toLowerCase()
    if (name === '\\sent') return !hasRow && folders.includes('sent')
    return name === '\\inbox' || (isSnoozedFolderLabel(name) && folders.includes('snoozed'))
  }
  const isDraft = (flags = new Set<string>()) => flags.has('\\Draft') && folders.includes('drafts')
  return ({ labels, flags }, hasRow) =>
    labels !== undefined &&
    (hasRow || !isDraft(flags)) &&
    !labels.values().some(label => isInFolder(label, hasRow))
}

/** Reads the labels of all messages, which takes long in a large mailbox. `known` are the UIDs that have a row. */
export async function collectArchivedUids(
  { client, mailbox, selected }: FolderPass,
  known: ReadonlySet<number>,
): Promise<UidEnumeration> {
  const isArchived = archivedMailsOf(mailbox.mail_account_id)
  const uids: number[] = []
  let seen = 0
  for await (const message of selected.exists > 0 ? client.fetch('1:*', LABEL_ITEMS) : []) {
    seen++
    if (isArchived(message, known.has(message.uid))) uids.push(message.uid)
  }
  const left = client.mailbox ? client.mailbox.exists : 0
  const isCutShort = isImapConnectionGone(client) || seen < Math.min(selected.exists, left)
  return isCutShort ? { uids: null, reason: 'search-incomplete' } : { uids }
}

const HAS_OTHER_ROW = `
  SELECT 1 FROM mails AS m JOIN mails AS other
    ON other.mail_account_id = m.mail_account_id AND other.server_id = m.server_id
  WHERE m.pid = ? AND other.pid <> m.pid`

/** For mails that are in the inbox again, or snoozed. False when one has no row elsewhere yet, and so keeps this one. */
export async function deleteBroughtBack(
  folder: Omit<DeletionOrder, 'targets'>,
  rows: readonly FolderRow[],
): Promise<boolean> {
  const targets = rows.filter(({ pid }) => prepared(db, HAS_OTHER_ROW).get(pid))
  const { deleted } = await deleteMissingMessagesAsync({ ...folder, targets })
  return deleted.length === rows.length
}
