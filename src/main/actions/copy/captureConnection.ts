/*
 * Lends one dedicated IMAP connection per account to concurrent captures. Callers join the entry
 * in `entries`, await its shared connect promise and count as holders while their work runs. The
 * map decides which connection newcomers get, the holder count when it may close, so a retired
 * entry lives on until its last holder leaves.
 */
import type { ImapFlow } from 'imapflow'
import { isClientCurrent } from '#main/connections/AccountConnectionRevision.ts'
import { isImapConnectionClosed } from '#main/connections/imapErrors.ts'
import { closeWithGrace } from '#main/connections/imapOwnedClient.ts'
import type { LeaseFailureReason } from '#main/connections/leaseErrors.ts'
import type { LeaseResult } from '#main/connections/useImapflow.ts'
import { createDedicatedClientResult } from '#main/connections/useImapflow.ts'

// A capture deletes on the server what it has just fetched, and on a shared connection other work could select another
// folder in between. So each account has a private one, which its captures share.

const IDLE_CLOSE_MS = 30_000

interface Entry {
  connecting: Promise<LeaseResult>
  holders: number
  idle?: NodeJS.Timeout
}

const entries = new Map<number, Entry>()

export async function withCaptureClient<T, Refused>(
  accountId: number,
  work: (client: ImapFlow) => Promise<T>,
  whenRefused: (cause: LeaseFailureReason) => Refused,
): Promise<T | Refused> {
  // Ends by the second pass: an unfit connection is retired and replaced once, then the work runs
  // on whatever the second attempt got. A refused lease returns at once.
  for (let attempt = 1; ; attempt++) {
    const entry = entries.get(accountId) ?? {
      connecting: createDedicatedClientResult(accountId),
      holders: 0,
    }
    entries.set(accountId, entry)
    // Counted before the await, so that a drop during connecting leaves the closing to the last
    // holder.
    entry.holders++
    clearTimeout(entry.idle)
    try {
      const connected = await entry.connecting
      const { client } = connected
      const isFit = client && isClientCurrent(client) && !isImapConnectionClosed(client)
      if (!isFit) retire(accountId, entry)
      if (!connected.client) return whenRefused(connected.cause)
      if (isFit || attempt > 1) return await work(connected.client)
    } finally {
      entry.holders--
      closeWhenIdle(accountId, entry)
    }
  }
}

/** The connection is logged out as soon as nobody holds it. */
export function dropCaptureConnection(accountId: number): void {
  const entry = entries.get(accountId)
  if (!entry) return
  retire(accountId, entry)
  closeWhenIdle(accountId, entry)
}

export function dropAllCaptureConnections(): void {
  for (const accountId of [...entries.keys()]) dropCaptureConnection(accountId)
}

/** Only while nobody uses it. */
export async function endIdleCaptureConnection(accountId: number): Promise<boolean> {
  const entry = entries.get(accountId)
  // Also false without an entry, since undefined is not 0.
  if (entry?.holders !== 0) return false
  retire(accountId, entry)
  clearTimeout(entry.idle)
  await close(entry)
  return true
}

function retire(accountId: number, entry: Entry): void {
  // A newer entry may have taken the account's place and must stay.
  if (entries.get(accountId) === entry) entries.delete(accountId)
}

function closeWhenIdle(accountId: number, entry: Entry): void {
  if (entry.holders > 0) return
  clearTimeout(entry.idle)
  // Still registered, it waits 30 seconds for another capture; the timer then retires it and comes
  // back here to close it.
  if (entries.get(accountId) === entry)
    entry.idle = setTimeout(dropCaptureConnection, IDLE_CLOSE_MS, accountId).unref()
  else void close(entry)
}

/**
 * Waits for a connect still under way, and never rejects, as `closeWhenIdle` does not await it.
 */
function close({ connecting }: Entry): Promise<unknown> {
  return connecting.then(({ client }) => client && closeWithGrace(client)).catch(() => {})
}
