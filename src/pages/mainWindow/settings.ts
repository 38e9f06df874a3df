import { setting } from '#main/foundation/settings.ts'

export const sidebarSettings = {
  collapsedAccounts: setting<number[]>('sidebar.collapsedAccounts', []),
  /** Ids of folders and views whose rows below are hidden. */
  collapsedFolders: setting<string[]>('sidebar.collapsedFolders', []),
}
