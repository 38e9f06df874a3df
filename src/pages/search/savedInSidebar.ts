/*
 * Supplies the sidebar and the list menu of the main window with saved searches and smart folders,
 * and keeps their counts fresh. Two shared lists are filled by watchers on the queries, and
 * entries, menu items and counting read from them. Changes to mail and a clock ask for a recount,
 * which stores new numbers and then reloads the queries, so that the watchers pass the numbers on.
 * The following has to start inside a Vue scope, whose end stops the clock and the timer.
 */
import { Bookmark, FolderSearch, Pencil, Search } from 'lucide'
import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { guarded } from '#main/foundation/failures.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import type { SavedSearch, SavedView, SmartFolder } from '#main/search/saved/channels.ts'
import { sparedTagIds } from '#main/search/shared/sparedTags.ts'
import type { MenuItem } from '#pages/components/Menu.vue'
import { attempt } from '#pages/composables/attempt.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { t } from '#pages/i18n.ts'
import { loadView, openedView } from '#pages/mainWindow/list/listState.ts'
import { openView } from '#pages/mainWindow/navigation.ts'
import type { SidebarEntry } from '#pages/mainWindow/sidebar/sections.ts'
import { combinedView, type MailView } from '#pages/mainWindow/views.ts'
import { smartFolderIcon } from '#pages/smartFolders/folderLooks.ts'
import { editSavedSearch, editSmartFolder, useSavedSearches, useSmartFolders } from './savedViews.ts'
import {
  criteriaOfSaved,
  endSearch,
  keepAsSaved,
  openedSearch,
  runSavedSearch,
  savedSearchViewId,
} from './searchState.ts'

/** A count may read every mail, so changes that come in a burst are counted once. */
const RECOUNT_AFTER_MS = 1000
/** Before one is counted again, in times of what its count took. */
const REST = 5
/**
 * A folder may be counted later than its interval says by about this long, since nothing looks in
 * between.
 */
const LOOK_FOR_OVERDUE_MS = 30_000
const MAIL_CHANGES = [
  'saved-searches:changed',
  'imap-sync-done',
  'mailbox-counters-updated',
  'sidebar-counts-changed',
  'mail-seen-updated',
  'mail-tags-updated',
  'mail-note-updated',
  'pin-state-changed',
  'snooze-state-changed',
  'refresh-all-mail-data-from-db',
] as const

/**
 * Both lists are replaced as a whole. A shallowRef would not notice a change made inside one of
 * their items.
 */
const searches = shallowRef<SavedSearch[]>([])
const folders = shallowRef<SmartFolder[]>([])

const openedFolderId = computed(() => {
  const scope = openedView.value?.scope
  return scope?.kind === 'smartFolder' ? scope.folderId : null
})

export function savedEntries(): SidebarEntry[] {
  const { invoke } = window.channelAPI
  const shown = folders.value.filter(folder => folder.show_in_sidebar)
  return [
    ...shown.map(folder => {
      const view = smartFolderView(folder)
      return {
        id: view.id,
        label: () => folder.name,
        icon: view.icon,
        color: folder.color_hex && `#${folder.color_hex}`,
        isOutlined: true,
        // A folder that has not been counted yet shows as zero.
        count: () => folder.cached_unread_count ?? 0,
        countsUnread: true,
        order: orderOf(folder, shown, window.smartFolderAPI.reorder),
        open: () => openView(view),
        showMenu: () =>
          invoke('show-smart-folder-context-menu', { folderId: folder.id, folderName: folder.name }),
      }
    }),
    ...searches.value.map(search => ({
      id: savedSearchViewId(search.id),
      label: () => search.name,
      icon: Search,
      count: () => search.cached_count ?? 0,
      order: orderOf(search, searches.value, window.savedSearchAPI.reorder),
      open: () => runSavedSearch(search),
      showMenu: () =>
        invoke('show-saved-search-context-menu', { searchId: search.id, searchName: search.name }),
    })),
  ]
}

