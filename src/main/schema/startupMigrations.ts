import type { Connection } from '#main/database/connection.ts'
import { hasColumn } from '#main/database/schemaProbes.ts'
import { guarded } from '#main/foundation/failures.ts'
import { migrationLog } from '#main/schema/migrationLog.ts'
import {
  needsContactEmailsMigration,
  runContactEmailsMigration,
} from '#main/schema/migrations/contactEmails.ts'
import {
  needsMailsConstraintMigration,
  runMailsConstraintMigration,
} from '#main/schema/migrations/mailsConstraint.ts'
import {
  compact,
  nextPaint,
  nextTurn,
  type OnProgress,
  type StartupPhase,
} from '#main/schema/migrations/progress.ts'
import {
  buildableIndexes,
  createMailIndex,
  dropObsoleteMailListIndexes,
  existingIndexes,
  MAIL_LIST_INDEXES,
  type MailIndexes,
  obsoleteMailListIndexes,
  READ_STATE_INDEXES,
  SENDER_DOMAIN_INDEXES,
  SMART_FOLDER_INDEXES,
} from '#main/schema/tables/mailIndexes.ts'
import { FLAGS_AS_STORED_NOW, GENERATED_MAIL_COLUMNS, HAS_SERVER_FLAGS } from '#main/schema/tables/mails.ts'
import {
  isMailsFtsRebuildPending,
  needsMailSearchTextFill,
  runMailSearchTextFill,
  runPendingMailsFtsRebuild,
} from '#main/search/mailsIndexRebuild.ts'

// Changes that read a whole large table. They run behind the splash window, after the database was opened and before
// anything else uses it.

/** At least the number of mails; `pid` only grows, so one lookup tells. */
export function estimateMailsRowCount(db: Connection): number {
  try {
    return db.prepare('SELECT ifnull(MAX(pid), 0) FROM mails').pluck().get() as number
  } catch {
    return 0
  }
}

const FLAGS_WINDOW = 5000

/** Gives `mails` its read state. The column comes last, since it is what tells that the flags are in their form. */
async function runIsSeenMigration(db: Connection, onProgress: OnProgress): Promise<void> {
  migrationLog.info('Adding is_seen column…')
  await compact(db, onProgress)

  const normalize = db.prepare(`
    UPDATE mails SET flags = ${FLAGS_AS_STORED_NOW} WHERE pid > ? AND pid <= ? AND ${HAS_SERVER_FLAGS}
  `)
  const highest = estimateMailsRowCount(db)
  for (let low = 0; low < highest; low += FLAGS_WINDOW) {
    normalize.run(low, low + FLAGS_WINDOW)
    onProgress(Math.min(low + FLAGS_WINDOW, highest), highest, 'normalizingReadFlags')
    await nextTurn()
  }

  onProgress(0, 0, 'updatingSchema')
  await nextPaint()
  db.exec(`ALTER TABLE mails ADD COLUMN is_seen ${GENERATED_MAIL_COLUMNS.is_seen}`)
  await buildIndexes(db, READ_STATE_INDEXES, () => 'creatingReadIndex', onProgress)
  db.exec('DROP INDEX IF EXISTS idx_mails_flags')
  migrationLog.info('is_seen migration complete')
}

async function runSenderDomainMigration(db: Connection, onProgress: OnProgress): Promise<void> {
  migrationLog.info('Adding sender_domain column…')
  await compact(db, onProgress)
  onProgress(0, 0, 'updatingSchema')
  await nextPaint()
  if (!hasColumn(db, 'mails', 'sender_domain')) {
    db.exec(`ALTER TABLE mails ADD COLUMN sender_domain ${GENERATED_MAIL_COLUMNS.sender_domain}`)
  }
  const phaseOf = (index: string) =>
    index === 'idx_mails_contact_unsynced' ? 'creatingContactSyncIndex' : 'creatingSenderDomainIndex'
  await buildIndexes(db, SENDER_DOMAIN_INDEXES, phaseOf, onProgress)
  migrationLog.info('sender_domain migration complete')
}

