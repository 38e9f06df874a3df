import { insertAttachmentRows } from '#main/attachments/rows/attachmentRows.ts'
import { cacheEncryptedMail } from '#main/attachments/stores/AttachmentCache.ts'
import { isProtectedDraftContent } from '#main/compose/drafts/draftProtection.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { noteBodyArrivals } from '#main/intake/bodyArrivals.ts'
import { storeKindOfOpened } from '#main/intake/mailKind.ts'
import { fetchRawHeadersForPid } from '#main/localCopy/mails/MailRawSourceDAO.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import { previewFromText, previewWithSubject } from '#main/mime/content/MailPreviewText.ts'
import { type InnerFile, listInnerAttachments } from '#main/mime/EncryptedInnerParts.ts'
import { wasOutOfMemory, wasThreadEnded } from '#main/mime/parser/messageThreads.ts'
import { type ParsedMessage, withoutBody } from '#main/mime/parser/parsedMessage.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import {
  ENCRYPTED_PART_PREFIX,
  isEncryptedContainerSource,
  isEncryptedContainerStructure,
} from '#main/mime/parts/cryptoStructure.ts'
import { leavesOf, partsOfStructure } from '#main/mime/parts/partRoles.ts'
import { MAX_ATTACHMENT_ROWS } from '#main/mime/raw/limits.ts'
import { readMimeParts, toImapflowBodyStructure } from '#main/mime/raw/RawMimeWalk.ts'
import { learnAutocryptKey, learnGossipedKeys } from '#main/openpgp/autocrypt/AutocryptPeerIngest.ts'
import {
  countKeyChanges,
  forgetDecryptedMail,
  getSessionKeys,
  putDecryptedEntity,
  putSessionKeys,
} from '#main/security/DecryptedContentCache.ts'
import { asNotedTry } from './begunDecryptions.ts'
import type { CryptoContentStatus, DecryptionFailure, EnsuredContent } from './channels.ts'
import {
  type CryptoMailRow,
  checkedBodyColumns,
  fetchCheckedSource,
  loadCryptoMailRow,
  senderOfRow,
  writeFindings,
} from './cryptoMailRow.ts'
import { type MailCryptoContext, type MailCryptoResult, processMailCrypto, TOO_LARGE } from './mailCrypto.ts'

// The one writer of what a stored encrypted mail holds: body, verdicts and the rows of the files inside. The
// decrypted entity itself is only ever in memory.

const HEADER_DEADLINE_MS = 15_000
const STATUS_OF = {
  locked: 'encrypted-locked',
  'key-missing': 'encrypted-key-missing',
  failed: 'error',
} as const

const UPDATE_FILE = `
  UPDATE attachments SET filename = @filename, size = @size, mime_type = @mimeType, cid = @cid, disposition = @disposition
  WHERE mail_pid = @pid AND part_id = @partId`
/** All that the server's structure shows of a container is envelope. */
const DELETE_OTHER_FILES = `
  DELETE FROM attachments
  WHERE mail_pid = @pid AND ifnull(draft_local, 0) = 0 AND (@isContainer OR part_id LIKE '${ENCRYPTED_PART_PREFIX}%')
    AND ifnull(part_id, '') NOT IN (SELECT value FROM json_each(@kept))`

interface DecryptOptions {
  /** "unlock" writes nothing when the mail stays closed; "follow-up" writes why it does. */
  mode: 'unlock' | 'follow-up'
  /** Saves the fetch. */
  source?: Buffer
  passphrase?: string
}

type DecryptResult =
  | { ok: true; status: 'decrypted' | 'signed' }
  | { ok: false; status: DecryptionFailure; error: string | null }

/** The arrival, the background pass and an open window may come to the same mail, and a long one takes a while. */
const followUps = new Map<number, Promise<DecryptResult>>()

/** Throws when the message cannot be parsed, the keys not be read or the row not be written. */
export function decryptStoredMail(pid: number, options: DecryptOptions): Promise<DecryptResult> {
  if (options.mode === 'unlock') return decryptOnce(pid, options)
  const running = followUps.get(pid) ?? decryptOnce(pid, options).finally(() => followUps.delete(pid))
  followUps.set(pid, running)
  return running
}

