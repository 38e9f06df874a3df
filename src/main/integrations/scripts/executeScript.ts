import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import type { Readable } from 'node:stream'
import { errorMessage } from '#main/foundation/failures.ts'
import { environmentWithoutSecrets } from '#main/security/AppEnvironment.ts'
import { windowsProgram } from '#platform/systems/windowsProgram.ts'
import type { UserScript } from '../channels.ts'
import type { ActionContext } from '../provider.ts'
import { type Refusal, renderScriptArguments } from './scriptArguments.ts'
import { buildEnvVars, buildStdinJson } from './scriptInput.ts'

export const SCRIPT_TIMEOUT_MS = { min: 1000, byDefault: 10_000, max: 60_000 }
/** From the request to end to the kill. */
const KILL_GRACE_MS = 2000
/** How long the result waits for pipes that a left-over process holds open. */
const CLOSE_GRACE_MS = 1000
/** For each of the two streams; a script that writes more is stopped. */
const MAX_OUTPUT_BYTES = 20_000

type Stop = { outcome: 'timeout'; timeoutMs: number } | { outcome: 'output' } | { outcome: 'stopped' }

export type ScriptEnd =
  | Stop
  | { outcome: 'ok' }
  | { outcome: 'not-found' }
  /** Its type, such as ".ps1": on Windows only programs start by themselves. */
  | { outcome: 'needs-program'; type: string }
  | { outcome: 'arguments'; refusal: Refusal }
  | { outcome: 'spawn'; error: string }
  | { outcome: 'signal'; signal: string }
  | { outcome: 'exit'; exitCode: number }

type ScriptResult = ScriptEnd & { stdout?: string; stderr?: string }

const runningScripts = new Map<Promise<ScriptResult>, (reason: Stop) => void>()

/** Starts the program without a shell. Whatever it does is an outcome; only a damaged record rejects. */
export async function executeScript(script: UserScript, context: ActionContext): Promise<ScriptResult> {
  const command = path.resolve(script.command)
  if (!existsSync(command)) return { outcome: 'not-found' }
  const type = path.extname(command).toLowerCase()
  if (process.platform === 'win32' && type !== '.exe' && type !== '.com')
    return { outcome: 'needs-program', type }
  const rendered = renderScriptArguments(command, script.args ?? [], context)
  if ('refusal' in rendered) return { outcome: 'arguments', refusal: rendered.refusal }

  const input = script.passEmailData === 'stdin_json' && buildStdinJson(context)
  let child: ChildProcess
  try {
    child = spawn(command, rendered.args, {
      cwd: script.workingDirectory || homedir(),
      env: { ...environmentWithoutSecrets(), ...(script.passEmailData === 'env' && buildEnvVars(context)) },
      stdio: [input ? 'pipe' : 'ignore', 'pipe', 'pipe'],
      // As the leader of a group, it can be ended together with all that it starts.
      detached: process.platform !== 'win32',
      windowsHide: true,
    })
  } catch (error) {
    return { outcome: 'spawn', error: errorMessage(error) }
  }
  // A script need not read its input.
  child.stdin?.on('error', () => {}).end(input)
  return supervise(child, Math.min(script.timeoutMs || SCRIPT_TIMEOUT_MS.byDefault, SCRIPT_TIMEOUT_MS.max))
}

/** At the quit; takes three seconds at most. */
export async function stopRunningScripts(): Promise<void> {
  const results = [...runningScripts.keys()]
  for (const stop of runningScripts.values()) stop({ outcome: 'stopped' })
  await Promise.all(results)
}

async function supervise(child: ChildProcess, timeoutMs: number): Promise<ScriptResult> {
  const { promise: result, resolve } = Promise.withResolvers<ScriptResult>()
  const timers: NodeJS.Timeout[] = []
  let stopped: Stop | undefined

  const settle = (end = stopped ?? ownEnd(child)) => resolve({ ...end, stdout: stdout(), stderr: stderr() })
  const stop = (reason: Stop) => {
    if (stopped) return
    stopped = reason
    endProcessTree(child)
    timers.push(setTimeout(settle, KILL_GRACE_MS + CLOSE_GRACE_MS))
  }
  const stdout = collect(child.stdout, () => stop({ outcome: 'output' }))
  const stderr = collect(child.stderr, () => stop({ outcome: 'output' }))
  const limit = setTimeout(stop, timeoutMs, { outcome: 'timeout', timeoutMs })

  child.on('error', error => child.pid === undefined && settle({ outcome: 'spawn', error: error.message }))
  child.on('exit', () => {
    clearTimeout(limit)
    if (!stopped) timers.push(setTimeout(settle, CLOSE_GRACE_MS))
  })
  child.on('close', () => settle())
  runningScripts.set(result, stop)
  try {
    return await result
  } finally {
    runningScripts.delete(result)
    for (const timer of [limit, ...timers]) clearTimeout(timer)
    child.stdout?.destroy()
    child.stderr?.destroy()
    // The app is about to end, and the timer of the kill with it.
    if (stopped?.outcome === 'stopped' && process.platform !== 'win32') signalProcessGroup(child, 'SIGKILL')
  }
}

function ownEnd({ signalCode, exitCode }: ChildProcess): ScriptEnd {
  if (signalCode) return { outcome: 'signal', signal: signalCode }
  return exitCode === 0 ? { outcome: 'ok' } : { outcome: 'exit', exitCode: exitCode ?? -1 }
}

/** Returns the function that tells the text so far. */
function collect(stream: Readable | null, onOverflow: () => void): () => string {
  const chunks: Buffer[] = []
  let room = MAX_OUTPUT_BYTES
  stream?.on('data', (chunk: Buffer) => {
    if (room > 0) chunks.push(chunk.subarray(0, room))
    room -= chunk.length
    if (room < 0) onOverflow()
  })
  return () => Buffer.concat(chunks).toString()
}

function endProcessTree(child: ChildProcess): void {
  if (process.platform === 'win32') {
    execFile(
      windowsProgram('taskkill.exe'),
      ['/pid', String(child.pid), '/T', '/F'],
      { windowsHide: true },
      error => {
        if (error) child.kill()
      },
    )
    return
  }
  signalProcessGroup(child, 'SIGTERM')
  // Also when the script has ended by then: what it started may not have.
  setTimeout(signalProcessGroup, KILL_GRACE_MS, child, 'SIGKILL')
}

function signalProcessGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  try {
    process.kill(-child.pid!, signal)
  } catch {
    child.kill(signal)
  }
}
