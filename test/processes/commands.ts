import type { ChildProcess } from 'node:child_process'
import { flushCompileCache } from 'node:module'

// Both ends of the line between a test and a process that does what the test says.

type Commands = Record<string, (...args: never[]) => unknown>

let lastNumber = 0

/** In the process, once all that it needs is loaded. */
export function serve(commands: Commands): void {
  flushCompileCache()
  process.on('disconnect', () => process.exit())
  process.on('message', async ([name, args, number]: [string, never[], number]) => {
    process.send!({ number, answer: await commands[name]!(...args) })
  })
}

/** In the test. Null when the process ended before it answered. */
export function askProcess(
  child: ChildProcess,
  name: string,
  args: unknown[],
): Promise<{ answer?: unknown } | null> {
  const number = ++lastNumber
  child.send([name, args, number], () => {})
  return new Promise(resolve => {
    const hear = (heard: { number: number; answer?: unknown }) => heard.number === number && end(heard)
    const leave = () => end(null)
    const end = (heard: { answer?: unknown } | null) => {
      child.off('message', hear).off('exit', leave)
      resolve(heard)
    }
    child.on('message', hear).on('exit', leave)
  })
}
