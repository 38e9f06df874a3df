import { hash, randomBytes } from 'node:crypto'
import { saveAttachments } from '#main/attachments/rows/attachmentRows.ts'
import { decideAttachmentRows } from '#main/attachments/rows/rowDecision.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { settleCryptoOfSource } from '#main/decryption/onDemandCrypto.ts'
import { owedCryptoColumns } from '#main/decryption/owedCryptoWork.ts'
import { guarded } from '#main/foundation/failures.ts'
import { canonicalizeCrlf } from '#main/foundation/lineEnds.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { sameSubject } from '#main/identity/envelopeFingerprint.ts'
import { storedIdsFor } from '#main/identity/namesakes.ts'
import { messageIdOf, storedMessageIdOf, withDupUidSuffix } from '#main/identity/storedId.ts'
import {
  detectMailKinds,
  type EnvelopedMessage,
  messageOfSource,
  metadataRow,
} from '#main/intake/mailColumns.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { folderIsWhole } from '#main/localCopy/folders/renamedFolders.ts'
import type { StoredMessage } from '#main/localCopy/mails/LocalMailFiles.ts'
import {
  discardUnreferencedRaw,
  linkRawToPid,
  readRawForPid,
  replaceLostRaw,
  storeRawMessage,
} from '#main/localCopy/mails/LocalMailStore.ts'
import { storeLongBody, withoutLongBody } from '#main/localCopy/mails/longBodies.ts'
import { addMailInDB } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { descriptionOf, parseMessage } from '#main/mime/parser/parseMessage.ts'
import { type ShownBody, shownBodyOf } from '#main/mime/shownBody.ts'
import { bodyForTextlessSource } from '#main/mime/TextlessMailBody.ts'
import { requestLocalThreadBuild } from '#main/threads/build/buildSchedule.ts'
import { threadNewRows } from '#main/threads/ThreadAccountChange.ts'
import { contentImportId, isCutShort } from './ImportDuplicates.ts'
import { importedMailDate } from './ImportedMailDate.ts'

/** Those that only share the Message-ID too. */
const HELD_COPIES = `
  SELECT pid, message_id, subject, date, ifnull(source.size, mails.size) AS size
  FROM mails INDEXED BY idx_mails_acct_identity LEFT JOIN local_mail_sources AS source USING (pid)
  WHERE mail_account_id = @accountId AND mailbox_id = @mailboxId
    AND mail_identity >= @identity AND mail_identity < @identity || '__namesake:'
    AND (mail_identity = @identity OR mail_identity > @identity || '__namesake')`

/** What mail programs note in the header of a message. */
const MAX_NOTED_BYTES = 2_000
const MAX_COMPARED = 20

/** They fill some 100 MB of the database's log, which else grows with the import, and slows it down. */
const MAILS_IN_LOG = 400
let importedCount = 0

/** It begins anew, as the import writes nothing meanwhile. */
const writeBackLog = () =>
  guarded('[LocalMailImport] the log was not written back:', () => dbAsync.walCheckpointPassive())

interface LocalImportOptions {
  /** For a message whose Date header is of no use. */
  fallbackDate?: Date
  /** For a message that has its file already. */
  stored?: StoredMessage
  /** In the transaction of the row: what a crash cut off, a later import would not bring, as the mail is there then. */
  onImported?(pid: number): void
}

interface HeldCopy {
  pid: number
  message_id: string
  subject: string | null
  date: number
  size: number | null
}

interface Place {
  accountId: number
  mailboxId: string
}

/**
 * Stores a message byte for byte in a folder of Local Folders, whole or not at all; without flags it counts as read.
 * Throws when the message cannot be parsed or its file cannot be written. Counters and windows are the caller's.
 */
export async function importRawMessageToLocalFolder(
  raw: Buffer,
  accountId: number,
  mailboxPath: string,
  flags: readonly string[] = ['seen'],
  { fallbackDate, stored: earlier, onImported }: LocalImportOptions = {},
): Promise<'imported' | 'duplicate' | 'failed'> {
  const place = { accountId, mailboxId: formatMailboxId(mailboxPath, accountId) }
  await folderIsWhole(place.mailboxId)
  if (raw.length === 0 || !isLocalFolder(place)) return 'failed'
  const parsed = await parseMessage(raw)
  const shown = shownBodyOf(parsed)
  const internalDate = importedMailDate(parsed, fallbackDate)
  const messageId = await freeMessageId(raw, parsed, shown, place)
  if (typeof messageId !== 'string') {
    await replaceLostRaw(messageId.pid, raw)
    return 'duplicate'
  }

  const message = { ...messageOfSource(raw, parsed), flags: new Set(flags), internalDate }
  const whole = { ...(await rowOf(message, parsed, shown, place)), message_id: messageId }
  const { row, longBody } = withoutLongBody(whole)
  const stored = earlier ?? (await storeRawMessage(raw))
  const write = db.transaction(() => {
    // It may have been renamed or deleted while the mail was read.
    if (!isLocalFolder(place)) return 'failed'
    const { pid, inserted } = addMailInDB(row)
    if (!inserted) return 'duplicate'
    linkRawToPid(pid, stored)
    saveAttachments(message, pid, parsed, { cacheTnefChildren: false })
    guarded('[LocalMailImport] the follow-up of an imported mail failed:', () => onImported?.(pid))
    return pid
  })
  const pid = await guarded(
    '[LocalMailImport] writing the mail failed:',
    () => withTransactionLock(write),
    'failed' as const,
  )
  if (typeof pid !== 'number') {
    if (!earlier) discardUnreferencedRaw(stored.file)
    return pid
  }

  await storeLongBody(pid, longBody)
  await settleCryptoOfSource(pid, raw, parsed)
  guarded('[LocalMailImport] an imported mail is left to the thread build:', () => threadNewRows([pid]))
  requestLocalThreadBuild(accountId)
  if (++importedCount % MAILS_IN_LOG === 0) await writeBackLog()
  return 'imported'
}

