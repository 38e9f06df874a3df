import { outboxAttachmentsRoot, withFilesCopied } from '#main/attachments/stores/OutgoingStores.ts'
import { isAccountDeleted } from '#main/connections/SyncState.ts'
import { commitDurably } from '#main/database/commitDurably.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { finishBeforeExit } from '#main/runtime/exitState.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { assignMailToThreadByInReplyTo } from '#main/threads/QuickThreading.ts'
import { deleteEvent } from '#main/threads/ThreadEventDAO.ts'
import type { OutboxCounts, OutboxItem, RejectedRecipient } from '../channels.ts'
import { withoutPassphrase } from '../crypto/sendCryptoOptions.ts'
import type { OutgoingMail } from '../messageAssembly.ts'
import { attachmentLimitRefusal, localPathOf, missingAttachmentRefusal } from '../sendChecks.ts'
import type { SendRequest } from '../sendRequest.ts'
import { cleanUpOrphans } from '../sentCopies/sourceHolds.ts'
import { copyAttachmentsToOutbox, isNamedByDraft, removeOutboxFiles } from './outboxFiles.ts'
import { removeUnusedTexts, withTextStored } from './outboxTexts.ts'

/**
 * The mails that wait to be sent. Every change of a status names the status that it expects,
 * so the loop, an undo and the user can never both have one mail.
 */

/** Then it is the user's turn. */
export const MAX_ATTEMPTS = 3

export interface OutboxRow extends OutboxItem {
  compose_body: string | null
  text_id: number | null
  is_confirmed: number
  /** Set once others have the mail, and it leaves for its present recipients alone. */
  named_json: OutgoingMail['named'] | null
  /** Set once the server may have taken the mail without an answer: whom it had refused by then. */
  refused_json: RejectedRecipient[] | null
}

interface QueuedMail extends SendRequest {
  messageId?: string
  /** From now on, in which the mail does not leave. */
  delayMs?: number
  /** Makes the row the answer to a calendar invitation. */
  icsPayload?: object
  rsvpEventId?: number | null
  /** Of a long text, which is stored before its mail. */
  textId?: number
}

/** Who sends a mail whose draft lies in the trash has put it there before, and is not asked about that. */
const INSERT = `
  INSERT INTO outbox (
    mail_account_id, subject, mail_body, from_address, to_addresses, cc_addresses, bcc_addresses, reply_to,
    in_reply_to, forwarded_of, attachments_json, pgp_options_json, recipient_names_json, request_read_receipt,
    status, attempts, created_at, delay_until, post_send_action, rsvp_event_id, original_account_id, compose_body,
    ics_payload_json, draft_pid, message_id, text_id, is_confirmed
  ) VALUES (
    @accountId, @subject, @body, @from, @to, @cc, @bcc, @replyTo,
    @inReplyTo, @forwardedOf, '[]', @cryptoOptions, @names, @readReceipt,
    @status, @status = 'sending', @now, @delayUntil, @postSendAction, @rsvpEventId, @originalAccountId, @composeBody,
    @icsPayload, @draftPid, @messageId, @textId, EXISTS (
      SELECT 1 FROM mails m JOIN mailboxes mb ON mb.id = m.mailbox_id
      WHERE m.pid = @draftPid AND mb.special_use = 'trash')
  )`

const HOLD_MAILS_OF = `
  UPDATE outbox SET status = 'failed', last_error = iif(status = 'failed', last_error, @error), is_confirmed = 1
  WHERE status IN ('pending', 'failed') AND draft_pid IN (SELECT value FROM json_each(@pids))`

/** Trying again confirms what the outbox says of the mail. A refused sign-in hides that it may have left already. */
const RETRY = `
  UPDATE outbox SET status = 'pending', attempts = 0, last_error = NULL, is_confirmed = is_confirmed
    OR last_error IS 'backup:restored' OR refused_json IS NOT NULL AND ifnull(last_error, '') NOT LIKE 'smtp:%'
  WHERE id = ? AND (status = 'failed' OR status = 'pending' AND (last_error LIKE 'smtp:%' OR refused_json IS NOT NULL))`

const COUNTS = `
  SELECT COUNT(*) FILTER (WHERE status IN ('pending', 'sending')) AS pending, COUNT(*) FILTER (WHERE status = 'failed') AS failed
  FROM outbox`

/** Those of mails that wait to be signed, by the ids of their rows. They never touch the disk and end with the process. */
export const passphrases = new Map<number, string>()
/** What is still to be written to rows whose attempt is over; they must not be sent again before. */
const owedChanges = new Map<number, () => void>()
/** Rows of mails that are being sent right now. */
const sendsUnderWay = new Map<number, Promise<unknown>>()
/** Items whose files a compose window still uses, although their row is gone. */
const reopenedItems = new Set<number>()

/**
 * For a mail with files, which may be gone, too large in all, or long; a quit waits until they are copied. Then `add`
 * puts what it is given into the outbox. Rejects with a text for the user, and then leaves nothing behind.
 */
