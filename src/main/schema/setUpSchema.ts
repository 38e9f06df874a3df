import type { Connection } from '#main/database/connection.ts'
import { hasColumn, isEmpty, tableExists } from '#main/database/schemaProbes.ts'
import { guarded } from '#main/foundation/failures.ts'
import { settings } from '#main/foundation/settings.ts'
import { tryStep } from '#main/schema/migrationLog.ts'
import { moveLegacyTagAssignments } from '#main/schema/migrations/legacyMailTags.ts'
import { migrateTagKeywords } from '#main/schema/migrations/tagKeywords.ts'
import { repairCredentials, repairLocalAccountType } from '#main/schema/repairs/credentialRows.ts'
import { repairCopyRowDuplicates, repairUidDuplicateRows } from '#main/schema/repairs/duplicateRows.ts'
import {
  normalizeLegacyFlagColors,
  removeFlagBitTags,
  repairFlaggedWithoutColor,
  repairUnflaggedFlagColors,
} from '#main/schema/repairs/flagColorRepair.ts'
import { repairTextMailDates, stripReactionParentBrackets } from '#main/schema/repairs/mailRows.ts'
import {
  recheckMultiSenderPgpVerdicts,
  repairOwnPgpKeyTwins,
  updateLegacyPgpVerdicts,
} from '#main/schema/repairs/pgpKeys.ts'
import { repairThreadAccountMismatch } from '#main/schema/repairs/threadAccountMismatch.ts'
import { createAccountTables } from '#main/schema/tables/accounts.ts'
import { setupArrivalTables } from '#main/schema/tables/arrivals.ts'
import { createAttachments } from '#main/schema/tables/attachments.ts'
import { createAutomationTables } from '#main/schema/tables/automation.ts'
import { createComposeTables } from '#main/schema/tables/compose.ts'
import {
  createBlockedPatterns,
  createContactGroupTables,
  dropOrphanedContactIndexTriggers,
  setupContacts,
} from '#main/schema/tables/contacts.ts'
import { setupFollowUpReminders } from '#main/schema/tables/followUps.ts'
import { setupIntegrationTables } from '#main/schema/tables/integrations.ts'
import { createMailboxTables } from '#main/schema/tables/mailboxes.ts'
import { setupMailPictures } from '#main/schema/tables/mailPictures.ts'
import {
  addCryptoStates,
  addMailColumns,
  addMailIdentity,
  createIndexesOfMails,
  createMails,
} from '#main/schema/tables/mails.ts'
import { setupMailTraffic } from '#main/schema/tables/mailTraffic.ts'
import { createNewsletters } from '#main/schema/tables/newsletters.ts'
import { createNotesAndPins, moveLegacyNotesAndPins } from '#main/schema/tables/notesAndPins.ts'
import { setupAutocryptPeers, setupPgpKeys } from '#main/schema/tables/openpgp.ts'
import { createOutboxTables } from '#main/schema/tables/outbox.ts'
import { createPhishingCache } from '#main/schema/tables/phishingCache.ts'
import { setUpSearchHistory } from '#main/schema/tables/searchHistory.ts'
import {
  setupCaldavPendingWritesTable,
  setupImapFlaggedDeletionsTable,
  setupPendingAppendsTable,
  setupQueueTables,
} from '#main/schema/tables/serverWork.ts'
import { createSmimeTables } from '#main/schema/tables/smime.ts'
import { setupSnoozedMails } from '#main/schema/tables/snoozes.ts'
import {
  createTagMetadata,
  createTags,
  makeTagNamesCaseInsensitive,
  removeOldTags,
} from '#main/schema/tables/tags.ts'
import { createThreadTables, setupThreadEvents } from '#main/schema/tables/threads.ts'
import { initializeAllIndexes } from '#main/search/FTSService.ts'
import {
  healMissingMailSearchText,
  isMailsFtsRebuildPending,
  needsMailSearchTextFill,
  noteMailSearchTextFilled,
  requestMailsFtsRebuild,
} from '#main/search/mailsIndexRebuild.ts'

/**
 * Creates the schema or brings an older one up to date. There is no version number: every step looks for itself
 * whether it has work to do, in the schema or through an index, so a start without work costs the same for any
 * number of mails. A table or base index that cannot be created throws; what else fails is logged and tried again
 * at the next start. Changes that read every mail wait for `startupMigrations.ts`.
 */
export function setUpSchema(db: Connection, options: { encrypted: boolean }): void {
  setUpMails(db)
  setUpOtherTables(db, options)
  setUpMessageMetadata(db)
  // While an interrupted rebuild of `mails` waits to be finished, mails are missing: nothing may be judged by them.
  if (!tableExists(db, 'mails_old')) {
    dropLegacyStorage(db)
    repairStoredRows(db)
  }
  guarded('[DB] contacts_fts heal block failed:', () => dropOrphanedContactIndexTriggers(db))
  guarded('[DB] Failed to initialize FTS5 indexes:', () => setUpSearchIndexes(db))
}

