/*
 * Gives the page two separate sets of calls: one for taking over data from other mail clients, the
 * other for moving mails between IMAP accounts. In both, the page starts the work with a request
 * and follows it through `directSubscription` listeners. Both sets have an `onProgress`, but on
 * different channels, so a listener on one hears nothing of the other. Only the IMAP set also has
 * an event for completion.
 */
import type { Calls } from '../calls.ts'

export function migrationBridge({ request, directSubscription, allow }: Calls) {
  // Neither name has a method below: 'open-migration-wizard' is a different channel from the
  // 'migration:open-wizard' that `openWizard` uses.
  allow('open-migration-wizard', 'migration:fda-resume-available')
  return {
    migrationAPI: {
      detectClients: request('migration:detect-clients'),
      listProfiles: request('migration:list-profiles'),
      scanProfile: request('migration:scan-profile'),
      execute: request('migration:execute'),
      cancelMailImport: request('migration:cancel-mail-import'),
      testConnection: request('migration:test-connection'),
      openFullDiskAccessSettings: request('migration:open-full-disk-access-settings'),
      openWizard: request('migration:open-wizard'),
      getPendingFdaResume: request('migration:get-pending-fda-resume'),
      onProgress: directSubscription('migration:progress'),
    },
    imapMigrationAPI: {
      listAccounts: request('imap-migrate:list-accounts'),
      validateConnection: request('imap-migrate:validate-connection'),
      start: request('imap-migrate:start'),
      cancel: request('imap-migrate:cancel'),
      getSession: request('imap-migrate:session'),
      dismiss: request('imap-migrate:dismiss'),
      retryFailed: request('imap-migrate:retry-failed'),
      getPendingFailed: request('imap-migrate:pending-failed'),
      onProgress: directSubscription('imap-migrate:progress'),
      onComplete: directSubscription('imap-migrate:complete'),
    },
  }
}
