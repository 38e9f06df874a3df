import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { chownSync, closeSync, fchownSync, mkdtempSync, openSync, readFileSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

/** Whom servers that refuse to run as root run as. */
export const unprivileged =
  process.getuid?.() === 0 ? { uid: 65534, gid: 65534 } : { uid: process.getuid!(), gid: process.getgid!() }

/** A folder that only `unprivileged` (and root) can enter; `startProcess` removes it. */
export function privateFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'pendravell-server-'))
  chownSync(folder, unprivileged.uid, unprivileged.gid)
  return folder
}

let portsTried = 0

/**
 * Free loopback ports below the range that the system gives out by itself, and above those that `fetch` refuses.
 * Each process begins at a place of its own, so that no other test run takes a
 * port between this answer and the start of the server.
 */
export async function freePorts(count: number): Promise<number[]> {
  const ports: number[] = []
  while (ports.length < count) {
    const port = 11_000 + ((process.pid * 10 + portsTried++) % 20_000)
    const server = createServer()
    const free = await new Promise<boolean>(resolve => {
      server.on('error', () => resolve(false)).listen(port, '127.0.0.1', () => resolve(true))
    })
    if (free) {
      ports.push(port)
      await new Promise(done => server.close(done))
    }
  }
  return ports
}

export interface ServerProcess {
  readonly child: ChildProcess
  /** Everything the server printed so far. */
  output(): string
  /** Ends the server with all its children and removes the folder. */
  stop(): Promise<void>
}

/**
 * Starts a server in a process group of its own. A guard process ends the
 * group and removes the folder as soon as this process is gone, however it
 * ended, so a forgotten `stop` or a killed test run leaves nothing behind.
 */
export function startProcess(
  command: string,
  args: string[],
  options: { folder: string; env?: NodeJS.ProcessEnv; asTester?: boolean; input?: string },
): ServerProcess {
  const { folder, env = process.env, asTester = false, input = '' } = options
  const outputFile = join(folder, 'output')
  const output = openSync(outputFile, 'a')
  fchownSync(output, unprivileged.uid, unprivileged.gid)
  const child = spawn(command, args, {
    cwd: folder,
    env,
    detached: true,
    stdio: ['pipe', output, output],
    ...(asTester || process.getuid?.() !== 0 ? {} : unprivileged),
  })
  closeSync(output)
  child.unref()
  child.on('error', () => {})
  child.stdin!.on('error', () => {}).end(input)
  const script = `read -r ended
    if [ "$ended" ]; then read -r _; elif [ "$1" ]; then kill -KILL "-$1"; fi
    for i in 1 2 3; do rm -rf -- "$2" && break; done`
  const guard = spawn('/bin/sh', ['-c', script, 'guard', String(child.pid ?? ''), folder], {
    cwd: '/',
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  guard.unref()
  const lifeline = guard.stdin as typeof guard.stdin & { unref(): void }
  lifeline.unref()
  // The system gives the number of an empty group to somebody else.
  const forgetWhenEmpty = () => {
    if (isGroupAlive(child.pid!)) setTimeout(forgetWhenEmpty, 50).unref()
    else lifeline.write('ended\n')
  }
  child.once('exit', forgetWhenEmpty)
  lifeline.on('error', () => {})
  return {
    child,
    output: () => readFileSync(outputFile, 'utf8'),
    stop: async () => {
      if (guard.exitCode !== null) return
      guard.ref()
      lifeline.end()
      await once(guard, 'exit')
    },
  }
}

function isGroupAlive(group: number): boolean {
  try {
    return process.kill(-group, 0)
  } catch {
    return false
  }
}

/** Waits until the server takes connections; fails with its output once it has ended or 10 s have passed. */
export async function untilListening(server: ServerProcess, port: number): Promise<void> {
  const deadline = Date.now() + 10_000
  while (!(await accepts(port))) {
    const ended = server.child.exitCode !== null || server.child.signalCode !== null || !server.child.pid
    if (ended || Date.now() > deadline) {
      const output = server.output()
      await server.stop()
      throw new Error(`${server.child.spawnfile} ${ended ? 'ended at once' : 'does not answer'}:\n${output}`)
    }
    await delay(5)
  }
}

function accepts(port: number): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect(port, '127.0.0.1')
    socket.on('connect', () => resolve(true)).on('error', () => resolve(false))
    socket.on('connect', () => socket.destroy())
  })
}
