import { sendCalendarReplyFromOutbox } from '#main/calendar/replies/deliverReply.ts'
import { messageIdForSending } from '#main/compose/upload/sentDrafts.ts'
import { smtpSignInGate } from '#main/connections/AccountSignInGate.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { canSend, networkMonitor, outgoingServerAnswers } from '#main/connections/NetworkMonitor.ts'
import { commitDurably } from '#main/database/commitDurably.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { syncSentByMessageId } from '#main/folders/singleMailSync.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { updateEventData } from '#main/threads/ThreadEventDAO.ts'
import type { CalendarReplyPayload } from '../calendarReplies.ts'
import { normalizeSendCryptoOptions } from '../crypto/sendCryptoOptions.ts'
import type { OutgoingMail } from '../messageAssembly.ts'
import { isPostSendActionKind, missingAttachmentRefusal } from '../sendChecks.ts'
import {
  type FailedSend,
  type Obstacle,
  outageReason,
  recordPostSendJob,
  type SendResult,
  sendSMTPMail,
} from '../sendSMTPMail.ts'
import { processSentCopies } from '../sentCopies/processSentCopies.ts'
import { describeCryptoSendError, isPermanentCryptoError } from '../shared/cryptoSendErrors.ts'
import { refusedInMarker } from '../shared/rejectedRecipients.ts'
import { type WaitReason, waitMarker } from '../shared/waitReasons.ts'
import { hasBccApart, wasAcceptedBefore } from './acceptedBefore.ts'
import { clearAwayDelivered } from './deliveredMail.ts'
import { resetInterruptedSends } from './interruptedSends.ts'
import {
  broadcastOutboxStatus,
  heldSendsEnded,
  holdWhileSending,
  MAX_ATTEMPTS,
  noteUnheard,
  noteUserIsTold,
  type OutboxRow,
  passphrases,
  settleOwedRows,
} from './OutboxDAO.ts'
import {
  announceDelivery,
  announceFailure,
  announcePause,
  announceRefusal,
  announceWait,
} from './outboxNotices.ts'
import { textOf } from './outboxTexts.ts'
import { countTrouble, cutOffsOf, endWait, forgetTrouble, isPutOff, putOff } from './putOff.ts'
import { narrowToRest } from './restOfMail.ts'
import { signInMarker, syncSignInMarkers } from './signInMarkers.ts'
import { reasonToAsk } from './takenUpElsewhere.ts'
import { undoTimers } from './undoTimers.ts'

const BATCH_SIZE = 10

/** What follows an attempt that met an obstacle. Without one, the mail itself was refused, which costs an attempt. */
const AFTER: Record<Obstacle, { costsAttempt?: true; holdsUp: 'account' | 'mail' | 'nobody' }> = {
  line: { holdsUp: 'account' },
  'cut-off': { holdsUp: 'account' },
  // A server that takes the mail and never says so must not get it without end.
  'answer-lost': { costsAttempt: true, holdsUp: 'account' },
  unasked: { holdsUp: 'account' },
  'put-off': { holdsUp: 'mail' },
  quit: { holdsUp: 'nobody' },
}

// An answer to an invitation waits for the one that is on its way: the later one counts.
const DUE = `
  SELECT id, mail_account_id FROM outbox
  WHERE status = 'pending' AND COALESCE(delay_until, 0) <= ? AND attempts < ${MAX_ATTEMPTS}
    AND NOT (ics_payload_json IS NOT NULL AND EXISTS (
      SELECT 1 FROM outbox ahead WHERE ahead.status = 'sending' AND ahead.ics_payload_json IS NOT NULL
        AND ahead.mail_account_id = outbox.mail_account_id))
  ORDER BY created_at, id`

const CLAIM = `UPDATE outbox SET status = 'sending', attempts = attempts + 1 WHERE id = ? AND status = 'pending' RETURNING *`

const PUT_BACK_UNCHARGED = `
  UPDATE outbox SET status = 'pending', attempts = MAX(0, attempts - 1), last_error = COALESCE(@marker, last_error)
  WHERE id = @id AND status = 'sending'`

const WAITS = `id IN (SELECT value FROM json_each(@ids)) AND status = 'pending' AND last_error IS NOT @marker
  AND (last_error IS NULL OR last_error LIKE 'waits:%')`
const OBSTACLES_OF_ACCOUNTS = (['offline', 'server', 'stranger'] as const)
  .map(wait => `'${waitMarker(wait)}'`)
  .join()
const IS_TO_BE_NOTED = `SELECT 1 FROM outbox WHERE ${WAITS}`
const NOTE_WAIT = `UPDATE outbox SET last_error = @marker WHERE ${WAITS}`

