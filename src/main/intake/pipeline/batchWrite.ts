/*
 * Turns a batch of queued mails into database rows and returns those that were written. Planning
 * sorts the mails into inserts, updates and singles, which share one `Plan` that later steps
 * change: a mail that cannot stay in the common transaction moves to the singles. These are
 * written one after another when the transaction is over, so a step that adds singles has to run
 * before that loop.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { readFirstReading } from '#main/arrivals/appearance.ts'
import { newRowNotes } from '#main/arrivals/waitingArrivals.ts'
import { newMailAttachmentStatements } from '#main/attachments/rows/attachmentRows.ts'
import { draftOwesServer, draftRevision } from '#main/compose/upload/DraftUploadDebt.ts'
import { markAccountHasNewMails } from '#main/connections/SyncState.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isSqliteBusyError, withTransactionLock } from '#main/database/sqliteTransactions.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isDraftsSpecialUse } from '#main/foundation/flags/flagLists.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { createTimeBasedYielder, type Yielder } from '#main/foundation/timeBasedYielder.ts'
import { inheritBodiesOfCopies } from '#main/localCopy/mails/bodiesOfCopies.ts'
import {
  addMailsBatchInDB,
  applyDerivedMailColumns,
  buildMailInsertQueries,
  buildMailUpdateByPidQueries,
  type InsertResult,
  type MailUpdate,
  mapMailInsertResults,
} from '#main/localCopy/mails/MailWriteDAO.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import type { ExistingRow } from '#main/localCopy/mails/rowLookups.ts'
import { activeProfiler } from '../SyncProfiler.ts'
import { awaitsSentCopy } from './marksOfSentMail.ts'
import { type FetchedFrom, newerHere } from './newerHere.ts'
import type { FolderContext, PreparedMailItem } from './prepareMailWrite.ts'
import { decideRows } from './rowOfMail.ts'
import { tellWhyUnstored } from './unstoredMail.ts'
import { buildUpdatePayloadForExisting, type WriteResult, writePreparedMail } from './writePreparedMail.ts'

// The rows of one batch of prepared mails: one lookup and one transaction for all that are plainly new or
// plainly known, then the write step for each of the rest, so that one bad row costs only itself.

const SQLITE_BUSY_RETRY_DELAY_MS = 250
/** What is looked up on the main thread before windows get their turn. */
const MAILS_PER_LOOKUP = 50
/** Their bodies are read there, too. */
const COPIES_PER_LOOKUP = 25
const LOGGED_UIDS = 10

export interface QueuedMail extends PreparedMailItem {
  /**
   * Null sends the mail to the singles, while an empty list keeps it in the batch with no
   * attachment rows to write.
   */
  attachments: Statement[] | null
}

export interface WrittenMail {
  item: PreparedMailItem
  result: WriteResult
}

interface Update {
  item: PreparedMailItem
  existing: ExistingRow
  /** The revision that a draft had when its row was looked up. */
  revision: number
}

interface Plan {
  /** One answer for the whole batch: a first sync brings thousands of mails of which nobody is to hear. */
  wasThere: (item: PreparedMailItem) => boolean
  inserts: QueuedMail[]
  /** The attachment rows of the inserts. */
  attachments: Statement[]
  updates: Update[]
  /**
   * An entry with `existing` comes from a transaction that failed and is tested with `isCurrent`
   * again before its write.
   */
  singles: (Update | { item: PreparedMailItem })[]
}

/**
 * Planning and the reading of bodies happen before the transaction lock is taken. After an abort
 * the remaining singles are left out, but what is already written is still returned, as the caller
 * has to follow it up.
 */
export async function writeBatchRows(
  items: readonly QueuedMail[],
  target: FetchedFrom,
  isAborted: () => boolean,
): Promise<WrittenMail[]> {
  const maybeYield = createTimeBasedYielder()
  const plan = await planBatch(items, target, maybeYield)
  // Has to come before `inheritBodies`, which would otherwise read bodies for mails that are about
  // to leave the inserts.
  planAttachments(plan)
  await inheritBodies(plan.inserts, target, maybeYield)
  const written = await withTransactionLock(() => writePlan(plan, target))

  const unwritten: number[] = []
  // Reads the singles after `writePlan`, which may have added collided inserts or a whole failed
  // batch. The lock is taken anew for each mail, so other writers get their turn in between.
  for (const single of plan.singles) {
    if (isAborted()) break
    if ('existing' in single && !isCurrent(single)) continue
    const { item } = single
    const result = await guarded(
      `[MailBatchWriter] single-row fallback failed for uid=${item.uid} in ${maskName(target.mailboxId)}:`,
      () =>
        withTransactionLock(() => writePreparedMail(item, target)).catch(error => {
          // Told here, while the error is at hand, and thrown again so that `guarded` logs it with
          // the uid.
          tellWhyUnstored(error)
          throw error
        }),
    )
    // Neither a failed mail nor one that awaits a move counts as written, so neither gets
    // post-write work.
    if (!result || result.awaitsMove) continue
    if (result.action === 'ignored') unwritten.push(item.uid)
    else written.push({ item, result })
    await maybeYield()
  }

  if (unwritten.length > 0) {
    console.warn(
      `[MailBatchWriter] left ${unwritten.length} mail(s) in ${maskName(target.mailboxId)} unwritten: ` +
        `their insert collided with an existing row (uid ${firstUids(unwritten)})`,
    )
  }
  return written
}

