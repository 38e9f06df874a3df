import { setTimeout as sleep } from 'node:timers/promises'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { guarded } from '#main/foundation/failures.ts'
import { settings } from '#main/foundation/settings.ts'
import { decideRowsSql, recountFilesSql } from '#main/mime/InlineAttachmentRule.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { BODY_REPAIRS, LOST_PARTS_KEY, repairBodies } from './wrongBodies.ts'

// What earlier versions stored wrongly is set right once for each database. A repair that completed leaves its
// version in the settings store; one that failed runs again at the next start. None of them throws.

const MAILS_PER_BLOCK = 100
const PAUSE_MS = 50

const INLINE_BACKFILL = {
  tag: 'AttachmentInlineBackfill',
  key: 'attachmentInlineBackfillVersion',
  version: 3,
}

/** The top-level keys of the settings store that say which repairs a database has had. */
export const ONE_TIME_REPAIR_KEYS = [...BODY_REPAIRS, INLINE_BACKFILL].map(repair => repair.key)

export async function runOneTimeRepairs(): Promise<void> {
  for (const repair of BODY_REPAIRS)
    if (repair.key !== LOST_PARTS_KEY || settings().get(LOST_PARTS_KEY) === 0)
      await once(repair, () => repairBodies(repair))
  await once(INLINE_BACKFILL, decideInlineParts)
}

function once(
  { tag, key, version }: { tag: string; key: string; version: number },
  repair: () => Promise<void>,
) {
  return guarded(`[${tag}] failed, trying again on the next start:`, async () => {
    if (Number(settings().get(key)) >= version || isLeaving()) return
    await repair()
    settings().set(key, version)
  })
}

/** Earlier versions did not decide between picture of the text and file, or decided otherwise. */
async function decideInlineParts(): Promise<void> {
  const isToDecide = `(is_inline IS NULL OR cid != '')`
  const totals = { rows: 0, mails: 0 }
  for (let lastPid = 0; ; await sleep(PAUSE_MS)) {
    const block = await dbAsync.all<{ pid: number }>(
      `SELECT DISTINCT mail_pid AS pid FROM attachments WHERE mail_pid > ? AND ${isToDecide} ORDER BY 1 LIMIT ?`,
      [lastPid, MAILS_PER_BLOCK],
    )
    if (block.length === 0) break
    const params = block.map(({ pid }) => [{ pid }])
    const decided = await dbAsync.preparedBatch(decideRowsSql('@pid', isToDecide), params)
    const counted = await dbAsync.preparedBatch(recountFilesSql('@pid'), params)
    for (const { changes } of decided) totals.rows += changes
    for (const { changes } of counted) totals.mails += changes
    lastPid = block.at(-1)!.pid
  }
  if (totals.rows > 0) {
    console.info(
      `[AttachmentInlineBackfill] ${totals.rows} attachment row(s) decided, ${totals.mails} mail(s) counted again`,
    )
  }
}
