/*
 * Brings a mail back into a Gmail folder by moving the copy that its trash still holds. Two proofs
 * are needed first: the database must tell of a move from this account to another, and a mail in
 * the trash must share both the Message-ID and the digest of its beginning. Without them the
 * result is undefined. Once the move has been tried, the result keeps a mail that landed apart
 * from one whose fate a broken connection leaves open.
 */
import { isImapConnectionClosed } from '#main/connections/imapErrors.ts'
import { moveMessages } from '#main/connections/imapStoreOps.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { fingerprintOfEnvelope } from '#main/identity/envelopeFingerprint.ts'
import { noteAppendedMail } from '#main/identity/knownMails.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import type { AppendResult, AppendTarget, MailToAppend } from './checkedAppend.ts'
import { readMessageStarts, startOf } from './messageStarts.ts'

/**
 * A move within the account does not count, nor does an event without a to_account, since
 * comparing with NULL is never true. The unary plus keeps SQLite from using an index on event_type
 * for this lookup.
 */
const HAS_LEFT = `
  SELECT 1 FROM thread_events
  WHERE mail_pid = ? AND +event_type = 'moved' AND data ->> 'from_account' = ? AND data ->> 'to_account' <> ?`

/**
 * What moves off Gmail goes to its trash, and what comes back may still be there: taken out, it has its labels again, and does
 * not use up room twice. Undefined when the mail has to be appended.
 */
export async function takeOutOfTrash(
  target: AppendTarget,
  pid: number,
  { envelope, source, flags, internalDate: receivedAt }: MailToAppend,
): Promise<AppendResult | undefined> {
  const { accountId, path } = target
  const trash = isGmailAccount(accountId) ? findBySpecialUse(accountId, 'trash')?.path : undefined
  const { messageId } = fingerprintOfEnvelope(envelope)
  if (!trash || trash === path || !messageId) return undefined
  if (!prepared(db, HAS_LEFT).get(pid, accountId, accountId)) return undefined
  if (isImapConnectionClosed(target.client()) && !(await target.reconnect())) return undefined
  // Asked for again only here, as a reconnect may have put another client in place of the closed
  // one.
  const client = target.client()
  try {
    return await target.lock(client, trash, async () => {
      const found = await client.search({ header: { 'message-id': `<${messageId}>` } }, { uid: true })
      const starts = await readMessageStarts(client, found || [])
      // A header search also finds ids that merely contain this one, so the digest decides. A mail
      // whose source the server withholds has undefined here and never matches.
      const uid = starts.keys().find(uid => starts.get(uid) === startOf(source))
      if (!uid) return undefined
      noteAppendedMail(accountId, { messageId, size: source.length, receivedAt })
      // It may have been read or flagged since.
      await client.messageFlagsSet(String(uid), flags, { uid: true })
      const answer = await moveMessages(client, [uid], path)
      if (!answer) return undefined
      const newUid = answer.uidMap?.get(uid)
      // Without a uid in the answer the mail has still been moved, and appending it then would
      // make a second copy.
      return newUid
        ? { state: 'landed', uid: newUid, uidValidity: uidValidityOf(answer.uidValidity) }
        : { state: 'landed-unlocated' }
    })
  } catch (error) {
    console.warn('[append] could not take a returning mail out of the trash:', error)
    // It may be back already.
    return isNetworkError(error) || isImapConnectionClosed(client) ? { state: 'unknown', error } : undefined
  }
}
