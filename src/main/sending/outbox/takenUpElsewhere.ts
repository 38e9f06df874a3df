import { isDeepStrictEqual } from 'node:util'
import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { type DraftRevision, isBehindQueuedMove, revisionOfDraft } from '#main/compose/drafts/draftRows.ts'
import { withDraftClient } from '#main/compose/upload/draftConnection.ts'
import { DRAFT_MARK_FIELD, draftMark } from '#main/compose/upload/draftMessage.ts'
import { asNumberedNow, hasCopy, isCopyOf, markInHeader } from '#main/compose/upload/draftRevisions.ts'
import { markOfSentMail } from '#main/compose/upload/sentDrafts.ts'
import { appendStateOf } from '#main/compose/upload/uploadState.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import { findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { folderSyncedRecently } from '#main/sync/FolderSyncStamps.ts'
import type { OutboxRow } from './OutboxDAO.ts'

/**
 * While a mail waits, or its window stands open, its draft lies on the server, and the user may send or change it on
 * another device. The mail here would then be a second one, or an older text.
 */

/** A mail that leaves sooner asks only if nothing was heard of its draft for a while, and never while the app quits. */
const NEW_MS = 60_000
/** Most people look over what they have written for less, and need not wait: the question takes as long as sending. */
const HEARD_MS = 5 * 60_000
const PATIENCE_MS = 15_000
/** For a mail that the user has just sent. */
const SHORT_PATIENCE_MS = 3_000
const DAY_MS = 24 * 60 * 60_000
/** A draft's window may stand open for days, also behind a closed lid. */
const LONGEST_OPEN_MS = 30 * DAY_MS
const NEWEST_MAILS = 200

type Reason = 'draftDeleted' | 'changedElsewhere'

/** Why the mail is to wait for the user, as the name of a text; null when it may leave. */
export async function reasonToAsk(row: OutboxRow): Promise<Reason | null> {
  const { draft_pid: pid } = row
  if (!pid || row.is_confirmed || row.named_json) return null
  const draft = revisionOfDraft(pid)
  if (draft?.role === 'trash') return 'draftDeleted'
  return whatBecameElsewhere(row, pid, draft)
}

/** Null, too, when the servers do not tell: the user has pressed "Send". */
async function whatBecameElsewhere(
  row: OutboxRow,
  pid: number,
  draft: DraftRevision | undefined,
): Promise<Reason | null> {
  // The server never had it.
  if (draft?.uid === 0) return null
  const isFresh = draft !== undefined && wasHeardOf(pid, draft)
  const isNew = wallAgeMs(row.created_at) < NEW_MS
  if (isNew && (isFresh || isLeaving())) return null
  const since = row.created_at - (isFresh ? HEARD_MS : LONGEST_OPEN_MS)
  const accountId = draft?.accountId ?? row.mail_account_id
  const hasLeft = async (client: ImapFlow) =>
    !draft || !((await isStillThere(client, draft)) || wasChangedHere(pid, draft))
  if (!(await ask(accountId, hasLeft, isNew ? SHORT_PATIENCE_MS : PATIENCE_MS))) return null

  const draftId = plainMessageId(draft?.identity ?? '')
  const wentOnIn = (id: number) => async (client: ImapFlow) => {
    // The user may have chosen another sender there. In that one's account only the mark tells.
    const cameOfIt = id === accountId ? cameOfDraft : hasSameMark
    for (const role of ['sent', 'drafts']) {
      const folder = findBySpecialUse(id, role)
      const mails = folder ? await newestMails(client, folder.path, since) : []
      if (mails.some(mail => isCopyOf(draftId, mail) || (isNewer(mail, since) && cameOfIt(mail, row))))
        return true
    }
    return false
  }
  const accounts = findAll().filter(account => account.account_type !== 'local')
  if ((await Promise.all(accounts.map(({ id }) => ask(id, wentOnIn(id))))).includes(true))
    return 'changedElsewhere'

  const trash = findBySpecialUse(accountId, 'trash')
  const isInTrash = async (client: ImapFlow) =>
    trash !== undefined &&
    (await newestMails(client, trash.path, since)).some(mail => isCopyOf(draftId, mail))
  return (await ask(accountId, isInTrash)) ? 'draftDeleted' : null
}

