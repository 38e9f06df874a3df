/*
 * Allows the channels for backoff, network state, sync progress and thread rebuilding, and returns
 * three requests that concern syncing. The allowed channels have no method in the result, so a new
 * one must be added to the list by name.
 */
import type { Calls } from '../../calls.ts'

export function syncBridge({ request, allow }: Calls) {
  allow(
    'backoff:clear',
    'backoff:clear-all',
    'backoff:get-all-states',
    'backoff:get-remaining-ms',
    'backoff:get-state',
    'backoff:is-in-backoff',
    'imap-sync-done',
    'imap-sync-progress',
    'imap-sync-start',
    'mail:folders-synced',
    'network:check-now',
    'network:status',
    'network:status-changed',
    'sync-profiler-report',
    'thread-rebuild-progress',
    'threads:rebuild-all',
    'threads:rebuild-status',
  )
  return {
    emailAPI: {
      syncAllMailsFromImap: request('sync-all-mails-from-imap'),
      folderOpened: request('mail:folder-opened'),
      triggerNewAccountSync: request('trigger-new-account-sync'),
    },
  }
}