export async function addWithFiles<Result>(
  mail: QueuedMail,
  add: (mail: QueuedMail) => Result,
): Promise<Result> {
  const { attachments = [] } = mail
  const refusal = missingAttachmentRefusal(attachments) ?? attachmentLimitRefusal(mail.mail_body, attachments)
  if (refusal) throw new Error(refusal)
  const files = attachments.flatMap(attachment => localPathOf(attachment) ?? [])
  return finishBeforeExit(
    withTextStored(mail, textId =>
      withFilesCopied(outboxAttachmentsRoot(), files, () => add({ ...mail, textId })),
    ),
  )
}

/**
 * What the outbox commits survives a power failure: a mail must neither be lost with it nor go out again. One that is
 * "sending" is on its first attempt.
 */
export function addToOutbox(mail: QueuedMail, status: 'pending' | 'sending' = 'pending'): number {
  // Its removal has begun, and would take the mail along.
  if (isAccountDeleted(mail.mail_account_id)) throw new Error(t('compose.send_.accountGone'))
  const { attachments = [] } = mail
  const { options, passphrase } = withoutPassphrase(mail.pgpOptions)
  let id = 0
  try {
    commitDurably(() => {
      id = Number(db.prepare(INSERT).run({ ...insertValues(mail, options), status }).lastInsertRowid)
      if (attachments.length === 0) return
      const copies = JSON.stringify(copyAttachmentsToOutbox(id, attachments))
      db.prepare('UPDATE outbox SET attachments_json = @copies WHERE id = @id').run({ copies, id })
    })
  } catch (error) {
    if (id) removeOutboxFiles(id)
    console.error('[Outbox] Failed to queue mail with attachments:', error)
    throw error
  }
  if (passphrase) passphrases.set(id, passphrase)
  broadcastOutboxStatus()
  showInConversation(mail)
  return id
}

/** Whoever does not see the answer there writes another one. The draft stands for it until the mail has left. */
function showInConversation({ mail_account_id: accountId, inReplyTo, draftPid }: QueuedMail): void {
  if (inReplyTo && draftPid && assignMailToThreadByInReplyTo(accountId, null, draftPid))
    broadcast('refresh-all-mail-data-from-db')
}

function insertValues(mail: QueuedMail, cryptoOptions: object | null) {
  const { textId = null } = mail
  const record = (value?: object | null) =>
    value && Object.keys(value).length > 0 ? JSON.stringify(value) : null
  return {
    accountId: mail.mail_account_id,
    subject: mail.subject || null,
    textId,
    body: textId ? '' : mail.mail_body,
    from: mail.from,
    to: JSON.stringify(mail.to),
    cc: JSON.stringify(mail.cc ?? []),
    bcc: JSON.stringify(mail.bcc ?? []),
    replyTo: JSON.stringify(mail.replyTo ?? []),
    inReplyTo: mail.inReplyTo || null,
    forwardedOf: mail.forwardedOf || null,
    cryptoOptions: record(cryptoOptions),
    names: record(mail.recipientNames),
    readReceipt: mail.requestReadReceipt ? 1 : 0,
    now: Date.now(),
    delayUntil: mail.delayMs === undefined ? null : Date.now() + mail.delayMs,
    postSendAction: mail.postSendAction ?? null,
    rsvpEventId: mail.rsvpEventId || null,
    originalAccountId: positiveInt(mail.originalAccountId),
    composeBody: (!textId && mail.composeBody) || null,
    icsPayload: record(mail.icsPayload),
    draftPid: positiveInt(mail.draftPid),
    messageId: mail.messageId ?? null,
  }
}

export function getOutboxCounts(): OutboxCounts {
  return db.prepare<[], OutboxCounts>(COUNTS).get()!
}

export function broadcastOutboxStatus(): void {
  guarded('[Outbox] could not announce the counts:', () => broadcast('outbox:changed', getOutboxCounts()))
}

/** Oldest first. */
export function getOutboxItems(): OutboxRow[] {
  return db
    .prepare<[], OutboxRow>("SELECT * FROM outbox WHERE status != 'editing' ORDER BY created_at, id")
    .all()
}

/** In whatever state. */
export function getOutboxItemForEdit(id: number): OutboxRow | undefined {
  return db.prepare<[number], OutboxRow>('SELECT * FROM outbox WHERE id = ?').get(id)
}

export function findOutboxItemForDraft(draftPid: number): OutboxRow | undefined {
  return db.prepare<[number], OutboxRow>('SELECT * FROM outbox WHERE draft_pid = ? LIMIT 1').get(draftPid)
}

/** Over a slow line, whatever goes up meanwhile holds it up. */
export function isMailLeaving(accountId: number): boolean {
  const sql = "SELECT 1 FROM outbox WHERE mail_account_id = ? AND status = 'sending' LIMIT 1"
  return db.prepare<[number]>(sql).get(accountId) !== undefined
}

/** Should the mail leave after all, this draft goes with it. */
export function tieToDraft(id: number, draftPid: number): void {
  db.prepare('UPDATE outbox SET draft_pid = @draftPid WHERE id = @id').run({ id, draftPid })
}

