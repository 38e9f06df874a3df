/*
 * Connects live sync to the app: answers requests for the current connection statuses, and starts
 * following account changes on joining.
 */
import type { Subsystem } from '#main/runtime/requests.ts'
import type { LiveRequests } from './channels.ts'
import { getAccountConnectionStatuses } from './monitors/connectionStatus.ts'
import { followAccountChanges } from './monitors/ImapLiveSync.ts'

export const liveSubsystem: Subsystem<LiveRequests> = {
  requests: { 'live-sync:get-connection-statuses': () => getAccountConnectionStatuses() },
  join: () => followAccountChanges(),
}
