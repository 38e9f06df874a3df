import { setTimeout as sleep } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'
import { isClientCurrent, onConnectionSettingsChanged } from './AccountConnectionRevision.ts'
import { fieldsOf, textOf } from './errorFields.ts'
import { type BuildResult, buildImapClientWithReason } from './imapClientBuilder.ts'
import {
  isAuthenticationFailedError,
  isConnectionLimitHangUp,
  isConnectionLimitReached,
  isConnectionRefusedForNow,
  isImapConnectionClosed,
} from './imapErrors.ts'
import { closeQuietly, closeWithGrace, logoutQuietly } from './imapOwnedClient.ts'
import { connectFailureReason, type LeaseFailureReason } from './leaseErrors.ts'
import { logConnectionFailure } from './networkErrors.ts'
import { isGmailAccount } from './providerProfile.ts'

/**
 * The way to an account's IMAP server. Each account has at most one pooled client, which any
 * number of leaseholders share; it logs out a minute after the last lease came back.
 *
 * A leaseholder works inside the client's mailbox lock for its folder and never holds two locks of
 * one client. It calls `releaseImapClient` exactly once, in a finally, with `forceClose` when the
 * connection is in doubt. Work that needs its folder selected throughout takes a dedicated client.
 */

/** A connected client; or why there is none, with the last error when an attempt was made. */
export type LeaseResult =
  { client: ImapFlow } | { client: null; cause: LeaseFailureReason; original?: unknown }

interface PoolEntry {
  client: ImapFlow
  /** Open leases. */
  refs: number
  /** Armed only while there are none. */
  releaseTimer?: NodeJS.Timeout
  /** Armed once the entry left the pool with open leases. */
  retireTimer?: NodeJS.Timeout
  /** The connect in progress, shared by all leaseholders that wait for it. */
  connecting?: Promise<void>
}

const IDLE_RELEASE_MS = 60_000
const RETIRED_GRACE_MS = 30_000
const STALE_LEASE_ROUNDS = 3
const LEASE_STEP_WARN_MS = 120_000
/** Connect attempts for a lease; the wait between them grows by the delay each time. */
const MAX_RETRY_ATTEMPTS = 3
const RETRY_DELAY_MS = 2_000
const GMAIL_MAX_RETRY_ATTEMPTS = 5
const GMAIL_RETRY_DELAY_MS = 3_000

/** An error by which the next attempt may fare better. Narrower than a network failure: a connect that timed out already took long. */
const RETRYABLE_CODES = ['ETIMEOUT', 'ECONNRESET', 'ECONNREFUSED', 'ENOTFOUND', 'ETIMEDOUT', 'EAI_AGAIN']
const RETRYABLE_TEXT = /socket timeout|connection reset|connection closed|network|timed out/i

const clientPool = new Map<number, PoolEntry>()
/** Clients that left the pool while leases on them were open. */
const retiredEntries = new Map<ImapFlow, { accountId: number; entry: PoolEntry }>()

/** Ends a connection of the account that only waits for something, and returns false when there is none. */
type EndWaitingConnection = (accountId: number) => Promise<boolean>

const waitingConnections: EndWaitingConnection[] = []

/** For whoever keeps connections outside the pool: where the server allows no further one, they make room. */
export function provideWaitingConnections(end: EndWaitingConnection): void {
  waitingConnections.push(end)
}

async function makeRoom(accountId: number, refusal: unknown): Promise<boolean> {
  if (!isConnectionLimitReached(refusal)) return false
  for (const end of waitingConnections) if (await end(accountId)) return true
  return false
}

/** Keeps a pooled client from outliving the settings it was built with. */
export function startImapPool(): void {
  onConnectionSettingsChanged(({ accountId }) => void currentEntry(accountId))
}

export async function leaseImapClient(accountId: number): Promise<ImapFlow | null> {
  return (await leaseImapClientResult(accountId)).client
}

export async function leaseImapClientResult(accountId: number): Promise<LeaseResult> {
  const gmail = isGmailAccount(accountId)
  const attempts = gmail ? GMAIL_MAX_RETRY_ATTEMPTS : MAX_RETRY_ATTEMPTS
  const delayMs = gmail ? GMAIL_RETRY_DELAY_MS : RETRY_DELAY_MS
  for (let attempt = 1; ; attempt++) {
    try {
      return await leaseImapClientInternalWithReason(accountId)
    } catch (error) {
      if (await makeRoom(accountId, error)) continue
      if (attempt < attempts && isRetryableError(error)) {
        const delay = delayMs * attempt
        console.warn(
          `[leaseImapClient] Attempt ${attempt}/${attempts} failed for account ${accountId}${gmail ? ' (Gmail)' : ''}, retrying in ${delay}ms...`,
        )
        await sleep(delay)
        continue
      }
      logConnectionFailure(
        `[leaseImapClient] Connect failed for account ${accountId} after ${attempt} of ${attempts} attempts:`,
        error,
      )
      return { client: null, cause: connectFailureReason(accountId, error), original: error }
    }
  }
}