/** A list of uids for the log. */
export function firstUids(uids: readonly number[]): string {
  // With 12 uids this gives the first 10 and then '…'; with 10 or fewer it gives all of them.
  return [...uids.slice(0, LOGGED_UIDS), ...(uids.length > LOGGED_UIDS ? ['…'] : [])].join(', ')
}

async function planBatch(
  items: readonly QueuedMail[],
  target: FetchedFrom,
  maybeYield: Yielder,
): Promise<Plan> {
  const plan: Plan = {
    wasThere: readFirstReading(target.mailboxId),
    inserts: [],
    attachments: [],
    updates: [],
    singles: [],
  }
  // The lookup can't see mails of the same batch. Of the ids a, b, a the first two are looked up,
  // and the second a becomes a single, written when the first has had its turn.
  const firstOfId = new Map<string, QueuedMail>()
  for (const item of items) {
    if (firstOfId.has(item.messageId)) plan.singles.push({ item })
    else firstOfId.set(item.messageId, item)
  }
  // 120 different mails are looked up as 50, 50 and 20.
  for (const some of chunkArray([...firstOfId.values()], MAILS_PER_LOOKUP)) {
    await maybeYield()
    planMails(plan, some, target)
  }
  return plan
}

function planMails(plan: Plan, items: QueuedMail[], { mailAccount, mailboxId }: FetchedFrom): void {
  // Decisions are matched to mails by index.
  const decisions = decideRows(items, mailAccount.id, mailboxId)
  for (const [index, item] of items.entries()) {
    const decision = decisions[index]!
    // An insert stays in the batch only under its own message id and when it is no second copy. An
    // update does unless its row still awaits the sent copy. Whatever is left is decided afresh by
    // the single write.
    if (decision.kind === 'insert' && !decision.isSecondCopy && decision.storedId === item.messageId)
      plan.inserts.push(item)
    else if (decision.kind === 'update' && !awaitsSentCopy(decision.row))
      plan.updates.push({ item, existing: decision.row, revision: draftRevision(decision.row.pid) })
    else plan.singles.push({ item })
  }
}

/**
 * The attachment rows of a mail, should it be new; null when it must be written by itself. Decided while the batch before
 * is being written.
 */
export function attachmentsOfNewMail(
  { message, messageId, uid, parsed }: PreparedMailItem,
  { mailAccount, mailboxId }: FolderContext,
): Statement[] | null {
  // There is no pid yet, so the statements are built from the account, folder, message id and uid.
  const mail = { accountId: mailAccount.id, mailboxId, messageId, uid }
  return guarded(
    `[MailBatchWriter] could not decide the attachment rows of uid=${uid}:`,
    () => newMailAttachmentStatements(message, mail, parsed),
    null,
  )
}

/** Attachments go into the transaction of their mails: after a crash in between, no later pass would store them. */
function planAttachments(plan: Plan): void {
  // `splice(0)` empties the list and hands over its former content, so mails can be pushed back
  // into the same array during the loop.
  for (const item of plan.inserts.splice(0)) {
    if (item.attachments) {
      plan.inserts.push(item)
      plan.attachments.push(...item.attachments)
    } else {
      plan.singles.push({ item })
    }
  }
}

async function inheritBodies(
  inserts: PreparedMailItem[],
  target: FetchedFrom,
  maybeYield: Yielder,
): Promise<void> {
  for (const chunk of chunkArray(inserts, COPIES_PER_LOOKUP)) {
    inheritBodiesOfCopies(target.mailAccount.id, target.mailboxId, chunk)
    await maybeYield()
  }
}

/** A draft that the user saved again since the lookup is newer than the fetched copy. */
function isCurrent({ existing, revision }: Update): boolean {
  // Reads the revision anew on each call, so the answer holds only until other code on the main
  // thread gets to run.
  return draftRevision(existing.pid) === revision
}

