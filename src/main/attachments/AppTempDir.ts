import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { app } from '#platform/app.ts'

/** Fixed folders of older versions. */
const LEGACY_DIR_NAMES = ['pendravell_previews', 'pendravell-contact-imports']

/**
 * Removes the temporary folders that earlier runs of this profile left behind. One
 * that cannot go now, because a program still holds a file in it, goes at a later start.
 */
export async function sweepStaleAppTempDirs(): Promise<void> {
  const base = app.getPath('temp')
  const prefix = `pendravell-${profileTag()}-`
  const names = await fs.readdir(base).catch(() => [])
  let removed = 0
  let failed = 0
  for (const name of names) {
    if (!name.startsWith(prefix) && !LEGACY_DIR_NAMES.includes(name)) continue
    const folder = path.join(base, name)
    try {
      if (!(await isOwnDirectory(folder))) continue
      await fs.rm(folder, { recursive: true })
      removed++
    } catch {
      failed++
    }
  }
  if (removed > 0) console.log(`[AppTempDir] removed ${removed} temp folder(s) of earlier sessions`)
  if (failed > 0) {
    console.warn(
      `[AppTempDir] could not remove ${failed} temp folder(s) of earlier sessions; next start tries again`,
    )
  }
}

/** Keeps apart the folders of profiles that run at the same time. */
function profileTag(): string {
  return createHash('sha256').update(app.getPath('userData')).digest('hex').slice(0, 8)
}

/** Others can create such a name too, or a link to somewhere else under it. */
async function isOwnDirectory(folder: string): Promise<boolean> {
  const stats = await fs.lstat(folder)
  return stats.isDirectory() && (!process.getuid || stats.uid === process.getuid())
}
