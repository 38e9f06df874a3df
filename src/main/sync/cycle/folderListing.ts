import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ImapFlow, ListResponse } from 'imapflow'
import { noteNewFolders } from '#main/arrivals/appearance.ts'
import { runDraftRetryPass } from '#main/compose/upload/draftRetry.ts'
import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { imapConnectionGoneError, isImapConnectionClosed } from '#main/connections/imapErrors.ts'
import { targetMailboxIsMissing } from '#main/connections/imapStoreOps.ts'
import { ownPrefixOf } from '#main/connections/namespaces.ts'
import { leaveFolder } from '#main/connections/withMailboxLock.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { foldCase } from '#main/foundation/foldCase.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import type { Mailbox } from '#main/foundation/records/Mailbox.ts'
import { applyLabelsAsTags } from '#main/intake/pipeline/gmailLabels.ts'
import { cycleProfiler } from '#main/intake/SyncProfiler.ts'
import { labelsAreTags } from '#main/localCopy/accounts/GmailAccount.ts'
import {
  followRenamedAllMail,
  isAllMail,
  isAllSpecialUse,
  pickAllMailPath,
  rememberAllMailPathFromList,
} from '#main/localCopy/folders/AllMailPath.ts'
import type { FolderRecord } from '#main/localCopy/folders/MailboxDAO.ts'
import {
  findAllForMailAccount,
  findBySpecialUse,
  folderRoleOf,
  saveListedFolder,
  wereFoldersListed,
} from '#main/localCopy/folders/MailboxDAO.ts'
import {
  getCachedMailboxList,
  invalidateMailboxListCache,
  setCachedMailboxList,
} from '#main/localCopy/folders/MailboxListCache.ts'
import { sortListedMailboxes } from '#main/localCopy/folders/MailboxListOrder.ts'
import { listMailboxes } from '#main/localCopy/folders/MailboxListRoles.ts'
import { readMailboxState } from '#main/localCopy/folders/MailboxState.ts'
import { noteFoldersOfOthers } from '#main/localCopy/folders/othersFolders.ts'
import { partition } from '#main/localCopy/mails/mailPlaces.ts'
import { settleImportedRuleFoldersAfterList } from '#main/migration/importers/ImportedRuleFolderTargets.ts'
import { deleteEmptyFolder, foldersInUse } from '#main/owed/removals.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { retireGmailLabelFolders } from '#main/tags/gmail/GmailLabelFolderRetire.ts'
import { reconcileGmailLabelList } from '#main/tags/gmail/GmailLabelList.ts'
import { removeLocalMailboxes } from '../localMailboxRemoval.ts'
import { lookElsewhere } from '../lookElsewhere.ts'
import { getPendingMassRemoval, setPendingMassRemoval } from '../PendingMassRemoval.ts'
import type { Attempt } from './Attempt.ts'
import { computeMailboxPrunePlan } from './MailboxPrunePlan.ts'

interface FolderListing {
  all: ListResponse[]
  /** Those whose mails are kept, in the order in which they are synced. */
  synced: ListResponse[]
  /** The paths that the account did not have before. */
  added: ReadonlySet<string>
  /** Not a remembered one. */
  isFresh: boolean
}

/** Learns the account's folders and gives each that is synced its row. */
export async function listAccountFolders(attempt: Attempt): Promise<FolderListing> {
  const { mailAccount, client, ask } = attempt
  const remembered = ask.forceFreshList ? undefined : getCachedMailboxList(mailAccount.id)
  const all =
    remembered ??
    (await cycleProfiler.time(`account-${mailAccount.id}:list-mailboxes`, () => listMailboxes(client)))
  // There may be hundreds: clicks get their turn before they are stored, and after it.
  await nextTurn()
  if (isImapConnectionClosed(client)) throw imapConnectionGoneError()
  if (attempt.shouldStop()) return { all, synced: [], added: new Set(), isFresh: false }

  const hasLabels = labelsAreTags(mailAccount.credentials)
  const allMail = hasLabels ? pickAllMailPath(all) : null
  const kept = all.flatMap(folder => {
    if (folder.path === allMail) return { ...folder, specialUse: '\\Archive' }
    return shouldSkipMailbox(folder, hasLabels) ? [] : folder
  })
  const sorted = sortListedMailboxes(kept)
  const isFirst = !wereFoldersListed(mailAccount.id)
  const added = storeFolderRows(mailAccount.id, sorted)
  // What lies in All Mail alone, the labels tell, and the rows of the other folders. A new account's inbox has to be there
  // before years of archived mail.
  const [archive, synced] = partition(sorted, ({ path }) => path === allMail)
  if (!isFirst) synced.push(...archive)
  else if (allMail) requestAccountSync(mailAccount.id)
  if (isFirst)
    void guarded('[sync] uploading the drafts that waited for the folders failed:', runDraftRetryPass)
  noteFoldersOfOthers(mailAccount.id, client, synced)
  await nextTurn()
  if (!remembered) {
    setCachedMailboxList(mailAccount.id, all)
    rememberAllMailPathFromList(mailAccount.id, all)
    await followRenamedAllMail(mailAccount.id, all)
    settleImportedRuleFoldersAfterList(mailAccount.id)
    if (hasLabels) await followGmailLabels(attempt, all)
  }
  return { all, synced, added, isFresh: !remembered }
}

