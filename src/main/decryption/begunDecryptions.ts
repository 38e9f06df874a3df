import { commitDurably } from '#main/database/commitDurably.ts'
import { betweenWorkerWrites } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { wasOutOfTime } from '#main/mime/parser/messageThreads.ts'
import { isLeaving } from '#main/runtime/exitState.ts'

// A stranger can make a mail that takes all memory while it is read. The system may end the app for that, and the next
// start must not go into the same mail again and again.

const MOST_TRIES = 2
/** Hardly any mail takes longer, so hardly any costs a write. */
const NOTED_AFTER_MS = 1_000

/** The mails that the app leaves alone until the user opens them, or a new key comes. */
export const GIVEN_UP = `SELECT mail_pid FROM begun_decryptions WHERE tries >= ${MOST_TRIES}`
export const ALLOW_ONE_MORE_TRY = `UPDATE begun_decryptions SET tries = ${MOST_TRIES - 1} WHERE tries >= ${MOST_TRIES}`

const BEGIN = `
  INSERT INTO begun_decryptions (mail_pid, tries) VALUES (?, 1) ON CONFLICT DO UPDATE SET tries = tries + 1`

/** The mails whose try is noted and may still come back. */
const underWay = new Set<number>()

export function isGivenUp(pid: number): boolean {
  return prepared(db, `${GIVEN_UP} AND mail_pid = ?`).get(pid) !== undefined
}

/** Notes a long try for as long as it runs, and for good if it runs out of time. */
export async function asNotedTry<T>(pid: number, decrypt: () => Promise<T>): Promise<T> {
  let noted: Promise<void> | undefined
  const timer = setTimeout(() => {
    noted = write(() => {
      // Two may be reading it, but the app ends only once.
      if (underWay.has(pid)) return
      commitDurably(() => prepared(db, BEGIN).run(pid))
      underWay.add(pid)
    })
  }, NOTED_AFTER_MS)
  try {
    return await decrypt()
  } catch (error) {
    if (wasOutOfTime(error)) underWay.delete(pid)
    throw error
  } finally {
    clearTimeout(timer)
    await noted
    if (!isLeaving() && underWay.delete(pid))
      await write(() => prepared(db, 'DELETE FROM begun_decryptions WHERE mail_pid = ?').run(pid))
  }
}

const write = (run: () => unknown) =>
  guarded(
    '[CryptoContent] noting a long decryption failed:',
    async () => void (await betweenWorkerWrites(run)),
  )

/** For an app that is closed in good order: no mail has ended it. */
export function takeBackRunningTries(): void {
  // A quit may come before it is open.
  if (!db?.open) return
  const takeBack = 'UPDATE begun_decryptions SET tries = tries - 1 WHERE mail_pid = ?'
  guarded('[CryptoContent] a running decryption counts as a crash:', () => {
    for (const pid of underWay) prepared(db, takeBack).run(pid)
  })
}
