/*
 * Finds emoji reactions among newly synced mails, marks their rows and enters them in the timeline
 * of the conversation they answer. Candidates wait in memory per account until the account's pass
 * takes the whole list, groups it by folder and fetches each source under that folder's mailbox
 * lock. A source that proves to be a reaction gets its columns written and then its timeline
 * event. Counters and windows are refreshed once at the end, and only when a row was changed.
 */
import type { ImapFlow } from 'imapflow'
import { db } from '#main/database/sqliteDatabase.ts'
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import {
  emitMailboxCounterUpdates,
  recalculateMailboxCountersFromDB,
} from '#main/localCopy/folders/mailboxCounters.ts'
import { updateMailByPidInDB } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import { rowsOnUids } from '#main/localCopy/mails/rowLookups.ts'
import { detectReaction } from '#main/mime/parser/ReactionParser.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { createEvent } from '#main/threads/ThreadEventDAO.ts'
import { reactionColumns } from '../mailColumns.ts'

// A reaction can be told only from its source. The sync notes the few mails whose structure looks like one and
// fetches their sources when the account's folders are done. Those that a restart makes it forget show when their bodies
// are fetched.

interface ReactionCandidate {
  mailboxId: string
  mailboxPath: string
  uid: number
  inReplyTo: string
}

interface ReactionRow {
  thread_id: string | null
  mail_from: unknown
  date: number | null
}

/**
 * Keyed by account, then by uid and mailbox id: uid 12 in mailbox "a" has the key "12 a". Noting
 * the same mail twice therefore leaves one candidate, the later one.
 */
const candidatesByAccount = new Map<number, Map<string, ReactionCandidate>>()

export function noteReactionCandidate(accountId: number, candidate: ReactionCandidate): void {
  const candidates = candidatesByAccount.get(accountId) ?? new Map<string, ReactionCandidate>()
  candidatesByAccount.set(accountId, candidates.set(`${candidate.uid} ${candidate.mailboxId}`, candidate))
}

/** Enters a reaction in the timeline of the conversation it reacts to, once; nothing while that is unknown. Never throws. */
export function createReactionThreadEvent(pid: number, record: MailRow, accountId: number): void {
  guarded('[Reaction] a reaction is missing in its conversation:', () => enter(pid, record, accountId))
}

/**
 * Does nothing without a pid or an emoji, so a caller may pass the record of a mail that is no
 * reaction.
 */
function enter(pid: number, record: MailRow, accountId: number): void {
  const { reaction_emoji: emoji, reaction_source: source, reaction_parent_message_id: parentId } = record
  if (!pid || !emoji) return
  // The stored event is what makes repeated calls harmless: a second call for the same pid ends
  // here.
  if (db.prepare(`SELECT 1 FROM thread_events WHERE mail_pid = ? AND event_type = 'reaction'`).get(pid))
    return
  const row = db.prepare('SELECT thread_id, mail_from, date FROM mails WHERE pid = ?').get(pid) as
    | ReactionRow
    | undefined
  // The record's own thread wins, then the stored one, and last that of the mail reacted to. If
  // none is known no event is written, so a later call for this mail can still enter it.
  const threadId = record.thread_id || row?.thread_id || threadOfMessage(accountId, parentId)
  if (!row || !threadId) return
  createEvent({
    thread_id: String(threadId),
    mail_pid: pid,
    event_type: 'reaction',
    actor: 'imap_sync',
    occurred_at: row.date ?? Date.now(),
    data: {
      emoji,
      reactor_email: displayedSenderAddress(row.mail_from) ?? '',
      source,
      parent_message_id: parentId,
    },
  })
}

/**
 * Looks only within the same account, and passes over copies of the parent that have no thread
 * yet.
 */
function threadOfMessage(accountId: number, messageId: unknown): string | undefined {
  const parent = db
    .prepare(
      'SELECT thread_id FROM mails WHERE message_id = ? AND mail_account_id = ? AND thread_id IS NOT NULL',
    )
    .get(messageId, accountId)
  return (parent as { thread_id: string } | undefined)?.thread_id
}

/** The caller holds no mailbox lock of the client. Never throws. */
export async function processReactionCandidatesForAccount(
  accountId: number,
  client: ImapFlow,
): Promise<void> {
  const byFolder = Map.groupBy(
    candidatesByAccount.get(accountId)?.values() ?? [],
    ({ mailboxPath }) => mailboxPath,
  )
  // Taken out before the first await: a candidate noted while this pass runs goes into a new map
  // and waits for the next pass.
  candidatesByAccount.delete(accountId)
  const changedFolders = new Set<string>()
  for (const [path, candidates] of byFolder) {
    // A folder that cannot be opened yields no lock and is skipped; the other folders still get
    // their turn.
    const lock = await guarded(`[Reaction] post-sync mailbox open failed for ${maskName(path)}:`, () =>
      client.getMailboxLock(path),
    )
    if (!lock) continue
    for (const candidate of candidates) {
      const logText = `[Reaction] post-sync fetch failed for uid=${candidate.uid}:`
      // Guarded one by one, so a failed fetch neither stops the remaining candidates nor keeps the
      // loop from reaching the release of the lock.
      if (await guarded(logText, () => markIfReaction(accountId, client, candidate)))
        changedFolders.add(candidate.mailboxId)
    }
    lock.release()
  }
  if (changedFolders.size === 0) return
  // Reactions are not counted as mails.
  emitMailboxCounterUpdates(await recalculateMailboxCountersFromDB([...changedFolders]))
  broadcast('refresh-all-mail-data-from-db')
}

/**
 * True only when the row was marked, which is what puts its folder among those to recount.
 */
async function markIfReaction(
  accountId: number,
  client: ImapFlow,
  candidate: ReactionCandidate,
): Promise<boolean> {
  const { mailboxId, uid, inReplyTo } = candidate
  const message = await client.fetchOne(String(uid), { uid: true, source: true }, { uid: true })
  const reaction = message ? detectReaction(message.source ?? '', inReplyTo) : null
  // Looked up after the fetch, because the row may have gone or moved while the server answered.
  const [row] = rowsOnUids(accountId, mailboxId, [uid])
  if (!reaction || !row) return false
  // Falls back to the raw header value when sanitizing leaves nothing of it.
  const columns = reactionColumns(reaction, getSanitizedMessageId(inReplyTo) || inReplyTo)
  updateMailByPidInDB(row.pid, columns)
  createReactionThreadEvent(row.pid, columns, accountId)
  return true
}
