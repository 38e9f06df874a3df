/*
 * Turns the mails of one folder into a common form for an export, whether they come from the
 * server or from the database. An account that is not local is read from the server, and the
 * stored copies step in only when that ends in a ShutOutError. Either way the callback gets each
 * mail with the folder's count, or null for one that could not be had. A stored mail whose
 * original message is missing is rebuilt from its row.
 */
import type { FetchMessageObject } from 'imapflow'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { flagBitKeywordsOf, normalizeFlagColor } from '#main/foundation/flags/flagColors.ts'
import { contentBodyOf, mailBodyStateOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { getFullMessageId } from '#main/foundation/mails/messageIds.ts'
import { wholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import { Mail, type MailAddress } from '#main/foundation/records/Mail.ts'
import { checkEnvelopeIdentity } from '#main/identity/envelopeIdentity.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { folderIsWhole } from '#main/localCopy/folders/renamedFolders.ts'
import { readRawForPid } from '#main/localCopy/mails/LocalMailStore.ts'
import { exportTagKeywordsOf } from '#main/tags/MboxTags.ts'
import type { ExportedFolder } from '../channels.ts'
import { forEachServerMessage, ShutOutError } from './serverFolder.ts'

export type FolderPlace = Pick<ExportedFolder, 'mailboxId' | 'mailAccountId' | 'mailboxPath'>

/**
 * The common form of server and stored mails. The tag keywords are a function, so they are looked
 * up only when the caller asks for them.
 */
export interface ExportedMail {
  source: Buffer
  sender: string | undefined
  subject: string | null | undefined
  /** When it was written, and when it arrived. */
  date: Date | string | undefined
  receivedAt: Date | string | undefined
  /** Only of a server mail. */
  uid?: number
  flags: Iterable<string>
  /** There is no message of it to be read, so it lacks its files. */
  isIncomplete?: boolean
  tagKeywords(): string[]
}

/** Gets null for a message that cannot be read. What it throws ends the export. */
type TakeMail = (mail: ExportedMail | null, inFolder: number) => Promise<void>

/** Hands over a folder's mails one by one: what the server holds now, or what this computer has stored. */
export async function forEachMailOf(
  folder: FolderPlace,
  localOrder: 'ASC' | 'DESC',
  take: TakeMail,
): Promise<void> {
  if (isLocalMailAccount(folder.mailAccountId)) return forEachStoredMail(folder, localOrder, take)
  try {
    await forEachServerMail(folder, take)
  } catch (error) {
    // If the account was closed, nobody else has its mails.
    if (!(error instanceof ShutOutError)) throw error
    await forEachStoredMail(folder, localOrder, take)
  }
}

function forEachServerMail(folder: FolderPlace, take: TakeMail): Promise<void> {
  return forEachServerMessage(folder.mailAccountId, folder.mailboxPath, (message, inFolder) =>
    take(message && serverMail(folder, message), inFolder),
  )
}

/**
 * Relies on the message having been fetched with its source. The arrival date falls back to the
 * date of the envelope.
 */
function serverMail({ mailAccountId, mailboxId }: FolderPlace, message: FetchMessageObject): ExportedMail {
  const { source, envelope, flags = [], internalDate, uid } = message
  const { date, subject, from, messageId } = envelope ?? {}
  return {
    source: source!,
    sender: from?.[0]?.address,
    subject,
    date,
    receivedAt: internalDate ?? date,
    uid,
    flags,
    // The identity in the local row goes first, since tags are looked up by it; the envelope's
    // Message-ID serves when no row matches.
    tagKeywords: () =>
      exportTagKeywordsOf(mailAccountId, {
        serverFlags: flags,
        messageId: storedIdentityOf(mailboxId, message) ?? messageId,
      }),
  }
}

/** Another mail may have the same Message-ID, and tags of its own. */
function storedIdentityOf(mailboxId: string, { uid, envelope }: FetchMessageObject): string | undefined {
  // The UID alone does not prove that the row is this mail, so a row counts only if its identity
  // also matches the envelope.
  const rowsOfUid = 'SELECT mail_identity AS identity FROM mails WHERE mailbox_id = ? AND uid = ?'
  const rows = guarded(
    '[mbox] finding the row of an exported mail failed:',
    () => prepared<{ identity: string }>(db, rowsOfUid).all(mailboxId, uid),
    [],
  )
  return rows.find(({ identity }) => checkEnvelopeIdentity(identity, envelope) === 'match')?.identity
}

async function forEachStoredMail(
  { mailboxId }: FolderPlace,
  order: 'ASC' | 'DESC',
  take: TakeMail,
): Promise<void> {
  await folderIsWhole(mailboxId)
  // Only the numbers are listed up front; each row with its body is read when its turn comes, so
  // one mail at a time is held. The pid settles the order of mails with equal dates.
  const pids = await dbAsync.all<{ pid: number }>(
    `SELECT pid FROM mails WHERE mailbox_id = ? ORDER BY date ${order}, pid ${order}`,
    [mailboxId],
  )
  const readRow = db.prepare(`SELECT *, ${wholeBodySql('mails')} AS mail_body FROM mails WHERE pid = ?`)
  for (const { pid } of pids) {
    // A row deleted since the listing gives null, but still counts in the total.
    const row = readRow.get(pid)
    await take(row ? await storedMail(new Mail(row)) : null, pids.length)
  }
}

async function storedMail(mail: Mail): Promise<ExportedMail> {
  // Three outcomes: a message, null when none is stored, and undefined when reading failed. The
  // last two lead to a rebuilt message.
  const stored = await readRawForPid(mail.pid).catch(error => {
    console.warn(
      `[LocalMailExport] stored message of pid ${mail.pid} not readable, rebuilding it:`,
      errorMessage(error),
    )
    return undefined
  })
  // A mail that never had a stored message is complete if its row holds the body and it has no
  // attachments. After a failed read it counts as incomplete regardless.
  const hasMore = mail.amount_attachments > 0 || mailBodyStateOf(mail) !== 'present'
  return {
    source: stored ?? rebuildMessage(mail),
    sender: mail.mail_from[0]?.address,
    subject: mail.subject,
    date: mail.date,
    receivedAt: mail.date,
    flags: exportFlagsOf(mail),
    isIncomplete: stored === undefined || (stored === null && hasMore),
    tagKeywords: () => exportTagKeywordsOf(mail.mail_account_id, { messageId: mail.message_id }),
  }
}

/** A local mail is flagged exactly when it has a color, as the lists show it. */
function exportFlagsOf({ flags, flag_color }: Mail): string[] {
  // Flagged and the color bits are dropped first and set anew from the color alone. A mail with
  // "seen" and "flagged" but no color is exported with "seen" only.
  const others = [...flags].filter(flag => !/^\\?(?:flagged|\$mailflagbit\d)$/i.test(flag))
  return normalizeFlagColor(flag_color) ? [...others, 'flagged', ...flagBitKeywordsOf(flag_color)] : others
}

/** For a mail without a stored message: what its row knows. */
function rebuildMessage(mail: Mail): Buffer {
  // Quotes and backslashes in a name are escaped, or they would end the quoted string early.
  const addresses = (list: MailAddress[]) =>
    list
      .map(({ name, address }) => (name ? `"${name.replace(/["\\]/g, '\\$&')}" <${address}>` : address))
      .filter(Boolean)
      .join(', ')
  // Fields without a value are left out below. The message is a single HTML part, so attachments
  // are not in it.
  const fields = {
    From: addresses(mail.mail_from),
    To: addresses(mail.mail_to),
    Cc: addresses(mail.mail_cc),
    Subject: mail.subject,
    Date: mail.date.toUTCString(),
    'Message-ID': getFullMessageId(mail.message_id || `local-${mail.pid}@pendravell`),
    'In-Reply-To': mail.in_reply_to,
    References: [mail.mail_references ?? []].flat().join(' '),
    'MIME-Version': '1.0',
    'Content-Type': 'text/html; charset=UTF-8',
    'Content-Transfer-Encoding': '8bit',
  }
  // A line break within a value becomes a space; otherwise the rest of a subject could be read as
  // another field or end the header.
  const lines = Object.entries(fields).flatMap(([name, value]) =>
    value ? [`${name}: ${value.replace(/[\r\n]+/g, ' ')}`] : [],
  )
  // The empty line ends the header. Buffer.from encodes as UTF-8, which the declared charset and
  // the 8bit encoding rely on.
  return Buffer.from(`${lines.join('\r\n')}\r\n\r\n${contentBodyOf(mail.mail_body)}`)
}