async function decryptOnce(pid: number, options: DecryptOptions): Promise<DecryptResult> {
  try {
    const row = loadCryptoMailRow(pid)
    if (!row?.mail_account_id)
      return { ok: false, status: 'not-found', error: 'Mail metadata not available.' }
    if (isProtectedDraftContent(pid)) return await settleAsPlain(row, 'This draft keeps its own text.')
    const fetched = await fetchCheckedSource(row, options.source)
    if (!fetched.ok) {
      if (fetched.reason === 'no-source' && options.mode === 'follow-up') await write(row, 'no-source')
      return { ok: false, status: fetched.reason, error: fetched.error }
    }
    return await asNotedTry(pid, () => decryptAndWrite(row, fetched.source, options))
  } finally {
    noteBodyArrivals()
  }
}

/** Opens a stored mail with what this run remembers of it, and writes nothing. */
export async function openStoredMail(
  row: CryptoMailRow,
  source: Buffer,
  parsed: ParsedMessage,
  options: Pick<MailCryptoContext, 'passphrase' | 'skipAutoCollect'>,
): Promise<MailCryptoResult> {
  const context = { ...options, accountId: row.mail_account_id, senderAddress: senderOfRow(row, parsed) }
  try {
    return await processMailCrypto(source, withoutBody(parsed), {
      ...context,
      sessionKeys: getSessionKeys(row.pid),
    })
  } catch (error) {
    if (!wasOutOfMemory(error)) throw error
    return TOO_LARGE
  }
}

export function rememberDecryption(
  pid: number,
  { sessionKeys, innerMime }: Pick<MailCryptoResult, 'sessionKeys' | 'innerMime'>,
): void {
  forgetDecryptedMail(pid)
  putSessionKeys(pid, sessionKeys)
  putDecryptedEntity(pid, innerMime ?? null)
}

async function decryptAndWrite(
  row: CryptoMailRow,
  source: Buffer,
  { mode, passphrase }: DecryptOptions,
): Promise<DecryptResult> {
  const { pid } = row
  const parsed = await parseMessage(source)
  const mail = {
    pid,
    accountId: row.mail_account_id!,
    sender: senderOfRow(row, parsed),
    outerHeaders: parsed.headers,
    receivedAt: row.date,
  }
  // The sync does not read the header of a mail that has no text for it.
  await learnAutocryptKey(mail)
  const keysBefore = countKeyChanges()
  const result = await openStoredMail(row, source, parsed, { passphrase })
  const { encryption, columns, shown, innerMime, pgpInner, sessionKeys } = result
  const isContainer = isEncryptedContainerStructure(parsed.structure)
  const body = shown && (await checkedBodyColumns(shown))
  if (body && result.subject) body.mail_preview = previewWithSubject(body.mail_preview, result.subject)

  if (encryption === 'decrypted') {
    const files = innerMime ? await filesInside(innerMime) : []
    await write(row, 'done', { ...columns, ...body }, () =>
      writeEncryptedAttachmentRows(pid, files.slice(0, MAX_ATTACHMENT_ROWS), isContainer),
    )
    if (row.account_type !== 'local') await cacheEncryptedMail(pid, source)
    rememberDecryption(pid, { sessionKeys, innerMime: files.length > 0 ? innerMime : undefined })
    await guarded(`[CryptoContent] the kind of pid=${pid} could not be read:`, async () => {
      const inner = pgpInner ?? (innerMime && (await parseMessage(innerMime)))
      const content = inner ?? { attachments: [], ...shown }
      await storeKindOfOpened(pid, { ...content, headers: parsed.headers })
    })
    if (pgpInner)
      await guarded('Autocrypt gossip ingest after decryption failed (non-critical):', () =>
        learnGossipedKeys(mail, pgpInner),
      )
    return { ok: true, status: 'decrypted' }
  }

  // Read again: the user may have unlocked the mail while this try, without the passphrase, was running.
  const current = loadCryptoMailRow(pid) ?? row
  if (!encryption) {
    const isSigned = columns.pgp_status === 'signed' || columns.smime_status === 'signed'
    if (!isSigned || (mode === 'follow-up' && current.was_decrypted))
      return settleAsPlain(current, 'This message is not encrypted.')
    await write(row, 'done', { ...columns, ...body }, () => {
      if (!body && isContainer) writeEncryptedAttachmentRows(pid, containerFile(source), isContainer)
    })
    return { ok: true, status: 'signed' }
  }

  if (mode === 'follow-up' && current.was_decrypted && !current.lacks_body) {
    await write(row, encryption)
  } else if (mode === 'follow-up') {
    const { html, text } = shown!
    const notice = { ...columns, mail_body: html, mail_preview: previewFromText(text) }
    // What this app cannot open may open elsewhere.
    const container = encryption === 'failed' && isContainer ? containerFile(source) : []
    await write(row, encryption, notice, () => writeEncryptedAttachmentRows(pid, container, isContainer))
  }
  // A key that came meanwhile has had its look at the mails that wait for one.
  if (countKeyChanges() !== keysBefore) return decryptAndWrite(row, source, { mode, passphrase })
  const error = columns.pgp_error ?? columns.smime_error
  return { ok: false, status: STATUS_OF[encryption], error: error === null ? null : String(error) }
}

