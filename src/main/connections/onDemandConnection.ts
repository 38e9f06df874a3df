import type { ImapFlow } from 'imapflow'
import { isClientCurrent } from './AccountConnectionRevision.ts'
import { fieldsOf } from './errorFields.ts'
import { ensureUidsInView } from './FreshMailboxView.ts'
import { isImapConnectionClosed } from './imapErrors.ts'
import { isMailboxSelected } from './imapMailbox.ts'
import { closeWithGrace, logoutQuietly } from './imapOwnedClient.ts'
import { isAccountDeleted } from './SyncState.ts'
import { connectDedicatedClient } from './useImapflow.ts'
import { withImapClient } from './withImapClient.ts'
import { withMailboxLock } from './withMailboxLock.ts'

// One connection for each account beside the pool, for what the user waits for: opening a mail must not queue
// behind the synchronisation.

const ON_DEMAND_CLIENT_IDLE_MS = 60_000
const BODY_FETCH_LOCK_TIMEOUT_MS = 20_000
const BODY_FETCH_POOL_LOCK_TIMEOUT_MS = 8_000

interface Entry {
  client: ImapFlow
  refs: number
  releaseTimer?: NodeJS.Timeout
}

export interface BodyFetchLease {
  client: ImapFlow
  dedicated: boolean
}

const entries = new Map<number, Entry>()
const connecting = new Map<number, Promise<Entry | null>>()

/** Connected; null when it cannot be had, and the caller then asks the pool. Release every lease exactly once. */
export async function leaseOnDemandImapClient(accountId: number): Promise<ImapFlow | null> {
  if (isAccountDeleted(accountId)) return null
  const known = entries.get(accountId)
  if (known && (isImapConnectionClosed(known.client) || !isClientCurrent(known.client)))
    void closeOnDemandImapClient(accountId)

  const entry = entries.get(accountId) ?? (await connectOnce(accountId))
  if (!entry) return null
  entry.refs++
  clearTimeout(entry.releaseTimer)
  return entry.client
}

export function releaseOnDemandImapClient(accountId: number, client: ImapFlow): void {
  const entry = entries.get(accountId)
  if (entry?.client !== client) return void closeWithGrace(client)
  entry.refs = Math.max(0, entry.refs - 1)
  if (entry.refs > 0) return
  clearTimeout(entry.releaseTimer)
  entry.releaseTimer = setTimeout(closeOnDemandImapClient, ON_DEMAND_CLIENT_IDLE_MS, accountId).unref()
}

export async function closeOnDemandImapClient(accountId: number): Promise<void> {
  const entry = entries.get(accountId)
  if (!entry) return
  entries.delete(accountId)
  clearTimeout(entry.releaseTimer)
  await closeWithGrace(entry.client)
}

/** After a sleep, a connection may be dead without anybody noticing for minutes. Who uses one has ten seconds left. */
export function retireOnDemandClientsAfterWake(): void {
  for (const [accountId, { client, releaseTimer }] of [...entries]) {
    entries.delete(accountId)
    clearTimeout(releaseTimer)
    void logoutQuietly(client)
  }
}

/** Only while nobody uses it. */
export async function endIdleOnDemandClient(accountId: number): Promise<boolean> {
  if (entries.get(accountId)?.refs !== 0) return false
  await closeOnDemandImapClient(accountId)
  return true
}

function connectOnce(accountId: number): Promise<Entry | null> {
  const attempt = connecting.get(accountId) ?? connect(accountId).finally(() => connecting.delete(accountId))
  connecting.set(accountId, attempt)
  return attempt
}

async function connect(accountId: number): Promise<Entry | null> {
  const { client, ...refusal } = await connectDedicatedClient(accountId)
  if (!client) {
    console.warn(
      `[fetchMailBodyOnDemand] No dedicated IMAP connection for account ${accountId}, falling back to shared client:`,
      refusal,
    )
    return null
  }
  const entry: Entry = { client, refs: 0 }
  entries.set(accountId, entry)
  client.on('close', () => {
    clearTimeout(entry.releaseTimer)
    if (entries.get(accountId) === entry) entries.delete(accountId)
  })
  return entry
}

/** Runs `work` on the dedicated connection, else on the pooled one; returns `whenNone` without either. */
export async function withBodyFetchClient<T>(
  accountId: number,
  work: (lease: BodyFetchLease) => Promise<T>,
  whenNone: () => T,
): Promise<T> {
  const client = await leaseOnDemandImapClient(accountId)
  if (!client)
    return withImapClient(accountId, pooled => work({ client: pooled, dedicated: false }), whenNone)
  try {
    return await work({ client, dedicated: true })
  } finally {
    releaseOnDemandImapClient(accountId, client)
  }
}

/** Every command that names a UID runs in here. Throws an error that `isFolderBusy` knows when the wait is too long. */
export function withBodyFetchLock<T>(
  { client, dedicated }: BodyFetchLease,
  folder: string,
  uids: readonly unknown[],
  description: string,
  work: () => Promise<T>,
): Promise<T> {
  const acquireTimeout = dedicated ? BODY_FETCH_LOCK_TIMEOUT_MS : BODY_FETCH_POOL_LOCK_TIMEOUT_MS
  async function ifSelected(): Promise<T> {
    if (!isMailboxSelected(client, folder))
      throw new Error(`${folder} is not selected although its lock is held`)
    await ensureUidsInView(client, uids)
    return work()
  }
  return withMailboxLock(client, folder, ifSelected, { acquireTimeout, description })
}

export function isFolderBusy(error: unknown): boolean {
  return fieldsOf(error).code === 'LockTimeout'
}
