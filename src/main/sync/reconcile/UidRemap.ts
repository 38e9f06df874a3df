import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { readFolderRowsAsync } from '#main/localCopy/folders/FolderRowSnapshot.ts'
import { isMailboxSwitchPending } from '#main/localCopy/folders/MailboxSwitchPending.ts'
import { RELEASE_UID } from '#main/localCopy/folders/releasedUids.ts'
import {
  clearMailboxSwitchMark,
  clearUidRemapPending,
  markUidRemapPending,
} from '#main/localCopy/folders/UidRemapPending.ts'
import { allPidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { mailsInUse } from '#main/owed/removals.ts'
import { deleteMissingMessagesAsync } from './guardedDeletion.ts'
import { type EnvelopeQuery, fetchFolderIdentities } from './remapEnvelopes.ts'
import { planUidRemap } from './uidRemapPlan.ts'

/** Rows in one transaction. */
const WRITE_CHUNK_SIZE = 2_000

/**
 * - "complete": every row has its new UID, or none because its mail is gone.
 * - "incomplete": a row without a UID may still have its mail on the server, so none may be deleted.
 * - "run-stopped", "remap-rows-kept": rows still sit on old UIDs, so the folder must not be fetched.
 */
type RemapOutcome = 'complete' | 'incomplete' | 'run-stopped' | 'remap-rows-kept'

/**
 * Gives the rows of a renumbered folder the new UIDs of their messages, so that each keeps its pid
 * and all that hangs off it. The folder stays marked until a remap is complete.
 */
export async function remapLocalUidsAfterUidValidityChange(
  query: EnvelopeQuery & { accountId: number; isDrafts: boolean },
): Promise<RemapOutcome> {
  const { client, accountId, mailboxId, mailboxPath } = query
  markUidRemapPending([mailboxId])
  const locals = await readFolderRowsAsync(mailboxId, true)
  const server = await fetchFolderIdentities(locals.length > 0 ? query : { ...query, serverUids: [] })
  // With a lost connection every mail looks gone, and its row would be dropped or released for nothing.
  if (query.shouldStop() || !client.usable) {
    console.info(`[uid-remap] ${maskName(mailboxPath)}: the run stopped, the remap is left to the next one`)
    return 'run-stopped'
  }

  const isSameMailbox = !isMailboxSwitchPending(accountId, mailboxPath)
  const plan = planUidRemap(locals, server.uidsByIdentity, {
    fallbackProvable: server.allIdentified && isSameMailbox,
    isWhole: server.fetchComplete && isSameMailbox,
    stored: server.stored,
    isDrafts: query.isDrafts,
  })
  const debts = guarded('[uid-remap] could not tell which rows are still needed:', () => ({
    moving: allPidsWithUnfinishedMoves(db),
    inUse: mailsInUse(plan.dropped),
  }))
  const dropped = new Set(plan.dropped).difference(debts?.inUse ?? new Set())
  // The row of a queued move still has the UID of the folder that it comes from.
  const unplaced = [...plan.unplaced, ...(debts?.inUse ?? [])].filter(pid => !debts?.moving.has(pid))
  const rows = locals.filter(({ pid }) => dropped.has(pid))
  if (!debts || !(await dropRowsForRefetch({ mailAccountId: accountId, mailboxId, mailboxPath, rows }))) {
    console.error(
      `[sync] Skipping ${maskName(mailboxPath)}: rows without a Message-ID of its old UIDVALIDITY could not be removed`,
    )
    return 'remap-rows-kept'
  }
  await releaseUids(mailboxId, unplaced)
  if (unplaced.length > 0) {
    console.info(
      `[uid-remap] ${unplaced.length} row(s) of ${maskName(mailboxPath)} found no uid of the new generation and were taken off the old one`,
    )
  }
  await assignUids(mailboxId, query.uidValidity, plan.assigned)

  if (server.fetchComplete) clearUidRemapPending(mailboxId, client)
  else clearMailboxSwitchMark(mailboxId, client)
  return server.fetchComplete ? 'complete' : 'incomplete'
}

async function releaseUids(mailboxId: string, pids: readonly number[]): Promise<void> {
  for (const chunk of chunkArray(pids, WRITE_CHUNK_SIZE)) {
    await dbAsync.run(
      `UPDATE mails SET ${RELEASE_UID} WHERE pid IN (SELECT value FROM json_each(?)) AND +mailbox_id = ?`,
      [JSON.stringify(chunk), mailboxId],
    )
  }
}

async function assignUids(
  mailboxId: string,
  uidValidity: number,
  assigned: Map<number, number>,
): Promise<void> {
  // A row's new UID may be the old one of another row.
  await releaseUids(mailboxId, [...assigned.keys()])
  for (const chunk of chunkArray([...assigned], WRITE_CHUNK_SIZE)) {
    await dbAsync.preparedBatch(
      'UPDATE OR IGNORE mails SET uid = ?, uid_validity = ? WHERE pid = ? AND +mailbox_id = ?',
      chunk.map(([pid, uid]) => [uid, uidValidity, pid, mailboxId]),
    )
  }
}

/**
 * Deletes rows under made-up ids so that their mails are fetched again: a later fetch would put such a
 * row on whichever mail of that id it meets first. Unless it returns true, the folder must not be fetched.
 */
async function dropRowsForRefetch({
  rows,
  ...folder
}: {
  mailAccountId: number
  mailboxId: string
  mailboxPath: string
  rows: readonly { pid: number; message_id?: string | null }[]
}): Promise<boolean> {
  if (rows.length === 0) return true
  const name = maskName(folder.mailboxPath)
  try {
    const targets = rows.map(({ pid }) => ({ pid }))
    const result = await deleteMissingMessagesAsync({ ...folder, targets, areFetchedAgain: true })
    const kept = result.keptMoving.length + result.keptOwed.length
    if (kept > 0)
      console.warn(`[uid-remap] ${kept} row(s) without a Message-ID in ${name} could not be removed`)
    else
      console.info(
        `[uid-remap] ${rows.length} row(s) without a Message-ID in ${name} removed; their mails are fetched again`,
      )
    return kept === 0
  } catch (error) {
    console.error('[uid-remap] could not remove rows without a Message-ID:', error)
    return false
  }
}
