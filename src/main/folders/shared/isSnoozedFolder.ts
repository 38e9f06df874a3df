/**
 * What `SNOOZED_FOLDER_IDS_SQL` finds: no server announces this role, so the folder goes by its name. What another user has
 * snoozed waits for that one.
 */
export const isSnoozedFolder = (folder: { name: string | null; is_of_others?: boolean | number }): boolean =>
  folder.name?.trim().toLowerCase() === 'snoozed' && !folder.is_of_others
