import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { privateFolder, type ServerProcess, startProcess } from './process.ts'

export interface SessionBus {
  readonly address: string
  /** Holds the bus's own home folder; goes away with it. */
  readonly folder: string
  /** For programs that shall live on this bus. */
  readonly env: NodeJS.ProcessEnv
  /** Starts a service on the bus; it ends with the bus. */
  start(command: string, args: string[], options?: { env?: NodeJS.ProcessEnv; input?: string }): ServerProcess
  stop(): Promise<void>
}

/**
 * A D-Bus session of its own with a private home folder. It starts no services
 * by itself, so that a test sees exactly the desktop it set up. `process.env`
 * points to it until `stop`.
 */
export async function startSessionBus(): Promise<SessionBus> {
  const folder = privateFolder()
  const address = `unix:path=${folder}/bus`
  writeFileSync(
    join(folder, 'bus.conf'),
    `<!DOCTYPE busconfig PUBLIC "-//freedesktop//DTD D-Bus Bus Configuration 1.0//EN"
 "http://www.freedesktop.org/standards/dbus/1.0/busconfig.dtd">
<busconfig>
  <type>session</type>
  <listen>${address}</listen>
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/>
    <allow eavesdrop="true"/>
    <allow own="*"/>
  </policy>
</busconfig>
`,
  )
  const home = join(folder, 'home')
  const runtime = join(folder, 'runtime')
  mkdirSync(home, { mode: 0o700 })
  mkdirSync(runtime, { mode: 0o700 })
  const own = {
    DBUS_SESSION_BUS_ADDRESS: address,
    HOME: home,
    XDG_RUNTIME_DIR: runtime,
    XDG_CONFIG_HOME: join(home, '.config'),
    XDG_DATA_HOME: join(home, '.local/share'),
    XDG_CACHE_HOME: join(home, '.cache'),
  }
  const before = Object.fromEntries(Object.keys(own).map(name => [name, process.env[name]]))
  const env = { ...process.env, ...own }
  const config = `--config-file=${folder}/bus.conf`
  const bus = startProcess('dbus-daemon', [config, '--nofork', '--nopidfile'], {
    folder,
    env,
    asTester: true,
  })
  for (let waited = 0; !existsSync(join(folder, 'bus')); waited += 5) {
    if (waited > 5000 || bus.child.exitCode !== null) throw new Error(`No session bus:\n${bus.output()}`)
    await delay(5)
  }
  Object.assign(process.env, own)

  const services: ServerProcess[] = []
  return {
    address,
    folder,
    env,
    start: (command, args, { env: more = {}, input } = {}) => {
      const service = startProcess(command, args, {
        folder: privateFolder(),
        env: { ...env, ...more },
        asTester: true,
        input,
      })
      services.push(service)
      return service
    },
    stop: async () => {
      for (const [name, value] of Object.entries(before)) {
        if (value === undefined) delete process.env[name]
        else process.env[name] = value
      }
      await Promise.all(services.map(service => service.stop()))
      await bus.stop()
    },
  }
}
