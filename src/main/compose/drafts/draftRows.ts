import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { flagBitKeywordsOf, flagColorFromFlags } from '#main/foundation/flags/flagColors.ts'
import { isDraftsSpecialUse, normalizeFlagsToJson } from '#main/foundation/flags/flagLists.ts'
import { plainMessageId, withDupUidSuffix } from '#main/identity/storedId.ts'
import { ensureRoleFolder } from '#main/localCopy/folders/expectedFolder.ts'
import { refreshMailboxCountersBackground } from '#main/localCopy/folders/mailboxCounters.ts'
import { deleteMailsByPids, updateMailByPidInDB } from '#main/localCopy/mails/MailWriteDAO.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { settleAccountChange } from '#main/threads/ThreadAccountChange.ts'
import { newDraftMessageId, releaseDraftsOnlyHere } from '../upload/draftsOnlyHere.ts'

export interface DraftFolder {
  accountId: number
  mailboxPath: string
}

/** A copy of a draft on a server. The UID is 0 for a draft that has none, the UIDVALIDITY when it is unknown. */
export interface DraftRevision extends DraftFolder {
  uid: number
  uidValidity: number
  /** The Message-ID. */
  identity: string | null
  size: number
}

const REVISION = `
  SELECT m.mail_account_id AS accountId, COALESCE(mb.path, '') AS mailboxPath, MAX(COALESCE(m.uid, 0), 0) AS uid,
    COALESCE(m.uid_validity, 0) AS uidValidity, m.message_id AS identity, COALESCE(m.size, 0) AS size, mb.special_use AS role
  FROM mails m LEFT JOIN mailboxes mb ON mb.id = m.mailbox_id WHERE m.pid = ?`

/** The copy that the draft's row names, with the role of its folder; nothing when the row is gone. */
export function revisionOfDraft(pid: number): (DraftRevision & { role: string | null }) | undefined {
  return db.prepare<[number], DraftRevision & { role: string | null }>(REVISION).get(pid)
}

export function subjectOfDraft(pid: number): string | undefined {
  const row = db
    .prepare<[number], { subject: string | null }>('SELECT subject FROM mails WHERE pid = ?')
    .get(pid)
  return row?.subject ?? undefined
}

export function draftRowExists(pid: number): boolean {
  return revisionOfDraft(pid) !== undefined
}

/** False for one that the user has filed elsewhere, such as in the trash. */
export function liesInDrafts(pid: number): boolean {
  return isDraftsSpecialUse(revisionOfDraft(pid)?.role)
}

export function ensureLocalDraftsMailbox(accountId: number): (DraftFolder & { mailboxId: string }) | null {
  const row = ensureRoleFolder(accountId, 'drafts')
  return row ? { accountId, mailboxPath: row.path, mailboxId: row.id } : null
}

/**
 * Moves the row to a Drafts folder, mostly of another account, where it has no server copy. An earlier copy that shows
 * there, as when both accounts have one mailbox, keeps the Message-ID.
 */
export function moveDraftRow(
  pid: number,
  { accountId, mailboxId }: { accountId: number; mailboxId: string },
): void {
  const isTaken = db.prepare(
    'SELECT 1 FROM mails WHERE mailbox_id = ? AND message_id = (SELECT message_id FROM mails WHERE pid = ?) AND pid <> ?',
  )
  const messageId = isTaken.get(mailboxId, pid, pid) ? newDraftMessageId() : null
  db.prepare(`
    UPDATE mails SET uid = NULL, uid_validity = NULL, mailbox_id = @mailboxId, mail_account_id = @accountId,
      message_id = ifnull(@messageId, message_id)
    WHERE pid = @pid`).run({ pid, mailboxId, accountId, messageId })
}

interface CopyOnServer {
  uid: number
  uidValidity: number
  size: number
  /** As they were sent. */
  flags: readonly string[]
}

