import path from 'node:path'
import { type ClientId, type DetectedProfile, isClientId } from '../shared/clients.ts'

interface ProfileTarget {
  client: ClientId
  profilePath: string
}

/**
 * Keeps a page from making up a path: throws unless detection offers that profile for that program right now.
 * The caller must go on with the returned path, not with the one it received.
 */
export async function assertKnownProfilePath(
  client: unknown,
  profilePath: unknown,
  listProfiles: (client: ClientId) => DetectedProfile[] | Promise<DetectedProfile[]>,
): Promise<ProfileTarget> {
  if (!isClientId(client)) throw new Error(`Unknown migration client: ${String(client)}`)
  if (typeof profilePath !== 'string' || !profilePath.trim()) {
    throw new Error('Migration profile path must be a non-empty string')
  }
  const resolved = path.resolve(profilePath)
  if (!(await listProfiles(client)).some(profile => path.resolve(profile.path) === resolved)) {
    console.error(`[Migration] Rejected profile path not offered by the detector: ${profilePath}`)
    throw new Error('Unknown migration profile path')
  }
  return { client, profilePath: resolved }
}