/** None where listing them takes too long: the text shows all the same. After a quit the mail is opened again. */
async function filesInside(innerMime: Buffer): Promise<InnerFile[]> {
  try {
    return await listInnerAttachments(innerMime)
  } catch (error) {
    if (wasThreadEnded(error)) throw error
    console.error('Listing the files of a decrypted mail failed:', error)
    return []
  }
}

function containerFile(source: Buffer): InnerFile[] {
  const parts = readMimeParts(source)
  const root = partsOfStructure(toImapflowBodyStructure(parts)!)
  const id = leavesOf(root).findLast(({ role }) => role === 'envelope')?.id
  const part = parts.find(({ partId }) => partId === id)
  if (!part) return []
  const { partId, contentType: mimeType, cid, disposition, encodedSize: size } = part
  const filename = part.filename ?? (mimeType.includes('pkcs7') ? 'smime.p7m' : 'encrypted.asc')
  return [{ partId, filename, mimeType, size, cid, disposition }]
}

async function settleAsPlain(row: CryptoMailRow, error: string): Promise<DecryptResult> {
  if (row.crypto_content_status) await write(row, 'done')
  return { ok: false, status: 'not-encrypted', error }
}

function write(
  row: CryptoMailRow,
  status: CryptoContentStatus,
  columns: MailRow = {},
  alongWith?: () => void,
): Promise<void> {
  return writeFindings(row, { ...columns, crypto_content_status: status }, alongWith)
}

/** A file that is listed again keeps its row, which an open window still points at. */
function writeEncryptedAttachmentRows(pid: number, files: readonly InnerFile[], isContainer: boolean): void {
  const update = db.prepare(UPDATE_FILE)
  insertAttachmentRows(
    pid,
    files.filter(file => update.run({ ...file, pid }).changes === 0),
  )
  const kept = JSON.stringify(files.map(({ partId }) => partId))
  db.prepare(DELETE_OTHER_FILES).run({ pid, kept, isContainer: Number(isContainer) })
}

/** For a mail that the user opens: it is decrypted now and does not wait for the background pass. */
export async function ensureMailCryptoContent(pid: number): Promise<EnsuredContent> {
  const row = loadCryptoMailRow(pid)
  const stored = outcomeOf(row)
  if (stored) return { status: stored, changed: false }
  if (!row?.crypto_content_status) {
    if (!row?.lacks_body) return { status: 'not-encrypted', changed: false }
    const head = await fetchRawHeadersForPid(pid, { deadlineMs: HEADER_DEADLINE_MS })
    if (!head.success) return { status: 'unavailable', changed: false }
    if (!isEncryptedContainerSource(head.source)) return { status: 'not-encrypted', changed: false }
  }
  const { status } = await decryptStoredMail(pid, { mode: 'follow-up' })
  if (status === 'not-encrypted' || status === 'unavailable') return { status, changed: false }
  const written = outcomeOf(loadCryptoMailRow(pid))
  return written ? { status: written, changed: true } : { status: 'unavailable', changed: false }
}

/** Null until somebody has tried to open the content. */
function outcomeOf(row: CryptoMailRow | undefined) {
  const status = row?.crypto_content_status
  return !status || status === 'unfetched' || status === 'pending' ? null : status
}
