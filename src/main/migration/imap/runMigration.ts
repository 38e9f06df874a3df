/*
 * Carries out one mail copy between two IMAP servers and reports how it went. The delta state is
 * loaded first, then both servers are connected, and the run is planned and saved before any
 * folder starts. Each mapped folder then goes through `migrateFolder`, which writes into the
 * shared state and the shared list of results. An error in one folder stays with that folder; one
 * that stops the run becomes an `Ending`. Either way the state is saved again, the clients are
 * closed, and the results are added up.
 */
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { t } from '#main/i18n/mainI18n.ts'
import {
  type DeltaState,
  folderStateOf,
  loadDeltaState,
  pendingFailedCount,
  planRun,
  recordFolderRun,
  saveDeltaState,
} from './deltaState.ts'
import { describeMigrationError } from './endpoints.ts'
import { FolderCopy } from './FolderCopy.ts'
import type { ImapMigrationFolderResult, ImapMigrationResult, MigrationFolderMapping } from './imapModel.ts'
import {
  isRetryableError,
  MigrationConnectionLost,
  MigrationEnd,
  type MigrationSession,
} from './MigrationSession.ts'
import { SourceFolder } from './SourceFolder.ts'

/**
 * Copies the folders one after the other, and saves how far it came. Never rejects. A retry takes but a few mails, and
 * has succeeded only if no others of the chosen folders wait.
 */
export async function runMigration(
  session: MigrationSession,
  chosenFolders = session.config.folderMappings,
): Promise<ImapMigrationResult> {
  const { config, progress } = session
  // Stays undefined when loading throws. Then nothing is saved over what is on disk, and no
  // pending failures are counted.
  let state: DeltaState | undefined
  const folderResults: ImapMigrationFolderResult[] = []
  const stopFollowing = networkMonitor.onChange(isOnline => session.followNetwork(isOnline))
  let ending: Ending = { phase: 'complete' }
  let othersWait = false
  try {
    state = loadDeltaState(config)
    await session.connect('source')
    await session.connect('dest')
    planRun(state, config)
    await saveDeltaState(config, state)
    for (const [currentFolderIndex, mapping] of config.folderMappings.entries()) {
      // Asked between folders too. The throw lands in the catch below, so a cancelled run still
      // saves its state and returns a result.
      session.throwIfCancelled()
      const folder = {
        currentFolder: mapping.sourcePath,
        currentFolderIndex,
        currentFolderMigrated: 0,
        currentFolderTotal: 0,
      }
      session.emitProgress({ phase: 'migrating', ...folder })
      await migrateFolder(session, mapping, state, folderResults)
    }
    // Comes last, because a retry's `config.folderMappings` can be a part of the chosen folders.
    // Disabled folders and those just run count as done. Once one folder with waiting mails is
    // found, `||=` skips the search in the others.
    for (const mapping of chosenFolders) {
      const isDone = !mapping.enabled || config.folderMappings.includes(mapping)
      othersWait ||= !isDone && (await hasNewMails(session, mapping, state))
    }
  } catch (error) {
    ending = endingAfter(error, session)
  }
  stopFollowing()
  // `migrateFolder` makes its final record in memory only. This save puts the last folder's
  // outcome on disk, also after a cancel or a lost connection.
  if (state) await saveDeltaState(config, state)
  await session.closeClients()
  session.emitProgress({ phase: ending.phase })

  const total = (counter: 'migrated' | 'failed' | 'deletedSkipped') =>
    folderResults.reduce((sum, folder) => sum + (folder[counter] ?? 0), 0)
  const pendingFailed = state ? pendingFailedCount(state, chosenFolders) : 0
  // A folder's failure does not end the run, so the phase can be 'complete' while mails are
  // missing. `success` therefore needs both.
  const isFlawless =
    pendingFailed === 0 &&
    !othersWait &&
    !folderResults.some(({ failed, folderError }) => failed > 0 || folderError)
  return {
    sessionId: progress.sessionId,
    success: ending.phase === 'complete' && isFlawless,
    totalMigrated: total('migrated'),
    totalSkipped: progress.overallSkipped,
    totalDeletedSkipped: total('deletedSkipped'),
    totalFailed: total('failed'),
    totalFolders: progress.totalFolders,
    folderResults,
    errors: progress.errors,
    durationMs: Date.now() - progress.startTime,
    interrupted: ending.interrupted,
    pendingFailed,
  }
}

