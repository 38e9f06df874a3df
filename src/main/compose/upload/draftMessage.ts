import { createHash } from 'node:crypto'
import fs from 'node:fs'
import { getDraftAttachmentDescriptors } from '#main/attachments/rows/DraftAttachmentsDAO.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { type AddressEntry, isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { isFile } from '#main/foundation/boundedFile.ts'
import { getFullMessageId, getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { sanitizeDisplayFilename } from '#main/mime/shared/AttachmentRisk.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { compileMessage, composerAttachment, threadingHeaders } from '#main/sending/messageAssembly.ts'
import { parseContentProtection } from '#main/sending/protection/confidential.ts'
import type { DraftProtection } from '../channels.ts'
import { draftFileSize, MAX_DRAFT_FILE_BYTES } from '../drafts/DraftAttachmentStore.ts'
import { UNFINISHED } from '../shared/unfinishedAddresses.ts'
import { draftRevision, draftUploadTarget } from './DraftUploadDebt.ts'
import { newDraftMessageId } from './draftsOnlyHere.ts'

/** Everything about a draft that its server would see. */
interface DraftContent {
  /** The account that the draft goes to; after a change of sender not yet that of its row. */
  accountId: number
  messageId: string
  from: AddressEntry
  to: AddressEntry[]
  cc: AddressEntry[]
  bcc: AddressEntry[]
  replyTo: AddressEntry[]
  subject: string
  html: string
  inReplyTo: string | null
  forwardedOf: string | null
  /** Where a read receipt shall go. */
  receiptTo: string | null
  files: { filePath: string; filename: string }[]
  protection: DraftProtection | null
}

export interface DraftUpload extends DraftContent {
  pid: number
  /** The local revision that the content belongs to. */
  revision: number
  /** The stamp of the long pictures, which stand apart from the text. */
  pictures?: string
}

interface DraftRow
  extends Record<
    'mail_from' | 'mail_to' | 'mail_cc' | 'mail_bcc' | 'mail_replyto' | 'draft_protection',
    unknown
  > {
  mail_account_id: number
  message_id: string | null
  subject: string | null
  mail_body: string | null
  in_reply_to: string | null
  forwarded_of: string | null
  mdn_requested: string | null
  pictures: string | null
}

const DRAFT_ROW = `
  SELECT mail_account_id, message_id, subject, mail_body, mail_from, mail_to, mail_cc, mail_bcc, mail_replyto,
    in_reply_to, forwarded_of, mdn_requested, draft_protection,
    (SELECT stamp FROM mail_pictures WHERE mail_pid = pid) AS pictures
  FROM mails WHERE pid = ?`

/** Names the draft of a copy on servers that write Message-IDs of their own. */
export const DRAFT_MARK_FIELD = 'X-Pendravell-Draft'

/** Made from the draft's Message-ID, which stays the same on every device. */
export const draftMark = (messageId: string) =>
  createHash('sha256').update(messageId).digest('hex').slice(0, 12)

/** The user has been told of these; only a save or their wish brings them back. */
const draftsWithMissingAttachments = new Set<number>()

/** What the draft's row holds now; null when it is gone. */
export function readDraftUpload(pid: number): DraftUpload | null {
  const row = db.prepare<[number], DraftRow>(DRAFT_ROW).get(pid)
  if (!row) return null
  const account = findAccount(draftUploadTarget(pid)) ?? findAccount(row.mail_account_id)
  const entries = (column: unknown) => parseRowJsonArray<AddressEntry>(column).filter(entry => entry?.address)
  const [from] = entries(row.mail_from)
  return {
    pid,
    revision: draftRevision(pid),
    accountId: account?.id ?? row.mail_account_id,
    messageId: plainMessageId(row.message_id ?? '') || newDraftMessageId(),
    from: { name: from?.name || account?.name || '', address: from?.address ?? account?.email_address ?? '' },
    to: entries(row.mail_to),
    cc: entries(row.mail_cc),
    bcc: entries(row.mail_bcc),
    replyTo: entries(row.mail_replyto),
    subject: row.subject ?? '',
    html: row.mail_body ?? '',
    ...(row.pictures && { pictures: row.pictures }),
    inReplyTo: row.in_reply_to,
    forwardedOf: row.forwarded_of,
    receiptTo: row.mdn_requested,
    files: getDraftAttachmentDescriptors(pid),
    protection: parseContentProtection(row.draft_protection),
  }
}

/** Files count by path, size and time, never by their bytes: this runs with every save. */
export function computeDraftAppendFingerprint({ revision: _, ...draft }: DraftUpload): string {
  const files = draft.files.map(({ filePath }) => {
    const stats = fs.statSync(filePath, { throwIfNoEntry: false })
    return [stats?.size, stats?.mtimeMs]
  })
  return createHash('sha1')
    .update(JSON.stringify([draft, files]))
    .digest('hex')
}

/** With its Bcc field, so that another program that continues the draft shows those recipients. */
export async function buildRawDraftEmail(draft: DraftUpload): Promise<Buffer> {
  const { from, subject } = draft
  const [to, cc, bcc, replyTo] = [draft.to, draft.cc, draft.bcc, draft.replyTo].map(list =>
    list.map(unfinishedToo),
  )
  const content = {
    ...{ from, to, cc, bcc, replyTo, subject },
    messageId: getFullMessageId(draft.messageId),
    ...threadingHeaders(draft.accountId, draft.inReplyTo),
    written: { html: draft.html, pictures: await readPictures(draft), otherCids: storedCids(draft.pid) },
    headers: {
      [DRAFT_MARK_FIELD]: draftMark(draft.messageId),
      ...(draft.receiptTo && { 'Disposition-Notification-To': draft.receiptTo }),
    },
    attachments: draft.files.flatMap(composerAttachment),
  }
  return (await compileMessage(content, { keepBcc: true })).raw
}

/**
 * The composer would leave out an address that is wrong or half typed, and the mail could then leave from another device
 * without that person.
 */
function unfinishedToo({ name = '', address }: AddressEntry): AddressEntry {
  return isValidEmail(address) ? { name, address } : { name: address, address: UNFINISHED }
}

/** Throws when the draft has been saved with others meanwhile, which would stand in the wrong places of this text. */
async function readPictures({ pid, pictures: stamp }: DraftUpload): Promise<string | undefined> {
  const sql = 'SELECT data FROM mail_pictures WHERE mail_pid = ? AND stamp IS ?'
  const stored = await dbAsync.get<{ data: string }>(sql, [pid, stamp ?? null], { lane: 'ui' })
  if (stamp && !stored) throw new Error(`The pictures of draft ${pid} have changed, it goes up later`)
  return stored?.data
}

function storedCids(pid: number): string[] {
  return db
    .prepare<[number], { cid: string }>("SELECT cid FROM attachments WHERE mail_pid = ? AND cid != ''")
    .all(pid)
    .map(({ cid }) => getSanitizedMessageId(cid))
}

/** By draft, the files and pictures with which it was too large. It is not tried again until these change. */
const tooLargeWith = new Map<number, string>()

function bulkOf({ accountId, pictures, files }: DraftUpload): string {
  return JSON.stringify([accountId, pictures, files.map(({ filePath }) => draftFileSize(filePath))])
}

/** True while it has all with which it was too large. */
export function holdTooLargeDraft(draft: DraftUpload): boolean {
  // No server takes as much, and putting it together would fill the memory.
  if (draft.files.some(({ filePath }) => draftFileSize(filePath) > MAX_DRAFT_FILE_BYTES)) noteTooLarge(draft)
  return tooLargeWith.get(draft.pid) === bulkOf(draft)
}

/** Tells the user once. */
export function noteTooLarge(draft: DraftUpload): void {
  if (tooLargeWith.get(draft.pid) === bulkOf(draft)) return
  tooLargeWith.set(draft.pid, bulkOf(draft))
  broadcast('show-toast', {
    type: 'warning',
    title: draft.subject,
    message: t('compose.saveDraft.tooLarge'),
  })
}

/** True when a file is gone: a revision without it would replace the one that still has it. Tells the user once. */
export function holdDraftWithMissingFiles({ pid, files }: DraftUpload): boolean {
  const names = files
    .filter(({ filePath }) => !isFile(filePath))
    .map(({ filename }) => sanitizeDisplayFilename(filename))
  if (names.length > 0 && !draftsWithMissingAttachments.has(pid)) {
    draftsWithMissingAttachments.add(pid)
    console.warn(
      'appendDraftToImap: attachment file(s) gone, the draft waits for the user',
      pid,
      names.length,
    )
    broadcast('show-toast', {
      type: 'warning',
      title: t('compose.saveDraft.attachmentMissingTitle'),
      message: t('compose.saveDraft.attachmentMissingMessage', { name: names.join(', ') }),
    })
  }
  return names.length > 0
}

export function isDraftHeldForMissingFiles(pid: number): boolean {
  return draftsWithMissingAttachments.has(pid)
}

export function clearDraftAttachmentMissing(pid: number): void {
  draftsWithMissingAttachments.delete(pid)
}

export function forgetWhatHeldDraft(pid: number): void {
  clearDraftAttachmentMissing(pid)
  tooLargeWith.delete(pid)
}