const holdsMails = ({ flags }: ListResponse) => !flags.has('\\Noselect') && !flags.has('\\NoSelect')

/** A folder of all mail only repeats the others, and Gmail's labels reach the app as tags. */
function shouldSkipMailbox(folder: ListResponse, hasLabels: boolean): boolean {
  const { path, name, specialUse } = folder
  if (isAllSpecialUse(specialUse) || !holdsMails(folder)) return true
  return hasLabels && !specialUse?.trim() && !['INBOX', 'SNOOZED'].includes((name || path).toUpperCase())
}

/** Writes only what differs: most listings are the same as the last. Returns the paths that are new. */
function storeFolderRows(accountId: number, folders: ListResponse[]): Set<string> {
  const stored = new Map(findAllForMailAccount(accountId).map(mailbox => [mailbox.path, mailbox]))
  const givenByHand = new Set(
    [...stored.values()].filter(isGivenByHand).map(({ specialUse }) => folderRoleOf(specialUse)),
  )
  const changed = folders
    .map(
      (folder, orderNumber): FolderRecord => ({
        path: folder.path,
        name: folder.name,
        delimiter: folder.delimiter,
        flags: folder.flags,
        specialUse: folder.specialUse,
        parent_path: folder.parentPath,
        parents: folder.parent,
        orderNumber,
      }),
    )
    .filter(folder => !isStoredAs(folder, stored.get(folder.path), givenByHand))
  // One commit: a first listing may name hundreds.
  db.transaction(() => {
    for (const folder of changed) saveListedFolder(folder, accountId, { serverConfirmed: true })
  })()
  if (changed.length > 0) broadcast('refresh-all-mail-data-from-db')
  const added = new Set(changed.map(({ path }) => path).filter(path => !stored.has(path)))
  // What another device has archived is no news, even in an account that had no All Mail until now.
  noteNewFolders(
    accountId,
    [...added].filter(path => !isAllMail(accountId, path)),
  )
  return added
}

const isGivenByHand = (folder: Mailbox) => folder.special_use_override === 1

/** `givenByHand`: the roles that the user has chosen a folder for, and which no listing gives to another. */
function isStoredAs(
  folder: FolderRecord,
  stored: Mailbox | undefined,
  givenByHand: ReadonlySet<string>,
): boolean {
  if (stored?.server_confirmed !== 1) return false
  // Whether a folder is marked as having news says nothing about the folder itself.
  const flagsOf = ({ flags = [] }: FolderRecord) =>
    [...flags]
      .map(folderRoleOf)
      .filter(flag => !flag.endsWith('marked'))
      .sort()
      .join()
  const role = folderRoleOf(folder.specialUse)
  return (
    stored.name === folder.name &&
    stored.delimiter === folder.delimiter &&
    stored.orderNumber === folder.orderNumber &&
    flagsOf(stored) === flagsOf(folder) &&
    (isGivenByHand(stored) || folderRoleOf(stored.specialUse) === (givenByHand.has(role) ? '' : role))
  )
}

async function followGmailLabels(
  { mailAccount: { id }, client }: Attempt,
  all: ListResponse[],
): Promise<void> {
  await guarded('[gmail-labels] comparing the label list failed:', () =>
    reconcileGmailLabelList(client, id, all),
  )
  await guarded('[gmail-labels] retiring the label folders failed:', () =>
    retireGmailLabelFolders(id, all, {
      labelMail: (pid, label) => applyLabelsAsTags(pid, new Set([label])),
      removeMailboxes: removeLocalMailboxes,
    }),
  )
}

/** Some servers go on listing a deleted folder until somebody tries to open it. True when one of these was such a folder. */
export async function isUnlistedByNow(client: ImapFlow, folders: readonly ListResponse[]): Promise<boolean> {
  const listed = new Set((await listMailboxes(client)).filter(holdsMails).map(({ path }) => path))
  return folders.some(({ path }) => !listed.has(path))
}

type VanishedReport = (accountId: number, mailboxIds: string[]) => void

