import type { AccountEvents, AccountRequests } from '#main/accounts/channels.ts'
import type { AppEvents, AppMessages, AppRequests } from '#main/app/channels.ts'
import type { ConnectionEvents, ConnectionRequests } from '#main/connections/channels.ts'
import type { DesktopEvents, DesktopRequests } from '#main/desktop/channels.ts'
import type { RuntimeEvents, RuntimeRequests } from '#main/runtime/channels.ts'
import type { SecurityEvents, SecurityMessages, SecurityRequests } from '#main/security/channels.ts'
import type { SendingRequests } from '#main/sending/channels.ts'
import type { SyncEvents, SyncRequests } from '#main/sync/channels.ts'

/** Every request that a page may make: the arguments it sends and the answer it gets. */
export interface Requests
  extends AccountRequests,
    AppRequests,
    ConnectionRequests,
    DesktopRequests,
    RuntimeRequests,
    SecurityRequests,
    SendingRequests,
    SyncRequests {}

/** Every fire-and-forget message of a page. */
export interface Messages extends AppMessages, SecurityMessages {}

/** Every event that the main process pushes; a function's arguments are the payload. */
export interface Events
  extends AccountEvents,
    AppEvents,
    ConnectionEvents,
    DesktopEvents,
    RuntimeEvents,
    SecurityEvents,
    SyncEvents {}

export type RequestName = keyof Requests
export type MessageName = keyof Messages
export type EventName = keyof Events
