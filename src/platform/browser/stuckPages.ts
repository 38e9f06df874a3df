import { setTimeout as delay } from 'node:timers/promises'
import type { PageTarget } from './pageTarget.ts'

const CHECK_MS = 5_000
const MAX_MISSED = 3
/** Two minutes: nobody sits before it, and it answers nothing while a long mail becomes a PDF. */
const MAX_MISSED_OFFSCREEN = 12
/** An answer that came while this process was busy itself is only read now. */
const GRACE_MS = 200

/**
 * Ends the page in a window whenever it answers no more, such as one that lays out a mail made for that. What follows
 * is the same as after a crash. One missed answer counts for nothing: the computer may just have woken up.
 */
export async function endWhenStuck(target: PageTarget, isOffscreen = false): Promise<void> {
  let missed = 0
  let isGone = false
  target.on('gone', () => {
    isGone = true
  })
  while (true) {
    await delay(CHECK_MS, undefined, { ref: false })
    if (isGone) return
    // Both hold the page's scripts for as long as the user likes.
    if (target.hasTools || target.isPrinting) continue
    let hasAnswered = false
    const noteAnswer = () => {
      hasAnswered = true
    }
    const answer = target.call('Runtime.evaluate', { expression: '0' }).then(noteAnswer, noteAnswer)
    await Promise.race([answer, delay(CHECK_MS, undefined, { ref: false })])
    if (!hasAnswered) await delay(GRACE_MS, undefined, { ref: false })
    missed = hasAnswered ? 0 : missed + 1
    if (missed < (isOffscreen ? MAX_MISSED_OFFSCREEN : MAX_MISSED)) continue
    missed = 0
    console.error('[windows] a page does not answer any more and is started again')
    target.tell('Page.crash')
  }
}
