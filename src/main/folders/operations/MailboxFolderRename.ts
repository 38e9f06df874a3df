/*
 * Moves everything stored about a folder and the folders below it from the old ids and paths to
 * the new ones. Planning gives one old-to-new pair per folder, and applying turns those pairs into
 * SQL for the folder rows, the tables that refer to them, and the rules and smart folders whose
 * JSON holds ids. All of that goes to the database as one batch. Only once it has succeeded do the
 * mails, the settings and the saved searches follow and the windows hear of it, so a rejected
 * batch leaves those untouched.
 */
import { followRenamedFolders } from '#main/automation/engine/deferredQueue.ts'
import { listAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { announceRulesChanged } from '#main/automation/store/ruleCache.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { followSwitchPending } from '#main/localCopy/folders/MailboxSwitchPending.ts'
import { beginToMoveMails, noteNewIds } from '#main/localCopy/folders/renamedFolders.ts'
import { foldersNamedBy, withMovedFolders } from '#main/localCopy/folders/storedReferences.ts'
import { isUidRemapPending, markUidRemapPending } from '#main/localCopy/folders/UidRemapPending.ts'
import { RENAME_ORIGIN_SQL } from '#main/localCopy/mails/snoozeRows.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { renameInSearches } from '#main/search/saved/savedSearches.ts'
import { listSmartFolders } from '#main/search/smartFolders/SmartFolderStore.ts'
import type { FolderContext } from './folderContext.ts'
import { rekeySettings } from './MailboxSettingsRefs.ts'
import { moveMailsOfRenamedFolders } from './renamedMails.ts'

// What follows a folder to its new path. The mails keep their rows; nothing is downloaded again. Most of them follow when
// the rename is over.

export interface FolderRekey {
  fromId: string
  toId: string
  fromPath: string
  toPath: string
}

/**
 * These name a folder by account and path instead of by id. Two accounts may each have a folder
 * "Work", so their update also has to match the account.
 */
const TABLES_BY_PATH = [
  'imap_flagged_deletions',
  'pending_mail_deletions',
  'replay_uid_overrides',
  'pending_appends',
]

/**
 * Run for each folder, all with the same named parameters. With OR REPLACE, a row that already
 * holds the new key is deleted where a plain UPDATE would fail and take the whole batch with it.
 */
const REKEY_FOLDER = [
  'UPDATE mailboxes SET id = @toId, path = @toPath, name = @name, parent_path = @parentPath, parents = @parents WHERE id = @fromId',
  // A cursor that a folder of that name once left behind gives way.
  'UPDATE OR REPLACE mailbox_state SET id = @toId, mailbox_path = @toPath WHERE id = @fromId',
  'UPDATE automation_pending_rules SET mailbox_id = @toId WHERE mailbox_id = @fromId',
  'UPDATE OR REPLACE restored_folders SET mailbox_id = @toId WHERE mailbox_id = @fromId',
  'UPDATE kept_mails SET mailbox_id = @toId WHERE mailbox_id = @fromId',
  ...TABLES_BY_PATH.map(
    table =>
      `UPDATE OR REPLACE ${table} SET mailbox_path = @toPath WHERE mail_account_id = @accountId AND mailbox_path = @fromPath`,
  ),
  RENAME_ORIGIN_SQL,
]

/** One for the folder, which comes first, and one for each folder below it. */
export function planFolderRekeys({ row, subtree, accountId }: FolderContext, newPath: string): FolderRekey[] {
  return subtree.map(({ id, path }) => {
    // Only the leading part changes. With "Work" renamed to "Jobs", "Work/2024/May" keeps its
    // "/2024/May" and becomes "Jobs/2024/May"; the folder itself keeps an empty rest and becomes
    // "Jobs".
    const toPath = newPath + path.slice(row.path.length)
    return { fromId: id, toId: formatMailboxId(toPath, accountId), fromPath: path, toPath }
  })
}

/** Rows and references change in one transaction, or not at all, which rejects. The settings follow after it. */
export async function applyFolderRekeys(
  context: FolderContext,
  rekeys: readonly FolderRekey[],
  newName: string,
): Promise<void> {
  const idMap = new Map(rekeys.map(rekey => [rekey.fromId, rekey.toId]))
  // Before the rows, so that the UIDs of another mailbox are never without their marks.
  markUidRemapPending(rekeys.flatMap(({ fromId, toId }) => (isUidRemapPending(fromId) ? toId : [])))
  followSwitchPending(context.accountId, rekeys)
  // The statements are built from the rows and rules as they stand before the batch runs.
  await dbAsync.batch([
    ...folderRekeyStatements(context, rekeys, newName),
    ...beginToMoveMails(rekeys),
    ...folderReferenceStatements(idMap),
  ])
  noteNewIds(rekeys)
  void moveMailsOfRenamedFolders()
  followRenamedFolders(idMap)
  // The rows are already committed here, so a failure in the settings or searches is logged and
  // the remaining steps still run.
  guarded('[folder-ops] moving the folder ids in the settings failed:', () => rekeySettings(idMap))
  guarded('[folder-ops] renaming the folder in the saved searches failed:', () => {
    followInSearches(context.row.name, newName)
    for (const { fromPath, toPath } of rekeys) followInSearches(fromPath, toPath)
  })
  const renamed = rekeys.map(({ fromId, toId }) => ({ from: fromId, to: toId }))
  // The batch wrote the rules with SQL of its own, so their change has to be announced separately.
  guarded('[folder-ops] telling the windows about the moved rules failed:', announceRulesChanged)
  broadcast('mailbox-folders-changed', { accountId: context.accountId, renamed, removed: [] })
  broadcast('refresh-all-mail-data-from-db')
}

/** They name folders as the user would; where another folder has the old name too, they go on with that. */
function followInSearches(from: string, to: string): void {
  // Runs after the batch, when the renamed folder no longer has its old name. A hit therefore
  // means another folder, by its name or by its path.
  const isTaken = db.prepare(
    'SELECT 1 FROM mailboxes WHERE zv_lower(@from) IN (zv_lower(name), zv_lower(path))',
  )
  if (!isTaken.get({ from })) renameInSearches('folderName', from, to)
}

function folderRekeyStatements(
  { row: root, subtree, accountId }: FolderContext,
  rekeys: readonly FolderRekey[],
  newName: string,
): Statement[] {
  return rekeys.flatMap(rekey => {
    // Found as long as the pairs were planned from this same context.
    const row = subtree.find(folder => folder.id === rekey.fromId)!
    // Compared by identity: `subtree` has to contain the very object that is `row`. The renamed
    // folder stays under its parent and takes the new name, while those below keep their names and
    // get new parents.
    const isRoot = row === root
    const parentPath = isRoot
      ? (row.parent_path ?? '')
      : rekey.toPath.slice(0, rekey.toPath.lastIndexOf(root.delimiter))
    // For "Jobs/2024/May" the parent path is "Jobs/2024" and the list is ["Jobs","2024"].
    const parents = isRoot ? parseRowJsonArray(row.parents) : parentPath.split(root.delimiter)
    const params = [
      {
        ...rekey,
        accountId,
        name: isRoot ? newName : row.name,
        parentPath,
        parents: JSON.stringify(parents),
      },
    ]
    return REKEY_FOLDER.map(sql => ({ sql, params }))
  })
}

/**
 * The ids sit inside JSON, so the replacing is done here and not in SQL. Rules and smart folders
 * that name no moved folder get no statement and keep their `updated_at`.
 */
function folderReferenceStatements(idMap: ReadonlyMap<string, string>): Statement[] {
  const isMoved = (id: string) => idMap.has(id)
  const rules = listAutomationRules()
    .filter(({ conditions, actions }) => foldersNamedBy(conditions, actions).some(isMoved))
    .map(({ id, conditions, actions }) => ({
      sql: 'UPDATE automation_rules SET conditions_json = ?, actions_json = ?, updated_at = ? WHERE id = ?',
      params: [
        JSON.stringify(withMovedFolders(conditions, idMap)),
        JSON.stringify(withMovedFolders(actions, idMap)),
        Date.now(),
        id,
      ],
    }))
  const smartFolders = listSmartFolders()
    .filter(({ criteria }) => foldersNamedBy(criteria.conditions).some(isMoved))
    .map(({ id, criteria }) => ({
      sql: 'UPDATE saved_searches SET criteria_json = ?, updated_at = ? WHERE id = ?',
      params: [
        JSON.stringify({ ...criteria, conditions: withMovedFolders(criteria.conditions, idMap) }),
        Date.now(),
        id,
      ],
    }))
  return [...rules, ...smartFolders]
}
