import { db } from '#main/database/sqliteDatabase.ts'
import { calendarMailSender } from '#main/foundation/addresses/calendarMailSender.ts'
import { guarded } from '#main/foundation/failures.ts'
import { plainFileName } from '#main/foundation/fileNames.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { decodeAttachmentText } from '#main/mime/content/CharsetDecode.ts'
import { ENCRYPTED_PART_PREFIX } from '#main/mime/parts/cryptoStructure.ts'
import { isTNEFChildPartId } from '#main/mime/tnef/tnefParts.ts'
import { getAppTempDir } from '../AppTempDir.ts'
import type { AttachmentText } from '../channels.ts'
import { applyQuarantineFlag } from '../FileQuarantine.ts'
import { openWithSystem } from '../handOver/openAttachment.ts'
import { writeFileInFreshDir } from '../PrivateTempDir.ts'
import { mimeTypeOnly } from '../rows/partClassification.ts'
import { calendarParts } from '../rows/rowDecision.ts'
import { downloadAttachmentPart } from './AttachmentPartDownload.ts'
import { getAttachmentText, MAX_TEXT_BYTES } from './attachmentPreviews.ts'
import { readLocalCalendarText } from './LocalMailContent.ts'
import { type AttachmentReadRow, readRowsOfMail, serverPlaceOfMail } from './readRows.ts'
import { visitOnServer } from './serverVisit.ts'

const MAX_TITLE_CHARS = 50
const LONG_CHARS = 100_000

const isCalendarType = (row: AttachmentReadRow) => mimeTypeOnly(row.mime_type) === 'text/calendar'
const isInvitation = (row: AttachmentReadRow) => isCalendarType(row) || /\.ics$/i.test(row.filename)

/** The beginning of a mail's first invitation, which need not have an attachment row. */
export async function getFirstIcsText(
  mailPid: number,
  maxBytes = MAX_TEXT_BYTES,
): Promise<AttachmentText | null> {
  const rows = readRowsOfMail(mailPid).filter(isInvitation)
  const encrypted = rows.find(row => row.part_id?.startsWith(ENCRYPTED_PART_PREFIX))
  if (encrypted) return textOfRow(encrypted, maxBytes)
  const local = await readLocalCalendarText(mailPid, maxBytes)
  if (local !== undefined) return local

  const row =
    rows.find(({ part_id }) => isTNEFChildPartId(part_id)) ??
    rows.find(({ cached_path }) => cached_path) ??
    rows.find(isCalendarType) ??
    rows[0]
  return (row && (await textOfRow(row, maxBytes))) || downloadFirstCalendarPart(mailPid, maxBytes)
}

async function textOfRow(row: AttachmentReadRow, maxBytes?: number): Promise<AttachmentText | null> {
  const answer = await getAttachmentText(row.id, maxBytes)
  return answer && { mime: 'text/calendar', text: answer.text }
}

async function downloadFirstCalendarPart(mailPid: number, maxBytes: number): Promise<AttachmentText | null> {
  const place = serverPlaceOfMail(mailPid)
  let answer: AttachmentText | null = null
  await visitOnServer(place ? [place] : [], 'getFirstIcsText', async (_, { client, uid, structure }) => {
    const [node] = calendarParts(structure)
    const part = node && (await downloadAttachmentPart(client, uid, node.part ?? '1', { structure }))
    if (part?.kind !== 'bytes') return
    answer = {
      mime: 'text/calendar',
      text: decodeAttachmentText(part.buf.subarray(0, maxBytes), part.charset),
    }
  })
  return answer
}

/** The invitation that the calendar takes from a mail. Never rejects. */
export function readMailInvitationIcsText(mailPid: number): Promise<string | null> {
  return guarded(
    'readMailInvitationIcsText failed:',
    async () => {
      const rows = readRowsOfMail(mailPid)
      const row =
        rows.find(isCalendarType) ??
        rows.find(file => isInvitation(file) || mimeTypeOnly(file.mime_type) === 'application/ics')
      return (await (row ? textOfRow(row) : getFirstIcsText(mailPid)))?.text || null
    },
    null,
  )
}

/**
 * Whether this is only the beginning of a long text, such as of an invitation with a file inside: its times may be missing.
 * A short one may well lack its last line.
 */
export const isCutOff = (raw: string): boolean => raw.length > LONG_CHARS && !/END:VCALENDAR\s*$/i.test(raw)

/** Who vouches for a mail's invitation; null for a mail that is gone or failed DMARC. */
export function readMailInvitationSender(mailPid: number): string | null {
  return calendarMailSender(
    db
      .prepare<[number], { mail_from: unknown; auth_dmarc_result: string | null }>(
        'SELECT mail_from, auth_dmarc_result FROM mails WHERE pid = ?',
      )
      .get(mailPid),
  )
}

/** Hands an invitation to the system's calendar program; returns the file's path. */
export async function openIcsText(text: unknown, title: unknown, mailPid?: unknown): Promise<string | null> {
  if (typeof text !== 'string' || !text) return null
  // The page has only the beginning of a long one, and a calendar program refuses that or lacks the later dates.
  const pid = positiveInt(mailPid)
  const whole = pid && isCutOff(text) ? (await getFirstIcsText(pid, Number.POSITIVE_INFINITY))?.text : text
  if (!whole) return null
  const name = plainFileName(
    typeof title === 'string' ? title.slice(0, MAX_TITLE_CHARS) : '',
    'calendar-invite',
  )
  const file = await writeFileInFreshDir(getAppTempDir('previews-sealed'), `${name}.ics`, whole)
  await applyQuarantineFlag(file)
  await openWithSystem(file)
  return file
}
