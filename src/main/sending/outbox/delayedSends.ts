import { rememberLastUsedSender } from '#main/compose/composeWindows/NewMailSender.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { DelayedSend } from '../channels.ts'
import { readyForOutbox } from '../sendMailOrQueue.ts'
import type { SendRequest } from '../sendRequest.ts'
import { addToOutbox, addWithFiles } from './OutboxDAO.ts'
import { processOutboxWhenFree, sendsUnderWayEnded } from './processOutbox.ts'
import { undoTimers } from './undoTimers.ts'

/** A mail that can still be taken back is an outbox row with a due time. The row lasts; its timer is rebuilt at start. */

const STILL_DELAYED = "status = 'pending' AND delay_until > @now"

export async function scheduleDelayedSend(
  request: SendRequest,
  seconds: number,
): Promise<{ ok: true; sendId: string } | { ok: false; error: string }> {
  const delaySeconds = Math.max(0, Number(seconds) || 0)
  let id: number
  try {
    const mail = { ...readyForOutbox(request), delayMs: delaySeconds * 1000 }
    id = await addWithFiles(mail, stored => addToOutbox(stored))
  } catch (error) {
    console.error('[Outbox] Failed to schedule delayed send:', error)
    return { ok: false, error: errorMessage(error) }
  }
  rememberLastUsedSender(request.mail_account_id, request.from)
  armTimer(id, delaySeconds * 1000)
  broadcast('delayed-send-started', { id: String(id), delaySeconds })
  return { ok: true, sendId: String(id) }
}

function armTimer(id: number, delayMs: number): void {
  const send = () => {
    undoTimers.delete(id)
    // The clock may have been ahead, and the mail wait offline until after a restart.
    db.prepare('UPDATE outbox SET delay_until = NULL WHERE id = ?').run(id)
    return processOutboxWhenFree()
  }
  undoTimers.set(
    id,
    setTimeout(() => guarded('[Outbox] Delayed send processing failed:', send), delayMs),
  )
}

/** True when the item's delay was still running. */
export function cancelDelayedSendTimer(id: number): boolean {
  clearTimeout(undoTimers.get(id))
  return undoTimers.delete(id)
}

/** Soonest first. */
export function listDelayedSends(): DelayedSend[] {
  const now = Date.now()
  return db
    .prepare<object, { id: number; created_at: number; delay_until: number }>(
      `SELECT id, created_at, delay_until FROM outbox WHERE ${STILL_DELAYED} ORDER BY delay_until`,
    )
    .all({ now })
    .map(({ id, created_at, delay_until }) => ({
      id: String(id),
      delayUntil: delay_until,
      totalSeconds: Math.max(
        Math.ceil((delay_until - now) / 1000),
        Math.round((delay_until - created_at) / 1000),
      ),
      undoable: undoTimers.has(id),
    }))
}

/** At start. A mail that is due already gets no timer: the first run of the outbox sends it. */
export function rearmDelayedSendTimers(): number {
  const unarmed = listDelayedSends().filter(({ undoable }) => !undoable)
  for (const { id, delayUntil, totalSeconds } of unarmed) {
    const remainingMs = Math.max(0, delayUntil - Date.now())
    armTimer(Number(id), remainingMs)
    broadcast('delayed-send-started', { id, delaySeconds: Math.ceil(remainingMs / 1000), totalSeconds })
  }
  if (unarmed.length > 0) console.log(`[Outbox] Re-armed ${unarmed.length} delayed send(s)`)
  return unarmed.length
}

export function pullDelayedSendsBack(stepMs: number): void {
  guarded('[Outbox] pullDelayedSendsBack failed:', () =>
    db
      .prepare(`UPDATE outbox SET delay_until = MAX(@now, delay_until - @stepMs) WHERE ${STILL_DELAYED}`)
      .run({ now: Date.now(), stepMs: Math.round(stepMs) }),
  )
}

/** Quitting ends every delay. Also waits for a mail that is being sent, so that its acceptance is recorded. */
export async function flushDelayedSendsForShutdown(): Promise<void> {
  if (!db?.open) return
  for (const id of [...undoTimers.keys()]) cancelDelayedSendTimer(id)
  const { changes } = db
    .prepare(`UPDATE outbox SET delay_until = NULL WHERE ${STILL_DELAYED}`)
    .run({ now: Date.now() })
  if (changes > 0) console.log(`[Outbox] Released ${changes} delayed send(s) for the shut-down`)
  await processOutboxWhenFree()
  await sendsUnderWayEnded()
}
