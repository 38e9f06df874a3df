import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { listAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import {
  adaptRulesToRetiredFolders,
  adaptSmartFoldersToRetiredFolders,
} from '#main/automation/store/labelFolderRetirement.ts'
import type { RetiredFolders } from '#main/automation/store/labelFolderRewrite.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { isWritableGmailLabel } from '#main/localCopy/accounts/GmailAccount.ts'
import { foldersNamedBy } from '#main/localCopy/folders/storedReferences.ts'
import { foldersInUse } from '#main/owed/removals.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { listSmartFolders } from '#main/search/smartFolders/SmartFolderStore.ts'
import type { LabelFoldersReport } from '../channels.ts'
import { tagIdForLabel } from '../keywords/TagKeywordStore.ts'
import { resolveOrAdoptLabel } from '../keywords/tagAdoption.ts'
import { announceTagsUpdated } from '../TagsUpdatedBroadcast.ts'
import { gmailLabelPathsOf, type ListEntry } from './GmailLabelListDiff.ts'

const MAILS_PER_TURN = 200

interface RetirementSteps {
  /** Gives the mail the label's tag, as the sync does with the labels of a fetched mail. */
  labelMail(pid: number, label: string): unknown
  /** Removes the local folders as the sync does with vanished ones, and returns how many went. */
  removeMailboxes(
    accountId: number,
    folders: { id: string; path: string }[],
    reason: string,
  ): number | Promise<number>
}

interface FolderRow {
  id: string
  path: string
  special_use: string | null
  special_use_override: number | null
}

/**
 * An account that became a Gmail account later still has the label folders that it synced before, frozen. Their
 * mails get the label's tag, and the folders go. One that a queued action still names waits for a later list.
 */
export async function retireGmailLabelFolders(
  accountId: number,
  list: readonly ListEntry[],
  steps: RetirementSteps,
): Promise<LabelFoldersReport | null> {
  const labels = new Set(gmailLabelPathsOf(list))
  const rows = db
    .prepare<[number], FolderRow>(
      'SELECT id, path, special_use, special_use_override FROM mailboxes WHERE mail_account_id = ?',
    )
    .all(accountId)
    .filter(row => labels.has(row.path))
  const inUse = rows.length > 0 ? foldersInUse(accountId) : null
  const retiring = rows.filter(row => !inUse?.has(row.id))
  if (retiring.length === 0) return null

  for (const folder of retiring) {
    if (isWritableGmailLabel(folder.path)) await labelMailsOf(folder, steps)
  }
  const retired = retiredFoldersOf(accountId, retiring)
  announceTagsUpdated()
  const adapted = { ...adaptRulesToRetiredFolders(retired), ...adaptSmartFoldersToRetiredFolders(retired) }

  const folders = await steps.removeMailboxes(
    accountId,
    retiring.map(({ id, path }) => ({ id, path })),
    'that are Gmail labels, which are tags now',
  )
  const report: LabelFoldersReport = {
    accountId,
    accountName:
      db.prepare<[number], string>('SELECT name FROM mail_accounts WHERE id = ?').pluck().get(accountId) ??
      '',
    folders,
    ...adapted,
    mappingsDropped: retiring
      .filter(row => row.special_use && row.special_use_override === 1)
      .map(row => row.path),
  }
  console.log(
    `[gmail-labels] account ${accountId}: ${folders} label folder(s) retired`,
    Object.fromEntries(Object.entries(adapted).map(([what, names]) => [what, names.length])),
  )
  broadcast('gmail-label-folders-retired', report)
  return report
}

/** An empty folder has given no mail its tag; it gets one only if a rule or smart folder needs it. */
function retiredFoldersOf(accountId: number, folders: readonly FolderRow[]): RetiredFolders {
  const named = foldersNamedBy(
    ...listAutomationRules().flatMap(({ conditions, actions }) => [conditions, actions]),
    ...listSmartFolders().map(({ criteria }) => criteria.conditions),
  )
  const tagIdOf = ({ id, path }: FolderRow) => {
    if (!named.includes(id) || !isWritableGmailLabel(path)) return null
    return tagIdForLabel(path) ?? resolveOrAdoptLabel(path)?.tagId ?? null
  }
  return new Map(
    folders.map(folder => [folder.id, { accountId, label: folder.path, tagId: tagIdOf(folder) }]),
  )
}

async function labelMailsOf({ id, path }: FolderRow, steps: RetirementSteps): Promise<void> {
  const pids = db.prepare<[string], number>('SELECT pid FROM mails WHERE mailbox_id = ?').pluck().all(id)
  for (const turn of chunkArray(pids, MAILS_PER_TURN)) {
    for (const pid of turn)
      await guarded('[gmail-labels] could not tag a mail:', () => steps.labelMail(pid, path))
    await yieldToEventLoop()
  }
}
