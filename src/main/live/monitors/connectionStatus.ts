/*
 * Remembers the latest live-sync status of each account in memory and broadcasts it when it
 * differs from the one before, so an equal report has no effect.
 */
import { isDeepStrictEqual } from 'node:util'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { requestCatchUp } from '#main/sync/recovery/AccountCatchUp.ts'
import type { ConnectionStatus } from '../channels.ts'

const statuses = new Map<number, ConnectionStatus>()

export function getAccountConnectionStatuses(): ConnectionStatus[] {
  return [...statuses.values()]
}

export function hasConnectionStatus(accountId: number): boolean {
  return statuses.has(accountId)
}

export function updateConnectionStatus(next: ConnectionStatus): void {
  const before = statuses.get(next.accountId)
  if (isDeepStrictEqual(before, next)) return
  statuses.set(next.accountId, next)
  broadcast('live-sync:connection-status', next)
  // A first status of connected asks for nothing, as no error came before it.
  if (before?.status === 'error' && next.status === 'connected') requestCatchUp(next.accountId)
}

export function forgetConnectionStatus(accountId: number): void {
  statuses.delete(accountId)
}
