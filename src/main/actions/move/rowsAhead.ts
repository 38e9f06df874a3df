import { betweenWorkerWrites } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import type { Folder, MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { mailboxIdOf, pidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { placeMovedRow } from '#main/queue/MovedRowPlacement.ts'
import { WorkInProgress } from '#main/queue/WorkInProgress.ts'
import { dropGhosts } from './afterMove.ts'
import { gmailCopiesInMove } from './gmailRows.ts'
import { namedFor } from './moveSteps.ts'
import { enqueueMove, fromLastQueuedTargets, type MoveOrder } from './queuedHalves.ts'

/** The replay of an action stores the places of all its rows at once, and every window waits for that. */
const MAILS_IN_ACTION = 25

interface RowsAhead {
  moved: MailPlace[]
  stayed: MailPlace[]
}

/**
 * Moves rows within their account ahead of the server, and leaves the server half to the queue. The queue has the whole
 * move before the first row goes: what an end of the app cuts off, the next start finishes. With `alsoStayed` a row that
 * cannot go ahead is queued all the same.
 */
export async function moveRowsAndQueue(
  mails: readonly MailPlace[],
  order: MoveOrder,
  alsoStayed = false,
): Promise<RowsAhead> {
  const copies = gmailCopiesInMove(mails)
  const repeated = new Set([...copies.values()].flat())
  const going = mails.filter(mail => !repeated.has(mail))
  const begun: WorkInProgress[] = []
  try {
    const sources = Map.groupBy(fromLastQueuedTargets(going, order.target), mail => mail.accountId)
    const groups = [...sources.values()].flatMap(source => chunkArray(source, MAILS_IN_ACTION))
    await writeInPortions(groups, portion => {
      for (const group of portion) begun.push(new WorkInProgress(() => enqueueMove(group, order)))
    })
  } catch (error) {
    for (const action of begun) guarded('a move that did not begin stays queued:', () => action.end())
    throw error
  }

  const { moved, stayed } = await moveRowsInPortions(going, order.target)
  const givenUp = new Set(alsoStayed ? [] : pidsOf(stayed))
  await betweenWorkerWrites(() => WorkInProgress.leaveToQueue(begun, givenUp))
  // The other rows of Gmail messages that go whole, as into Trash.
  const ghosts = moved.flatMap(({ pid }) =>
    (copies.get(pid) ?? []).map(copy => ({ ...copy, holderPid: pid })),
  )
  const gone = new Set(await dropGhosts(order.target.accountId, ghosts))
  return { moved, stayed: [...stayed, ...[...repeated].filter(mail => !gone.has(mail.pid))] }
}

/**
 * The local half of a move whose server half is queued or absent: the row goes to the target and keeps its uid. False
 * when it stays, because it is gone or the target holds a row that may be this very mail. `together` names the mails
 * that move with it, which are others.
 */
export function moveRowAhead(
  { pid, accountId }: MailPlace,
  target: Folder,
  together?: ReadonlySet<number>,
): boolean {
  const place = db.transaction(() =>
    placeMovedRow(
      db,
      {
        pid,
        mailboxId: mailboxIdOf(target),
        mailboxPath: target.path,
        uid: null,
        ...(accountId !== target.accountId && { mailAccountId: target.accountId }),
      },
      together,
    ),
  )
  const placed = guarded(`local move of pid ${pid} failed:`, () => place())
  if (placed && !placed.ok) console.warn(`pid ${pid} stays where it is (${placed.reason})`)
  return placed?.ok ?? false
}

/** Moves the rows that can move, in one transaction; returns those and the ones that stayed. */
export function moveRowsAhead(
  mails: readonly MailPlace[],
  target: Folder,
  together?: ReadonlySet<number>,
): [MailPlace[], MailPlace[]] {
  const [moved, stayed]: [MailPlace[], MailPlace[]] = [[], []]
  if (mails.length === 0) return [moved, stayed]
  db.transaction(() => {
    for (const mail of mails) {
      const named = namedFor(mail, target)
      if (moveRowAhead(named, target, together)) moved.push(named)
      else stayed.push(named)
    }
  })()
  return [moved, stayed]
}

/** `moveRowsAhead` for any number of mails. Never rejects. */
export async function moveRowsInPortions(mails: readonly MailPlace[], target: Folder): Promise<RowsAhead> {
  const together = new Set(pidsOf(mails))
  const placed = await writeInPortions(mails, (portion): [MailPlace[], MailPlace[]] =>
    guarded('rows could not go to their target:', () => moveRowsAhead(portion, target, together), [
      [],
      portion,
    ]),
  )
  return { moved: placed.flatMap(([moved]) => moved), stayed: placed.flatMap(([, stayed]) => stayed) }
}
