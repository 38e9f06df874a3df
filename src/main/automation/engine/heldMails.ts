import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { onePassAtATime } from '#main/foundation/onePassAtATime.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { isAccountBatchSyncing, isAccountHydrating, isShuttingDown } from '#main/sync/SyncState.ts'
import { actOn, judgeMail } from './ruleRun.ts'

// New mails whose rules wait for the body. They stand in a table, so they outlast a restart.

const LONGEST_HOLD_MS = 7 * 24 * 60 * 60_000
/** Gathers the many body arrivals of a sync into one pass. */
const SETTLE_DELAY_MS = 1_000

interface HeldMail {
  headers: string | null
  held_at: number
  isInPlace: number
  accountId: number
  /** The body has not come, or is still to be decrypted. */
  isPending: number
}

const HOLD =
  'INSERT OR REPLACE INTO automation_pending_rules (pid, mailbox_id, headers, held_at) VALUES (@pid, @mailboxId, @headers, @now)'
const READ_HELD_MAIL = `
  SELECT h.headers, h.held_at, m.mailbox_id IS h.mailbox_id AS isInPlace, m.mail_account_id AS accountId,
    coalesce(m.mail_body, '') IN ('', @placeholder) OR m.crypto_content_status IS 'pending' AS isPending
  FROM automation_pending_rules h LEFT JOIN mails m ON m.pid = h.pid WHERE h.pid = @pid`

let settleTimer: NodeJS.Timeout | undefined

export function holdRulesForBody(pid: number, mailboxId: string, headers: string | undefined): boolean {
  const hold = () => prepared(db, HOLD).run({ pid, mailboxId, headers: headers ?? null, now: Date.now() })
  if (!guarded(`[automation] could not hold the rules of mailPid ${pid} for its body:`, hold)) return false
  // For a body that will never come, no arrival would start a pass.
  scheduleSettleHeldRules()
  return true
}

export function scheduleSettleHeldRules(): void {
  if (settleTimer || isShuttingDown()) return
  settleTimer = setTimeout(() => {
    settleTimer = undefined
    void settleHeldRules()
  }, SETTLE_DELAY_MS).unref()
}

/** Runs the rules of every held mail whose body has come, or will not. Never rejects. */
export const settleHeldRules = onePassAtATime(() => guarded('[automation] held rules failed:', settleOnce))

async function settleOnce(): Promise<void> {
  if (isShuttingDown()) return
  const pids = db
    .prepare<[], number>('SELECT pid FROM automation_pending_rules ORDER BY held_at')
    .pluck()
    .all()
  for (const pid of pids) {
    if (isShuttingDown()) return
    await settle(pid)
    await yieldToEventLoop()
  }
}

async function settle(pid: number): Promise<void> {
  const held = prepared<HeldMail>(db, READ_HELD_MAIL).get({ pid, placeholder: METADATA_BODY_PLACEHOLDER })
  if (!held || (held.isInPlace && mustWait(held))) return
  prepared(db, 'DELETE FROM automation_pending_rules WHERE pid = ?').run(pid)
  if (!held.isInPlace)
    return console.log(
      '[automation] mailPid',
      pid,
      'left its folder before its body came; its rules do not run',
    )
  const judgement = judgeMail(pid, () => held.headers ?? undefined)
  if (judgement) await actOn(judgement)
}

function mustWait({ isPending, held_at, accountId }: HeldMail): boolean {
  // The end of a sync or of a download of bodies starts another pass.
  return (
    (isPending === 1 && wallAgeMs(held_at) < LONGEST_HOLD_MS) ||
    isAccountBatchSyncing(accountId) ||
    isAccountHydrating(accountId)
  )
}