/** What the transaction does not write is added to the plan's singles. */
async function writePlan(plan: Plan, target: FetchedFrom): Promise<WrittenMail[]> {
  try {
    // The `await` keeps a rejection inside this `try`. A busy database gets one more attempt after
    // 250 ms; if that fails too, for whatever reason, the batch falls back to single writes.
    return await writeTransaction(plan, target).catch(async error => {
      if (!isSqliteBusyError(error)) throw error
      await sleep(SQLITE_BUSY_RETRY_DELAY_MS)
      return writeTransaction(plan, target)
    })
  } catch (error) {
    const sizes = `${plan.inserts.length} inserts, ${plan.updates.length} updates`
    console.error(
      `[MailBatchWriter] batch write failed for ${maskName(target.mailboxId)} (${sizes}), falling back to per-row writes:`,
      error,
    )
    // Updates keep their `revision`, by which `writeBatchRows` skips a draft that was saved in the
    // meantime.
    plan.singles.push(...plan.inserts.map(item => ({ item })), ...plan.updates)
    return []
  }
}

async function writeTransaction(plan: Plan, target: FetchedFrom): Promise<WrittenMail[]> {
  // Tested again on every attempt, as the user may have saved a draft while this waited for the
  // lock or for the retry. Such updates are dropped and do not become singles.
  const updates = plan.updates.filter(isCurrent)
  if (updates.length < plan.updates.length) {
    const count = plan.updates.length - updates.length
    console.info(`[MailBatchWriter] left ${count} draft(s) alone that were saved again during the write`)
  }
  const newer = newerHere(
    updates.map(update => update.existing.pid),
    target,
  )
  // `push` has derived these columns before; this pass comes after `inheritBodies` and sees the
  // row as it is at the write.
  const rows = plan.inserts.map(item => applyDerivedMailColumns(item.row))
  const payloads = updates.map(({ item, existing }) => ({
    pid: existing.pid,
    updates: buildUpdatePayloadForExisting(item, existing, newer(existing.pid)),
  }))
  const isDrafts = isDraftsSpecialUse(target.mailbox.specialUse)
  // On the main connection no save of a draft can come between the test above and the write.
  const mayTouchDraft = updates.some(
    ({ existing, revision }) => isDrafts || revision > 0 || draftOwesServer(existing.pid),
  )
  // Read before the inserts, so it is the highest pid of the older rows, or 0 in an empty table.
  // An aggregate always yields one row, hence the `!`.
  const newestPid = prepared<{ pid: number }>(db, 'SELECT ifnull(max(pid), 0) AS pid FROM mails').get()!.pid
  const notes = plan.inserts.flatMap(item => newRowNotes(item, plan.wasThere(item), newestPid))
  const further = [...plan.attachments, ...notes]
  // `writeHere` is synchronous, so there must be no `await` between the `isCurrent` filter and
  // this line. The worker spares the main thread, but lets other code run while it writes, which
  // is why batches that may touch a draft don't go there.
  const results = mayTouchDraft
    ? writeHere(rows, payloads, further)
    : await writeOnWorker(rows, payloads, further, target)

  const written = updates.map(({ item, existing, revision }): WrittenMail => {
    const { pid } = existing
    const draftContentKept = newer(pid).draftContent
    return { item, result: { pid, action: 'updated', draftRevision: revision, draftContentKept } }
  })
  // Relies on one result for each insert in the same order. A row that was not inserted collided
  // with an existing one, and the single write decides about it again.
  for (const [index, item] of plan.inserts.entries()) {
    const { pid, inserted } = results[index]!
    if (inserted) written.push({ item, result: { pid, action: 'inserted', wasThere: plan.wasThere(item) } })
    else plan.singles.push({ item })
  }
  return written
}

async function writeOnWorker(
  rows: MailRow[],
  updates: MailUpdate[],
  further: Statement[],
  target: FetchedFrom,
) {
  const startedAt = performance.now()
  const inserts = buildMailInsertQueries(rows)
  // The insert queries come first because their answers are cut off the front: with 3 insert
  // queries and 5 other statements, answers 0 to 2 are mapped to rows.
  const answers = await dbAsync.batch([...inserts, ...buildMailUpdateByPidQueries(updates), ...further])
  const results = mapMailInsertResults(rows, answers.slice(0, inserts.length))
  if (results.some(result => result.inserted)) markAccountHasNewMails(target.mailAccount.id)
  const sizes = { inserts: rows.length, updates: updates.length }
  activeProfiler().record('pipeline:write-batch-worker', performance.now() - startedAt, sizes)
  return results
}

/**
 * Inserts, updates and further statements share one transaction, so an error in any of them undoes
 * them all and `writePlan` can start over.
 */
function writeHere(rows: MailRow[], updates: MailUpdate[], further: Statement[]): InsertResult[] {
  return db.transaction(() => {
    const results = addMailsBatchInDB(rows)
    for (const { sql, params = [] } of [...buildMailUpdateByPidQueries(updates), ...further])
      prepared(db, sql).run(...params)
    return results
  })()
}
