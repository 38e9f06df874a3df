import { lookup } from 'node:dns/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { isLocalProtonBridge } from '#main/foundation/LoopbackHost.ts'
import { accountServices } from './accountServices.ts'
import { reachServer } from './reachServer.ts'

/**
 * The one answer to whether the mail servers can be reached. It connects to the
 * accounts' own servers, and resolves public names only when those cannot tell.
 */

interface ServerTarget {
  host: string
  port: number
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
}

const CHECK_INTERVAL_ONLINE_MS = 30_000
const CHECK_INTERVAL_OFFLINE_MS = 10_000
const TCP_CONNECT_TIMEOUT_MS = 5_000
const RETRY_DELAY_MS = 1_000
/** A check that fires this late was held up by a sleep of the computer. */
const LATE_CHECK_MS = 5_000
const WAKE_GRACE_MS = 10_000

export class NetworkMonitor {
  readonly #options: NetworkMonitorOptions
  readonly #listeners = new Set<(isOnline: boolean) => void>()
  #isOnline = true
  #lastCheck = 0
  #running = false
  #timer: NodeJS.Timeout | undefined
  #inFlight: Promise<boolean> | null = null

  constructor(options: NetworkMonitorOptions) {
    this.#options = options
  }

  /** The last verdict; true until a check finds otherwise. */
  get isOnline(): boolean {
    return this.#isOnline
  }

  /** When the last check ended; 0 before the first. */
  get lastCheck(): number {
    return this.#lastCheck
  }

  /** Calls the listener on every change of the verdict. */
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

  /** Keeps trying for the grace before it settles on offline. */
  async checkWithGrace(graceMs: number): Promise<boolean> {
    if (this.#inFlight && (await this.#inFlight)) return true
    return this.#check(graceMs)
  }

  #planCheck(delayMs: number): void {
    if (!this.#running) return
    clearTimeout(this.#timer)
    const dueAt = Date.now() + delayMs
    this.#timer = setTimeout(async () => {
      await this.#check(Date.now() - dueAt >= LATE_CHECK_MS ? WAKE_GRACE_MS : 0)
      this.#planCheck(this.#isOnline ? CHECK_INTERVAL_ONLINE_MS : CHECK_INTERVAL_OFFLINE_MS)
    }, delayMs)
  }

  #check(graceMs: number): Promise<boolean> {
    this.#inFlight ??= this.#runCheck(graceMs).finally(() => {
      this.#inFlight = null
    })
    return this.#inFlight
  }

  async #runCheck(graceMs: number): Promise<boolean> {
    const giveUpAt = Date.now() + graceMs
    let online = await this.#probe()
    while (!online && Date.now() + RETRY_DELAY_MS <= giveUpAt) {
      await sleep(RETRY_DELAY_MS)
      online = await this.#probe()
    }
    this.#settle(online)
    this.#lastCheck = Date.now()
    return online
  }

  async #probe(): Promise<boolean> {
    try {
      const targets = new Map(
        (await this.#options.readTargets()).map(target => [`${target.host}:${target.port}`, target]),
      )
      if (targets.size === 0) return await anyNameResolves(this.#options.publicNames)
      const servers = [...targets.values()].filter(target => !target.isBridge)
      if (servers.length === 0) return await anyConnects([...targets.values()])
      if (await anyConnects(servers)) return true
      // The bridge may still reach its provider. And as long as the app counts as offline, nobody hears of a gone server.
      const mayTell = servers.length === targets.size && !servers.every(target => target.mayBeGone)
      return !mayTell && (await anyNameResolves(this.#options.publicNames))
    } catch {
      return false
    }
  }

  #settle(online: boolean): void {
    if (online === this.#isOnline) return
    this.#isOnline = online
    console.info(`[NetworkMonitor] Status changed: ${online ? 'ONLINE' : 'OFFLINE'}`)
    for (const listener of this.#listeners) {
      try {
        listener(online)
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

/** Connects to all at once; the first connection decides. */
async function anyConnects(targets: ServerTarget[]): Promise<boolean> {
  try {
    await Promise.any(targets.map(target => reachServer(target, TCP_CONNECT_TIMEOUT_MS)))
    return true
  } catch {
    return false
  }
}

/** Names of public resolvers; without an account they are all there is to ask for. */
const PUBLIC_NAMES = ['one.one.one.one', 'dns.google', 'dns.quad9.net']
const DEFAULT_PORTS = { incoming: 993, outgoing: 465 }

export const networkMonitor = new NetworkMonitor({
  readTargets: () => serversOf('incoming'),
  publicNames: PUBLIC_NAMES,
})

/** Mail can leave while no incoming server answers. A bridge answers without a network, too, and would refuse it. */
export async function canSend(): Promise<boolean> {
  return networkMonitor.isOnline || anyConnects(serversOf('outgoing').filter(({ isBridge }) => !isBridge))
}

function serversOf(side: 'incoming' | 'outgoing'): ServerTarget[] {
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
      const credentials = getStoredCredentialsForMailAccount(id)
      const host = credentials?.[`${side}_server`]
      if (!host) return []
      const port = Number(credentials[`${side}_port`]) || DEFAULT_PORTS[side]
      const isBridge = isLocalProtonBridge(credentials.provider, host)
      return [{ host, port, isBridge, mayBeGone: mayBeClosed(id) }]
    }),
  )
}
