import type { ImapFlow, MailboxObject } from 'imapflow'
import { isPassingRefusal } from '#main/connections/imapErrors.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { TRAIT_COLUMNS, type TraitRow, traitsOf } from '#main/identity/compareMails.ts'
import { isFallbackMessageId } from '#main/identity/storedId.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { queuedMovePidsForSync } from '#main/localCopy/queue/PendingMoveActions.ts'

// A provider that restores a mailbox from its backup gives UIDs to new mail that other mails had meanwhile, and often
// keeps the UIDVALIDITY. Their rows would then stand for the wrong mails.

interface KnownMail extends TraitRow {
  pid: number
  uid: number
  /** None for what this device has uploaded. */
  id: string | null
}

/** What only the batch sync has seen: a live connection may have stored mail since the restore. */
const NEWEST = `
  SELECT ${TRAIT_COLUMNS}, m.pid, m.id FROM mails AS m
  WHERE m.mailbox_id = @mailboxId AND m.uid > 0 AND m.uid <= ifnull(
    (SELECT nullif(last_metadata_uid, 0) FROM mailbox_state WHERE id = @mailboxId), ${Number.MAX_SAFE_INTEGER})
  ORDER BY m.uid DESC LIMIT 1`

/**
 * To be read before the folder is selected, so that the server must know the UID. A draft that this device has uploaded
 * proves nothing: some servers write a Message-ID of their own into it, and its row has the time at which the user wrote.
 */
export function newestKnownMail(mailboxId: string): KnownMail | undefined {
  const mail = prepared<KnownMail>(db, NEWEST).get({ mailboxId })
  return mail?.id && !queuedMovePidsForSync(db).has(mail.pid) ? mail : undefined
}

/**
 * Whether the UIDs that are known name other mails now, although the selected folder has its old UIDVALIDITY. Throws
 * when the server can't say yet: after this pass newer mail would be the known one, and the question never come again.
 */
export async function reusesUids(
  client: ImapFlow,
  { exists, uidNext, uidValidity }: MailboxObject,
  known: KnownMail | undefined,
): Promise<boolean> {
  if (!known || exists === 0 || known.uid_validity !== uidValidityOf(uidValidity)) return false
  const items = { uid: true, envelope: true, internalDate: true }
  const mail = await client.fetchOne(String(known.uid), items, { uid: true }).catch(error => {
    if (isPassingRefusal(error)) throw error
    return null
  })
  // A mail that the server can never read proves nothing.
  if (mail === null) return false
  // The UIDNEXT of some servers is nonsense.
  if (!mail) return uidNext > exists && uidNext <= known.uid
  // Some servers write a Message-ID of their own into what they store.
  const [there, here] = [traitsOf(mail), traitsOf(known)]
  const areNamed = ![there, here].some(({ messageId }) => isFallbackMessageId(messageId))
  return areNamed && there.messageId !== here.messageId && there.receivedAt !== here.receivedAt
}
