import { uidsStillInFolder } from '#main/connections/FreshMailboxView.ts'
import { isImapConnectionClosed } from '#main/connections/imapErrors.ts'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import type { UidRef } from '#main/localCopy/folders/serverFolders.ts'
import { inFolder } from '#main/localCopy/folders/serverFolders.ts'
import type { MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { mailboxIdOf, pidsOf, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { finderOfStoredMails } from '#main/queue/findStoredMails.ts'
import type { GhostRow } from '#main/queue/MovedRowPlacement.ts'
import { dropMovedGhostRows, rowHoldingUid } from '#main/queue/MovedRowPlacement.ts'
import type { Batch } from './batchMove.ts'
import { keepFirstCopies } from './firstCopies.ts'
import type { MovedMail } from './moveSteps.ts'

// Settles what the server's answers to a move left open: where a mail is now, and whether it left its folder at all.

const LABEL = 'afterMove'
/** Two devices move the same mail at the same moment by a rule or a snooze, which takes few mails at a time. */
const MAX_MOVED_TWICE = 20

/** Finds mails by their ids for which the server named no new uid. No uid is given to two rows. */
export async function locateInTarget(batch: Batch, mails: MailPlace[]): Promise<void> {
  const { client } = batch
  const { target } = batch.order
  const pidOfUid = new Map(batch.moved.map(mail => [mail.newUid, mail.pid]))
  const waiting = new Set(mails)

  const search = async () => {
    // The connection may have had the target open since before the mails arrived.
    await client.mailboxOpen(target.path)
    const uidValidity = selectedValidityIfPath(client, target.path)
    const find = finderOfStoredMails(client)
    for (const mail of mails) {
      const holderOf = (uid: number) => {
        const rowPid = rowHoldingUid(
          db,
          target.accountId,
          mailboxIdOf(target),
          { uid, uidValidity },
          mail.pid,
        )
        return pidOfUid.get(uid) ?? (rowPid && rowPid <= batch.newestBefore ? rowPid : undefined)
      }
      const found = (mail.messageId && (await find(mail.messageId))) || []
      const newUid = found.toSorted((a, b) => b - a).find(uid => !holderOf(uid))
      waiting.delete(mail)
      if (newUid) {
        pidOfUid.set(newUid, mail.pid)
        const movedBefore = batch.leftBefore.has(mail.pid)
        batch.moved.push({ ...mail, newUid, newUidValidity: uidValidity, movedBefore })
      } else {
        batch.unlocated.push({
          mail,
          holderPid: (found.length > 0 && holderOf(Math.max(...found))) || undefined,
        })
      }
    }
  }
  if (mails.length > 0 && !batch.connectionLost)
    await askServer(batch, 'Message-ID search failed:', target.path, [], search)
  for (const mail of waiting) batch.unlocated.push({ mail })
}

export async function giveWayToOtherDevices(batch: Batch): Promise<void> {
  const { client, moved } = batch
  const { target } = batch.order
  if (batch.connectionLost || moved.length === 0 || moved.length > MAX_MOVED_TWICE) return
  const isOtherMail = (uid: number, { pid, newUidValidity: uidValidity }: MovedMail) => {
    const holderPid = rowHoldingUid(db, target.accountId, mailboxIdOf(target), { uid, uidValidity }, pid)
    return holderPid !== undefined && holderPid <= batch.newestBefore
  }
  const look = () => keepFirstCopies(client, target, moved, isOtherMail)
  batch.moved = (await askServer(batch, 'could not look for other copies:', target.path, [], look)) ?? moved
}

/** For questions after the move, whose failure changes nothing about it. */
async function askServer<T>(
  batch: Batch,
  failure: string,
  path: string,
  mails: readonly UidRef[],
  ask: () => Promise<T>,
) {
  const answer = await guarded(`${LABEL}: ${failure}`, () => inFolder(batch.client, path, mails, ask))
  if (isImapConnectionClosed(batch.client)) batch.connectionLost = true
  return answer
}

/** An OK does not prove that a mail left. Only a row whose mail is surely gone from its folder is a ghost. */
export async function confirmGhosts(batch: Batch): Promise<GhostRow[]> {
  const candidates = batch.unlocated.filter(({ mail }) => !batch.keptInSource.has(mail.pid))
  const ghosts: GhostRow[] = []
  for (const [path, group] of Map.groupBy(candidates, ({ mail }) => mail.path)) {
    const mails = group.map(({ mail }) => mail)
    const ask = () => uidsStillInFolder(batch.client, uidsOf(mails))
    const stillThere = await askServer(
      batch,
      'could not look for unmapped uids, their rows stay:',
      path,
      mails,
      ask,
    )
    for (const { mail, holderPid } of stillThere ? group : []) {
      if (stillThere?.has(mail.uid)) batch.failed.push({ mail })
      else ghosts.push({ pid: mail.pid, mailboxId: mail.mailboxId, uid: mail.uid, holderPid })
    }
  }
  return ghosts
}

/** Returns the pids of the rows that are gone. */
export async function dropGhosts(accountId: number, ghosts: GhostRow[]): Promise<number[]> {
  if (ghosts.length === 0) return []
  const drop = db.transaction(() => dropMovedGhostRows(db, accountId, ghosts))
  const dropped = guarded(`${LABEL}: rows of moved mails are left to the sync:`, () => drop(), [])
  await refreshMailboxCounters(dropped.map(row => row.mailboxId))
  return pidsOf(dropped)
}