/** For the menu of the list. */
export function savedMenuItems(): MenuItem[] {
  // Read when the menu is built, so its items act on the search and folder that were open then,
  // even if another is opened meanwhile.
  const search = openedSearch.value
  const folder = folders.value.find(({ id }) => id === openedFolderId.value)
  async function saveSearch(): Promise<void> {
    // The opened one may have another place in the sidebar by now.
    const current = searches.value.find(({ id }) => id === search!.saved?.id)
    // A search that is not saved has no id to be found by, so it goes to the dialog itself.
    const saved = await editSavedSearch(current ?? search!)
    if (saved) keepAsSaved(saved)
  }
  // The new folder is opened from the dialog's answer, without waiting for the list to be loaded
  // again.
  async function newFolder(): Promise<void> {
    const created = await editSmartFolder()
    if (created) openView(smartFolderView(created))
  }
  return [
    search && {
      label: t(search.saved ? 'sidebarContextMenu.editSearch' : 'search.saved.save'),
      icon: search.saved ? Pencil : Bookmark,
      run: saveSearch,
    },
    folder && {
      label: t('sidebarContextMenu.editSmartFolder'),
      icon: Pencil,
      // The answer is not needed: if the folder is open, the watcher on the smart folders loads it
      // again once its updated_at has changed.
      run: () => editSmartFolder(folder),
    },
    { label: t('smartFolders.new'), icon: FolderSearch, run: newFolder },
  ].filter(item => !!item)
}

/** Keeps both lists, their counts and the one that is open up to date, for as long as the main window lives. */
export function followSavedViews(): void {
  const [savedSearches, smartFolders] = [useSavedSearches(), useSmartFolders()]
  // Deleting the saved search that is open ends the search, and editing it runs it again. A reload
  // that leaves updated_at as it was, for example one that brings new counts, does neither.
  watch(savedSearches.data, now => {
    searches.value = now
    const opened = openedSearch.value?.saved
    const current = now.find(({ id }) => id === opened?.id)
    if (opened && !current) endSearch()
    else if (current && current.updated_at !== opened?.updated_at) runSavedSearch(current)
  })
  watch(smartFolders.data, (now, before) => {
    folders.value = now
    const [current, earlier] = [now, before].map(list => list.find(({ id }) => id === openedFolderId.value))
    // Needs the folder in the earlier list, so one that was just created is not loaded a second
    // time. For a deleted folder the current updated_at is undefined, which differs too, and the
    // inbox takes its place.
    if (earlier && current?.updated_at !== earlier.updated_at)
      loadView(current ? smartFolderView(current) : combinedView('inbox'))
  })
  followCounts(() => Promise.all([savedSearches.reload(), smartFolders.reload()]))
  followMenus()
}

/**
 * Lets one recount run at a time. The timer variable stays set from the planning until the recount
 * has ended, so a change during the run only sets isDue, and the next round is planned at the end.
 */
