import type { MailSummary } from './MailSummary.ts'
import { readAgain } from './readAgain.ts'
import { type RunningMove, whenBack } from './undoMove.ts'

/**
 * By mail, the last move that took no row out of the list, as in that of a tag. The row still names the folder `from`
 * for a while, and the next key may come before the server has answered.
 */
const movesInSight = new Map<number, { from: string; ended: Promise<unknown> }>()

export function noteMovesInSight(moves: readonly RunningMove[]): void {
  for (const { mails, ended } of moves)
    for (const { pid, mailbox_id: from } of mails) movesInSight.set(pid, { from, ended })
}

/** The mails where they lie once such moves, and what the user took back of them, have ended. */
export async function findMoved(mails: MailSummary[]): Promise<MailSummary[]> {
  const moved = mails.filter(mail => movesInSight.get(mail.pid)?.from === mail.mailbox_id)
  if (moved.length === 0) return mails
  await Promise.all(moved.map(mail => movesInSight.get(mail.pid)?.ended))
  await whenBack(moved)
  const now = await readAgain(moved)
  return mails.map(mail => now.get(mail.pid) ?? mail)
}
