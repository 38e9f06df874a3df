/*
 * Writes a configuration and a plain-text password list into a fresh private folder, starts
 * `radicale` on a free loopback port, and resolves once that port takes connections. The port is
 * chosen first because the configuration has to name it.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { freePorts, privateFolder, startProcess, untilListening } from './process.ts'

interface Radicale {
  /** Ends with a slash; the collections of a user stand below their name. */
  readonly url: string
  stop(): Promise<void>
}

/** A CalDAV and CardDAV server; passwords by user name. */
export async function startRadicale(users: Record<string, string> = { alice: 'secret' }): Promise<Radicale> {
  const folder = privateFolder()
  const [port] = (await freePorts(1)) as [number]
  const configuration = join(folder, 'config')
  // One line per user, such as `alice:secret`; a colon inside a name would shift where the
  // password begins.
  writeFileSync(
    join(folder, 'users'),
    Object.entries(users)
      .map(([name, password]) => `${name}:${password}\n`)
      .join(''),
  )
  writeFileSync(
    configuration,
    `[server]
hosts = 127.0.0.1:${port}
[auth]
type = htpasswd
htpasswd_filename = ${folder}/users
htpasswd_encryption = plain
delay = 0
[rights]
type = owner_only
[storage]
type = multifilesystem
filesystem_folder = ${folder}/collections
`,
  )
  mkdirSync(join(folder, 'collections'), { mode: 0o777 })
  const env = { ...process.env, HOME: folder }
  const server = startProcess('radicale', ['--config', configuration], { folder, env, asTester: true })
  await untilListening(server, port)
  // `stop` can be handed on by itself because it doesn't use `this`; it also removes the folder
  // with the collections.
  return { url: `http://127.0.0.1:${port}/`, stop: server.stop }
}