function isLocalFolder({ accountId, mailboxId }: Place): boolean {
  const refusal = isLocalMailAccount(accountId)
    ? !db.prepare('SELECT 1 FROM mailboxes WHERE id = ? AND mail_account_id IS NOT NULL').get(mailboxId) &&
      'the local folder does not exist'
    : 'the target is not a local folder'
  if (refusal) console.warn(`[LocalMailImport] refused: ${refusal}`)
  return !refusal
}

/** The copy when the folder holds the message already. Another message with the same id gets an id of its own. */
async function freeMessageId(
  raw: Buffer,
  parsed: ParsedMessage,
  shown: ShownBody,
  place: Place,
): Promise<string | HeldCopy> {
  const ownId = messageIdOf(parsed)
  const identity = ownId || (await contentImportId(raw))
  const heldUnder = (id: string) => db.prepare<object, HeldCopy>(HELD_COPIES).all({ ...place, identity: id })
  const held = heldUnder(identity)
  if (!ownId) {
    if (held[0]) return held[0]
    // One that came from a server is stored under another made-up id.
    for (const copy of heldUnder(storedMessageIdOf(parsed))) {
      const source = await readHeld(copy)
      if (source && (await contentImportId(source)) === identity) return copy
    }
    return identity
  }
  const ofSubject = held.filter(({ subject }) => sameSubject(subject, parsed.subject))
  const same = ofSubject.length > 0 && (await findAmong(ofSubject, raw, parsed, shown))
  if (same) return same
  const mail = {
    message_id: identity,
    sha256: hash('sha256', raw),
    size: raw.length,
    subject: parsed.subject,
  }
  const [storedId] = storedIdsFor(place.accountId, place.mailboxId, [mail]) as [string]
  const taken = new Set(held.map(copy => copy.message_id))
  if (!taken.has(storedId)) return storedId
  let number = 1
  while (taken.has(withDupUidSuffix(storedId, number))) number++
  return withDupUidSuffix(storedId, number)
}

/**
 * Scanners and scripts give all their mails one Message-ID and one subject. One that was moved here from a server has the
 * time of its receipt. The date is the mail's own: a file can give all its mails the same one.
 */
async function findAmong(
  held: readonly HeldCopy[],
  raw: Buffer,
  parsed: ParsedMessage,
  shown: ShownBody,
): Promise<HeldCopy | undefined> {
  const secondOf = (time: Date | number) => Math.floor(Number(time) / 1000)
  const holdsAll = await contentFinder(parsed, shown)
  const isOfSecond = (copy: HeldCopy) =>
    parsed.date !== undefined &&
    secondOf(copy.date) === secondOf(parsed.date) &&
    !isCutShort(copy.size, raw.length, 'exact')
  const ofSecond = held.find(copy => isOfSecond(copy) && holdsAll(copy))
  if (ofSecond) return ofSecond
  const sizes = [raw.length, canonicalizeCrlf(raw).length]
  const distanceOf = ({ size }: HeldCopy) =>
    Math.min(...sizes.map(other => Math.abs(other - (size ?? other))))
  const likely = held
    .filter(copy => distanceOf(copy) <= MAX_NOTED_BYTES)
    .sort((a, b) => distanceOf(a) - distanceOf(b))
    .slice(0, MAX_COMPARED)
  const content = await contentImportId(raw)
  for (const copy of likely) {
    const source = await readHeld(copy)
    if (source === null ? holdsAll(copy) : source && (await contentImportId(source)) === content) return copy
  }
  return undefined
}

const CONTENT = `
  SELECT ifnull(body_search_text, '') AS text, (SELECT count(*) FROM attachments WHERE mail_pid = pid) AS files
  FROM mails WHERE pid = ?`

/**
 * Tells whether a copy has the text and the files of a mail: a device may send several reports in one second, and some
 * programs and lists take files out. Of an encrypted mail nobody knows the text.
 */
async function contentFinder(parsed: ParsedMessage, shown: ShownBody): Promise<(copy: HeldCopy) => boolean> {
  const { searchText } = await descriptionOf(shown)
  const files = decideAttachmentRows(parsed.structure, parsed.attachments).length
  return ({ pid }) => {
    const copy = db.prepare<[number], { text: string; files: number }>(CONTENT).get(pid)
    return !!copy && copy.files >= files && (!copy.text || !searchText || copy.text === searchText)
  }
}

/** Undefined when its file is lost: nobody can tell then whether it is the same message. */
function readHeld({ pid }: HeldCopy): Promise<Buffer | null | undefined> {
  return readRawForPid(pid).catch(() => undefined)
}

async function rowOf(
  message: EnvelopedMessage,
  parsed: ParsedMessage,
  shown: ShownBody,
  place: Place,
): Promise<MailRow> {
  const { preview, searchText } = await descriptionOf(shown)
  const row: MailRow = {
    ...metadataRow(message, { ...place, uid: 0 }, parsed),
    id: `local-${Date.now()}-${randomBytes(4).toString('hex')}`,
    uid: null,
    mail_body: shown.html || bodyForTextlessSource(message.source!),
    mail_preview: preview,
    body_search_text: searchText,
    ...owedCryptoColumns(message, parsed, true),
  }
  // This also stores the Authentication-Results.
  detectMailKinds(row, parsed, message.envelope)
  // Nobody waits for the read receipt of a mail from an archive.
  delete row.mdn_requested
  return row
}
