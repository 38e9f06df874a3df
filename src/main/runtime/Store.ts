/*
 * Passes each store call on to a file store that is opened at first use and then shared by all
 * callers.
 */
import path from 'node:path'
import { app } from '#platform/app.ts'
import { createFileStore, type FileStore } from './settingsFile.ts'

/** The app's settings and small persistent state: `config.json` in the user-data folder. */
export const store: FileStore = {
  get: key => current().get(key),
  set: (key, value) => current().set(key, value),
  delete: key => current().delete(key),
  has: key => current().has(key),
  snapshot: () => current().snapshot(),
  replace: content => current().replace(content),
}

let opened: { file: string; store: FileStore } | null = null

function current(): FileStore {
  const file = path.join(app.getPath('userData'), 'config.json')
  // The path is compared on every call, so a changed user-data folder gets its own store.
  if (opened?.file !== file) opened = { file, store: createFileStore(file) }
  return opened.store
}
