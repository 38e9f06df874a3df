import { dockSettings } from '#main/desktop/settings.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseRowJsonArray, parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { settings } from '#main/foundation/settings.ts'
import { partition } from '#main/localCopy/mails/mailPlaces.ts'
import { broadcastAppSettings } from '#main/runtime/IPC-Store.ts'
import { searchSettings } from '#main/search/settings.ts'

// The settings that name folders.

const BADGE_FOLDERS = `appSettings.${dockSettings.badgeMailboxIds.key}`
const EXCLUDED_FROM_SEARCH = `appSettings.${searchSettings.excludedFolders.key}`
const STARTING_FOLDER = 'appSettings.startingMailboxId'
const COLLAPSED_IN_SIDEBAR = 'appSettings.sidebar.collapsedFolders'

export function rekeySettings(idMap: ReadonlyMap<unknown, string>): void {
  let hasChanged = false
  for (const key of [BADGE_FOLDERS, EXCLUDED_FROM_SEARCH, STARTING_FOLDER, COLLAPSED_IN_SIDEBAR]) {
    const value = settings().get(key)
    if (![value].flat().some(id => idMap.has(id))) continue
    settings().set(key, Array.isArray(value) ? value.map(id => idMap.get(id) ?? id) : idMap.get(value))
    hasChanged = true
  }
  // A window that kept the old ids would write them back with its next change.
  if (hasChanged) broadcastAppSettings()
}

/** Takes folders that are gone out of the badge and of the search exclusions, and returns those that it took out. */
export function forgetMailboxIdsInSettings(mailboxIds: Iterable<string>): {
  badgeIds: string[]
  badgeCounted: boolean
  excludedIds: string[]
} {
  const gone = new Set(mailboxIds)
  const takeOut = (key: string) => {
    const [removed, kept] = partition(parseRowJsonArray(settings().get(key)), id => gone.has(String(id)))
    if (removed.length > 0) settings().set(key, kept)
    return removed.map(String)
  }
  const [badgeIds = [], excludedIds = []] = [BADGE_FOLDERS, EXCLUDED_FROM_SEARCH].map(key =>
    guarded('[mailbox-refs] cleaning folder settings failed:', () => takeOut(key)),
  )
  const { showBadge, badgeSource } = parseRowJsonObject(settings().get('appSettings.dock'))
  return {
    badgeIds,
    badgeCounted: badgeIds.length > 0 && showBadge !== false && badgeSource === 'mailboxes',
    excludedIds,
  }
}
