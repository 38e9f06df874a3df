/*
 * Makes sure that a failed read reaches the asking page as an error and not as an empty result.
 * The real handlers are registered on a test database, then one table at a time is renamed and the
 * requests that read it must be rejected and logged.
 */
import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import type { RequestName, Requests } from '#bridge/channels.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { answerRequest, channels } from '#platform/channels.ts'
import type { RequestEvent } from '#platform/types.ts'
import { openTestDatabase } from '#test/database.ts'
import { joinSubsystems } from './subsystems.ts'

const database = openTestDatabase()
joinSubsystems()
channels.setGuard(() => null)
after(() => database.close())

/**
 * A union with one tuple per request, so the compiler checks the arguments of each entry against
 * its own channel.
 */
type Read = { [C in RequestName]: [C, ...Parameters<Requests[C]>] }[RequestName]

/**
 * The keys are names of tables. A channel may stand under a key only if it reads that table, or
 * its request would succeed and fail the test.
 */
const READS: Record<string, Read[]> = {
  attachments: [['attachments:count', {}], ['get-attachments-for-mailpid', 1], ['attachment-cache:stats']],
  automation_rules: [['automation-rules:list'], ['automation-rules:attention']],
  blocked_patterns: [['blocked-patterns:get-all']],
  follow_up_reminders: [['followup:list-pending']],
  integration_configs: [['integrations:list'], ['integrations:caldav:invitation-target']],
  mail_account_credentials: [['get-mail-accounts-without-credentials']],
  mailboxes: [['badge:count']],
  newsletters: [['newsletters:stats'], ['newsletters:list']],
  pending_sent_copies: [['sent-sync:list'], ['sent-sync:unsynced-count']],
  saved_searches: [['saved-searches:list'], ['smart-folders:list']],
  snoozed_mails: [['snooze:list'], ['dashboard:upcoming-snoozes']],
  tags: [['get-all-mailtags'], ['search-tags', 'a', 1]],
}

test('a page hears of what cannot be read, and takes no empty list for the truth', async () => {
  const log = mock.method(console, 'error', () => {})
  for (const [table, reads] of Object.entries(READS)) {
    // Takes the table out of reach without losing its structure.
    db.exec(`ALTER TABLE ${table} RENAME TO unreadable`)
    for (const [channel, ...args] of reads) {
      await assert.rejects(answerRequest({} as RequestEvent, channel, args), /no such table/, channel)
      // Takes the newest log entry, which must name the channel that has just failed.
      assert.ok(log.mock.calls.pop()!.arguments[0].includes(channel))
    }
    // The next table needs the name `unreadable` again, and later requests may read this one.
    db.exec(`ALTER TABLE unreadable RENAME TO ${table}`)
  }
})
