import { type ChildProcess, execFile, execFileSync, spawn } from 'node:child_process'
import { promisify } from 'node:util'

/**
 * A script is a fixed text. What it works on reaches it as JSON in its environment, where it is
 * never read as code and other users can't see it; its answer is the JSON that it prints.
 */
export const INPUT_VARIABLE = 'PENDRAVELL_SCRIPT_INPUT'

/** The main thread waits for a quick program, so one that hangs must not take the app along. */
const QUICK_MS = 10_000

export type Script = [program: string, args: string[]]

const optionsFor = (input: object) => ({
  env: { ...process.env, [INPUT_VARIABLE]: JSON.stringify(input) },
  windowsHide: true,
})

export async function runScript<Answer>([program, args]: Script, input: object): Promise<Answer> {
  try {
    const running = promisify(execFile)(program, args, optionsFor(input))
    // PowerShell may wait for the end of its input before it ends.
    running.child.stdin?.end()
    const { stdout } = await running
    return JSON.parse(stdout.trim() || 'null')
  } catch (error) {
    // Its own message would repeat the whole script.
    const { stderr, code } = error as { stderr?: string; code?: unknown }
    throw new Error(stderr?.trim() || `${program} failed (${code ?? 'unreadable answer'})`)
  }
}

/** What a quick program prints; null when it fails. */
export function outputOf([program, args]: Script, input: object = {}): string | null {
  try {
    return execFileSync(program, args, {
      ...optionsFor(input),
      encoding: 'utf8',
      stdio: 'pipe',
      timeout: QUICK_MS,
    })
  } catch {
    return null
  }
}

/** For a script that goes on by itself; it does not keep the app from ending. */
export function startScript([program, args]: Script, input: object, output: 'pipe' | 'ignore'): ChildProcess {
  const child = spawn(program, args, {
    ...optionsFor(input),
    detached: output === 'ignore',
    stdio: ['ignore', output, 'ignore'],
  })
  child.once('error', error => console.warn(`${program} did not start:`, error.message))
  child.unref()
  return child
}
