import { randomBytes } from 'node:crypto'
import { open, unlink } from 'node:fs/promises'
import { join, parse } from 'node:path'

const MAX_NUMBERED_NAMES = 1000

/** "report.pdf", then "report (1).pdf", "report (2).pdf" and so on. */
export function candidateName(safeName: string, n: number | string): string {
  if (n === 0) return safeName
  const { name, ext } = parse(safeName)
  return `${name} (${n})${ext}`
}

/**
 * Writes a new file and returns the path it got; an existing file is never
 * replaced, not even one that appears meanwhile. `safeName` is one cleaned path
 * segment that names no directory (`namesDirectory`). After a failure nothing is
 * left on disk. Not flushed: the file may be lost with the power.
 */
export async function writeFileWithoutOverwriting(
  directory: string,
  safeName: string,
  data: string | Uint8Array,
): Promise<string> {
  for (let n = 0; n <= MAX_NUMBERED_NAMES; n++) {
    const mark = n < MAX_NUMBERED_NAMES ? n : randomBytes(4).toString('hex')
    const path = join(directory, candidateName(safeName, mark))
    let file: Awaited<ReturnType<typeof open>>
    try {
      file = await open(path, 'wx')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue
      throw error
    }
    // Network file systems may deliver a write error only at the close.
    const failures = [await failureOf(file.writeFile(data)), await failureOf(file.close())]
    const failure = failures.find(outcome => outcome !== null)
    if (!failure) return path
    await removePartialFile(path)
    throw failure.error
  }
  throw new Error(`writeFileWithoutOverwriting: no free name for "${safeName}"`)
}

async function failureOf(work: Promise<void>): Promise<{ error: unknown } | null> {
  try {
    await work
    return null
  } catch (error) {
    return { error }
  }
}

async function removePartialFile(path: string): Promise<void> {
  try {
    await unlink(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return
    console.warn('[UniqueFilename] could not remove partial file:', Object(error).code)
  }
}
