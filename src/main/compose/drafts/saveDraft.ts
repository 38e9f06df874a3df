import { isDeepStrictEqual } from 'node:util'
import { settleNewRows } from '#main/attachments/rows/attachmentRows.ts'
import { fallbackAttachmentName } from '#main/attachments/stores/OutgoingStores.ts'
import { isAccountDeleted } from '#main/connections/SyncState.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { flushLogSoon } from '#main/database/upkeep/walCheckpoints.ts'
import type { AddressEntry } from '#main/foundation/addresses/addressHeaders.ts'
import { guarded } from '#main/foundation/failures.ts'
import { getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import type { MailAccount } from '#main/foundation/records/MailAccount.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import { listByAccount } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { findAccount, findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import { describeLongDraft, draftTextColumns } from '#main/localCopy/mails/longBodies.ts'
import { addMailInDB, updateMailByPidInDB } from '#main/localCopy/mails/MailWriteDAO.ts'
import { DECIDED_LATER } from '#main/mime/InlineAttachmentRule.ts'
import { pgpSignatureColumns } from '#main/openpgp/shared/verdicts.ts'
import { noteDraftDiscarded } from '#main/queue/PendingAppends.ts'
import { finishBeforeExit } from '#main/runtime/exitState.ts'
import { contentProtection } from '#main/sending/protection/confidential.ts'
import type { AppWindow, Page } from '#platform/types.ts'
import type {
  ComposeSnapshot,
  DraftAddress,
  DraftAttachment,
  DraftProtection,
  DraftSavePayload,
  DraftSaveResult,
} from '../channels.ts'
import { forgetDraftDebt } from '../upload/DraftUploadDebt.ts'
import { clearDraftAttachmentMissing } from '../upload/draftMessage.ts'
import { newDraftMessageId } from '../upload/draftsOnlyHere.ts'
import { noteDraftDebtChanged, oweDraft } from '../upload/owedDrafts.ts'
import { draftLostWithItsRow, scheduleDraftAppend } from '../upload/uploadGate.ts'
import { isDraftDeleted } from '../upload/uploadState.ts'
import { claimDraftWindow, draftHeldBy } from '../windows/DraftWindowRegistry.ts'
import {
  cleanupDraftAttachments,
  collectDraftAttachmentAdoptions,
  draftFileSize,
  isStoredDraftAttachment,
  pruneUnreferencedDraftAttachments,
  storeDraftAttachments,
  withFilesForDraft,
} from './DraftAttachmentStore.ts'
import { picturesFrom, splitDraftText, writeDraftPictures } from './draftPictures.ts'
import {
  raiseWindowDraftProtection,
  resolveDraftProtection,
  storedDraftProtection,
  windowDraftProtection,
  writeDraftCryptoChoice,
  writeDraftProtection,
} from './draftProtection.ts'
import {
  ensureLocalDraftsMailbox,
  moveDraftRow,
  refreshDraftLists,
  revisionOfDraft,
  settleDraftAccountChange,
} from './draftRows.ts'

/**
 * A draft's row is what its window last saved; the server's copy follows later. A save is
 * synchronous from its first read to its answer: the end of a session leaves no time to wait,
 * and an upload can rely on a save landing wholly before or after each of its own steps.
 */

const INSERT_OWN_FILE = `
  INSERT INTO attachments (mail_pid, filename, filepath, size, draft_local, is_inline)
  VALUES (@pid, @filename, @filePath, @size, @draft_local, ${DECIDED_LATER})`
const STORED_FILES = `
  SELECT id, filepath AS filePath, filename, size, draft_local FROM attachments WHERE mail_pid = ? ORDER BY id`

/** What was found in the copy of another program or device says nothing of the new text. */
const NOT_CHECKED = {
  ...pgpSignatureColumns(null),
  pgp_status: null,
  smime_status: null,
  smime_signed_by: null,
  smime_signature_valid: null,
  smime_error: null,
  crypto_content_status: null,
}

interface SavedContent {
  files: DraftAttachment[]
  protection: DraftProtection | null
}

/** As the main process handles a draft: with its people in lists, and with the photos that it names. */
export function draftFrom<Draft extends DraftSavePayload>(
  page: Page,
  { people, ...sent }: Draft,
): Omit<Draft, 'people'> {
  const draft = { ...sent, pictures: picturesFrom(page) }
  if (!people) return draft
  const [to, cc, bcc, reply_to] = JSON.parse(people) as DraftAddress[][]
  return { ...draft, to, cc, bcc, reply_to }
}

/** For a window, which may have long files. */
export function saveNewDraft(draft: DraftSavePayload, window: AppWindow | null): Promise<DraftSaveResult> {
  return withFilesForDraft(null, draft.attachments, () => writeNewDraft(draft, window))
}

/** For a window, which may have got long files since its last save. */
export function saveChangedDraft(
  draft: DraftSavePayload & { pid: number },
  window: AppWindow | null,
): Promise<DraftSaveResult> {
  return withFilesForDraft(draft.pid, draft.attachments, () => writeDraftUpdate(draft, window))
}

/** Never throws, and leaves no half-saved draft behind. */
export function writeNewDraft(payload: DraftSavePayload, window: AppWindow | null): DraftSaveResult {
  return guarded('save-draft-mail failed:', () => createDraft(payload, window), failure(null))
}

/** Never throws. */
export function writeDraftUpdate(
  payload: DraftSavePayload & { pid: number },
  window: AppWindow | null,
): DraftSaveResult {
  const pid = positiveInt(payload?.pid)
  if (!pid || isDraftDeleted(pid)) return failure(pid)
  return guarded('update-draft-mail failed:', () => updateDraft(pid, payload, window), failure(pid))
}

/** Saves what a window held when its page or the session ended; true when that is safe now. */
export function saveDraftForSessionEnd(
  window: AppWindow,
  { payload, draftPid, onlyIfLost }: ComposeSnapshot,
): boolean {
  // The answer to a first save may never have reached the page.
  const pid = draftHeldBy(window) ?? draftPid
  if (onlyIfLost) {
    if (!pid || !draftLostWithItsRow(pid)) return true
  } else if (pid) {
    const result = writeDraftUpdate({ ...payload, pid }, window)
    if (!result.gone) return result.ok
  }
  return writeNewDraft(payload, window).ok
}

function createDraft(given: DraftSavePayload, window: AppWindow | null): DraftSaveResult {
  const account = accountForNewDraft(Number(given.mail_account_id))
  const folder = account && ensureLocalDraftsMailbox(account.id)
  if (!account || !folder) return failure(null)
  const payload = { ...given, mail_account_id: account.id }
  const sender = resolveDraftFrom(account, payload.from)
  const protection = protectionOfSave(payload, protectionFound(payload, window), sender)
  const { text, pictures } = splitDraftText(payload)

  let pid = 0
  // The row is never there without its protection and its files, not even after a crash.
  const write = db.transaction((): SavedContent => {
    const row = addMailInDB({
      ...contentColumns(payload, sender),
      ...draftTextColumns(text, { isNew: true }),
      flags: JSON.stringify(['seen', 'draft']),
      message_id: newDraftMessageId(),
      mailbox_id: folder.mailboxId,
      mail_account_id: account.id,
      is_contact_synced: 0,
      size: 0,
      amount_attachments: 0,
    })
    pid = row.pid
    if (!pid) throw new Error('The draft got no row')
    writeDraftPictures(pid, pictures)
    const saved = { files: storeDraftAttachments(pid, payload.attachments), protection }
    writeFilesAndCrypto(pid, payload, saved)
    oweDraft(pid, account.id)
    return saved
  })
  let saved: SavedContent
  try {
    saved = write()
  } catch (error) {
    // The next row gets the same pid.
    forgetDraftDebt(pid)
    cleanupDraftAttachments(pid)
    throw error
  }
  guarded('[MailDraft] could not announce the draft:', () => refreshDraftLists(folder))
  return finishSave(pid, payload, text, saved, window)
}

/** A removal takes the mails last: what is still written for the account goes with it. */
const accountThatStays = (id: number) => (isAccountDeleted(id) ? undefined : findAccount(id))

/** The sender's may have been removed while the window was open; in any other the text is not lost. */
function accountForNewDraft(id: number): MailAccount | undefined {
  return (
    accountThatStays(id) ?? findAll().find(one => one.account_type !== 'local' && !isAccountDeleted(one.id))
  )
}

function updateDraft(pid: number, payload: DraftSavePayload, window: AppWindow | null): DraftSaveResult {
  const before = revisionOfDraft(pid)
  if (!before || !accountThatStays(before.accountId)) return rowIsGone(pid)
  const account = accountThatStays(Number(payload.mail_account_id))
  const sender = account && resolveDraftFrom(account, payload.from)
  const target = account && ensureLocalDraftsMailbox(account.id)
  const stored = storedDraftProtection(pid)
  const saved = {
    files: storeDraftAttachments(pid, payload.attachments),
    protection: protectionOfSave(payload, stored ?? protectionFound(payload, window), sender),
  }
  // A draft with a server copy follows its sender only once the new revision is up there.
  const movesTo = target && target.accountId !== before.accountId && before.uid === 0 ? target : null

  const { text, pictures } = splitDraftText(payload)
  const isWritten = db.transaction(() => {
    const columns = {
      ...contentColumns(payload, sender),
      ...draftTextColumns(text, { isNew: false }),
      ...NOT_CHECKED,
      message_id: before.identity || newDraftMessageId(),
    }
    if (!updateMailByPidInDB(pid, columns)) return false
    writeDraftPictures(pid, pictures)
    writeFilesAndCrypto(pid, payload, saved)
    if (movesTo) {
      // An upload without an answer may have left a copy there, which nobody would delete with the draft.
      noteDraftDiscarded(db, plainMessageId(before.identity ?? ''))
      moveDraftRow(pid, movesTo)
    }
    oweDraft(pid, account?.id ?? 0)
    return true
  })()
  if (!isWritten) return rowIsGone(pid)

  clearDraftAttachmentMissing(pid)
  guarded('[MailDraft] could not tidy up after the save:', () => {
    const files = saved.files.map(({ filePath }) => filePath)
    pruneUnreferencedDraftAttachments(pid, [...files, ...(payload.used_files ?? [])])
    refreshDraftLists(...(movesTo ? [before, movesTo] : []))
    if (movesTo) settleDraftAccountChange(pid, { thread: false })
  })
  // The server may still have it in plain.
  const forceAppend = payload.forceAppend === true || (!stored && saved.protection !== null)
  return finishSave(pid, { ...payload, forceAppend }, text, saved, window)
}

function finishSave(
  pid: number,
  payload: DraftSavePayload,
  text: string,
  { files, protection }: SavedContent,
  window: AppWindow | null,
): DraftSaveResult {
  noteDraftDebtChanged()
  flushLogSoon()
  void finishBeforeExit(describeLongDraft(pid, text).then(isDescribed => isDescribed && refreshDraftLists()))
  // The window gets its answer first.
  setTimeout(() => void scheduleDraftAppend(pid, { force: payload.forceAppend === true }))
  // Refusing the save would leave that window unable to close.
  if (window && !claimDraftWindow(pid, window))
    console.warn('[MailDraft] save from a window that does not hold the draft', pid)
  raiseWindowDraftProtection(window, protection)
  return {
    ok: true,
    pid,
    adopted: collectDraftAttachmentAdoptions(payload.attachments ?? [], files),
    ...(protection && { protection }),
    ...(protection === 'device' && { heldOnDevice: true }),
  }
}

/** Without a sender or a reference the row keeps its own. */
function contentColumns(payload: DraftSavePayload, sender: AddressEntry | undefined) {
  return {
    subject: String(payload.subject ?? ''),
    date: Date.now(),
    mail_to: addressColumn(payload.to),
    mail_cc: addressColumn(payload.cc),
    mail_bcc: addressColumn(payload.bcc),
    mail_replyto: addressColumn(payload.reply_to),
    ...(sender && { mail_from: JSON.stringify([sender]), mail_sender: JSON.stringify([sender]) }),
    ...(payload.in_reply_to && { in_reply_to: getSanitizedMessageId(payload.in_reply_to) }),
    ...(payload.forwarded_of && { forwarded_of: getSanitizedMessageId(payload.forwarded_of) }),
    ...(payload.original_account_id && { original_account_id: positiveInt(payload.original_account_id) }),
    ...(sender &&
      payload.requests_receipt !== undefined && {
        mdn_requested: payload.requests_receipt ? sender.address : null,
      }),
  }
}

function addressColumn(list: DraftAddress[] | undefined): string {
  const entries = (Array.isArray(list) ? list : []).flatMap(entry => {
    if (typeof entry === 'string') return { address: entry }
    return typeof entry?.address === 'string' ? { address: entry.address, name: entry.name ?? '' } : []
  })
  return JSON.stringify(entries)
}

function writeFilesAndCrypto(
  pid: number,
  payload: DraftSavePayload,
  { files, protection }: SavedContent,
): void {
  writeFiles(pid, files)
  writeDraftProtection(pid, protection)
  writeDraftCryptoChoice(pid, payload.draft_crypto_choice)
}

interface FileRow {
  filePath: string
  filename: string
  size: number
  draft_local: number
}

/** Up to the first change files keep their rows: with each one that comes or goes, the database counts all of the draft anew. */
function writeFiles(pid: number, files: DraftAttachment[]): void {
  const stored = prepared(db, STORED_FILES).all(pid) as (FileRow & { id: number })[]
  const sizes = new Map(stored.map(({ filePath, size }) => [filePath, size]))
  // Nobody writes to a file of the draft's store again.
  const sizeOf = (file: string) =>
    (isStoredDraftAttachment(pid, file) && sizes.get(file)) || draftFileSize(file)
  const rows = files
    .filter(({ filePath }) => filePath)
    .map(({ filePath, filename }) => ({
      filePath,
      filename: filename || fallbackAttachmentName(filePath),
      size: sizeOf(filePath),
      draft_local: 1,
    }))
  const isKept = ({ id: _, ...row }: FileRow & { id: number }, place: number) =>
    isDeepStrictEqual(row, rows[place])
  const firstChange = stored.findIndex((row, place) => !isKept(row, place))
  const kept = firstChange < 0 ? stored.length : firstChange
  if (kept < stored.length)
    prepared(db, 'DELETE FROM attachments WHERE mail_pid = ? AND id >= ?').run(pid, stored[kept]!.id)
  // The numbers that they had in the copy on the server, which is replaced.
  prepared(db, 'UPDATE attachments SET part_id = NULL WHERE mail_pid = ? AND part_id IS NOT NULL').run(pid)
  if (rows.length === kept) return
  for (const row of rows.slice(kept)) prepared(db, INSERT_OWN_FILE).run({ ...row, pid })
  settleNewRows(pid)
}

/** A mail that was still being fetched when its answer was begun may have turned out to be encrypted. */
const protectionFound = (
  { in_reply_to: inReplyTo, forwarded_of: forwardedOf }: DraftSavePayload,
  window: AppWindow | null,
) => windowDraftProtection(window) ?? contentProtection({ inReplyTo, forwardedOf })

function protectionOfSave(
  payload: DraftSavePayload,
  stored: DraftProtection | null,
  sender: AddressEntry | undefined,
) {
  return resolveDraftProtection({
    requested: payload.draft_protection ?? null,
    stored,
    accountId: Number(payload.mail_account_id),
    fromAddress: sender?.address ?? '',
  })
}

/** A draft never stores a sender that does not belong to its account. */
function resolveDraftFrom(account: MailAccount, requested: DraftSavePayload['from']): AddressEntry {
  const own = { name: account.name ?? '', address: account.email_address ?? '' }
  const wanted = normalizeAddress(requested?.address)
  if (!wanted) return own
  if (wanted === normalizeAddress(own.address)) return { ...own, name: requested?.name || own.name }
  const alias = listByAccount(account.id).find(
    ({ email_address }) => normalizeAddress(email_address) === wanted,
  )
  return alias
    ? { name: requested?.name || alias.display_name?.trim() || own.name, address: alias.email_address }
    : own
}

function rowIsGone(pid: number): DraftSaveResult {
  console.warn('[MailDraft] update-draft-mail for a draft whose row is gone', pid)
  return { ...failure(pid), gone: true }
}

function failure(pid: number | null): DraftSaveResult {
  return { ok: false, pid, adopted: [] }
}