function setUpMails(db: Connection): void {
  // Marks of long-running work on the search index and the mails.
  db.exec('CREATE TABLE IF NOT EXISTS fts_meta (key TEXT PRIMARY KEY, value TEXT)')
  createMails(db)
  addMailColumns(db)
  stripReactionParentBrackets(db)
  createIndexesOfMails(db)
  guarded('[DB] Failed to set up the traffic of the mails:', () => setupMailTraffic(db))
  setupMailPictures(db)
}

function setUpOtherTables(db: Connection, { encrypted }: { encrypted: boolean }): void {
  createThreadTables(db)
  createAttachments(db)
  createMailboxTables(db)
  createAccountTables(db)
  setupArrivalTables(db)
  repairCredentials(db)

  createContactGroupTables(db)
  createAutomationTables(db)
  setupContacts(db)
  createBlockedPatterns(db)
  createTags(db)
  setupThreadEvents(db)

  setupQueueTables(db)
  createOutboxTables(db)
  setupPendingAppendsTable(db)
  setupImapFlaggedDeletionsTable(db)
  setupCaldavPendingWritesTable(db)
  setupFollowUpReminders(db)

  createComposeTables(db)
  createNewsletters(db)
  setupIntegrationTables(db, { encrypted })
  createPhishingCache(db)
  tryStep('search_history setup failed', () => setUpSearchHistory(db))

  setupPgpKeys(db)
  setupAutocryptPeers(db)
  createSmimeTables(db)
  addCryptoStates(db)
}

/** What hangs off a message and not off one stored copy of it. */
function setUpMessageMetadata(db: Connection): void {
  tryStep('mail_note_metadata setup failed', () => {
    addMailIdentity(db)
    createNotesAndPins(db)
  })
  tryStep('mail_tag_metadata setup failed', () => createTagMetadata(db))
  setupSnoozedMails(db)
}

/** Tags, notes and pins of databases in which they hung off the stored copy. */
function dropLegacyStorage(db: Connection): void {
  tryStep('Failed to drop the legacy note/tag/pin storage', () => {
    moveLegacyTagAssignments(db)
    moveLegacyNotesAndPins(db)
  })
  tryStep('Failed to add COLLATE NOCASE to tags.name', () => {
    removeOldTags(db)
    makeTagNamesCaseInsensitive(db)
  })
}

/** Rows that earlier versions stored in another form or twice. */
function repairStoredRows(db: Connection): void {
  updateLegacyPgpVerdicts(db)
  once(
    'multiSenderPgpVerdictRecheckVersion',
    'Setting back PGP signature verdicts of mail with several senders failed',
    () => recheckMultiSenderPgpVerdicts(db),
  )
  normalizeLegacyFlagColors(db)
  repairTextMailDates(db)
  removeFlagBitTags(db)
  migrateTagKeywords(db)
  repairCopyRowDuplicates(db)
  repairLocalAccountType(db)
  // The read state comes once the flags are in the form in which these two look for them.
  if (hasColumn(db, 'mails', 'is_seen')) {
    repairUnflaggedFlagColors(db)
    once('flaggedWithoutColorRepairVersion', 'Repair of flagged mails without a colour failed', () =>
      repairFlaggedWithoutColor(db),
    )
  }
  once('uidDuplicateRowsRepairVersion', 'Repair of mails stored twice on one uid failed', () =>
    repairUidDuplicateRows(db),
  )
  once('threadAccountMismatchRepairVersion', 'Repair of mails in threads of another account failed', () =>
    repairThreadAccountMismatch(db),
  )
  once('ownPgpKeyTwinsRepairVersion', 'Repair of own PGP keys failed', () => repairOwnPgpKeyTwins(db))
}

/** The index of the mails takes long to fill, which waits for `startupMigrations.ts`. */
function setUpSearchIndexes(db: Connection): void {
  if (!tableExists(db, 'mails_old') && isEmpty(db, 'mails') && needsMailSearchTextFill(db)) {
    noteMailSearchTextFilled(db)
  }
  if (initializeAllIndexes(db)) requestMailsFtsRebuild(db)
  if (!needsMailSearchTextFill(db) && !isMailsFtsRebuildPending(db)) healMissingMailSearchText(db)
}

/**
 * Runs a repair until it has run through once. The mark is a setting, not a row: restoring a backup from before
 * the repair takes it back.
 */
function once(marker: string, failure: string, repair: () => void): void {
  if (Number(settings().get(marker) ?? 0) >= 1) return
  tryStep(failure, () => {
    repair()
    settings().set(marker, 1)
  })
}
