import assert from 'node:assert/strict'
import { type ChildProcess, fork } from 'node:child_process'
import { copyFileSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ImapFlow } from 'imapflow'
import { bundle } from '../script/bundle.ts'
import { askProcess } from './processes/commands.ts'
import type { ProcessCommands } from './processes/mailWorldProcess.ts'
import type { Dovecot } from './servers/dovecot.ts'
import { startLineProxy } from './servers/lineProxy.ts'
import { connectOtherProgram } from './servers/otherProgram.ts'

/** What the random runs share. SEEDS="100-199" runs other seeds; SEED_LOG=1 shows what happens. */

export function seedsToRun(usual: string): number[] {
  return (process.env.SEEDS ?? usual).split(',').flatMap(range => {
    const [first, last = first] = range.split('-').map(Number) as [number, number?]
    return Array.from({ length: last - first + 1 }, (_, index) => first + index)
  })
}

export const log = (...words: unknown[]) => process.env.SEED_LOG && console.log('##', ...words)

/** The same numbers for the same seed. */
export function randomOf(seed: number) {
  let state = Math.imul(seed, 0x9e3779b1) | 1
  const below = (limit: number) => {
    state ^= state << 13
    state ^= state >>> 17
    state ^= state << 5
    return (state >>> 0) % limit
  }
  return { below, pick: <T>(list: readonly T[]) => list[below(list.length)]! }
}

/** For a process that starts over and over: a bundle takes a third of the time that the sources take. */
export async function starterOf(name: string): Promise<(userData: string) => ChildProcess> {
  const root = join(import.meta.dirname, '..')
  const folder = mkdtempSync(join(tmpdir(), 'pendravell-'))
  process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  copyFileSync(join(root, 'package.json'), join(folder, 'package.json'))
  for (const link of ['node_modules', 'src']) symlinkSync(join(root, link), join(folder, link))
  await bundle(`test/processes/${name}.ts`, join(folder, 'dist'))
  const output = process.env.SEED_LOG ? 'inherit' : 'ignore'
  return userData =>
    fork(join(folder, 'dist', `${name}.js`), [userData], {
      execArgv: process.env.SEED_LOG ? ['--enable-source-maps'] : [],
      env: { ...process.env, NODE_COMPILE_CACHE: join(folder, 'compiled') },
      stdio: ['ignore', output, output, 'ipc'],
    }).setMaxListeners(0)
}

/** Starts with its first command, and again with the first after a kill. */
export class App {
  readonly folder = mkdtempSync(join(tmpdir(), 'pendravell-'))
  static #start: ReturnType<typeof starterOf> | undefined
  #process: ChildProcess | undefined

  /** Undefined when the app was killed meanwhile. */
  async run<Name extends keyof ProcessCommands>(name: Name, ...args: Parameters<ProcessCommands[Name]>) {
    App.#start ??= starterOf('mailWorldProcess')
    const start = await App.#start
    this.#process ??= start(this.folder)
    const child = this.#process
    if (name !== 'rows' && name !== 'queue') log(name, JSON.stringify(args))
    const message = await askProcess(child, name, args)
    if (name === 'ask') log(JSON.stringify(message))
    if (message) return message.answer as Awaited<ReturnType<ProcessCommands[Name]>>
    assert.ok(child.killed, `The app ended by itself in ${name}`)
    return undefined
  }

  /** For commands that may be repeated. */
  async insist<Name extends 'rows' | 'queue' | 'accountIds'>(
    name: Name,
  ): Promise<ReturnType<ProcessCommands[Name]>> {
    return ((await this.run<'rows' | 'queue' | 'accountIds'>(name)) ?? (await this.insist(name))) as never
  }

  kill(): void {
    this.#process?.kill('SIGKILL')
    this.#process = undefined
  }

  remove(): void {
    this.kill()
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** An account of the app behind a line proxy; `asOther` works on it as another mail program. */
export async function addAccount(app: App, server: Dovecot, user: string) {
  const proxy = await startLineProxy(server.port)
  let id: number | undefined
  while (!id) id = await app.run('saveImapAccount', { port: proxy.port, user, password: 'secret' })
  let client: ImapFlow | undefined
  let turn: Promise<unknown> = Promise.resolve()
  function asOther<T>(path: string, work: (client: ImapFlow) => Promise<T>): Promise<T> {
    const result = turn.then(() =>
      workIn(path, work).catch(error => {
        // The server ends a session whose folder was deleted or renumbered.
        if (client?.usable) throw error
        log('the other program connects again:', error)
        return workIn(path, work)
      }),
    )
    turn = result.catch(() => {})
    return result
  }
  async function workIn<T>(path: string, work: (client: ImapFlow) => Promise<T>): Promise<T> {
    if (!client?.usable) client = await connectOtherProgram(server.port, user)
    await client.mailboxOpen(path)
    return work(client)
  }
  const mailsIn = (path: string, deleted = false) => {
    const read = () =>
      asOther(path, async client => {
        const messages = await client.fetchAll({ deleted }, { envelope: true }, { uid: true })
        // The server also tells of marks that change meanwhile, and then names the UID and the marks alone.
        return messages.flatMap(({ uid, envelope }) =>
          envelope ? { accountId: id, path, uid, subject: envelope.subject! } : [],
        )
      })
    const unlessDeleted = (error: { mailboxMissing?: boolean }) => {
      if (!error.mailboxMissing) throw error
      return []
    }
    return read().catch(unlessDeleted)
  }
  const close = async () => {
    client?.close()
    await proxy.stop()
  }
  return { id, user, server, proxy, asOther, mailsIn, close }
}