const NOTE_OBSTACLE = `UPDATE outbox SET last_error = @reason WHERE mail_account_id = @accountId AND status = 'pending'
  AND COALESCE(delay_until, 0) <= @now
  AND (last_error IS NULL OR last_error IS @before OR last_error IN (${OBSTACLES_OF_ACCOUNTS}))`
const FORGET_OBSTACLE = `UPDATE outbox SET last_error = NULL
  WHERE mail_account_id = ? AND status = 'pending' AND last_error IN (${OBSTACLES_OF_ACCOUNTS})`

/** When the line breaks more often, the mail is the reason: too long for the line or the server, or for too many. */
const CUT_OFFS_BY_CHANCE = 3

/** A server whose name is not found for longer, while others answer, may be misspelt. */
const FAILURES_BY_CHANCE = 3

/**
 * Accounts whose outgoing server has not answered an attempt, and whether it did not at a look since: once it answers
 * again, their mails need not wait. One that wants them later is left alone.
 */
const silentServers = new Map<number, boolean>()

/** How often it is asked whether a mail has left already. Then it leaves, perhaps a second time: better than never. */
const QUESTIONS = 3

/** By account: a server that is slow or does not answer holds up its own mails alone. */
const running = new Map<number, Promise<number>>()

/** One attempt for each mail that is due; returns how many went out. Leaves out accounts whose run is still going. */
export async function processOutbox(): Promise<number> {
  settleOwedRows()
  resetInterruptedSends()
  if (syncSignInMarkers()) broadcastOutboxStatus()
  const rows = db.prepare<[number], Pick<OutboxRow, 'id' | 'mail_account_id'>>(DUE).all(Date.now())
  const due = Map.groupBy(
    rows.filter(({ id }) => !isPutOff(id) && !undoTimers.has(id)),
    row => row.mail_account_id,
  )
  if (due.size === 0) return 0
  if (!(await canSend())) return noteOffline([...due.values()].flat())
  await Promise.all([...due.keys()].map(endWaitForServer))
  return total([...due].map(([accountId, rows]) => startRun(accountId, rows)))
}

/** Lets the user hear of being offline, also for the mails that were due while nothing could leave. */
function noteOffline(rows: Pick<OutboxRow, 'id'>[]): number {
  const marker = waitMarker(outageReason())
  const ids = JSON.stringify(rows.map(({ id }) => id))
  if (db.prepare<object>(IS_TO_BE_NOTED).get({ ids, marker })) {
    db.prepare(NOTE_WAIT).run({ ids, marker })
    broadcastOutboxStatus()
  }
  return 0
}

/** The mails of a server that was silent at the last look, and answers now, need not wait any longer. */
async function endWaitForServer(accountId: number): Promise<void> {
  const wasSilent = silentServers.get(accountId)
  if (wasSilent === undefined || !BackoffManager.isSendingInBackoff(accountId)) return
  if (!(await outgoingServerAnswers(accountId))) {
    silentServers.set(accountId, true)
  } else {
    silentServers.delete(accountId)
    if (wasSilent) BackoffManager.clearSendBackoff(accountId)
  }
}

function startRun(accountId: number, rows: Pick<OutboxRow, 'id'>[]): Promise<number> | number {
  if (running.has(accountId) || isBlocked(accountId)) return 0
  // The first that breaks the line ends the run.
  const next = rows.toSorted((a, b) => cutOffsOf(a.id) - cutOffsOf(b.id))
  const run = sendRows(accountId, next.slice(0, BATCH_SIZE)).finally(() => running.delete(accountId))
  running.set(accountId, run)
  return run
}

async function total(counts: (Promise<number> | number)[]): Promise<number> {
  return (await Promise.all(counts)).reduce((sum, count) => sum + count, 0)
}

/** The user wants another try of the mail now. */
export function allowRetryOf({
  id,
  mail_account_id: accountId,
}: Pick<OutboxRow, 'id' | 'mail_account_id'>): void {
  endWait(id)
  smtpSignInGate.allowRetry([accountId])
  BackoffManager.clearSendBackoff(accountId)
}

/** Waits until no mail is between this device and its server. */
export async function sendsUnderWayEnded(): Promise<void> {
  await Promise.allSettled([...running.values(), heldSendsEnded()])
}

/** For a mail that became due just now, which a run that is going has not seen. */
export function processOutboxWhenFree(): Promise<number> {
  const afterwards = [...running.values()].map(run => run.catch(() => {}).then(processOutbox))
  return total([processOutbox(), ...afterwards])
}

async function sendRows(accountId: number, rows: Pick<OutboxRow, 'id'>[]): Promise<number> {
  let delivered = 0
  for (const { id } of rows) {
    // Asked for each mail: the one before it may have stopped the account.
    if (isBlocked(accountId)) break
    const row = commitDurably(() => db.prepare<[number], OutboxRow>(CLAIM).get(id))
    if (!row) continue
    broadcastOutboxStatus()
    if ((await holdWhileSending(id, attempt(row))) === 'delivered') delivered++
  }
  syncSignInMarkers()
  broadcastOutboxStatus()
  return delivered
}

