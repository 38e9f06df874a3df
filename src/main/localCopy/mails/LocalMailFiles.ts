import { createHash, randomUUID } from 'node:crypto'
import { createReadStream, existsSync, readdirSync, statSync, unlinkSync } from 'node:fs'
import { mkdir, open, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pipeline as connect, type Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { codeOf } from '#main/foundation/failures.ts'
import { flushFolder, moveFile } from '#main/foundation/moveFile.ts'
import { bytesOfStream } from '#main/runtime/longBytes.ts'
import { createDecryptStream, createEncryptStream, fileIdFromUuid } from '#main/security/LocalMailCrypto.ts'

// The messages of Local Folders, one file each. The layout lives on in backups, and any mail program opens a plain file.

/** A store name: shard, UUID, and "zvraw" for a sealed file or "eml" for a plain one. */
export const RAW_REL_RE = /^[0-9a-f]{2}\/([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.(zvraw|eml)$/

const TMP_SUFFIX = '.tmp'

/** Size and digest are those of the plain message. */
export interface StoredMessage {
  file: string
  size: number
  sha256: string
}

export type RawMessage = Uint8Array | Iterable<Uint8Array> | AsyncIterable<Uint8Array>

interface StoreEntry {
  rel: string
  absPath: string
  mtimeMs: number
  /** On disk. */
  size: number
}

function parseRel(rel: string): { uuid: string; encrypted: boolean } {
  const [, uuid, extension] = RAW_REL_RE.exec(rel) ?? []
  if (!uuid) throw new Error('Invalid local mail file name')
  return { uuid, encrypted: extension === 'zvraw' }
}

/** Throws for anything that is no store name, so that no name can lead out of the store. */
export function resolveRawPath(dir: string, rel: string): string {
  parseRel(rel)
  return join(dir, ...rel.split('/'))
}

function storeName(uuid: string, encrypted: boolean): string {
  return `${uuid.slice(0, 2)}/${uuid}.${encrypted ? 'zvraw' : 'eml'}`
}

/** Sealed with a key, else plain. Once this resolves the file survives a power cut: the server's copy may be deleted. */
export async function writeRawFile(
  dir: string,
  key: string | null,
  message: RawMessage,
): Promise<StoredMessage> {
  const uuid = randomUUID()
  const file = storeName(uuid, Boolean(key))
  const hash = createHash('sha256')
  let size = 0
  async function* measured() {
    for await (const chunk of message instanceof Uint8Array ? [message] : message) {
      hash.update(chunk)
      size += chunk.length
      yield chunk
    }
  }
  await writeDurably(resolveRawPath(dir, file), target =>
    key
      ? pipeline(measured, createEncryptStream(key, fileIdFromUuid(uuid)), target)
      : pipeline(measured, target),
  )
  return { file, size, sha256: hash.digest('hex') }
}

async function writeDurably(
  path: string,
  fill: (target: NodeJS.WritableStream) => Promise<void>,
): Promise<void> {
  const temporary = path + TMP_SUFFIX
  const firstCreated = await mkdir(dirname(path), { recursive: true, mode: 0o700 })
  try {
    // Opened before the message flows, so that no late open can leave the file behind after a failure.
    const handle = await open(temporary, 'wx', 0o600)
    await fill(handle.createWriteStream({ flush: true })).finally(() => handle.close())
    await moveFile(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
  // A new folder is an entry of its parent, which has to reach the disk as well.
  for (let entry = path; ; entry = dirname(entry)) {
    await flushFolder(dirname(entry))
    if (!firstCreated || entry.length <= firstCreated.length) break
  }
}

/** Damage, a wrong key and the file of another entry show as an error of the stream. */
function openRawStream(dir: string, key: string | null, rel: string): Readable {
  const { uuid, encrypted } = parseRel(rel)
  if (!encrypted) return createReadStream(resolveRawPath(dir, rel))
  if (!key) throw new Error('Encrypted local mail file but the database has no key')
  const opened = createDecryptStream(key, { expectedFileId: fileIdFromUuid(uuid) })
  return connect(createReadStream(resolveRawPath(dir, rel)), opened, () => {})
}

/** The size tells of a plain file that was cut short; a sealed one tells by itself. */
export async function readRawFile(
  dir: string,
  key: string | null,
  rel: string,
  { expectedSize }: { expectedSize?: number } = {},
): Promise<Buffer> {
  const message = await bytesOfStream(openRawStream(dir, key, rel))
  if (Number.isFinite(expectedSize) && message.length !== expectedSize)
    throw new Error('Local mail file has the wrong size')
  return message
}

/** The files of a store lie in up to 256 folders. */
export function storeFolders(dir: string): string[] {
  const entries = existsSync(dir) ? readdirSync(dir, { withFileTypes: true }) : []
  return entries
    .filter(entry => entry.isDirectory() && /^[0-9a-f]{2}$/.test(entry.name))
    .map(({ name }) => name)
}

/** What the store wrote. Any other name in its folder is left out, so that nothing ever removes it. */
export function listStoreEntries(
  dir: string,
  folders = storeFolders(dir),
): { files: StoreEntry[]; tmp: StoreEntry[] } {
  const entries = folders.flatMap(folder =>
    readdirSync(join(dir, folder), { withFileTypes: true }).flatMap(entry => {
      const absPath = join(dir, folder, entry.name)
      const stats = entry.isFile() && statSync(absPath, { throwIfNoEntry: false })
      return stats
        ? [{ rel: `${folder}/${entry.name}`, absPath, mtimeMs: stats.mtimeMs, size: stats.size }]
        : []
    }),
  )
  return {
    files: entries.filter(({ rel }) => RAW_REL_RE.test(rel)),
    tmp: entries.filter(
      ({ rel }) => rel.endsWith(TMP_SUFFIX) && RAW_REL_RE.test(rel.slice(0, -TMP_SUFFIX.length)),
    ),
  }
}

/**
 * Writes a plain file beside each sealed one and removes nothing; safe to run again. `failed` counts what the disk
 * refused, `unreadable` the files that do not open.
 */
export async function rewriteStoreToPlain(dir: string, key: string) {
  const result = { renames: [] as { from: string; to: string }[], failed: 0, unreadable: 0 }
  for (const { rel: from } of listStoreEntries(dir).files) {
    const { uuid, encrypted } = parseRel(from)
    if (!encrypted) continue
    const to = storeName(uuid, false)
    const path = resolveRawPath(dir, to)
    try {
      await rm(path + TMP_SUFFIX, { force: true })
      if (!existsSync(path))
        await writeDurably(path, target => pipeline(openRawStream(dir, key, from), target))
      result.renames.push({ from, to })
    } catch (error) {
      result[/^E[A-Z]+$/.test(codeOf(error)) ? 'failed' : 'unreadable']++
    }
  }
  return result
}

/** Returns how many went; what is no store name or cannot be removed is passed over. */
export function removeStoreFiles(dir: string, names: readonly string[]): number {
  return names.filter(name => RAW_REL_RE.test(name) && tryUnlink(resolveRawPath(dir, name))).length
}

export function tryUnlink(path: string): boolean {
  try {
    unlinkSync(path)
    return true
  } catch {
    return false
  }
}
