/*
 * Builds two groups of functions: migrationAPI for bringing data over from other mail clients, and
 * imapMigrationAPI for moving mail between IMAP accounts. The methods of the first pass their
 * arguments straight through. In the second, several requests are wrapped in copying, which
 * rebuilds each argument by way of JSON text before it is sent. Progress and completion come back
 * through subscriptions and not as the answer to a request.
 */
import type { Calls } from '../../calls.ts'

export function migrationBridge({ request, subscription, allow }: Calls) {
  allow('open-migration-wizard', 'migration:fda-resume-available')
  return {
    migrationAPI: {
      detectClients: request('migration:detect-clients'),
      listProfiles: request('migration:list-profiles'),
      scanProfile: request('migration:scan-profile'),
      execute: request('migration:execute'),
      getUnfinished: request('migration:get-unfinished'),
      goOn: request('migration:go-on'),
      cancelMailImport: request('migration:cancel-mail-import'),
      testConnection: request('migration:test-connection'),
      openFullDiskAccessSettings: request('migration:open-full-disk-access-settings'),
      nameInPrivacySettings: request('migration:name-in-privacy-settings'),
      openWizard: request('migration:open-wizard'),
      getPendingFdaResume: request('migration:get-pending-fda-resume'),
      onProgress: subscription('migration:progress'),
    },
    imapMigrationAPI: {
      listAccounts: request('imap-migrate:list-accounts'),
      validateConnection: copying(request('imap-migrate:validate-connection')),
      getEarlierTargets: copying(request('imap-migrate:earlier-targets')),
      start: copying(request('imap-migrate:start')),
      cancel: request('imap-migrate:cancel'),
      getSession: copying(request('imap-migrate:session')),
      dismiss: request('imap-migrate:dismiss'),
      retryFailed: copying(request('imap-migrate:retry-failed')),
      getPendingFailed: copying(request('imap-migrate:pending-failed')),
      onProgress: subscription('imap-migrate:progress'),
      onComplete: subscription('imap-migrate:complete'),
    },
  }
}

/** The arguments cross as plain JSON data, the form in which a migration's state is stored. */
function copying<Args extends unknown[], Answer>(send: (...args: Args) => Promise<Answer>) {
  // Being async, this turns an argument that cannot be copied into a rejected promise and not a
  // synchronous throw, and send is then not called. Left-out arguments are no problem, as there is
  // nothing to map, but an explicit undefined is mapped and rejects.
  return async (...args: Args) => send(...(args.map(_ipcSafe) as Args))
}

/** Throws for undefined, which has no JSON text. */
function _ipcSafe<T>(value: T): T {
  // The result has the type T but may differ in content: { port: 993, note: undefined } comes back
  // as { port: 993 }, a Date becomes a string and NaN becomes null. Cyclic objects and bigint
  // values throw.
  return JSON.parse(JSON.stringify(value))
}
