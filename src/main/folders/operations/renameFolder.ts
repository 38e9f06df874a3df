/*
 * Renames a folder and lets its stored rows follow. The request passes the checks that need no
 * server first, then splits: a local folder goes straight to the stored rows, while a folder on a
 * server is renamed there before the rows change. The context is read again once the server
 * operation has its turn, so the rekeys are planned a second time from that state. Both ways end
 * in the same step, which turns a thrown error into a refusal code.
 */
import type { ImapFlow } from 'imapflow'
import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { guarded } from '#main/foundation/failures.ts'
import { checkFolderName } from '#main/localCopy/folders/folderNames.ts'
import { invalidateMailboxListCache } from '#main/localCopy/folders/MailboxListCache.ts'
import { listMailboxes } from '#main/localCopy/folders/MailboxListRoles.ts'
import type { FolderOpRefusal, FolderOpResult, MailboxRow } from '../channels.ts'
import type { FolderContext } from './folderContext.ts'
import { folderContext, isInUse, momentRefusal, refused, standingRefusal } from './folderContext.ts'
import type { FolderRekey } from './MailboxFolderRename.ts'
import { applyFolderRekeys, planFolderRekeys } from './MailboxFolderRename.ts'
import { moveMailsOfRenamedFolders } from './renamedMails.ts'
import { answerOf, listedFolders, operateOnServer, serverText } from './serverOperation.ts'

const RENAME_REFUSALS = {
  exists: 'already-exists',
  missing: 'not-found',
  'no-connection': 'no-connection',
  refused: 'server-refused',
} as const

/** Gives a folder a new name under the same parent. Its mails stay, and everything that names it follows. */
export async function renameMailboxFolder(mailboxId: string, rawName: unknown): Promise<FolderOpResult> {
  // Mails left from an earlier rename go first, so that the context below is read after they have
  // been placed.
  await moveMailsOfRenamedFolders()
  const context = folderContext(mailboxId)
  if (!context) return refused('not-found')
  const standing = standingRefusal(context)
  if (standing) return refused(standing)
  const { row, accountId } = context
  const checked = checkFolderName(rawName, row.delimiter ?? '')
  if (!checked.ok) return checked
  const { name } = checked
  if (name === row.name) return refused('same-name')

  const path = renamedFolderPath(row, name)
  const rekeys = planFolderRekeys(context, path)
  // Ids that the plan itself gives up are no obstacle, so a new id counts as taken when a folder
  // outside the plan has it.
  const others = new Set(context.rows.map(folder => folder.id)).difference(
    new Set(rekeys.map(rekey => rekey.fromId)),
  )
  if (rekeys.some(rekey => others.has(rekey.toId))) return refused('already-exists')
  if (context.isLocal)
    return isInUse(context) ? refused('queued-actions') : follow(context, rekeys, name, 'failed')

  // Asked here to refuse at once; the server operation asks again after its wait, when the answer
  // may differ.
  const moment = momentRefusal(context)
  if (moment) return refused(moment)
  const result = await operateOnServer(context, (client, fresh) => renameOnServer(client, fresh, path, name))
  // After `local-failed` the server has the new name and the rows may still have the old one, so
  // the sync is requested without a list of folders.
  if (result.ok) requestAccountSync(accountId, { folders: rekeys.map(rekey => rekey.toPath) })
  else if (result.code === 'local-failed') requestAccountSync(accountId)
  return result
}

/**
 * With "/" as delimiter, "Work/Old" is cut at 4, keeps "Work/" and becomes "Work/New". Without a
 * delimiter or a parent, the name is the whole path.
 */
function renamedFolderPath({ path, delimiter }: MailboxRow, name: string): string {
  const cut = delimiter ? path.lastIndexOf(delimiter) : -1
  return cut < 0 ? name : path.slice(0, cut + delimiter.length) + name
}

async function renameOnServer(
  client: ImapFlow,
  context: FolderContext,
  path: string,
  name: string,
): Promise<FolderOpResult> {
  // Read before the rename, while the listing still has the old paths.
  const subscribed = await subscribedPaths(client)
  const answer = await answerOf(() => client.mailboxRename(context.row.path, path))
  // Also without an answer: the server may have renamed it.
  invalidateMailboxListCache(context.accountId)
  if (answer.state !== 'done')
    return refused(RENAME_REFUSALS[answer.state], answer.state === 'refused' ? serverText(answer) : '')
  const listed = await listedFolders(client)
  // The folders below go along. Some servers leave them where they were, and say so in their listing.
  const wentAlong = (rekey: FolderRekey, index: number) =>
    index === 0 || !listed || listed.has(rekey.toPath) || !listed.has(rekey.fromPath)
  // If "Work" becomes "Jobs" but the listing has "Work/Old" and no "Jobs/Old", that rekey is
  // dropped and the row keeps its path.
  const rekeys = planFolderRekeys(context, path).filter(wentAlong)
  const result = await follow(context, rekeys, name, 'local-failed')
  await guarded('[folder-ops] subscribing to the renamed folders failed:', async () => {
    for (const { fromPath, toPath } of rekeys.filter(rekey => subscribed.has(rekey.fromPath))) {
      // In this order, since the two may differ in capitals only, which some servers don't tell apart.
      await client.mailboxUnsubscribe(fromPath)
      await client.mailboxSubscribe(toPath)
    }
  })
  return result
}

/** Subscriptions don't go along with a rename, and many programs show no other folders. */
async function subscribedPaths(client: ImapFlow): Promise<Set<string>> {
  // A failed listing counts as no subscriptions: the rename goes on, and none are carried over.
  const listing = await guarded('[folder-ops] listing the folders failed:', () => listMailboxes(client), [])
  return new Set(listing.filter(({ subscribed }) => subscribed).map(({ path }) => path))
}

async function follow(
  context: FolderContext,
  rekeys: FolderRekey[],
  name: string,
  failure: FolderOpRefusal,
): Promise<FolderOpResult> {
  try {
    await applyFolderRekeys(context, rekeys, name)
    // Relies on the renamed folder being the first rekey, which the filter on the server's way
    // keeps.
    return { ok: true, path: rekeys[0]!.toPath }
  } catch (error) {
    console.error('[folder-ops] the rows of a renamed folder did not follow:', error)
    return refused(failure)
  }
}
