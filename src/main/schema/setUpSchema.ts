import type { Connection } from '#main/database/connection.ts'
import { hasColumn, isEmpty, tableExists } from '#main/database/schemaProbes.ts'
import { guarded } from '#main/foundation/failures.ts'
import { settings } from '#main/foundation/settings.ts'
import { migrationLog as log } from '#main/schema/migrationLog.ts'
import { moveLegacyTagAssignments } from '#main/schema/migrations/legacyMailTags.ts'
import { dropLegacyNotesAndPins } from '#main/schema/migrations/legacyNotesAndPins.ts'
import { linkSnoozesToQueuedMoves } from '#main/schema/migrations/snoozeQueueLinks.ts'
import { migrateTagKeywords } from '#main/schema/migrations/tagKeywords.ts'
import {
  dedupeCredentialsPerAccount,
  repairLocalAccountType,
  rewriteProtonBridgeLocalhost,
  unifyGmailProviders,
  unifyMicrosoftProviders,
} from '#main/schema/repairs/credentialRows.ts'
import { repairCopyRowDuplicates, repairUidDuplicateRows } from '#main/schema/repairs/duplicateRows.ts'
import { markEncryptedMailsForContentPass } from '#main/schema/repairs/encryptedMails.ts'
import {
  normalizeLegacyFlagColors,
  removeFlagBitTags,
  repairFlaggedWithoutColor,
  repairUnflaggedFlagColors,
} from '#main/schema/repairs/flagColorRepair.ts'
import { repairTextMailDates } from '#main/schema/repairs/mailDates.ts'
import { repairOwnPgpKeyTwins } from '#main/schema/repairs/ownPgpKeyTwins.ts'
import { recheckMultiSenderPgpVerdicts, updateLegacyPgpVerdicts } from '#main/schema/repairs/pgpVerdicts.ts'
import { repairThreadAccountMismatch } from '#main/schema/repairs/threadAccountMismatch.ts'
import { createAccountTables } from '#main/schema/tables/accounts.ts'
import { setupArrivalTables } from '#main/schema/tables/arrivals.ts'
import { createAttachments, setupAttachmentInlineRule } from '#main/schema/tables/attachments.ts'
import {
  createAutomationRuleTables,
  setupAutomationPendingRulesTable,
  setupSavedSearches,
} from '#main/schema/tables/automation.ts'
import { createComposeTables } from '#main/schema/tables/compose.ts'
import {
  createBlockedPatterns,
  createContactGroupTables,
  dropOrphanedContactIndexTriggers,
  setupContacts,
} from '#main/schema/tables/contacts.ts'
import { createFollowUpReminders, updateFollowUpReminders } from '#main/schema/tables/followUps.ts'
import { setupIntegrationTables } from '#main/schema/tables/integrations.ts'
import {
  createMailboxTables,
  fillMailboxUidValidity,
  setupLocalMailSourcesTable,
} from '#main/schema/tables/mailboxes.ts'
import { setupMailPictures } from '#main/schema/tables/mailPictures.ts'
import {
  addCryptoStates,
  addMailColumns,
  addMailIdentity,
  createIndexesOfMails,
  createMails,
  stripReactionParentBrackets,
} from '#main/schema/tables/mails.ts'
import { setupMailTraffic } from '#main/schema/tables/mailTraffic.ts'
import { addNewsletterRecipientIdentityColumn, createNewsletters } from '#main/schema/tables/newsletters.ts'
import { setupNoteMetadataTable, setupPinMetadataTable } from '#main/schema/tables/notesAndPins.ts'
import { setupAutocryptPeers, setupPgpKeys } from '#main/schema/tables/openpgp.ts'
import { createOutboxTables, updateOutboxTables } from '#main/schema/tables/outbox.ts'
import { createPhishingCache } from '#main/schema/tables/phishingCache.ts'
import {
  setupCaldavPendingWritesTable,
  setupImapFlaggedDeletionsTable,
  setupPendingAppendsTable,
  setupQueueTables,
} from '#main/schema/tables/serverWork.ts'
import { createSmimeTables } from '#main/schema/tables/smime.ts'
import { setupSnoozedMails, updateSnoozedMails } from '#main/schema/tables/snoozes.ts'
import {
  createTagMetadata,
  createTags,
  makeTagNamesCaseInsensitive,
  removeOldTags,
} from '#main/schema/tables/tags.ts'
import { createThreadTables, setupThreadEvents } from '#main/schema/tables/threads.ts'
import { dropFtsTableCompletely, initializeAllIndexes } from '#main/search/FTSService.ts'
import { contactsFTSConfig } from '#main/search/ftsIndexes.ts'
import {
  healMissingMailSearchText,
  isMailsFtsRebuildPending,
  needsMailSearchTextFill,
  noteMailSearchTextFilled,
  requestMailsFtsRebuild,
} from '#main/search/mailsIndexRebuild.ts'
import { mainTagNamer } from '#main/tags/MainTagNamer.ts'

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
    repairRows(db)
  }
  dropOrphanedContactIndexTriggers(db, () => dropFtsTableCompletely(db, contactsFTSConfig))
  guarded('[DB] Failed to initialize FTS5 indexes:', () => setUpSearchIndexes(db))
}

