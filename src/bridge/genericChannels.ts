import type { EventName, MessageName, RequestName } from './channels.ts'

/** Channels that pages use by their name, through `channelAPI`, and not through an API group. */
export const GENERIC_CHANNELS: readonly (RequestName | MessageName | EventName)[] = [
  // Requests
  'app:get-launch-at-startup',
  'app:is-default-mail-client',
  'app:set-default-mail-client',
  'app:set-launch-at-startup',
  'apply-spellcheck-settings',
  'backoff:clear',
  'backoff:clear-all',
  'backoff:get-all-states',
  'backoff:get-remaining-ms',
  'backoff:get-state',
  'backoff:is-in-backoff',
  'clipboard-write',
  'conferencing:connect',
  'conferencing:delete',
  'conferencing:list',
  'conferencing:set-default',
  'conferencing:update',
  'import-export:take-request',
  'logging:get-path',
  'logging:open-folder',
  'logging:update-level',
  'network:check-now',
  'network:status',
  // Messages
  'main-window:first-paint',
  'shortcuts-settings-changed',
  // Events
  'app-settings-updated',
  'conferencing:changed',
  'imap-sync-progress',
  'imap-sync-reset',
  'import-export-requested',
  'navigate-settings-page',
  'network:status-changed',
  'show-toast',
  'trigger-iframe-copy',
]