function isBlocked(accountId: number): boolean {
  return BackoffManager.isSendingInBackoff(accountId) || smtpSignInGate.blockedIds().includes(accountId)
}

/** The claim has charged an attempt; a failure that says nothing about the mail gives it back. */
async function attempt(row: OutboxRow): Promise<'delivered' | 'kept'> {
  let mail: OutgoingMail
  try {
    mail = mailOf(row, await textOf(row))
  } catch (error) {
    return fail(row, errorMessage(error), false)
  }
  const messageId = mail.messageId!
  const reply = row.ics_payload_json as CalendarReplyPayload | null
  const wasAccepted = await wasAcceptedBefore(row, messageId)
  if (wasAccepted) {
    const inReplyTo = reply ? reply.original_message_id : mail.inReplyTo
    return finishAccepted(row, { ...mail, inReplyTo }, messageId)
  }
  if (wasAccepted === undefined && staysInDoubt(row)) {
    putBack(row, waitMarker('unconfirmed'))
    putOff(row.id)
    return 'kept'
  }
  const missing = missingAttachmentRefusal(mail.attachments ?? [])
  if (missing) return fail(row, missing, true)
  if (await leaveToUser(row)) return 'kept'
  const result = await (reply
    ? sendCalendarReplyFromOutbox(row.mail_account_id, reply, messageId, row.rsvp_event_id)
    : sendSMTPMail({
        ...mail,
        noteUnreached: addresses => narrowToRest(row.id, addresses),
      }))
  return settleAttempt(row, result)
}

/** For a row that stands at "sending". True when its draft was deleted, or taken up on another device. */
export async function leaveToUser(row: OutboxRow): Promise<boolean> {
  const reason = await reasonToAsk(row)
  if (!reason) return false
  noteUserIsTold(row.id)
  fail(row, t(`outboxPanel.error.${reason}`), true)
  return true
}

/** A user who presses "Try again" knows that it may arrive twice. */
function staysInDoubt({ id, refused_json, is_confirmed }: OutboxRow): boolean {
  if (!refused_json || is_confirmed) return false
  return countTrouble(id, 'questions') <= QUESTIONS
}

/** The provider has filed the mail; left are the marks on the one that it answers. */
function finishAccepted(row: OutboxRow, mail: OutgoingMail, messageId: string): 'delivered' {
  recordPostSendJob(mail, messageId, null)
  guarded('[Outbox] could not record the answer:', () =>
    updateEventData(row.rsvp_event_id, { queued: false, failed: false }),
  )
  void guarded('[Outbox] what follows a sent mail waits:', async () => {
    await syncSentByMessageId(row.mail_account_id, messageId)
    await processSentCopies()
  })
  const response = t('outboxPanel.error.interrupted')
  const rejectedRecipients = hasBccApart(row)
    ? row.bcc_addresses!.map(address => ({ address, response }))
    : (row.refused_json ?? [])
  return finishDelivery(row, { ok: true, messageId, rejectedRecipients })
}

/** For a row that stands at "sending": records what came of its attempt, and tells the user. */
export function settleAttempt(row: OutboxRow, result: SendResult): 'delivered' | 'kept' {
  if (result.ok) return finishDelivery(row, result)
  const failed: FailedSend = withCause(row, result)
  const { error, signInRefusal, obstacle, wait, rejectedRecipients = [] } = failed
  if (signInRefusal) {
    putBack(row, refusedInMarker(row.last_error) ? null : signInMarker(signInRefusal.cause))
    if (signInRefusal.gateWasNew && signInRefusal.cause === 'auth-rejected')
      announcePause(row.mail_account_id, error)
    return 'kept'
  }
  if (!obstacle) return fail(row, error, failed.isTooLarge || isPermanentCryptoError(error))

  // That some were refused, and what for, tells more than the next refusal.
  const reason = refusedInMarker(row.last_error) ? null : wait ? waitMarker(wait) : error
  const { costsAttempt, holdsUp } = AFTER[obstacle]
  if (obstacle === 'answer-lost') noteUnheard(row.id, rejectedRecipients)
  if (costsAttempt) fail(row, error, false, reason)
  else putBack(row, holdsUp === 'nobody' ? null : reason)
  if (holdsUp === 'mail') putOff(row.id)
  if (holdsUp === 'account') holdUpAccount(row, error, { reason, wait: result.wait })
  // A quit tells of all that waits.
  if (holdsUp !== 'nobody' && reason && !row.last_error && !isLeaving()) announceWait(row, error)
  return 'kept'
}

