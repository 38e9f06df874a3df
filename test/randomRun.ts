import assert from 'node:assert/strict'
import { type ChildProcess, fork } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ImapFlow } from 'imapflow'
import type { ProcessCommands } from './processes/mailWorldProcess.ts'
import type { Dovecot } from './servers/dovecot.ts'
import { startLineProxy } from './servers/lineProxy.ts'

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

/** Starts with its first command, and again with the first after a kill. */
export class App {
  readonly folder = mkdtempSync(join(tmpdir(), 'pendravell-'))
  #process: ChildProcess | undefined
  #asked = 0

  /** Undefined when the app was killed meanwhile. */
  async run<Name extends keyof ProcessCommands>(name: Name, ...args: Parameters<ProcessCommands[Name]>) {
    const output = process.env.SEED_LOG ? 'inherit' : 'ignore'
    this.#process ??= fork(
      new URL(import.meta.resolve('#test/processes/mailWorldProcess.ts')),
      [this.folder],
      {
        execArgv: [],
        stdio: ['ignore', output, output, 'ipc'],
      },
    ).setMaxListeners(0)
    const child = this.#process
    const number = ++this.#asked
    if (name !== 'rows' && name !== 'queue') log(name, JSON.stringify(args))
    child.send([name, args, number], () => {})
    const message = await new Promise<{ number: number; answer: unknown } | number | null>(resolve => {
      const hear = (heard: { number: number; answer: unknown }) => heard.number === number && end(heard)
      const end = (heard: typeof message) => {
        child.off('message', hear).off('exit', end)
        resolve(heard)
      }
      child.on('message', hear).on('exit', end)
    })
    if (name === 'ask') log(JSON.stringify(message))
    if (typeof message === 'object' && message)
      return message.answer as Awaited<ReturnType<ProcessCommands[Name]>>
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
    const result = turn.then(() => workIn(path, work))
    turn = result.catch(() => {})
    return result
  }
  async function workIn<T>(path: string, work: (client: ImapFlow) => Promise<T>): Promise<T> {
    if (!client?.usable) {
      const auth = { user, pass: 'secret' }
      const { host, port } = server
      client = new ImapFlow({
        host,
        port,
        secure: false,
        doSTARTTLS: false,
        auth,
        logger: false,
        disableAutoIdle: true,
      })
      await client.on('error', () => {}).connect()
    }
    await client.mailboxOpen(path)
    return work(client)
  }
  const mailsIn = (path: string, deleted = false) => {
    const read = () =>
      asOther(path, async client => {
        const messages = await client.fetchAll({ deleted }, { envelope: true }, { uid: true })
        return messages.map(({ uid, envelope }) => ({
          accountId: id,
          path,
          uid,
          subject: envelope!.subject!,
        }))
      })
    const unlessDeleted = (error: { mailboxMissing?: boolean }) => {
      if (!error.mailboxMissing) throw error
      return []
    }
    // The server ends a session whose selected folder was deleted.
    return read().catch(read).catch(unlessDeleted)
  }
  const close = async () => {
    client?.close()
    await proxy.stop()
  }
  return { id, user, server, proxy, asOther, mailsIn, close }
}
