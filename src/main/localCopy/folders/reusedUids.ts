import type { ImapFlow, MailboxObject } from 'imapflow'
import { accountOfClient } from '#main/connections/AccountConnectionRevision.ts'
import { isPassingRefusal } from '#main/connections/imapErrors.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { TRAIT_COLUMNS, type TraitRow, traitsOf } from '#main/identity/compareMails.ts'
import { isFallbackMessageId } from '#main/identity/storedId.ts'
import { queuedMovePidsForSync } from '../queue/PendingMoveActions.ts'
import { readMailboxState } from './MailboxState.ts'
import { assertUidGeneration, UidGenerationChangedError, uidValidityOf } from './UidGenerationGuard.ts'

// A provider that restores a mailbox from its backup gives UIDs to new mail that other mails had meanwhile, and often
// keeps the UIDVALIDITY. Their rows would then stand for the wrong mails.

interface KnownMail extends TraitRow {
  uid: number
}

/** What only the batch sync has seen: a live connection may have stored mail since the restore. */
const NEWEST = `
  SELECT ${TRAIT_COLUMNS} FROM mails AS m
  WHERE m.mailbox_id = @mailboxId AND m.uid > 0 AND m.uid < @uidNext AND m.uid <= ifnull(
    (SELECT nullif(last_metadata_uid, 0) FROM mailbox_state WHERE id = @mailboxId), ${Number.MAX_SAFE_INTEGER})
    AND m.id IS NOT NULL AND m.pid NOT IN (SELECT value FROM json_each(@moving))
  ORDER BY m.uid DESC LIMIT 1`

/**
 * To be read before the folder is selected, or below the `uidNext` of that, so that the server must know the UID. A draft that
 * this device has uploaded has no `id` and proves nothing: some servers write a Message-ID of their own into it, and its
 * row has the time at which the user wrote.
 */
export function newestKnownMail(mailboxId: string, uidNext = Number.MAX_SAFE_INTEGER): KnownMail | undefined {
  const moving = JSON.stringify([...queuedMovePidsForSync(db)])
  return prepared<KnownMail>(db, NEWEST).get({ mailboxId, uidNext, moving })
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

/** By folder, up to which UID the mails that are leaving it were found in their places. A restore ends all connections. */
const checkedFolders = new WeakMap<ImapFlow, Map<string, number>>()

/**
 * Throws when a command for a known UID would meet another mail, as between a restore and the next sync. To be called in the
 * folder's lock. The server is asked only if the folder is not as the last sync left it, once for each connection; and about
 * `leaving` mails, which have no row in the folder that a sync could have put right.
 */
export async function assertUidsNotReused(
  client: ImapFlow,
  path: string,
  leaving: readonly { uid: number; mailPid?: number }[] = [],
): Promise<void> {
  const accountId = accountOfClient(client)
  const selected = client.mailbox
  if (!accountId || !selected) return
  const mailboxId = formatMailboxId(path, accountId)
  const uidValidity = uidValidityOf(selected.uidValidity)
  const assertInPlace = async (known: KnownMail | undefined) => {
    if (!known) return
    // Another device may have deleted the folder and made a new one, which some servers damage when asked about the old.
    const current = path.toUpperCase() === 'INBOX' ? selected : await client.mailboxOpen(path)
    assertUidGeneration(client, path, [{ uid: known.uid, uidValidity }])
    if (await reusesUids(client, current, known))
      throw new UidGenerationChangedError(path, uidValidity, uidValidity)
  }

  const checked = checkedFolders.get(client) ?? new Map<string, number>()
  checkedFolders.set(client, checked)
  if (!checked.has(mailboxId) && !isAsLastSynced(selected, mailboxId))
    await assertInPlace(newestKnownMail(mailboxId, selected.uidNext))
  const above = checked.get(mailboxId) ?? 0
  const newest = leaving.length > 0 ? newestLeavingMail(mailboxId, selected, leaving, above) : undefined
  await assertInPlace(newest)
  checked.set(mailboxId, newest?.uid ?? above)
}

/** A restored folder has seen fewer mails or fewer changes, or has new mail that nobody here knows. */
function isAsLastSynced({ uidNext, highestModseq }: MailboxObject, mailboxId: string): boolean {
  const state = readMailboxState(mailboxId)
  const modseq = BigInt(state?.highest_modseq ?? 0)
  return !state || (uidNext - 1 === state.last_uid && (highestModseq ?? modseq) >= modseq)
}

/** Their rows are ahead in the target of a move, or deleted. */
const NEWEST_LEAVING = `
  WITH leaving AS (
    SELECT value ->> 'mailPid' AS pid, value ->> 'uid' AS uid FROM json_each(@leaving)
    WHERE value ->> 'uid' > @above AND value ->> 'uid' < @uidNext)
  SELECT leaving.uid, @uidValidity AS uid_validity, m.message_id, m.date
  FROM leaving CROSS JOIN mails AS m ON m.pid = leaving.pid WHERE m.mailbox_id <> @mailboxId AND m.id IS NOT NULL
  UNION ALL
  SELECT leaving.uid, @uidValidity, k.message_id, k.received_at * 1000
  FROM leaving CROSS JOIN known_mails AS k ON k.pid = leaving.pid WHERE k.message_id <> '' AND NOT EXISTS (
    SELECT 1 FROM mailboxes WHERE id = @mailboxId AND special_use IN ('drafts', 'sent'))
  ORDER BY 1 DESC LIMIT 1`

function newestLeavingMail(
  mailboxId: string,
  { uidNext, uidValidity }: MailboxObject,
  leaving: readonly object[],
  above: number,
): KnownMail | undefined {
  return prepared<KnownMail>(db, NEWEST_LEAVING).get({
    leaving: JSON.stringify(leaving, ['uid', 'mailPid']),
    mailboxId,
    uidValidity: uidValidityOf(uidValidity),
    uidNext,
    above,
  })
}
