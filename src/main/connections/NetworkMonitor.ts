import { lookup } from 'node:dns/promises'
import { connect, isIP, type Socket } from 'node:net'
import { networkInterfaces } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { checkServerIdentity, connect as connectTls } from 'node:tls'
import { codeOf } from '#main/foundation/failures.ts'
import { isLocalProtonBridge } from '#main/foundation/LoopbackHost.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { accountServices } from './accountServices.ts'
import { reachServer } from './reachServer.ts'

/**
 * The one answer to whether the mail servers can be reached. It connects to the
 * accounts' own servers, and resolves public names only when those cannot tell.
 */

interface ServerTarget {
  host: string
  port: number
  /** The server expects TLS from the first byte on. */
  isSecure?: boolean
  /** Runs on this computer and passes on to a provider, so it answers without a network, too. */
  isBridge?: boolean
  /** Nobody has reached it for days: it may have another name now, or be gone for good. */
  mayBeGone?: boolean
}

interface NetworkMonitorOptions {
  /** The incoming servers of all accounts. */
  readTargets: () => Promise<ServerTarget[]> | ServerTarget[]
  /** Names that resolve wherever there is a network. */
  publicNames: readonly string[]
  /** Well-known ones, asked only where no mail server answers, or something else in place of it. */
  publicServers?: readonly ServerTarget[]
  /** Where no incoming server answers, one of these still tells that the network works. */
  readOutgoing?: () => ServerTarget[]
}

const CHECK_INTERVAL_ONLINE_MS = 30_000
const CHECK_INTERVAL_OFFLINE_MS = 2_000
const TCP_CONNECT_TIMEOUT_MS = 5_000
/** As long as the mail clients wait. */
const GREETING_TIMEOUT_MS = 16_000
const RETRY_DELAY_MS = 1_000
/** A check that fires this late was held up by a sleep of the computer. */
const LATE_CHECK_MS = 5_000
const WAKE_GRACE_MS = 10_000
/** A mail server may be down for a day, or out of reach without the VPN. */
const ASK_OTHERS_AGAIN_MS = 30_000

/**
 * - `stranger`: something else answers at the server's address, such as the login page of a hotel's network
 * - `others`: the network works, and only the mail servers do not answer
 */
type Answer = 'server' | 'stranger' | 'others' | 'nobody'

const STATUS: Record<Answer, string> = {
  server: 'ONLINE',
  stranger: 'SIGN-IN WANTED',
  others: 'SERVERS DOWN',
  nobody: 'OFFLINE',
}

export class NetworkMonitor {
  readonly #options: NetworkMonitorOptions
  readonly #listeners = new Set<(isOnline: boolean) => void>()
  #answer: Answer = 'server'
  #lastLook: { answer: Answer; at: number; ways: string } = { answer: 'nobody', at: 0, ways: '' }
  #look: Promise<Answer> | null = null
  #isInDoubt = false
  #lastCheck = 0
  #running = false
  #timer: NodeJS.Timeout | undefined
  #inFlight: Promise<boolean> | null = null

  constructor(options: NetworkMonitorOptions) {
    this.#options = options
  }

  /** The last verdict; true until a check finds otherwise. */
  get isOnline(): boolean {
    return this.#answer === 'server'
  }

  /** Offline for everything that needs a mail server, though the network works. */
  get isServerDown(): boolean {
    return this.#answer === 'others'
  }

  /** Offline, since something else answers in place of the servers: the network may want a sign-in first. */
  get wantsSignIn(): boolean {
    return this.#answer === 'stranger'
  }

  /** When the last check ended; 0 before the first. */
  get lastCheck(): number {
    return this.#lastCheck
  }

  /** Calls the listener on every change of the verdict, and when the reason for being offline changes. */
  onChange(listener: (isOnline: boolean) => void): () => void {
    this.#listeners.add(listener)
    return () => {
      this.#listeners.delete(listener)
    }
  }