let reportVanished: VanishedReport = () => {}

/** Who tells the user what still named the folders that another program has deleted or renamed. */
export function provideVanishedFolderReport(report: VanishedReport): void {
  reportVanished = report
}

/** Removes the folders that the server no longer has. `failed` are those that it has and did not let us read. */
export async function pruneVanishedFolders(
  attempt: Attempt,
  { all, synced, added, isFresh }: FolderListing,
  failed: readonly ListResponse[],
): Promise<void> {
  const {
    mailAccount: { id: accountId },
    client,
    revision,
    ask: { folders: asked },
  } = attempt
  const inUse = guarded(
    '[sync] could not tell which folders are still needed, none is removed:',
    () => foldersInUse(accountId),
    null,
  )
  if (!isFresh || !inUse) return
  const mailboxIdOf = (path: string) => formatMailboxId(path, accountId)
  // The name of a deleted folder stays listed while others lie below it. Nobody can delete the inbox.
  const stillThere = all.filter(folder => holdsMails(folder) || folder.path === 'INBOX')
  const isUnread = ({ path }: ListResponse) => !readMailboxState(mailboxIdOf(path))
  const isLeftOut = Boolean(asked?.length) && synced.some(isUnread)
  const plan = computeMailboxPrunePlan({
    // The user may hide All Mail from mail programs, which deletes nothing.
    localRows: findAllForMailAccount(accountId).filter(({ path }) => !isAllMail(accountId, path)),
    serverMailboxIds: new Set(stillThere.map(({ path }) => mailboxIdOf(path))),
    blockedByQueue: inUse,
    listWasFresh: isFresh,
    // A new one may be a vanished one under its new name, and takes over what hangs off its mails once it is read.
    hadFailedMailboxes: isLeftOut || failed.some(folder => added.has(folder.path) || isUnread(folder)),
    connectionLost: isImapConnectionClosed(client),
    mailboxIdOf,
    namespacePrefix: ownPrefixOf(client),
    pendingMassRemoval: getPendingMassRemoval(accountId, revision),
  })
  if (isLeftOut && plan.candidateCount > 0) lookElsewhere(accountId)
  if (plan.pendingMassRemoval) setPendingMassRemoval(accountId, revision, plan.pendingMassRemoval)
  if (plan.reason) console.warn(`[sync] No folder of account ${accountId} is removed: ${plan.reason}`)

  const gone: Mailbox[] = []
  for (const folder of plan.toRemove) {
    await leaveFolder(client, folder.path)
    const isGone = plan.namespaceTwins.includes(folder) || (await isNoMore(client, folder.path, all))
    if (isImapConnectionClosed(client) || attempt.shouldStop()) return
    if (isGone) gone.push(folder)
    else console.warn(`[sync] ${maskName(folder.path)} is not listed but may still be there, so it stays`)
  }
  const removed = await removeLocalMailboxes(accountId, gone, 'that the server no longer lists')
  // A role that the user had given to one of them goes back to the folder that has it on the server.
  if (gone.some(isGivenByHand)) storeFolderRows(accountId, synced)
  const standIns = plan.keptUnconfirmed.filter(isStandIn).filter(({ id }) => deleteEmptyFolder(id))
  if (standIns.length > 0) broadcast('refresh-all-mail-data-from-db')
  // Something still needs the others. The next sync comes back to them, which takes a fresh list.
  if (removed < gone.length || plan.keptBlocked.length > 0) invalidateMailboxListCache(accountId)
  guarded('[sync] reporting what used the removed folders failed:', () =>
    reportVanished(
      accountId,
      gone.map(({ id }) => id),
    ),
  )
}

/** A list that was cut short looks like a deleted folder; only the folder itself tells them apart. */
async function isNoMore(client: ImapFlow, path: string, all: readonly ListResponse[]): Promise<boolean> {
  if (await targetMailboxIsMissing(client, path)) return true
  const listed = all.find(folder => foldCase(folder.path) === foldCase(path))
  if (!listed) return false
  const ask = { uidNext: true, uidValidity: true }
  const status = await client.status(path, ask).catch(() => undefined)
  // Refused: only the name is left.
  if (listed.path === path) return status === false
  // Another device gave it other capitals, and the server takes them for the same name.
  const other = await client.status(listed.path, ask).catch(() => undefined)
  return Boolean(
    status && other && status.uidValidity === other.uidValidity && status.uidNext === other.uidNext,
  )
}

/** It was made here before anybody knew that the server has a folder for this. */
function isStandIn({ id, mail_account_id: accountId, specialUse }: Mailbox): boolean {
  const role = folderRoleOf(specialUse)
  return role !== '' && findBySpecialUse(accountId, role)?.id !== id
}
