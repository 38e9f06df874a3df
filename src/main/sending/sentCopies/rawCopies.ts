import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { readStoredFile, sentPendingRoot, storeBytes } from '#main/attachments/stores/OutgoingStores.ts'
import { mayBelongToLostDatabase } from '#main/database/encryption/localDataReset.ts'
import { guarded } from '#main/foundation/failures.ts'

/** A Sent copy waits in a file: in the database, megabytes would pass through the cipher with every touch of its job. */

/** Returns the file's name. Sealed while the database is encrypted; throws rather than write it in plain. */
export async function persistRawMail(raw: Buffer): Promise<string> {
  return path.basename(await storeBytes(sentPendingRoot(), raw, 'zvsent', `${randomUUID()}.eml`))
}

/** Those that the disk did not take. */
const inMemory = new Map<string, Buffer>()

/** Until it is deleted or the app ends. Returns a name like that of a file. */
export function keepRawMail(raw: Buffer): string {
  const name = randomUUID()
  inMemory.set(name, raw)
  return name
}

export async function readRawMail(name: string): Promise<Buffer> {
  return inMemory.get(name) ?? readStoredFile(getSentPendingPath(name))
}

export function rawMailExists(name: string): boolean {
  try {
    return inMemory.has(name) || fs.existsSync(getSentPendingPath(name))
  } catch {
    return false
  }
}

export function deleteRawMail(name: string | null | undefined): void {
  if (name && !inMemory.delete(name))
    guarded(`[SentCopy] Failed to delete raw file ${name}`, () =>
      fs.rmSync(getSentPendingPath(name), { force: true }),
    )
}

/** Torn writes go with them. */
export function deleteRawMailsExcept(kept: ReadonlySet<string | null>): void {
  if (!fs.existsSync(sentPendingRoot())) return
  for (const name of fs.readdirSync(sentPendingRoot()))
    if ((!kept.has(name) || name.endsWith('.tmp')) && !mayBelongToLostDatabase(getSentPendingPath(name)))
      deleteRawMail(name)
}

function getSentPendingPath(name: string): string {
  const root = path.resolve(sentPendingRoot())
  const file = path.resolve(root, name)
  if (!file.startsWith(root + path.sep)) throw new Error('Invalid Sent copy file name')
  return file
}
