import { readFileSync, readlinkSync, rmSync } from 'node:fs'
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
  const release = () => rmSync(link, { force: true })
  const isEnding = () => host === hostname() && isBrowserOf(profile, Number(pid))
  if (!isEnding()) return release()
  return waitForEnd(isEnding).then(() => {
    // One that hangs would keep the next from its profile for half a minute. Elsewhere the number may be anybody's.
    if (process.platform === 'linux' && isEnding()) process.kill(Number(pid), 'SIGKILL')
    release()
  })
}

function readHolder(link: string): string | null {
  try {
    return readlinkSync(link)
  } catch {
    return null
  }
}

async function waitForEnd(isEnding: () => boolean): Promise<void> {
  for (let waited = 0; waited < ENDS_WITHIN_MS && isEnding(); waited += CHECK_MS) await delay(CHECK_MS)
}

/** After the computer has started again, the number may be another program's. */
function isBrowserOf(profile: string, pid: number): boolean {
  try {
    if (process.platform !== 'linux') return process.kill(pid, 0)
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(profile)
  } catch {
    return false
  }
}
