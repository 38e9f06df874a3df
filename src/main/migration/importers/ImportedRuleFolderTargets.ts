// An account that comes in together with its rules has no folders yet. Their targets are stored as a best guess,
// and set right after the account's first folder list.

import { announceRulesChanged } from '#main/automation/store/ruleCache.ts'
import { isAccountDeleted } from '#main/connections/SyncState.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { canonicalIncomingHost } from '#main/localCopy/accounts/MailboxHost.ts'
import type { RuleAction } from '#main/search/shared/ruleTypes.ts'
import type { ParsedMailFolder, RuleAccountRef } from '../importModel.ts'
import {
  accountDelimiter,
  type FolderRow,
  findRuleFolder,
  localLevelName,
  readRuleFolderRef,
} from '../mapping/RuleFolderTarget.ts'
import type { PendingFolder, ResolvedFolder } from '../mapping/RuleMapper.ts'
import { roleOfFileName } from '../thunderbird/ThunderbirdMailFolders.ts'

/**
 * The newest credentials of an account come first, so a `find` meets them before older ones.
 * Without `ifnull`, accounts with no type would drop out, since a comparison with NULL is not true
 * in SQL.
 */
const LOGINS = `
  SELECT a.id, c.incoming_server AS host, c.incoming_username AS login, a.email_address AS address
  FROM mail_accounts a JOIN mail_account_credentials c ON c.mail_account_id = a.id
  WHERE ifnull(a.account_type, 'imap') <> 'local' ORDER BY a.id, c.id DESC`
/**
 * `min` yields one row in any case, with NULL when there is no local account.
 */
const LOCAL_ACCOUNT = "SELECT min(id) FROM mail_accounts WHERE account_type = 'local'"
const RECORD = `
  INSERT OR REPLACE INTO imported_rule_folder_targets (rule_id, action_id, mail_account_id, segments_json, stored_value, created_at)
  VALUES (@ruleId, @actionId, @accountId, @segments, @value, @now)`
const WAITING = `
  SELECT rule_id AS ruleId, action_id AS actionId, segments_json AS segments, stored_value AS value
  FROM imported_rule_folder_targets WHERE mail_account_id = ?`

type WaitingTarget = Record<'ruleId' | 'actionId' | 'value', string> & { segments: unknown }

function folderRows(accountId: number): FolderRow[] {
  return db
    .prepare<[number], FolderRow>(
      'SELECT path, delimiter, special_use FROM mailboxes WHERE mail_account_id = ?',
    )
    .all(accountId)
}

/**
 * Finds the account that uses this server and login. An empty host matches nothing, and accounts
 * marked as deleted are passed over.
 */
export function accountForServer(host: string, username: string): number | undefined {
  const wanted = canonicalIncomingHost(host)
  const candidates = db
    .prepare<[], { id: number } & Record<'host' | 'login' | 'address', string | null>>(LOGINS)
    .all()
    .filter(row => wanted && canonicalIncomingHost(row.host) === wanted && !isAccountDeleted(row.id))
  const user = username.trim().toLowerCase()
  // Without a username the host has to be unambiguous. The ids go through a Set because one
  // account can have several credential rows; two different accounts on the host give undefined.
  if (!user) return new Set(candidates.map(({ id }) => id)).size === 1 ? candidates[0]!.id : undefined
  const by = (column: 'login' | 'address') =>
    candidates.find(row => row[column]?.trim().toLowerCase() === user)
  // A matching login on any account wins over a matching address, even if the account with the
  // address comes first.
  return (by('login') ?? by('address'))?.id
}

/**
 * `mailFolders` are those of the other program's profile, so that a rule files where their mails go. `ownServer` is how
 * that program names the server of the rule's account, which may have been found by its address only.
 */
