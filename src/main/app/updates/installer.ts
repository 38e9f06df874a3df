import { execFile, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createReadStream } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import type { Installer } from './releaseFeed.ts'
import type { InstallProblemKind } from './updateState.ts'

const STALL_MS = 60_000

export interface DownloadedInstaller {
  file: string
  sha512: string
}

interface DownloadProgress {
  percent: number
  transferred: number
  total: number
}

/** Why the system does not take an installer. */
export interface InstallRefusal {
  kind: Exclude<InstallProblemKind, 'timeout'>
  message: string
}

/**
 * Fetches the installer into the folder, which it empties first, and keeps it only when it is the signed one. That may
 * lie there already: an earlier run had no time to install it.
 */
export async function downloadInstaller(
  { url, size, sha512 }: Installer,
  folder: string,
  onProgress: (progress: DownloadProgress) => void,
): Promise<DownloadedInstaller> {
  const file = path.join(folder, `installer${path.extname(new URL(url).pathname)}`)
  if (await isSigned({ file, sha512 }).catch(() => false)) return { file, sha512 }
  await fs.rm(folder, { recursive: true, force: true })
  await fs.mkdir(folder, { recursive: true, mode: 0o700 })

  const stall = new AbortController()
  const stallTimer = setTimeout(() => stall.abort(new Error('The download stalled')), STALL_MS)
  const output = await fs.open(file, 'wx', 0o700)
  let hasEnded = false
  try {
    const response = await fetch(url, { signal: stall.signal })
    if (!response.ok || !response.body) throw new Error(`The update server answered ${response.status}`)
    let transferred = 0
    let percent = -1
    for await (const chunk of response.body) {
      stallTimer.refresh()
      transferred += chunk.length
      if (transferred > size) break
      await output.writeFile(chunk)
      const reached = Math.floor((transferred / size) * 100)
      if (reached > percent) {
        percent = reached
        onProgress({ percent, transferred, total: size })
      }
    }
    hasEnded = true
  } finally {
    clearTimeout(stallTimer)
    await output.close()
    // On a full disk it would take the room that the mail needs.
    if (!hasEnded) await fs.rm(file, { force: true })
  }
  await assertSigned({ file, sha512 })
  return { file, sha512 }
}

/**
 * Runs the installer, which replaces the app once this process has ended. The file
 * lay on the disk since its download, so it is verified once more.
 */
export async function runInstaller(
  installer: DownloadedInstaller,
  { startApp }: { startApp: boolean },
): Promise<void> {
  await assertSigned(installer)
  const { program, args } = installerCommand(installer.file, startApp)
  const child = spawn(program, args, { detached: true, stdio: 'ignore' })
  await once(child, 'spawn')
  if (process.platform !== 'darwin' || !startApp) {
    child.unref()
    return
  }
  // The system's installer starts nothing afterwards: the caller does, and must wait for its end.
  const [code] = await once(child, 'exit')
  if (code !== 0) throw new Error(`The installer ended with ${code}`)
}

function installerCommand(file: string, startApp: boolean): { program: string; args: string[] } {
  if (process.platform === 'darwin') {
    return { program: '/usr/sbin/installer', args: ['-pkg', file, '-target', 'CurrentUserHomeDirectory'] }
  }
  return { program: file, args: startApp ? ['--silent', '--start'] : ['--silent'] }
}

async function assertSigned(installer: DownloadedInstaller): Promise<void> {
  if (await isSigned(installer)) return
  await fs.rm(installer.file, { force: true })
  throw new Error('The downloaded update is not the signed one')
}

async function isSigned({ file, sha512 }: DownloadedInstaller): Promise<boolean> {
  const hash = createHash('sha512')
  for await (const chunk of createReadStream(file)) hash.update(chunk)
  return hash.digest('base64') === sha512
}

/** macOS judges an installer itself; null when it takes it. */
export async function refusalOfMacOS(file: string, appPath: string): Promise<InstallRefusal | null> {
  try {
    await fs.access(appPath, fs.constants.W_OK)
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    if (code === 'EROFS') return { kind: 'read-only', message }
  }
  try {
    await promisify(execFile)('/usr/sbin/spctl', ['--assess', '--type', 'install', file])
    return null
  } catch (error) {
    const { stderr, message } = error as Error & { stderr?: string }
    return { kind: stderr ? 'signature' : 'other', message: stderr || message }
  }
}
