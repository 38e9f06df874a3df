/*
 * Starts Xvfb, waits until it has printed the number of its display, and points this process's
 * environment there. The environment is shared by the whole process, so displays that overlap must
 * be stopped in reverse order for the first values to come back.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { privateFolder, startProcess } from './process.ts'

export interface VirtualDisplay {
  /** Such as ":7". */
  readonly name: string
  stop(): Promise<void>
}

/**
 * An X server without a screen. `process.env.DISPLAY` names it until `stop`. Minimizing and
 * maximizing need a window manager.
 */
export async function startVirtualDisplay({
  size = '1600x1000',
  windowManager = false,
} = {}): Promise<VirtualDisplay> {
  const args = ['-displayfd', '1', '-screen', '0', `${size}x24`, '-nolisten', 'tcp', '-noreset']
  const server = startProcess('Xvfb', args, { folder: privateFolder(), asTester: true })
  let number: string | undefined
  for (let waited = 0; !number; waited += 10) {
    if (waited > 10_000 || server.child.exitCode !== null) throw new Error(`No display:\n${server.output()}`)
    await delay(10)
    // The line break must have arrived too: of "12", the first piece read could be just "1".
    number = /^(\d+)\n/m.exec(server.output())?.[1]
  }
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  process.env.DISPLAY = `:${number}`
  delete process.env.WAYLAND_DISPLAY
  const manager = windowManager
    ? startProcess('blackbox', [], { folder: privateFolder(), asTester: true })
    : null
  return {
    name: process.env.DISPLAY,
    async stop() {
      restore('DISPLAY', DISPLAY)
      restore('WAYLAND_DISPLAY', WAYLAND_DISPLAY)
      await manager?.stop()
      await server.stop()
    },
  }
}

function restore(name: string, value: string | undefined): void {
  // Assigning undefined to an environment variable would store the text "undefined".
  if (value === undefined) delete process.env[name]
  else process.env[name] = value
}