function setUpMails(db: Connection): void {
  createMails(db)
  addMailColumns(db, log)
  guarded('[DB] Error sanitizing reaction_parent_message_id:', () => stripReactionParentBrackets(db))
  createIndexesOfMails(db, log)
  guarded('[DB] Failed to set up the traffic of the mails:', () => setupMailTraffic(db))
  setupMailPictures(db)
}

function setUpOtherTables(db: Connection, { encrypted }: { encrypted: boolean }): void {
  createThreadTables(db)
  createAttachments(db, log)
  setupAttachmentInlineRule(db, log)
  createMailboxTables(db, log)
  fillMailboxUidValidity(db, log)
  setupLocalMailSourcesTable(db, log)

  createAccountTables(db, log)
  setupArrivalTables(db)
  rewriteProtonBridgeLocalhost(db, log)
  unifyGmailProviders(db, log)
  unifyMicrosoftProviders(db, log)
  dedupeCredentialsPerAccount(db, log)

  createContactGroupTables(db)
  createAutomationRuleTables(db)
  setupAutomationPendingRulesTable(db, log)
  setupSavedSearches(db, log)
  setupContacts(db, log)
  createBlockedPatterns(db)
  createTags(db)
  setupThreadEvents(db, log)

  setupSnoozedMails(db, log)
  createFollowUpReminders(db)
  setupQueueTables(db, log)
  linkSnoozesToQueuedMoves(db, log)
  createOutboxTables(db)
  updateOutboxTables(db, log)
  setupPendingAppendsTable(db, log)
  setupImapFlaggedDeletionsTable(db, log)
  setupCaldavPendingWritesTable(db, log)

  createComposeTables(db, log)
  createNewsletters(db)
  addNewsletterRecipientIdentityColumn(db, log)
  setupIntegrationTables(db, log, { encrypted })
  createPhishingCache(db)

  setupPgpKeys(db, log)
  setupAutocryptPeers(db, log)
  createSmimeTables(db, log)
  addCryptoStates(db, () => markEncryptedMailsForContentPass(db, log), log)
}

/** What hangs off a message and not off one stored copy of it. */
function setUpMessageMetadata(db: Connection): void {
  guarded('[DB Migration] mail_note_metadata setup failed:', () => {
    addMailIdentity(db, log)
    setupNoteMetadataTable(db, log)
  })
  setupPinMetadataTable(db, log)
  guarded('[DB Migration] mail_tag_metadata setup failed:', () => createTagMetadata(db, log))
  updateSnoozedMails(db, log)
  updateFollowUpReminders(db, log)
}

/** Tags, notes and pins of databases in which they hung off the stored copy. */
function dropLegacyStorage(db: Connection): void {
  guarded('[DB Migration] Failed to drop the legacy note/tag/pin storage:', () => {
    moveLegacyTagAssignments(db, log)
    dropLegacyNotesAndPins(db, log)
  })
  guarded('[DB Migration] Failed to add COLLATE NOCASE to tags.name:', () => {
    removeOldTags(db)
    makeTagNamesCaseInsensitive(db)
  })
}

/** Rows that earlier versions stored in another form or twice. */
function repairRows(db: Connection): void {
  guarded('[DB Migration] Updating PGP signature verdicts from before verdict states failed:', () =>
    updateLegacyPgpVerdicts(db, log),
  )
  once('multiSenderPgpVerdictRecheckVersion', () => recheckMultiSenderPgpVerdicts(db, log))
  normalizeLegacyFlagColors(db, log)
  repairTextMailDates(db, log)
  removeFlagBitTags(db, log)
  migrateTagKeywords(db, mainTagNamer, log)
  repairCopyRowDuplicates(db, log)
  repairLocalAccountType(db, log)
  // The read state comes once the flags are in the form in which these two look for them.
  if (hasColumn(db, 'mails', 'is_seen')) {
    repairUnflaggedFlagColors(db, log)
    once('flaggedWithoutColorRepairVersion', () => repairFlaggedWithoutColor(db, log))
  }
  once('uidDuplicateRowsRepairVersion', () => repairUidDuplicateRows(db, log))
  once('threadAccountMismatchRepairVersion', () => repairThreadAccountMismatch(db, log) !== null)
  once('ownPgpKeyTwinsRepairVersion', () => repairOwnPgpKeyTwins(db, log) !== null)
}

/** The index of the mails takes long to fill, which waits for `startupMigrations.ts`. */
function setUpSearchIndexes(db: Connection): void {
  if (!tableExists(db, 'mails_old') && isEmpty(db, 'mails') && needsMailSearchTextFill(db)) {
    noteMailSearchTextFilled(db)
  }
  if (initializeAllIndexes(db, { deferRebuild: ['mail'] }).includes('mail')) requestMailsFtsRebuild(db)
  if (!needsMailSearchTextFill(db) && !isMailsFtsRebuildPending(db)) healMissingMailSearchText(db)
}

/**
 * Runs a repair until it has run through once. The mark is a setting, not a row: restoring a backup from before
 * the repair takes it back. A repair that returns false runs again at the next start.
 */
function once(marker: string, repair: () => unknown): void {
  guarded(`[DB Migration] The repair behind ${marker} failed:`, () => {
    if (Number(settings().get(marker) ?? 0) >= 1) return
    if (repair() !== false) settings().set(marker, 1)
  })
}
