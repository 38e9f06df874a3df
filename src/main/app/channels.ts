/*
 * Declares, as types alone, the channel names of the app area with what each takes and returns.
 * Requests give an answer, while messages and events return nothing. Some entries belong together
 * across the interfaces: 'compose:save-for-quit' carries a requestId, and
 * 'compose:save-for-quit:done' carries one back, which tells apart the answers to several
 * requests.
 */
import type { AccountRemovalOptions } from '#main/accounts/channels.ts'
import type { UpdateMessage } from './updates/updateState.ts'

/** What needs an address or a registration that a release supplies. */
export type BuildOffers = Record<'google' | 'microsoft' | 'zoom' | 'updates', boolean>

/**
 * 'updates:get-state' returns the same UpdateMessage that the event 'updates:state' carries, so a
 * change to that type reaches both ways of learning the state.
 */
export interface AppRequests {
  'delete-mailaccount': (accountId: number, options?: AccountRemovalOptions) => boolean
  'delete-mailaccount-batched': (accountId: number, options?: AccountRemovalOptions) => boolean
  'app:get-build-offers': () => BuildOffers
  'import-export:take-request': () => 'import' | 'export' | null
  'app:restart': () => boolean
  'app:set-launch-at-startup': (enabled: boolean) => boolean
  'app:get-launch-at-startup': () => boolean
  'app:set-default-mail-client': (enabled: boolean) => boolean
  'app:is-default-mail-client': () => boolean
  'updates:check': (options?: { silent?: boolean }) => boolean
  /** Null in a build that has no updates. */
  'updates:download': () => boolean | null
  'updates:get-state': () => UpdateMessage
  'updates:dismiss': (version: string) => boolean
  'updates:install': () => boolean
  'logging:update-level': () => boolean
  'logging:get-path': () => string | null
  'logging:open-folder': () => boolean
}

export interface AppMessages {
  'main-window:first-paint': () => void
  'shortcuts-settings-changed': () => void
  'compose:save-for-quit:done': (answer: { requestId: string; saved: boolean }) => void
}

/**
 * A name may stand both here and in AppMessages, as 'shortcuts-settings-changed' does; its two
 * signatures have to be changed separately.
 */
export interface AppEvents {
  /** `mayStay`: the app goes on if something can't be saved. */
  'compose:save-for-quit': (request: { requestId: string; mayStay?: boolean }) => void
  'shortcuts-settings-changed': () => void
  'updates:state': (message: UpdateMessage) => void
  'trigger-iframe-copy': () => void
  'modal-overlay': (covered: boolean) => void
  'import-export-requested': () => void
}