/** Its next attempt, or the next start, looks for it under the Message-ID that the server gave it. */
export function noteGivenId(accountId: number, messageId: string, givenId: string): void {
  db.prepare(
    'UPDATE outbox SET message_id = @givenId WHERE mail_account_id = @accountId AND message_id = @messageId',
  ).run({ accountId, messageId, givenId })
}

/** The server may have the mail, but not for those whom it `refused`. Whoever tries it next has to look first. */
export function noteUnheard(id: number, refused: readonly RejectedRecipient[]): void {
  const sql = 'UPDATE outbox SET refused_json = @refused, is_confirmed = 0 WHERE id = @id'
  commitDurably(() => db.prepare(sql).run({ id, refused: JSON.stringify(refused) }))
}

/** The outbox says why the mail waits, so its next attempt, which is the user's, asks no more. */
export function noteUserIsTold(id: number): void {
  db.prepare('UPDATE outbox SET is_confirmed = 1 WHERE id = ?').run(id)
}

/** The user deletes these drafts for good, and may not mean their mails. */
export function holdMailsOf(draftPids: readonly number[]): void {
  const { pending, failed } = getOutboxCounts()
  if (pending + failed === 0) return
  const values = { pids: JSON.stringify(draftPids), error: t('outboxPanel.error.draftDeleted') }
  if (commitDurably(() => db.prepare(HOLD_MAILS_OF).run(values).changes) > 0) broadcastOutboxStatus()
}

/** The mail's draft stays. */
export function removeFromOutbox(id: number): void {
  deleteOutboxRowKeepAttachments(id)
  removeOutboxFiles(id)
}

/** The user gives the mail up. An answer to an invitation counts as never given. */
export function discardOutboxItem({ id, rsvp_event_id }: Pick<OutboxRow, 'id' | 'rsvp_event_id'>): void {
  deleteOutboxRowKeepAttachments(id)
  if (!isNamedByDraft(id)) removeOutboxFiles(id)
  if (!rsvp_event_id) return
  guarded('[Outbox] could not take the answer out of the history:', () => deleteEvent(rsvp_event_id))
  broadcast('refresh-all-mail-data-from-db')
}

export function deleteOutboxRowKeepAttachments(id: number): void {
  commitDurably(() => db.prepare('DELETE FROM outbox WHERE id = ?').run(id))
  removeUnusedTexts()
  passphrases.delete(id)
  broadcastOutboxStatus()
}

/**
 * For a row whose mail is out, or is back in its window. Never throws: a change that fails is remembered, and
 * `settleOwedRows` comes back to it.
 */
export function settleRow(id: number, change = () => removeFromOutbox(id)): void {
  try {
    change()
    owedChanges.delete(id)
  } catch (error) {
    owedChanges.set(id, change)
    console.error(`[Outbox] The attempt for item ${id} is over, but its row could not be changed:`, error)
  }
}

export function settleOwedRows(): void {
  for (const [id, change] of [...owedChanges]) settleRow(id, change)
}

/** True for a row that says "sending" although no attempt was cut off. */
export function isSendSettledElsewhere(id: number): boolean {
  return owedChanges.has(id) || sendsUnderWay.has(id)
}

/** Nobody else takes the row for an interrupted one while `send` runs, and the quit waits for it. */
export async function holdWhileSending<T>(id: number, send: Promise<T>): Promise<T> {
  sendsUnderWay.set(id, send)
  try {
    return await send
  } finally {
    sendsUnderWay.delete(id)
  }
}

export async function heldSendsEnded(): Promise<void> {
  await Promise.allSettled(sendsUnderWay.values())
}

/**
 * The user wants an item to leave that failed, that waits for a sign-in, or that may have left already: it gets all its
 * attempts back.
 */
export function resetOutboxItem(id: number): void {
  db.prepare(RETRY).run(id)
  broadcastOutboxStatus()
}

/** False when the loop has the mail, or when it is gone. */
export function markOutboxRowEditing(id: number): boolean {
  return moveStatus(
    "UPDATE outbox SET status = 'editing' WHERE id = ? AND status IN ('pending', 'failed')",
    id,
  )
}

export function holdReopenedOutboxItem(id: number): void {
  reopenedItems.add(id)
}

/** A window that never got the mail leaves it in the outbox, where it waits for the user. */
export function releaseReopenedOutboxItem(id: number, handedOver: boolean): void {
  reopenedItems.delete(id)
  if (handedOver) {
    if (!isNamedByDraft(id)) removeOutboxFiles(id)
  } else moveStatus("UPDATE outbox SET status = 'failed' WHERE id = ? AND status = 'editing'", id)
}

function moveStatus(sql: string, id: number): boolean {
  const changed = commitDurably(() => db.prepare(sql).run(id).changes > 0)
  if (changed) broadcastOutboxStatus()
  return changed
}

/** Returns how many folders went. */
export function cleanupOrphanedOutboxAttachments(): number {
  removeUnusedTexts()
  const isInUse = (id: number) =>
    reopenedItems.has(id) || getOutboxItemForEdit(id) !== undefined || isNamedByDraft(id)
  return cleanUpOrphans('Outbox', outboxAttachmentsRoot(), isInUse)
}