  /** Checks now and then regularly, more often while offline. */
  start(): void {
    if (this.#running) return
    this.#running = true
    this.#planCheck(0)
  }

  stop(): void {
    this.#running = false
    clearTimeout(this.#timer)
  }

  /** Joins the check that runs, if one does. */
  checkNow(): Promise<boolean> {
    return this.#check(0)
  }

  /** For whoever could not connect although the app is online: has a server say who it is. */
  async lookCloser(): Promise<boolean> {
    await this.#inFlight
    this.#isInDoubt = true
    return this.#check(0)
  }

  /** Keeps trying for the grace before it settles on offline. */
  async checkWithGrace(graceMs: number): Promise<boolean> {
    if (this.#inFlight && (await this.#inFlight)) return true
    return this.#check(graceMs)
  }

  #planCheck(delayMs: number): void {
    if (!this.#running) return
    clearTimeout(this.#timer)
    const dueAt = Date.now() + delayMs
    this.#timer = setTimeout(
      () => this.#check(Date.now() - dueAt >= LATE_CHECK_MS ? WAKE_GRACE_MS : 0),
      delayMs,
    )
  }

  #check(graceMs: number): Promise<boolean> {
    this.#inFlight ??= this.#runCheck(graceMs).finally(() => {
      this.#inFlight = null
      this.#planCheck(this.isOnline ? CHECK_INTERVAL_ONLINE_MS : CHECK_INTERVAL_OFFLINE_MS)
    })
    return this.#inFlight
  }