export function resolveImportedRuleFolder(
  target: string,
  context: {
    /**
     * The account the rule belongs to. A target that names a server looks for that server's
     * account instead.
     */
    accountId?: number
    mailFolders?: readonly ParsedMailFolder[]
    ownServer?: RuleAccountRef['server']
  },
): ResolvedFolder {
  const ref = readRuleFolderRef(target)
  // An unreadable target gives an empty value, without a note.
  if (!ref) return { value: '' }
  const { segments, label } = ref
  const unresolved = (value: string): ResolvedFolder => ({
    value,
    note: { code: 'action-folder-unresolved', folder: label },
  })
  if (ref.kind === 'local') {
    // An existing local folder is preferred; only if none is found is the path created.
    const localId = db.prepare<[], number | null>(LOCAL_ACCOUNT).pluck().get()
    const known = localId ? findRuleFolder(folderRows(localId), segments) : undefined
    if (localId && known) return { value: formatMailboxId(known.path, localId) }
    // A rule without its folder would never run. The folder's mails, which come in after the rules, go there too.
    const made = ensureLocalMailboxPath(localLevelsOf(segments, context.mailFolders))
    return made.ok ? { value: formatMailboxId(made.path, made.accountId) } : unresolved(label)
  }
  // A POP account's folder is not the one of the same name in the rule's own account.
  if (ref.kind === 'otherStore') return unresolved(label)
  let { accountId } = context
  if (ref.kind === 'server') {
    const { ownServer } = context
    const isOwn = ref.host === ownServer?.host && ref.username === ownServer.username
    // Falls back to the rule's own account only when host and username are written exactly as that
    // account's are. Another server that is not set up here stays unresolved, so that the rule
    // does not file into the wrong mailbox.
    accountId = accountForServer(ref.host, ref.username) ?? (isOwn ? accountId : undefined)
  }
  if (!accountId) return unresolved(label)
  const rows = folderRows(accountId)
  const found = findRuleFolder(rows, segments)
  // Without a match the path is a guess: the segments joined by the account's delimiter, such as
  // `Work/2023` for `Work` and `2023` with a slash.
  const value = formatMailboxId(found?.path ?? segments.join(accountDelimiter(rows)), accountId)
  // No rows means that the folder list has not come yet, so the guess is marked as pending. If
  // there are rows but no match, the folder is really missing: the guess is kept, with a note.
  if (rows.length === 0) return { value, pending: { accountId, segments } }
  return found ? { value } : { value, note: { code: 'action-folder-missing', folder: label } }
}

function localLevelsOf(segments: string[], mailFolders: readonly ParsedMailFolder[] = []): string[] {
  const isLocal = ({ storeKind }: ParsedMailFolder) => storeKind === 'local'
  return segments.map((name, depth) => {
    // Only the top level can have a role. It is taken from the profile's local folder of that name
    // or, failing that, from the name itself.
    if (depth > 0) return localLevelName({ name })
    const known = mailFolders.find(folder => isLocal(folder) && folder.levels[0]?.name === name)?.levels[0]
    return localLevelName(known ?? { name, role: roleOfFileName(name) })
  })
}

/**
 * `settleRule` later compares the value recorded here with the action's, so it has to be the text
 * that the rule was saved with.
 */
export function recordPendingRuleFolders(ruleId: string, pending: PendingFolder[]): void {
  for (const target of pending)
    db.prepare(RECORD).run({ ...target, ruleId, segments: JSON.stringify(target.segments), now: Date.now() })
}

/** For the sync, once it has stored a complete, fresh folder list. Never throws. */
export function settleImportedRuleFoldersAfterList(accountId: number): void {
  try {
    const waiting = prepared<WaitingTarget>(db, WAITING).all(accountId)
    const rows = waiting.length > 0 ? folderRows(accountId) : []
    // With nothing waiting or no folders stored, the records stay as they are for a later list.
    if (rows.length === 0) return
    const byRule = Map.groupBy(waiting, ({ ruleId }) => ruleId)
    // The filter also does the work: `settleRule` writes the rule and returns whether it changed.
    const changed = [...byRule].filter(([ruleId, targets]) => settleRule(ruleId, targets, accountId, rows))
    // Removes the targets that found no folder as well. They get this one try, and their actions
    // keep the guess.
    db.prepare('DELETE FROM imported_rule_folder_targets WHERE mail_account_id = ?').run(accountId)
    if (changed.length === 0) return
    console.info(
      `[rules] imported folder targets settled for account ${accountId}: ${changed.length} rule(s)`,
    )
    // Only after the updates, and only if a rule changed, so that whoever reloads the rules finds
    // the new values.
    announceRulesChanged()
  } catch (error) {
    console.warn('[rules] imported folder targets not settled:', errorMessage(error))
  }
}

function settleRule(ruleId: string, targets: WaitingTarget[], accountId: number, rows: FolderRow[]): boolean {
  const actions = parseRowJsonArray<RuleAction>(
    db
      .prepare<[string], string>('SELECT actions_json FROM automation_rules WHERE id = ?')
      .pluck()
      .get(ruleId),
  )
  let hasChanged = false
  for (const target of targets) {
    // With another value, the user has chosen a folder meanwhile.
    const action = actions.find(({ id, value }) => id === target.actionId && value === target.value)
    const folder = findRuleFolder(rows, parseRowJsonArray(target.segments).map(String))
    if (!action || !folder) continue
    // Stands before the `||=` below, which stops evaluating its right side after the first change;
    // the assignment must happen for each target. If the guess was `Work/2023` and the server has
    // `Work.2023`, the value changes; a guess that was right causes no write.
    action.value = formatMailboxId(folder.path, accountId)
    hasChanged ||= action.value !== target.value
  }
  if (hasChanged)
    db.prepare('UPDATE automation_rules SET actions_json = ?, updated_at = ? WHERE id = ?').run(
      JSON.stringify(actions),
      Date.now(),
      ruleId,
    )
  return hasChanged
}
