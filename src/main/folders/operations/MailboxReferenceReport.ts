/*
 * Compares the removed ids with the folders that still exist, then looks for the missing ones in
 * enabled rules, smart folders, the badge and the search exclusions. Those in the two settings are
 * taken out on the way, even when no report follows. The report goes to the windows and to the
 * caller.
 */
import { listAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { existingMailboxIds, mailboxRefParts } from '#main/localCopy/folders/MailboxExistence.ts'
import { foldersNamedBy } from '#main/localCopy/folders/storedReferences.ts'
import { broadcastAppSettings } from '#main/runtime/IPC-Store.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { listSmartFolders } from '#main/search/smartFolders/SmartFolderStore.ts'
import type { OrphanedReferences } from '../channels.ts'
import { forgetMailboxIdsInSettings } from './MailboxSettingsRefs.ts'

/**
 * Tells the user which of the removed folders were still in use, and by what; null when none was. Rules and smart
 * folders stay as they are: a rule is paused until its folder is back. Call it after the folders' rows have gone.
 */
export function announceRemovedMailboxReferences(
  accountId: number,
  mailboxIds: Iterable<string>,
  accountName = findAccount(accountId)?.name ?? '',
): OrphanedReferences | null {
  const named = new Set(mailboxIds)
  // With ids a, b and c of which b still has its row, a and c are gone. When the lookup yields
  // nothing, `named` is subtracted from itself: no folder counts as gone, and no setting is
  // touched.
  const gone = named.difference(existingMailboxIds(named) ?? named)
  if (gone.size === 0) return null

  const inUse = new Set<string>()
  // Besides answering, it collects the ids in `inUse`, from which the report takes its folders. It
  // therefore has to run for each place of use.
  const usesGone = (ids: string[]) => {
    const used = ids.filter(id => gone.has(id))
    for (const id of used) inUse.add(id)
    return used.length > 0
  }
  const rules = listAutomationRules().filter(
    rule => rule.enabled && usesGone(foldersNamedBy(rule.conditions, rule.actions)),
  )
  const smartFolders = listSmartFolders().filter(({ criteria }) =>
    usesGone(foldersNamedBy(criteria.conditions)),
  )
  const { badgeIds, badgeCounted, excludedIds } = forgetMailboxIdsInSettings(gone)
  if (badgeIds.length + excludedIds.length > 0) broadcastAppSettings()
  // While the badge does not count by folders, its ids are removed from the setting but not
  // reported as in use.
  const badge = badgeCounted && usesGone(badgeIds)
  const searchExclusion = usesGone(excludedIds)
  if (inUse.size === 0) return null

  const report = {
    accountId,
    accountName,
    folders: Array.from(inUse, id => mailboxRefParts(id).path),
    rules: rules.map(rule => rule.name),
    smartFolders: smartFolders.map(folder => folder.name),
    badge,
    searchExclusion,
  }
  console.info(
    `[mailbox-refs] account ${accountId}: ${inUse.size} removed folder(s) were in use, rules paused ${rules.length}, smart folders ${smartFolders.length}, badge ${badge}, search exclusion ${searchExclusion}`,
  )
  broadcast('mailbox-references-orphaned', report)
  return report
}
