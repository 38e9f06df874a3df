import { rm } from 'node:fs/promises'
import { removeQuietly } from '#main/attachments/stores/storeFiles.ts'

/** For a file that is of no use before `work` has moved it away: it goes after a failure, and when the app quits. */
export async function withHalfFile<T>(path: string, work: () => Promise<T>): Promise<T> {
  const remove = () => removeQuietly(path)
  process.once('exit', remove)
  try {
    return await work()
  } finally {
    process.off('exit', remove)
    await rm(path, { force: true }).catch(() => {})
  }
}