/** The draft was on the server a short while ago. */
function wasHeardOf(pid: number, { accountId, mailboxPath }: DraftRevision): boolean {
  const isUp = wallAgeMs(appendStateOf(pid).lastTakenAt) < HEARD_MS
  return isUp || folderSyncedRecently(formatMailboxId(mailboxPath, accountId), HEARD_MS)
}

function ask(
  accountId: number,
  look: (client: ImapFlow) => Promise<boolean>,
  patienceMs = PATIENCE_MS,
): Promise<boolean> {
  return guarded(
    '[Outbox] could not look for what has become of the draft on other devices:',
    async () => (await withTimeout(withDraftClient(accountId, look), patienceMs, () => false)) === true,
    false,
  )
}

async function isStillThere(client: ImapFlow, draft: DraftRevision): Promise<boolean> {
  const copy = await asNumberedNow(client, draft)
  return copy.uid > 0 && (await hasCopy(client, copy))
}

/** The copy is gone because this device has uploaded a newer one meanwhile, or is still to move it. */
function wasChangedHere(pid: number, draft: DraftRevision): boolean {
  const now = revisionOfDraft(pid)
  return now !== undefined && (!isDeepStrictEqual(now, draft) || isBehindQueuedMove(pid))
}

async function newestMails(client: ImapFlow, path: string, since: number): Promise<FetchMessageObject[]> {
  await client.mailboxOpen(path, { readOnly: true })
  // The server compares days, in a time zone of its own.
  const query = { since: new Date(since - DAY_MS), deleted: false }
  const uids = (await client.search(query, { uid: true })) || []
  if (uids.length === 0) return []
  const items = { envelope: true, internalDate: true, headers: [DRAFT_MARK_FIELD] }
  return client.fetchAll(uids.slice(-NEWEST_MAILS), items, { uid: true })
}

const isNewer = ({ internalDate }: FetchMessageObject, since: number) =>
  Number(new Date(internalDate ?? 0)) >= since

const markOf = (mail: FetchMessageObject) => markInHeader(mail) || markOfSentMail(mail.envelope?.messageId)

/** The user may have corrected the recipient and the subject there. */
function hasSameMark(mail: FetchMessageObject, row: OutboxRow): boolean {
  const own = markOfSentMail(row.message_id)
  return own !== undefined && markOf(mail) === own
}

function cameOfDraft(mail: FetchMessageObject, row: OutboxRow): boolean {
  if (hasSameMark(mail, row)) return true
  const marked = markInHeader(mail)
  // Where the server writes Message-IDs of its own, each device marks the same draft differently.
  const isTelling = !marked || marked === draftMark(plainMessageId(mail.envelope?.messageId ?? ''))
  // The user has written more than one like it, with this app.
  const isAnother = markOfSentMail(row.message_id) && markOf(mail) && isTelling
  return !isAnother && saysTheSame(mail, row)
}

/** Other programs give a mail a Message-ID of its own, and some forget what it answers. */
function saysTheSame({ envelope }: FetchMessageObject, row: OutboxRow): boolean {
  const answered = plainMessageId(row.in_reply_to ?? '')
  if (answered && plainMessageId(envelope?.inReplyTo ?? '') === answered) return true
  const recipients = [...(envelope?.to ?? []), ...(envelope?.cc ?? []), ...(envelope?.bcc ?? [])]
  const own = [...row.to_addresses, ...(row.cc_addresses ?? []), ...(row.bcc_addresses ?? [])]
  return (
    (envelope?.subject ?? '') === (row.subject ?? '') &&
    recipients.some(({ address }) => own.some(one => one.toLowerCase() === address?.toLowerCase()))
  )
}