/** Whether the folder holds mails that no run has come to. What can't be told counts as such. */
function hasNewMails(
  session: MigrationSession,
  mapping: MigrationFolderMapping,
  state: DeltaState,
): Promise<boolean> {
  const { lastUidValidity, lastMigratedUid, migratedMessageIds } = folderStateOf(state, mapping)
  const source = new SourceFolder(session, mapping.sourcePath)
  const look = async () => {
    await source.open()
    // UIDs can be compared only under the same UIDVALIDITY. After a change the old cursor means
    // nothing, and the search starts from 1.
    const cursor = source.uidValidity === lastUidValidity ? lastMigratedUid : 0
    // In IMAP, `n:*` also matches the last mail when its UID is below n. With the cursor at 40 and
    // 40 as the highest UID, `41:*` still yields 40, so the filter below has to drop it. With the
    // cursor at 0 the count decides: 12 mails found and 12 known ids mean nothing new, 13 found
    // mean there is.
    const uids = await source.search({ uid: `${cursor + 1}:*` })
    // In a folder that was renumbered, only their number tells.
    const known = cursor > 0 ? 0 : migratedMessageIds.length
    return !uids || uids.filter(uid => uid > cursor).length > known
  }
  return guarded('[ImapMigration] Could not look for new mails:', look, true)
}

type Ending = Pick<MigrationSession['progress'], 'phase'> & Pick<ImapMigrationResult, 'interrupted'>

function endingAfter(error: unknown, session: MigrationSession): Ending {
  // Comes before the look at the error: once the session is cancelled, whatever was thrown is
  // taken as its consequence, and no error is listed.
  if (session.cancelled) return { phase: 'cancelled' }
  if (error instanceof MigrationConnectionLost) {
    const [{ server }, { remaining }] = [error, session]
    session.pushError({ error: t('imapMigration.errors.connectionLost', { server, count: remaining }) })
    return { phase: 'interrupted', interrupted: { server, remaining } }
  }
  session.pushError({ error: describeMigrationError(error) })
  return { phase: 'error' }
}

async function migrateFolder(
  session: MigrationSession,
  mapping: MigrationFolderMapping,
  state: DeltaState,
  results: ImapMigrationFolderResult[],
): Promise<void> {
  const { progress, config } = session
  const copy = new FolderCopy(session, mapping, folderStateOf(state, mapping))
  const { result } = copy
  // Pushed before the copy starts. The same object is filled in later, so a folder that breaks off
  // still has its counts in the totals.
  results.push(result)
  try {
    await copy.run(async unrecordedFrom => {
      // Should the app be killed, this keeps the folders before, and tells the next run where to look for the rest.
      recordFolderRun(state, mapping, { ...copy.done, unrecordedFrom })
      await saveDeltaState(config, state)
    })
  } catch (error) {
    // These end the whole run and go up to `runMigration`. Any other error is dealt with here, and
    // the next folder gets its turn.
    if (error instanceof MigrationEnd || session.cancelled) throw error
    console.error(`[ImapMigration] Failed to migrate folder ${maskName(mapping.sourcePath)}:`, error)
    // A delta run that never listed the folder does not know how many of its mails are new.
    const estimate = config.deltaMode && !mapping.retryMails ? 0 : mapping.sourceMessageCount
    // Mails that were not reached count as failed. Of 100 mails with 60 migrated, 10 skipped and 5
    // failed, 25 are left over. If the estimate is lower than what was already handled, the
    // difference is negative and 0 is taken.
    const leftOver = Math.max(
      0,
      (progress.currentFolderTotal || estimate) - result.migrated - result.skipped - result.failed,
    )
    // Set apart from the count, since a folder can fail with nothing left over and must still keep
    // the run from being a success.
    result.folderError = true
    result.failed += leftOver
    progress.overallMigrated += leftOver
    session.pushError({
      folder: mapping.sourcePath,
      error: t('imapMigration.errors.folderFailed', { detail: describeMigrationError(error) }),
      retryable: isRetryableError(error),
    })
  } finally {
    // Runs for rethrown errors as well, so the mails copied before a cancel or a lost connection
    // are recorded. Unlike the record made during the copy, it passes no `unrecordedFrom`.
    recordFolderRun(state, mapping, copy.done)
  }
}
