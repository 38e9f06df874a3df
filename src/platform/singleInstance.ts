import { closeSync, openSync, rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import Database from 'better-sqlite3-multiple-ciphers'
import { folderDigest } from './browser/folderDigest.ts'
import { showErrorBox } from './errorBox.ts'

type TakeStart = (argv: string[], workingDirectory: string) => void

interface Start {
  id: string
  argv: string[]
  workingDirectory: string
}

const MAX_MESSAGE = 1_000_000
const ANSWER_WITHIN_MS = 2_000
/** Longer than an app on its way out may take. */
const GIVE_UP_AFTER_MS = 35_000

/** The lock is only kept, so that it is not collected and closed. */
let owned: { lock: Database.Database; server: Server } | null = null

/**
 * Makes this process the only one that works on the profile folder. Another one that tries
 * hands over its arguments instead. The lock goes with its process, however that ends.
 */
export async function requestSingleInstance(folder: string, takeStart: TakeStart): Promise<boolean> {
  if (owned) return true
  const deadline = performance.now() + GIVE_UP_AFTER_MS
  const id = `${process.pid} ${performance.timeOrigin}`
  const start = { id, argv: process.argv, workingDirectory: process.cwd() }
  while (true) {
    const lock = tryLock(join(folder, 'instance.lock'))
    if (lock) {
      owned = { lock, server: await listen(folder, takeStart) }
      return true
    }
    // The owner may be about to listen or on its way out.
    if (await handOver(folder, start)) return false
    if (performance.now() > deadline) {
      const question =
        'It may be waiting for you in another window, such as for the password of your keyring.'
      const advice = 'Otherwise end that process, or restart the computer, and try again.'
      showErrorBox('Pendravell runs already', `It does not answer. ${question} ${advice}`)
      return false
    }
    await delay(50)
  }
}

/** Whether an app works on the profile folder. It doesn't notice the question. */
export function isInUse(folder: string): Promise<boolean> {
  return withSocket(
    folder,
    path =>
      new Promise<boolean>(resolve => {
        const socket = connect(path, () => resolve(true))
        socket.on('connect', () => socket.destroy())
        socket.on('error', () => resolve(false))
      }),
  )
}

/** From now on other starts wait for the end of this process instead of handing over to it. */
export function refuseStarts(): void {
  owned?.server.close()
}

/** SQLite's file lock is the system's own, which Node.js does not offer by itself. */
function tryLock(file: string): Database.Database | null {
  const lock = new Database(file, { timeout: 0 })
  try {
    lock.exec('BEGIN EXCLUSIVE')
    return lock
  } catch (error) {
    lock.close()
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return null
    throw error
  }
}

async function listen(folder: string, takeStart: TakeStart): Promise<Server> {
  const taken = new Set<string>()
  const server = createServer({ allowHalfOpen: true }, socket => {
    let message = ''
    socket.setEncoding('utf8')
    socket.on('error', () => {})
    socket.on('data', text => {
      message += text
      if (message.length > MAX_MESSAGE) socket.destroy()
    })
    socket.on('end', () => {
      const start = parseStart(message)
      if (!start) return socket.destroy()
      socket.end('taken')
      // One that has waited in vain for an answer tries again, and its link would open as often.
      if (taken.has(start.id)) return
      taken.add(start.id)
      takeStart(start.argv, start.workingDirectory)
    })
  })
  await withSocket(folder, path => {
    // Left by an owner that was killed.
    if (process.platform !== 'win32') rmSync(path, { force: true })
    return new Promise<void>((resolve, reject) => {
      server.once('error', reject).listen(path, resolve)
    })
  })
  return server.unref()
}

/** Null for what another start didn't write, or not to its end. */
function parseStart(message: string): Start | null {
  try {
    const { id, argv, workingDirectory } = JSON.parse(message)
    const isStart =
      Array.isArray(argv) && [id, ...argv, workingDirectory].every(one => typeof one === 'string')
    return isStart ? { id, argv, workingDirectory } : null
  } catch {
    return null
  }
}

function handOver(folder: string, start: Start): Promise<boolean> {
  return withSocket(
    folder,
    path =>
      new Promise<boolean>(resolve => {
        const socket = connect(path)
        let answer = ''
        socket.setTimeout(ANSWER_WITHIN_MS, () => socket.destroy())
        socket.on('data', text => {
          answer += text
        })
        socket.on('error', () => {})
        socket.on('close', () => resolve(answer === 'taken'))
        socket.end(JSON.stringify(start))
      }),
  )
}

/** The path of a socket may have no more than 107 characters, that of a profile folder can be longer. */
async function withSocket<T>(folder: string, use: (path: string) => Promise<T>): Promise<T> {
  if (process.platform === 'win32') {
    return use(`\\\\.\\pipe\\pendravell-${folderDigest(folder)}`)
  }
  if (process.platform !== 'linux') return use(join(folder, 'instance'))
  const descriptor = openSync(folder, 'r')
  try {
    return await use(`/proc/self/fd/${descriptor}/instance`)
  } finally {
    closeSync(descriptor)
  }
}