/** What keeps this mail keeps the others of its account. */
function holdUpAccount(
  { mail_account_id: accountId, last_error: before }: OutboxRow,
  error: string,
  { reason, wait }: { reason: string | null; wait: WaitReason | undefined },
): void {
  BackoffManager.recordSendFailure(accountId, error)
  const isOfThisMail = wait === 'cutOff' || wait === 'unconfirmed'
  if (wait && !isOfThisMail) silentServers.set(accountId, false)
  else silentServers.delete(accountId)
  if (reason && !isOfThisMail) db.prepare(NOTE_OBSTACLE).run({ accountId, reason, before, now: Date.now() })
}

/** What looks like a network failure may have another reason, which the user can mend. */
function withCause(row: OutboxRow, result: FailedSend): FailedSend {
  if (breaksTheLine(row, result))
    return { ok: false, error: t('outboxPanel.error.breaksLine'), obstacle: 'put-off' }
  const { mail_account_id: accountId } = row
  const isMisspelt =
    result.isNameUnknown &&
    networkMonitor.isOnline &&
    BackoffManager.sendFailures(accountId) >= FAILURES_BY_CHANCE
  if (!isMisspelt) return result
  const server = getStoredCredentialsForMailAccount(accountId)?.outgoing_server ?? ''
  return { ok: false, error: t('outboxPanel.error.outgoingUnreachable', { server }), obstacle: 'unasked' }
}

/** Answers to invitations are short, and keep their order. */
function breaksTheLine({ id, ics_payload_json }: OutboxRow, { obstacle }: FailedSend): boolean {
  return obstacle === 'cut-off' && !ics_payload_json && countTrouble(id, 'cutOffs') > CUT_OFFS_BY_CHANCE
}

/** The mail leaves by itself once what kept it has passed. */
function putBack({ id }: OutboxRow, marker: string | null): void {
  db.prepare(PUT_BACK_UNCHARGED).run({ id, marker })
}

/** Throws for a damaged column: the mail must not leave without a recipient, a file or its encryption. */
function mailOf(row: OutboxRow, mail_body: string): OutgoingMail {
  const parsed = <T>(column: T | null): T | undefined =>
    (typeof column === 'string' ? JSON.parse(column || 'null') : column) ?? undefined
  const cryptoOptions = parsed(row.pgp_options_json)
  return {
    mail_account_id: row.mail_account_id,
    mail_body,
    subject: row.subject ?? '',
    from: row.from_address,
    to: parsed(row.to_addresses) ?? [],
    cc: parsed(row.cc_addresses),
    bcc: parsed(row.bcc_addresses),
    named: parsed(row.named_json),
    replyTo: parsed(row.reply_to),
    inReplyTo: row.in_reply_to,
    forwardedOf: row.forwarded_of,
    attachments: parsed(row.attachments_json),
    pgpOptions:
      cryptoOptions && normalizeSendCryptoOptions({ ...cryptoOptions, passphrase: passphrases.get(row.id) }),
    requestReadReceipt: Boolean(row.request_read_receipt),
    recipientNames: parsed(row.recipient_names_json),
    postSendAction: isPostSendActionKind(row.post_send_action) ? row.post_send_action : null,
    originalAccountId: row.original_account_id,
    messageId: row.message_id ?? fixMessageId(row),
  }
}

function fixMessageId({ id, from_address, draft_pid }: OutboxRow): string {
  const messageId = messageIdForSending(from_address, draft_pid)
  db.prepare('UPDATE outbox SET message_id = @messageId WHERE id = @id').run({ id, messageId })
  return messageId
}

function finishDelivery(row: OutboxRow, result: SendResult & { ok: true }): 'delivered' {
  forgetTrouble(row.id)
  clearAwayDelivered(row.id, row.draft_pid, result.rejectedRecipients)
  guarded(`[Outbox] Item ${row.id} was sent, but a later step failed:`, () => {
    BackoffManager.clearSendBackoff(row.mail_account_id)
    db.prepare(FORGET_OBSTACLE).run(row.mail_account_id)
    announceDelivery(row, result.messageId, result.rejectedRecipients)
  })
  return 'delivered'
}

/** `whileWaiting` is noted in place of the message as long as the mail is tried again. */
function fail(
  row: OutboxRow,
  message: string,
  isPermanent: boolean,
  whileWaiting: string | null = null,
): 'kept' {
  const status = isPermanent || row.attempts >= MAX_ATTEMPTS ? 'failed' : 'pending'
  const error = (status === 'pending' && whileWaiting) || (describeCryptoSendError(message, t) ?? message)
  db.prepare('UPDATE outbox SET status = @status, last_error = @error WHERE id = @id').run({
    id: row.id,
    status,
    error,
  })
  if (status === 'failed') announceFailure(row, error)
  else if (row.attempts <= 1 && !whileWaiting) announceRefusal(row, error)
  return 'kept'
}
