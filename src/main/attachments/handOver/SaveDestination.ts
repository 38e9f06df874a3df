import { mkdir } from 'node:fs/promises'
import { t } from '#main/i18n/mainI18n.ts'
import { app } from '#platform/app.ts'
import { dialogs } from '#platform/dialogs.ts'
import type { NotDone } from '../channels.ts'

// A page only says how to save. The folder is found here, so that no page can make the app write where it likes.

const RESOLVED_KEPT = 20

/** Oldest first. */
const resolvedDirs = new Set<string>()

type SaveDestination = { status: 'ok'; dir: string } | NotDone

export async function resolveSaveDestination(mode: unknown): Promise<SaveDestination> {
  try {
    const dir = await folderFor(mode)
    if (!dir) return { status: 'canceled' }
    resolvedDirs.delete(dir)
    resolvedDirs.add(dir)
    if (resolvedDirs.size > RESOLVED_KEPT) resolvedDirs.delete(resolvedDirs.values().next().value!)
    return { status: 'ok', dir }
  } catch (error) {
    console.error('resolveSaveDestination:', error)
    return { status: 'error' }
  }
}

async function folderFor(mode: unknown): Promise<string | undefined> {
  if (mode === 'ask') {
    const options = { title: t('attachmentContextMenu.chooseFolder'), directory: true }
    return (await dialogs.showOpen(options))?.[0]
  }
  if (mode !== 'downloads') throw new Error('invalid mode')
  const downloads = app.getPath('downloads')
  if (!downloads) throw new Error('empty downloads path')
  // A new home folder may not have it yet.
  await mkdir(downloads, { recursive: true })
  return downloads
}

/** Whether a folder was saved to lately. Only such a one may be shown in the file manager for a page. */
export function isResolvedSaveDestination(dir: unknown): dir is string {
  return typeof dir === 'string' && resolvedDirs.has(dir)
}
