import { readlinkSync, rmSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

const ENDS_WITHIN_MS = 5_000
const CHECK_MS = 50

/**
 * A browser marks its profile with a link that names its computer and its process. After a power
 * cut the link is still there, and when the computer has another name by then, or the profile was
 * copied, the next browser only asks about it in a dialog of its own. Nobody but this app uses the
 * profile, and the app runs once: at most the browser of a killed run is still about to end.
 */
export function releaseProfile(profile: string): void | Promise<void> {
  const link = join(profile, 'SingletonLock')
  const holder = readHolder(link)
  if (holder === null) return
  const [, host, pid] = /^(.*)-(\d+)$/.exec(holder) ?? []
  if (host !== hostname() || !isRunning(Number(pid))) return rmSync(link, { force: true })
  return waitForEnd(Number(pid)).then(() => rmSync(link, { force: true }))
}

function readHolder(link: string): string | null {
  try {
    return readlinkSync(link)
  } catch {
    return null
  }
}

async function waitForEnd(pid: number): Promise<void> {
  for (let waited = 0; waited < ENDS_WITHIN_MS && isRunning(pid); waited += CHECK_MS) await delay(CHECK_MS)
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as { code?: string }).code === 'EPERM'
  }
}