/**
 * Gives the draft's row the identity of its new copy, and never its content: the row may have been saved again meanwhile.
 * For the caller's transaction.
 */
export function tieToCopy(
  { pid, messageId }: { pid: number; messageId: string },
  { accountId, mailboxId }: { accountId: number; mailboxId: string },
  { uid, uidValidity, size, flags }: CopyOnServer,
): void {
  dropRowsOfCopy(mailboxId, uid, pid)
  updateMailByPidInDB(pid, {
    ...{ id: null, server_id: null, server_id_kind: null },
    ...{ uid, uid_validity: uidValidity || null, size },
    flags: normalizeFlagsToJson(flags),
    flag_color: flagColorFromFlags(flags),
    message_id: storedIdFor(pid, messageId, mailboxId, uid),
    mailbox_id: mailboxId,
    mail_account_id: accountId,
  })
  // Parts of an older copy, as a restored backup knows them.
  db.prepare('DELETE FROM attachments WHERE mail_pid = ? AND draft_local = 0').run(pid)
}

/** Another device may have continued the draft at the same time: both texts stay, each in a row of its own. */
function storedIdFor(pid: number, messageId: string, mailboxId: string, uid: number): string {
  const rows = db
    .prepare<[string, number, string], { pid: number; id: string | null }>(
      'SELECT pid, message_id AS id FROM mails WHERE mailbox_id = ? AND (pid = ? OR message_id = ?)',
    )
    .all(mailboxId, pid, messageId)
  const own = rows.find(row => row.pid === pid)?.id
  if (own && plainMessageId(own) === messageId) return own
  return rows.some(row => row.id === messageId) ? withDupUidSuffix(messageId, uid) : messageId
}

/** The flags of its mark, which the next copy must have too. */
export function starOfDraft(pid: number): string[] {
  const color = db.prepare('SELECT flag_color FROM mails WHERE pid = ?').pluck().get(pid)
  return color ? ['\\Flagged', ...flagBitKeywordsOf(color)] : []
}

/** The sync may have stored a copy that this device has uploaded before the draft's own row could name it. */
export function dropRowsOfCopy(mailboxId: string, uid: number, ownPid = 0): void {
  const onUid = db
    .prepare<object, { pid: number }>(
      'SELECT pid FROM mails WHERE mailbox_id = @mailboxId AND uid = @uid AND pid <> @ownPid',
    )
    .all({ mailboxId, uid, ownPid })
    .map(({ pid }) => pid)
  // Behind a queued move, the uid of another mail's row belongs to the folder that it left.
  const moving = pidsWithUnfinishedMoves(db, onUid)
  const rows = onUid.filter(pid => !moving.has(pid))
  // The user may have gone on writing in such a row.
  const released = releaseDraftsOnlyHere(
    mailboxId,
    rows.map(pid => ({ pid, uid })),
  )
  deleteMailsByPids(rows.filter(pid => !released.includes(pid)))
}

/** Takes the draft out of the conversations of the account that it left. A row without a UID waits for the next thread build. */
export function settleDraftAccountChange(pid: number, { thread }: { thread: boolean }): void {
  void guarded(`[MailDraft] could not settle the threads of the draft that changed account: ${pid}`, () =>
    settleAccountChange([pid], { thread }),
  )
}

/** Such a move still needs the UID that the row has. A failed lookup counts as yes. */
export function isBehindQueuedMove(pid: number): boolean {
  return guarded(
    '[MailDraft] could not look for queued moves:',
    () => pidsWithUnfinishedMoves(db, [pid]).has(pid),
    true,
  )
}

/** Tells the pages that the drafts have changed, and recounts the folders that gained or lost one. */
export function refreshDraftLists(...folders: DraftFolder[]): void {
  broadcast('refresh-all-mail-data-from-db')
  for (const { accountId, mailboxPath } of folders)
    if (mailboxPath) refreshMailboxCountersBackground(accountId, [mailboxPath])
}
