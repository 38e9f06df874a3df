import type { AppEvents, AppMessages, AppRequests } from '#main/app/channels.ts'
import type { ConnectionEvents, ConnectionRequests } from '#main/connections/channels.ts'
import type { SyncEvents, SyncRequests } from '#main/sync/channels.ts'

/** Every request that a page may make: the arguments it sends and the answer it gets. */
export interface Requests extends AppRequests, ConnectionRequests, SyncRequests {}

/** Every fire-and-forget message of a page. */
export interface Messages extends AppMessages {}

/** Every event that the main process pushes; a function's arguments are the payload. */
export interface Events extends AppEvents, ConnectionEvents, SyncEvents {}

export type RequestName = keyof Requests
export type MessageName = keyof Messages
export type EventName = keyof Events
