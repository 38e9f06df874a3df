import { defineAsyncComponent } from 'vue'
import type { SavedSearch, SmartFolder } from '#main/search/saved/channels.ts'
import { showDialog } from '#pages/composables/useDialog.ts'
import { useQuery } from '#pages/composables/useQuery.ts'

/** Saved searches and smart folders, for the main window and the settings alike. */

const SavedSearchDialog = defineAsyncComponent(() => import('./SavedSearchDialog.vue'))
const SmartFolderDialog = defineAsyncComponent(() => import('#pages/smartFolders/SmartFolderDialog.vue'))

/** A renamed folder or a removed account changes them too. */
const staleOn = [
  'saved-searches:changed',
  'mailbox-folders-changed',
  'refresh-all-mail-data-from-db',
] as const

export const useSavedSearches = () => useQuery(() => window.savedSearchAPI.list(), { staleOn, initial: [] })
export const useSmartFolders = () => useQuery(() => window.smartFolderAPI.list(), { staleOn, initial: [] })

/** Both answer what was saved, or nothing. */
export const editSavedSearch = (search: Pick<SavedSearch, 'criteria'>) =>
  showDialog<SavedSearch>(SavedSearchDialog, { search })
export const editSmartFolder = (folder?: SmartFolder) =>
  showDialog<SmartFolder>(SmartFolderDialog, { folder })