  async #runCheck(graceMs: number): Promise<boolean> {
    const giveUpAt = Date.now() + graceMs
    let answer = await this.#probe()
    while (answer !== 'server' && Date.now() + RETRY_DELAY_MS <= giveUpAt) {
      await sleep(RETRY_DELAY_MS)
      answer = await this.#probe()
    }
    this.#settle(answer)
    this.#lastCheck = Date.now()
    return answer === 'server'
  }

  async #probe(): Promise<Answer> {
    try {
      const targets = new Map(
        (await this.#options.readTargets()).map(target => [`${target.host}:${target.port}`, target]),
      )
      const anyName = async () => ((await anyNameResolves(this.#options.publicNames)) ? 'server' : 'nobody')
      if (targets.size === 0) return await anyName()
      const servers = [...targets.values()].filter(target => !target.isBridge)
      if (servers.length === 0) return await answerOfAny([...targets.values()])
      const answer = await answerOfAny(servers, this.#isInDoubt || !this.isOnline)
      // Where others can prove who they are, no login page stands in between: the mail server has another name now.
      if (answer === 'stranger')
        return (await answerOfAny(this.#options.publicServers ?? [], true)) === 'server' ? 'server' : answer
      if (answer === 'server') return answer
      // The bridge may still reach its provider. And as long as the app counts as offline, nobody hears of a gone server.
      const mayTell = servers.length === targets.size && !servers.every(target => target.mayBeGone)
      return mayTell ? await this.#askOthers() : await anyName()
    } catch {
      return 'nobody'
    }
  }

  /** Why no mail server answers. That is asked now and then or, where it fails at once for want of a network, each time. */
  async #askOthers(): Promise<Answer> {
    const { publicServers = [], readOutgoing = () => [] } = this.#options
    const ways = JSON.stringify(networkInterfaces())
    const { answer, at, ways: before } = this.#lastLook
    if (!this.#isInDoubt && ways === before && wallAgeMs(at) < ASK_OTHERS_AGAIN_MS) return answer
    const began = Date.now()
    this.#look ??= answerOfAny([...readOutgoing(), ...publicServers], true).then(found => {
      this.#look = null
      const isForFree = found === 'nobody' && Date.now() - began < RETRY_DELAY_MS
      this.#lastLook = { answer: found === 'server' ? 'others' : found, at: isForFree ? 0 : Date.now(), ways }
      return this.#lastLook.answer
    })
    // A network that swallows everything, as in a tunnel, takes seconds for that, and the mail servers may be back sooner.
    return this.#answer === 'nobody' && !this.#isInDoubt ? 'nobody' : this.#look
  }

  #settle(answer: Answer): void {
    this.#isInDoubt = false
    if (answer === this.#answer) return
    this.#answer = answer
    console.info(`[NetworkMonitor] Status changed: ${STATUS[answer]}`)
    for (const listener of this.#listeners) {
      try {
        listener(this.isOnline)
      } catch (error) {
        console.error('[NetworkMonitor] Listener error:', error)
      }
    }
  }
}

async function anyNameResolves(names: readonly string[]): Promise<boolean> {
  for (const name of names) {
    try {
      await lookup(name)
      return true
    } catch {
      // the next name may still resolve
    }
  }
  return false
}

/** Asks all at once, and nothing is sent; the first server decides. */
async function answerOfAny(targets: readonly ServerTarget[], isInDoubt = false): Promise<Answer> {
  const answers = targets.map(async target => {
    if (!isInDoubt) await reachServer(target, TCP_CONNECT_TIMEOUT_MS)
    const answer = isInDoubt ? await whoAnswers(target) : 'server'
    return answer === 'server' ? answer : Promise.reject(answer)
  })
  return Promise.any(answers).catch(({ errors }: AggregateError) =>
    errors.includes('stranger') ? 'stranger' : 'nobody',
  )
}

/** Whether its certificate is trusted is for those to say who hand it a password. */
function whoAnswers({ host, port, isSecure }: ServerTarget): Promise<Answer> {
  const address = { host, port, timeout: TCP_CONNECT_TIMEOUT_MS }
  if (!isSecure)
    // A mail server speaks first.
    return answerOn(connect(address), (socket, tell) =>
      socket
        .once('connect', () => socket.setTimeout(GREETING_TIMEOUT_MS))
        .once('data', greeting => tell(/^(\* |220)/.test(greeting.toString('latin1')))),
    )
  const servername = isIP(host) ? undefined : host
  return answerOn(connectTls({ ...address, servername, rejectUnauthorized: false }), (socket, tell) =>
    socket.once('secureConnect', () => tell(!checkServerIdentity(host, socket.getPeerCertificate()))),
  )
}

function answerOn<S extends Socket>(
  socket: S,
  listen: (socket: S, tell: (isServer: boolean) => void) => void,
): Promise<Answer> {
  const { promise, resolve } = Promise.withResolvers<Answer>()
  const isForeignSpeech = (error: unknown) => /^(EPROTO$|ERR_SSL_)/.test(codeOf(error))
  listen(socket, isServer => resolve(isServer ? 'server' : 'stranger'))
  socket.on('error', error => resolve(isForeignSpeech(error) ? 'stranger' : 'nobody'))
  for (const event of ['timeout', 'close']) socket.once(event, () => resolve('nobody'))
  return promise.finally(() => socket.destroy())
}

/** Names of public resolvers; without an account they are all there is to ask for. */
const PUBLIC_NAMES = ['one.one.one.one', 'dns.google', 'dns.quad9.net']
const DEFAULT_PORTS = { incoming: 993, outgoing: 465 }

export const networkMonitor = new NetworkMonitor({
  readTargets: () => serversOf('incoming'),
  publicNames: PUBLIC_NAMES,
  publicServers: PUBLIC_NAMES.map(host => ({ host, port: 443, isSecure: true })),
  readOutgoing: remoteOutgoing,
})

/** Mail can leave while no incoming server answers. A bridge answers without a network, too, and would refuse it. */
export async function canSend(): Promise<boolean> {
  if (networkMonitor.isOnline) return true
  return (await answerOfAny(remoteOutgoing(), true)) === 'server'
}

function remoteOutgoing(): ServerTarget[] {
  return serversOf('outgoing').filter(({ isBridge }) => !isBridge)
}

export async function outgoingServerAnswers(accountId: number): Promise<boolean> {
  return (await answerOfAny(serversOf('outgoing', accountId), true)) === 'server'
}

function serversOf(side: 'incoming' | 'outgoing', ofAccount?: number): ServerTarget[] {
  const { findAllAccounts, getStoredCredentialsForMailAccount, mayBeClosed } = accountServices()
  const orNone = <T>(read: () => T[]): T[] => {
    try {
      return read()
    } catch {
      return []
    }
  }
  return orNone(findAllAccounts).flatMap(({ id }) =>
    orNone(() => {
      if (ofAccount !== undefined && id !== ofAccount) return []
      const credentials = getStoredCredentialsForMailAccount(id)
      const host = credentials?.[`${side}_server`]
      if (!host) return []
      const port = Number(credentials[`${side}_port`]) || DEFAULT_PORTS[side]
      const isBridge = isLocalProtonBridge(credentials.provider, host)
      const isSecure = Boolean(credentials[`${side}_secure`])
      return [{ host, port, isSecure, isBridge, mayBeGone: mayBeClosed(id) }]
    }),
  )
}
