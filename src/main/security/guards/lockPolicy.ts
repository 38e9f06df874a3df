import type { RequestName } from '#bridge/channels.ts'

/**
 * What a page may still ask for while the app is locked. Its window is hidden or shows the lock
 * screen, so nobody can have clicked there: whatever sends, changes mail, takes something out of
 * the app or is not named here is refused. What the app does by itself, such as the sync and the
 * outbox, asks no page.
 */
export function mayAskWhileLocked(channel: string): boolean {
  return ONLY_READS.test(channel) || (ANSWERED as readonly string[]).includes(channel)
}

/** Hidden pages stay up to date, so that they are right when they show again. */
const ONLY_READS = /^dashboard:|(^|:)(get|list|count|is|load|missing|states|stats|status)\b|-(get|count)$/

/** For a page whose user pressed Send before the lock. */
export const FINISHES_SEND = /^(smtp:preflight-crypto|schedule-delayed-send|send-smtp-mail)$/

const ANSWERED = [
  // The way out of the lock, and what comes before it.
  'security:master-password-status',
  'security:master-password-verify',
  'security:master-password-remove',
  'security:lock',
  'security:check-biometric-available',
  'setup:check-needed',
  'setup:check-account-setup-needed',
  'eula:accept',
  'eula:decline',
  'eula:open',
  'app:restart',

  // What was begun before the lock comes to its end: texts and settings are saved, pictures made
  // smaller, a mail that was on its way takes its draft along, a new account is set up, a move that
  // was undone is not tried again.
  'save-draft-mail',
  'update-draft-mail',
  'flush-draft-upload',
  'draft:unsent-at-quit',
  'discard-draft-mail',
  'cleanup-compose-temp-files',
  'resize-compose-images',
  'create-or-update-mailaccount',
  'create-or-update-signature',
  'create-or-update-snippet',
  'create-or-update-template',
  'mail:set-note',
  'store-set',
  'autodiscover:discover',
  'mail-account:setup-match',
  'test-imap-connection',
  'test-imap-connection-verbose',
  'test-smtp-connection',
  'mail-account:save-from-setup',
  'trigger-new-account-sync',
  'offline-queue:withdraw-moves',

  // These handlers refuse by themselves, and bring the lock screen to the front.
  'open-compose-mail-window',
  'open-thread-window',
  'open-settings-window',
  'open-mailaccount-setup-window',
  'print-mail',

  // Further questions of pages that load or follow a change.
  'apply-spellcheck-settings',
  'automation-rules:attention',
  'badge:refresh',
  'bimi:lookup',
  'calendar:former-facts',
  'calendar:later-word',
  'calendar:resolve-reply-identity',
  'compose:sender-for-recipient',
  'contacts:image-dataurl',
  'contacts:recipient-directory',
  'contacts:suggest-recipients',
  'contacts:update-email-counts',
  'contacts:with-group-by-sender',
  'dkim:verify',
  'fetch-mail-bodies-batch',
  'fetch-mail-body-on-demand',
  'group-selection:members',
  'import-export:take-request',
  'imap-migrate:pending-failed',
  'imap-migrate:session',
  'integrations:caldav:invitation-target',
  'integrations:caldav:pending-for-event',
  'integrations:caldav:queue-status',
  'mail-account:folder-counts',
  'mail-account:sign-in-pause',
  'mail-account:sign-in-pauses',
  'mail-body-state',
  'mail-needs-body-fetch',
  'mail:folder-opened',
  'newsletters:regeneration-status',
  'pgp:own-encryption-key',
  'pgp:recipient-keys',
  'phishing:analyze',
  'remote-pictures:allow',
  'search-mails-first-page',
  'search-mails-paged',
  'smart-folders:refresh-counts',
  'snooze:orphans-by-thread',
  'spelling:misspelled',
  'statistics:overview',
  'threads:rebuild-status',
] as const satisfies readonly RequestName[]