/** Without the read state the two indexes over it stay due. */
async function runSmartFolderIndexMigration(db: Connection, onProgress: OnProgress): Promise<void> {
  migrationLog.info('Building smart folder count indexes…')
  await compact(db, onProgress)
  const indexes = buildableIndexes(db, SMART_FOLDER_INDEXES)
  await buildIndexes(db, indexes, () => 'creatingSmartFolderIndex', onProgress)
  migrationLog.info(`smart folder index migration complete (${Object.keys(indexes).length} indexes)`)
}

/** Builds the missing indexes and drops those that they replace. */
async function runMailListIndexMigration(db: Connection, onProgress: OnProgress): Promise<void> {
  migrationLog.info('Building mail list indexes…')
  const startedAt = performance.now()
  await compact(db, onProgress)
  const built = missingIndexes(db, MAIL_LIST_INDEXES)
  const indexes = Object.fromEntries(built.map(name => [name, MAIL_LIST_INDEXES[name]!]))
  await buildIndexes(db, indexes, () => 'creatingIndexes', onProgress)
  const dropped = dropObsoleteMailListIndexes(db)
  const replaced = dropped.length > 0 ? `; dropped ${dropped.join(', ')}` : ''
  const ms = Math.round(performance.now() - startedAt)
  migrationLog.info(`mail list indexes built in ${ms} ms (${built.join(', ')}${replaced})`)
}

function missingIndexes(db: Connection, indexes: MailIndexes): string[] {
  const names = Object.keys(indexes)
  const existing = existingIndexes(db, names)
  return names.filter(name => !existing.includes(name))
}

async function buildIndexes(
  db: Connection,
  indexes: MailIndexes,
  phaseOf: (index: string) => StartupPhase,
  onProgress: OnProgress,
): Promise<void> {
  const entries = Object.entries(indexes)
  const total = entries.length
  for (const [done, [name, definition]] of entries.entries()) {
    onProgress(done, total, phaseOf(name), { current: done + 1, total })
    await nextPaint()
    createMailIndex(db, name, definition)
  }
  onProgress(total, total, 'finishing')
}

/** Until it is done, the index must not hear of changes to mails that it does not hold yet. */
async function runMailSearchMigration(db: Connection, onProgress: OnProgress): Promise<void> {
  const report = (done: number, total: number) => onProgress(done, total, 'rebuildingSearchIndex')
  await compact(db, onProgress)
  if (needsMailSearchTextFill(db)) await runMailSearchTextFill(db, report)
  await runPendingMailsFtsRebuild(db, report)
}

interface StartupMigration {
  /** Reads only the schema, so an interrupted one is simply due again at the next start. */
  isDue(db: Connection): boolean
  run(db: Connection, onProgress: OnProgress): Promise<void>
}

/** Each builds on what stands above it: the first one rebuilds the table that most others change. */
const MIGRATIONS: readonly StartupMigration[] = [
  { isDue: needsMailsConstraintMigration, run: runMailsConstraintMigration },
  { isDue: db => !hasColumn(db, 'mails', 'is_seen'), run: runIsSeenMigration },
  {
    isDue: db =>
      !hasColumn(db, 'mails', 'sender_domain') || missingIndexes(db, SENDER_DOMAIN_INDEXES).length > 0,
    run: runSenderDomainMigration,
  },
  { isDue: db => missingIndexes(db, SMART_FOLDER_INDEXES).length > 0, run: runSmartFolderIndexMigration },
  {
    isDue: db => missingIndexes(db, MAIL_LIST_INDEXES).length > 0 || obsoleteMailListIndexes(db).length > 0,
    run: runMailListIndexMigration,
  },
  { isDue: needsContactEmailsMigration, run: runContactEmailsMigration },
  { isDue: db => needsMailSearchTextFill(db) || isMailsFtsRebuildPending(db), run: runMailSearchMigration },
]

export const STARTUP_MIGRATIONS = MIGRATIONS.map(({ isDue, run }) => ({
  run,
  isDue: (db: Connection): boolean =>
    guarded(`[DB] The check for ${run.name} failed (skipping migration):`, () => isDue(db), false),
}))