function followCounts(reload: () => Promise<unknown>): void {
  const { emailAPI, savedSearchAPI, smartFolderAPI } = window
  let timer: ReturnType<typeof setTimeout> | undefined
  let isDue = false
  const restsUntil = new Map<string, number>()

  /** False while it rests: a folder that looks into texts would keep the computer busy with every mail that is read. */
  async function count({ id, updated_at }: SavedView, work: () => Promise<unknown>): Promise<boolean> {
    // With updated_at in the key, an edited view is counted at once, even if its earlier form is
    // still resting.
    const key = `${id} ${updated_at}`
    const began = performance.now()
    if (began < (restsUntil.get(key) ?? 0)) {
      // Keeps the view on the list of things to do, so that rounds go on until its rest is over.
      isDue = true
      return false
    }
    await guarded('A smart folder or saved search could not be counted:', work)
    const ended = performance.now()
    // A count that took 200 ms is followed by a rest of 1000 ms, measured from its end.
    restsUntil.set(key, ended + REST * (ended - began))
    return true
  }

  /** One after the other, so that a search of the user gets its turn in between. */
  async function recount(): Promise<void> {
    // Cleared before the counting and not after it, or a change that comes in during the run would
    // be forgotten.
    isDue = false
    let hasCounted = false
    for (const folder of folders.value)
      if (folder.show_in_sidebar && (folder.auto_refresh || folder.id === openedFolderId.value))
        hasCounted = (await count(folder, () => smartFolderAPI.refreshCounts(folder.id))) || hasCounted
    for (const search of searches.value) {
      // The mails are counted first and the number is then stored with the search, from where the
      // reload fetches it.
      const work = async () =>
        savedSearchAPI.updateCachedCount(search.id, await emailAPI.countSearchMails(criteriaOfSaved(search)))
      // The count stands before the "||" on purpose. The other way round, the first success would
      // keep the remaining searches from being counted.
      hasCounted = (await count(search, work)) || hasCounted
    }
    if (hasCounted) await reload()
    // Has to come before recountSoon, which starts no timer while this one is set.
    timer = undefined
    if (isDue) recountSoon()
  }
  // The first change of a burst starts the timer and later ones do not put it off, so steady
  // changes cannot delay the count forever.
  function recountSoon(): void {
    isDue = true
    timer ??= setTimeout(recount, RECOUNT_AFTER_MS)
  }
  // "Within the last day" changes with the time alone.
  const isOverdue = (folder: SmartFolder) =>
    folder.show_in_sidebar &&
    folder.auto_refresh &&
    wallAgeMs(folder.last_refreshed_at ?? 0) >= folder.refresh_interval_seconds * 1000
  const clock = setInterval(() => folders.value.some(isOverdue) && recountSoon(), LOOK_FOR_OVERDUE_MS)

  for (const event of MAIL_CHANGES) useEvent(event, recountSoon)
  // A shown folder without auto_refresh is counted only while it is open, so opening it has to ask
  // for a count.
  watch(openedFolderId, id => id && recountSoon())
  onScopeDispose(() => {
    clearInterval(clock)
    clearTimeout(timer)
  })
}

/**
 * The context menus report back with an action and an id. The view is therefore fetched by its id
 * before it is edited or copied, and nothing happens if it is gone by then.
 */
function followMenus(): void {
  const { savedSearchAPI, smartFolderAPI } = window
  useEvent('saved-search-context-menu-action', ({ action, searchId }) =>
    attempt(async () => {
      if (action === 'delete') return savedSearchAPI.delete(searchId)
      const search = await savedSearchAPI.get(searchId)
      return search && editSavedSearch(search)
    }),
  )
  useEvent('smart-folder-context-menu-action', ({ action, folderId }) =>
    attempt(async () => {
      if (action === 'delete') return smartFolderAPI.delete(folderId)
      const folder = await smartFolderAPI.get(folderId)
      if (!folder) return
      if (action === 'edit') return editSmartFolder(folder)
      // What is neither delete nor edit makes a copy: the fields are taken over, but the id is
      // cleared and the name changed.
      return smartFolderAPI.create({
        ...folder,
        id: undefined,
        name: t('common.copyName', { name: folder.name }),
      })
    }),
  )
}

function smartFolderView(folder: SmartFolder): MailView {
  return {
    id: `smart-folder:${folder.id}`,
    icon: smartFolderIcon(folder),
    label: () => folder.name,
    scope: { kind: 'smartFolder', folderId: folder.id },
    sparedTagIds: sparedTagIds(folder.criteria),
    // Pages are asked for by the folder's id, without its criteria. That is why an edited folder
    // has to be loaded again to show other mails.
    loadPage: (...paging) => window.smartFolderAPI.getMails(folder.id, ...paging),
  }
}

function orderOf(
  view: SavedView,
  among: SavedView[],
  reorder: (ids: string[]) => Promise<boolean>,
): SidebarEntry['order'] {
  const ids = among.map(({ id }) => id)
  const place = ids.indexOf(view.id)
  return {
    list: ids.join(),
    place,
    // Takes the view out and puts it back at its new place: in a, b, c, shifting c by -1 gives a,
    // c, b. Without the lower limit of 0, shifting the first one by -1 would insert at -1, which
    // toSpliced counts from the end. A place beyond the end becomes the last.
    shift: by => reorder(ids.toSpliced(place, 1).toSpliced(Math.max(place + by, 0), 0, view.id)),
  }
}