function isRetryableError(error: unknown): boolean {
  if (isAuthenticationFailedError(error) || isConnectionLimitHangUp(error)) return false
  const { code, message } = fieldsOf(error)
  return RETRYABLE_CODES.includes(textOf(code).toUpperCase()) || RETRYABLE_TEXT.test(textOf(message))
}

/** Leases again when the account's settings change underneath. */
async function leaseImapClientInternalWithReason(accountId: number): Promise<BuildResult> {
  for (let round = 0; round < STALE_LEASE_ROUNDS; round++) {
    const result = await leaseOnce(accountId)
    if (result !== 'stale') return result
  }
  throw new Error(`the settings of account ${accountId} kept changing while its connection was made`)
}

async function leaseOnce(accountId: number): Promise<BuildResult | 'stale'> {
  let entry = currentEntry(accountId)
  if (entry && !entry.connecting && isImapConnectionClosed(entry.client)) {
    console.warn(
      `[leaseImapClient] Existing client for account ${accountId} is not usable, creating new connection`,
    )
    forgetPoolEntry(accountId, entry)
    await timedLeaseStep(accountId, 'closing the stale client', closeWithGrace(entry.client))
    entry = undefined
  }

  if (!entry) {
    const built = await timedLeaseStep(accountId, 'building the client', buildImapClientWithReason(accountId))
    if (!built.client) return built
    if (!isClientCurrent(built.client)) {
      void logoutQuietly(built.client)
      return 'stale'
    }
    // Another lease may have been faster; this client has not connected yet and costs nothing.
    entry = currentEntry(accountId)
    if (entry) void logoutQuietly(built.client)
    else entry = addPoolEntry(accountId, built.client)
  }

  entry.refs++
  clearTimeout(entry.releaseTimer)
  if (!entry.client.usable) {
    entry.connecting ??= connectEntry(accountId, entry)
    try {
      await timedLeaseStep(accountId, 'connecting', entry.connecting)
    } catch (error) {
      entry.refs = Math.max(0, entry.refs - 1)
      throw error
    }
  }
  if (!isClientCurrent(entry.client)) {
    releaseImapClient(accountId, entry.client)
    return 'stale'
  }
  return { client: entry.client }
}

/** The account's pooled entry; one whose settings are outdated is retired. */
function currentEntry(accountId: number): PoolEntry | undefined {
  const entry = clientPool.get(accountId)
  if (!entry || isClientCurrent(entry.client)) return entry
  retirePoolEntry(accountId, entry)
  return undefined
}

function addPoolEntry(accountId: number, client: ImapFlow): PoolEntry {
  const entry: PoolEntry = { client, refs: 0 }
  client.on('close', () => {
    clearTimeout(entry.retireTimer)
    retiredEntries.delete(client)
    forgetPoolEntry(accountId, entry)
  })
  logPoolErrors(accountId, client)
  clientPool.set(accountId, entry)
  return entry
}

function logPoolErrors(accountId: number, client: ImapFlow): void {
  client.on('error', error => logConnectionFailure(`IMAP connection error for account ${accountId}:`, error))
}

/** Takes the entry out of the pool, unless a newer one has its place. */
function forgetPoolEntry(accountId: number, entry: PoolEntry): void {
  clearTimeout(entry.releaseTimer)
  if (clientPool.get(accountId) === entry) clientPool.delete(accountId)
}

async function connectEntry(accountId: number, entry: PoolEntry): Promise<void> {
  try {
    await entry.client.connect()
  } catch (error) {
    forgetPoolEntry(accountId, entry)
    closeQuietly(entry.client)
    throw error
  } finally {
    entry.connecting = undefined
  }
}

/** Gives one lease back; `forceClose` after a lost connection or an error that leaves it in doubt. */
export function releaseImapClient(
  accountId: number,
  client: ImapFlow | null | undefined,
  { forceClose = false }: { forceClose?: boolean } = {},
): void {
  if (!client) return
  const entry = clientPool.get(accountId)
  if (entry?.client === client) {
    entry.refs = Math.max(0, entry.refs - 1)
    if (entry.refs > 0) return
    if (forceClose) logOutEntry(accountId, entry)
    else armIdleRelease(accountId, entry)
    return
  }
  const retired = retiredEntries.get(client)
  if (retired) {
    retired.entry.refs = Math.max(0, retired.entry.refs - 1)
    if (retired.entry.refs === 0) closeRetiredClient(client)
  } else if (forceClose) {
    void logoutQuietly(client)
  }
}

