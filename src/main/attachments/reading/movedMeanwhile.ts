import { setTimeout as sleep } from 'node:timers/promises'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { type AttachmentReadRow, asOnServer, attachmentReadRows } from './readRows.ts'

/** A move under way that takes longer may wait for its server. */
const MOVE_MS = 10_000
const STEP_MS = 50

const placeOf = ({ uid, mailbox_id }: AttachmentReadRow) => `${uid} ${mailbox_id}`

/**
 * Of rows whose files the server did not have, given with the place where it was asked, those whose mail has another one
 * now: the user files a mail while its files are being saved.
 */
export async function movedMeanwhile(rows: readonly AttachmentReadRow[]): Promise<AttachmentReadRow[]> {
  if (rows.length === 0) return []
  const pids = rows.map(({ pid }) => pid)
  const end = performance.now() + MOVE_MS
  const isMoving = () => networkMonitor.isOnline && pidsWithUnfinishedMoves(db, pids).size > 0
  while (isMoving() && performance.now() < end) await sleep(STEP_MS)
  const places = (at: readonly AttachmentReadRow[]) => new Map(at.map(row => [row.id, placeOf(row)]))
  const before = places(rows)
  const present = attachmentReadRows([...before.keys()])
  const now = places(asOnServer(present))
  return present.filter(({ id }) => now.get(id) !== before.get(id))
}
