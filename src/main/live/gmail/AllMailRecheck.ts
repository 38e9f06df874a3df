import type { ImapFlow, SearchObject } from 'imapflow'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import {
  claimDueForAccount,
  forgetHeldBack,
  HELD_BACK_RETRY_MS,
  requestRefetch,
} from '#main/tags/keywords/HeldBackTagChanges.ts'
import { applyAllMailMessage } from './labelReconcile.ts'

const MAX_NOTES = 50

/**
 * Looks again at the mails whose labels were left alone because the app's own change was under way.
 * All Mail is selected, where one search finds any message. A failure ends none of the notes.
 */
export async function recheckHeldBackInAllMail(client: ImapFlow, accountId: number): Promise<void> {
  const notes = claimDueForAccount(accountId, MAX_NOTES)
  const pidByUid = new Map<number, number>()
  const gone: number[] = []
  try {
    for (const { pid } of notes) {
      const uid = await findInAllMail(client, pid)
      if (uid) pidByUid.set(uid, pid)
      else gone.push(pid)
    }
    if (pidByUid.size > 0) {
      const askedAt = performance.now()
      const messages = await client.fetchAll(
        [...pidByUid.keys()],
        { uid: true, flags: true, labels: true },
        { uid: true },
      )
      if (isImapConnectionGone(client)) throw imapConnectionGoneError()
      for (const message of messages) {
        const pid = pidByUid.get(message.uid)
        if (pid) await applyAllMailMessage(pid, message, askedAt)
      }
    }
  } catch (error) {
    for (const note of notes.filter(({ pid }) => !gone.includes(pid))) {
      requestRefetch(note.pid, note, HELD_BACK_RETRY_MS)
    }
    throw error
  }
  forgetHeldBack(gone)
}

/** Nothing for a row that is gone, and for a message in Trash or Spam. */
async function findInAllMail(client: ImapFlow, pid: number): Promise<number | undefined> {
  const row = db
    .prepare<[number], { server_id: string | null; message_id: string | null }>(
      'SELECT server_id, message_id FROM mails WHERE pid = ?',
    )
    .get(pid)
  if (!row?.server_id && !row?.message_id) return undefined
  // Another mail may have its Message-ID.
  const search: SearchObject = row.server_id
    ? { emailId: row.server_id }
    : { header: { 'Message-ID': plainMessageId(row.message_id!) } }
  const uids = await client.search(search, { uid: true })
  if (isImapConnectionGone(client)) throw imapConnectionGoneError()
  return uids && uids.length > 0 ? Math.max(...uids) : undefined
}