function armIdleRelease(accountId: number, entry: PoolEntry): void {
  clearTimeout(entry.releaseTimer)
  entry.releaseTimer = setTimeout(() => {
    if (entry.refs === 0) logOutEntry(accountId, entry)
  }, IDLE_RELEASE_MS)
  entry.releaseTimer.unref()
}

function logOutEntry(accountId: number, entry: PoolEntry): void {
  forgetPoolEntry(accountId, entry)
  void logoutQuietly(entry.client)
}

/** Leaseholders may finish on a retired client, for half a minute at most. */
function retirePoolEntry(accountId: number, entry: PoolEntry): void {
  forgetPoolEntry(accountId, entry)
  if (entry.refs === 0) {
    void closeWithGrace(entry.client)
  } else if (!retiredEntries.has(entry.client)) {
    retiredEntries.set(entry.client, { accountId, entry })
    entry.retireTimer = setTimeout(() => closeRetiredClient(entry.client), RETIRED_GRACE_MS)
    entry.retireTimer.unref()
  }
}

function closeRetiredClient(client: ImapFlow): void {
  const retired = retiredEntries.get(client)
  if (!retired) return
  retiredEntries.delete(client)
  clearTimeout(retired.entry.retireTimer)
  void closeWithGrace(client)
}

/**
 * After a sleep, a connection may be dead without anybody noticing for minutes. Connects in
 * progress stay: they end by themselves.
 */
export function retirePoolAfterWake(): void {
  for (const [accountId, entry] of [...clientPool]) {
    if (!entry.connecting) retirePoolEntry(accountId, entry)
  }
}

/** Closes the account's connections whoever still uses them; takes two seconds at most. */
export async function cleanupImapConnectionForAccount(accountId: number): Promise<void> {
  for (const [client, retired] of [...retiredEntries]) {
    if (retired.accountId === accountId) closeRetiredClient(client)
  }
  const entry = clientPool.get(accountId)
  if (!entry) return
  forgetPoolEntry(accountId, entry)
  await closeWithGrace(entry.client)
}

/** The same for all accounts, at shut-down. */
export async function cleanupAllImapConnections(): Promise<void> {
  await Promise.all([...clientPool.keys()].map(cleanupImapConnectionForAccount))
  // What was leased meanwhile came too late.
  for (const [accountId, entry] of [...clientPool]) {
    forgetPoolEntry(accountId, entry)
    closeQuietly(entry.client)
  }
  for (const client of [...retiredEntries.keys()]) closeRetiredClient(client)
}

/**
 * A connected client of the caller's own, which the caller logs out. Where the server allows no further connection,
 * the pooled one makes room while nobody uses it, and then those that only wait for something.
 */
export async function createDedicatedClientResult(accountId: number): Promise<LeaseResult> {
  for (;;) {
    const result = await connectDedicatedClient(accountId)
    if (result.client) return result
    const idle = clientPool.get(accountId)
    if (isConnectionRefusedForNow(result.original) && idle?.refs === 0) {
      forgetPoolEntry(accountId, idle)
      await closeWithGrace(idle.client)
    } else if (!(await makeRoom(accountId, result.original))) {
      return result
    }
  }
}

/** Whether the account has a connection that its work shares. */
export function hasPooledClient(accountId: number): boolean {
  return clientPool.get(accountId)?.client.usable === true
}

/** The same, for who goes on without one where the server allows no further connection. */
export async function connectDedicatedClient(accountId: number): Promise<LeaseResult> {
  const built = await buildImapClientWithReason(accountId)
  if (!built.client) return built
  logPoolErrors(accountId, built.client)
  try {
    await built.client.connect()
    return built
  } catch (error) {
    closeQuietly(built.client)
    return { client: null, cause: connectFailureReason(accountId, error), original: error }
  }
}

/** Says once which wait a stuck lease sits in; the step goes on. */
async function timedLeaseStep<T>(accountId: number, step: string, running: Promise<T>): Promise<T> {
  const started = performance.now()
  const timer = setTimeout(() => {
    const elapsed = Math.round(performance.now() - started)
    console.warn(`[leaseImapClient] account ${accountId}: ${step} still running after ${elapsed}ms`)
  }, LEASE_STEP_WARN_MS)
  timer.unref()
  try {
    return await running
  } finally {
    clearTimeout(timer)
  }
}

/** The same over a connection of the caller's own, outside the pool: tried once, and logged out afterwards. */
export async function withOwnClient<T, Refused>(
  accountId: number,
  work: (client: ImapFlow) => Promise<T>,
  whenRefused: (refusal: Extract<LeaseResult, { client: null }>) => Refused,
): Promise<T | Awaited<Refused>> {
  const connected = await createDedicatedClientResult(accountId)
  if (!connected.client) return await whenRefused(connected)
  try {
    return await work(connected.client)
  } finally {
    await closeWithGrace(connected.client)
  }
}
