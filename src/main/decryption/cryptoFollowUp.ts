import { setImmediate as yieldToEvents } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'
import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import { selectedUidValidity } from '#main/connections/imapMailbox.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { withOwnClient } from '#main/connections/useImapflow.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { checkEnvelopeIdentity } from '#main/identity/envelopeIdentity.ts'
import { pidsBehindQueuedMoves, pidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { ALLOW_ONE_MORE_TRY, GIVEN_UP } from './begunDecryptions.ts'
import { CRYPTO_MAIL_ROWS, type CryptoMailRow, hasTextOfItsOwn } from './cryptoMailRow.ts'
import { decryptStoredMail } from './MailCryptoContentDAO.ts'
import { verifyStoredSmimeSignature } from './SmimeVerifyMail.ts'

// The sync only marks what is encrypted or signed. This pass opens it afterwards, the newest first.

const DEFAULT_DELAY_MS = 4_000
const AFTER_NEW_KEY_MS = 1_500
const RERUN_DELAY_MS = 1_000
const FOLLOW_UP_SELECT_LIMIT = 200
const FOLLOW_UP_CHUNK = 20
const FETCHED_ITEMS = { envelope: true, source: true }
const MAX_ATTEMPTS = 3
const SMIME_CHECK_WINDOW_MS = 60 * 24 * 60 * 60_000

/** A UNION or EXCEPT that merges its sides in the order of their pids would read every mail instead of the indexes. */
export const OWED_ROWS = `${CRYPTO_MAIL_ROWS}
  WHERE m.pid IN (
    SELECT pid FROM mails WHERE crypto_content_status = 'pending'
    UNION ALL
    SELECT pid FROM mails WHERE smime_status = 'signed' AND smime_signature_valid IS NULL AND date >= ?
  ) AND m.pid NOT IN (SELECT value FROM json_each(?)) AND m.pid NOT IN (${GIVEN_UP})
  ORDER BY m.date DESC LIMIT ${FOLLOW_UP_SELECT_LIMIT}`

/** The failed tries of this run of the app. */
const attemptsByPid = new Map<number, number>()
let timer: NodeJS.Timeout | undefined
let isRunning = false
let isRerunOwed = false

/** Every call moves the start, so a burst of marked mails leads to one pass. */
export function scheduleCryptoFollowUp(delayMs = DEFAULT_DELAY_MS): void {
  clearTimeout(timer)
  timer = setTimeout(runCryptoFollowUp, delayMs).unref()
}

/** For what stood in the way of some mails and may be over: they get all their tries again. */
export function retryEncryptedMails(delayMs: number): void {
  attemptsByPid.clear()
  scheduleCryptoFollowUp(delayMs)
}

/** Gives the mails that lacked a key or a passphrase another try, in all accounts: any own key may open them. Never throws. */
export function requeueEncryptedMails(): void {
  attemptsByPid.clear()
  void guarded('[CryptoContent] requeue failed:', async () => {
    const requeue = `
      UPDATE mails SET crypto_content_status = 'pending' WHERE crypto_content_status IN ('key-missing', 'locked')`
    const waiting = (await dbAsync.run(requeue)).changes + (await dbAsync.run(ALLOW_ONE_MORE_TRY)).changes
    if (waiting > 0) scheduleCryptoFollowUp(AFTER_NEW_KEY_MS)
  })
}

/** One pass at a time. Never rejects. */
export async function runCryptoFollowUp(): Promise<void> {
  if (isRunning) {
    isRerunOwed = true
    return
  }
  isRunning = true
  await guarded('[CryptoContent] follow-up pass failed:', runPass)
  isRunning = false
  if (isRerunOwed) scheduleCryptoFollowUp(RERUN_DELAY_MS)
  isRerunOwed = false
}

async function runPass(): Promise<void> {
  const passedOver = [...attemptsByPid].flatMap(([pid, attempts]) => (attempts >= MAX_ATTEMPTS ? pid : []))
  let total = 0
  while (!isLeaving()) {
    const rows = await dbAsync.all<CryptoMailRow>(OWED_ROWS, [
      Date.now() - SMIME_CHECK_WINDOW_MS,
      JSON.stringify(passedOver),
    ])
    if (rows.length === 0) break
    passedOver.push(...rows.map(({ pid }) => pid))
    const { local = [], server = [] } = Object.groupBy(rows, row =>
      row.account_type === 'local' ? 'local' : 'server',
    )
    for (const row of local) total += await handleMail(row)
    for (const [accountId, ofAccount] of Map.groupBy(server, row => Number(row.mail_account_id))) {
      if (networkMonitor.isOnline && !isSignInPaused(accountId))
        total += await followUpAccount(accountId, ofAccount)
    }
  }
  if (total === 0) return
  console.info(`[CryptoContent] follow-up pass handled ${total} encrypted or signed mails`)
  broadcast('refresh-all-mail-data-from-db')
}

function countAttempt({ pid }: CryptoMailRow): void {
  attemptsByPid.set(pid, (attemptsByPid.get(pid) ?? 0) + 1)
}

/** Returns how many mails were opened or checked. */
async function followUpAccount(accountId: number, rows: CryptoMailRow[]): Promise<number> {
  // Until such a move is through, its row names another mail.
  const moving = pidsBehindQueuedMoves(pidsOf(rows), 'runCryptoFollowUp')
  const reachable = rows.filter(row => row.uid && row.mailbox_path && !moving.has(row.pid))
  if (reachable.length === 0) return 0
  let handled = 0
  const visit = async (client: ImapFlow) => {
    for (const [path, ofFolder] of Map.groupBy(reachable, row => row.mailbox_path!)) {
      for (const chunk of chunkArray(ofFolder, FOLLOW_UP_CHUNK)) {
        if (!client.usable || isLeaving()) return
        const missing = new Set(chunk)
        await guarded('[CryptoContent] follow-up fetch failed:', () =>
          visitMails(client, path, chunk, async (row, source) => {
            missing.delete(row)
            handled += await handleMail(row, source)
          }),
        )
        // Some servers hang up at a damaged mail. They answer in this order, so the others were not asked for yet.
        const stoppedAt = [...missing].sort((a, b) => a.uid! - b.uid!).slice(0, 1)
        for (const row of client.usable ? missing : stoppedAt) countAttempt(row)
      }
    }
  }
  await guarded(`[CryptoContent] follow-up for account ${accountId}: no connection:`, () =>
    withOwnClient(accountId, visit, () => {}),
  )
  return handled
}

/**
 * One after the other, as they may be large. In another generation of the folder a row's uid names another mail, so it is
 * not asked for.
 */
function visitMails(
  client: ImapFlow,
  path: string,
  rows: readonly CryptoMailRow[],
  visit: (row: CryptoMailRow, source: Buffer) => Promise<void>,
): Promise<void> {
  return withMailboxLock(client, path, async () => {
    const generation = Number(selectedUidValidity(client) ?? 0)
    const awaited = new Map(
      rows
        .filter(row => !row.uid_validity || row.uid_validity === generation)
        .map(row => [row.uid, row] as const),
    )
    if (awaited.size === 0) return
    const uids = [...awaited.keys()].join()
    for await (const { uid, source, envelope } of client.fetch(uids, FETCHED_ITEMS, { uid: true })) {
      const row = source && awaited.get(uid)
      if (!row || checkEnvelopeIdentity(row.mail_identity, envelope) === 'mismatch') continue
      awaited.delete(uid)
      await visit(row, source)
    }
  })
}

/** Returns 1 for a mail that was opened or checked. Without `source` the stored message of a Local Folders mail is read. */
async function handleMail(row: CryptoMailRow, source?: Buffer): Promise<number> {
  const { pid } = row
  if (hasTextOfItsOwn(row)) return 0
  const outcome = await guarded(`[CryptoContent] follow-up of pid=${pid} failed:`, async () => {
    if (row.crypto_content_status !== 'pending') return verifyStoredSmimeSignature(pid, { source })
    const { status } = await decryptStoredMail(pid, { mode: 'follow-up', source })
    return { ok: status !== 'unavailable', changed: true }
  })
  if (!outcome?.ok) countAttempt(row)
  await yieldToEvents()
  return outcome?.ok && outcome.changed ? 1 : 0
}
