import { createPublicKey, verify } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { ReleaseInfo } from './updateState.ts'

const FEED_TIMEOUT_MS = 30_000
const MAX_FEED_BYTES = 1024 * 1024
const VERSION = /^\d+\.\d+\.\d+$/

/** Where a build looks for newer ones. It stands under "updates" in its package.json. */
export interface UpdateSource {
  /** Address of the feed. */
  feed: string
  /** The Ed25519 key that signs releases: base64 of its SPKI form. */
  publicKey: string
}

/** The installer of one platform. */
export interface Installer {
  url: string
  size: number
  /** SHA-512 in base64. */
  sha512: string
}

export interface Release {
  info: ReleaseInfo
  installer: Installer
}

export function readUpdateSource(appPath: string): UpdateSource | null {
  const { updates } = JSON.parse(fs.readFileSync(path.join(appPath, 'package.json'), 'utf8')) as {
    updates?: Partial<UpdateSource>
  }
  return updates?.feed && updates.publicKey ? { feed: updates.feed, publicKey: updates.publicKey } : null
}

/**
 * The release in the feed when it is newer than the running version and has an
 * installer for this machine. The feed is `{ release, signature }`: the release as
 * JSON text, `{ version, notes, releaseDate, installers: { 'linux-x64': … } }`, and
 * the signature of exactly that text. Nothing of it counts before it is verified.
 */
export async function findNewerRelease(
  source: UpdateSource,
  currentVersion: string,
): Promise<Release | null> {
  const response = await fetch(source.feed, { signal: AbortSignal.timeout(FEED_TIMEOUT_MS) })
  if (!response.ok) throw new Error(`The update feed answered ${response.status}`)
  const { release, signature } = JSON.parse(await readText(response)) as Record<string, unknown>
  if (typeof release !== 'string' || typeof signature !== 'string' || !isSigned(release, signature, source)) {
    throw new Error('The update feed is not signed with the key of this app')
  }
  const { version, notes, releaseDate, installers } = JSON.parse(release) as ReleaseInfo & {
    installers: Record<string, Installer | undefined>
  }
  const installer = installers[`${process.platform}-${process.arch}`]
  if (!installer || !isNewer(version, currentVersion)) return null
  return {
    info: { version, notes, releaseDate },
    installer: { ...installer, url: new URL(installer.url, source.feed).href },
  }
}

function isSigned(text: string, signature: string, { publicKey }: UpdateSource): boolean {
  const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' })
  return verify(null, Buffer.from(text), key, Buffer.from(signature, 'base64'))
}

function isNewer(version: string, than: string): boolean {
  return VERSION.test(version) && version.localeCompare(than, 'en', { numeric: true }) > 0
}

async function readText(response: Response): Promise<string> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of response.body ?? []) {
    size += chunk.length
    if (size > MAX_FEED_BYTES) throw new Error('The update feed is too large')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString('utf8')
}
