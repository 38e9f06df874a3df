import { setTimeout as pause } from 'node:timers/promises'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import { isFilledIn } from '#main/foundation/addresses/addressHeaders.ts'
import { guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import {
  findUnsyncedContactMailsAfterPidAsync,
  getMaxMailPidAsync,
  markMailsAsContactSyncedAsync,
  markUnsyncedContactMailsInPidRangeAsync,
  type UnsyncedContactMail,
} from './contactSyncCursor.ts'
import { forgetSendersOfJunk } from './junkContacts.ts'
import { contactSettings } from './settings.ts'
import { normalizeEmail, trimOrNull } from './shared/contactInput.ts'
import { avatarColorsOf } from './store/avatarColors.ts'
import { KEEPS_NAME_SQL, PRIMARY_EMAIL_SQL } from './store/contactSql.ts'

/**
 * Fills the address book from the stored mail, each mail once. A deleted contact keeps its address and so stays away.
 * The name that senders give themselves in their latest mail replaces the stored one, unless the user gave that or they
 * write from a further address, which a family may share; any other name only fills an empty one. The first sync stores
 * the latest mails first.
 */

const BATCH_SIZE = 500
/** One mail may name thousands of addresses, and every other write waits for a transaction. */
const ADDRESSES_PER_WRITE = 250
const MARK_WINDOW_SIZE = 5_000
const PAUSE_MS = 10
/** Who writes from two programs may have another one in each. */
const NAMES_OF_ONE = 2
/** Many lists send a post under their own address, as in "Ann Miller via Team", and name its author in Reply-To. */
const AUTHOR_VIA_LIST = /^'?(.+?)'? via /

const OWNER = '(SELECT contact_id FROM contact_emails WHERE email = @email)'
const ADD_CONTACT = `
  INSERT INTO contacts (name, background_color_hex, font_color_hex)
  SELECT @name, @background_color_hex, @font_color_hex WHERE ${OWNER} IS NULL`
const ADD_ADDRESS = `
  INSERT INTO contact_emails (contact_id, email, is_primary) SELECT last_insert_rowid(), @email, 1 WHERE ${OWNER} IS NULL`
/** What others call the address stays: only a name that it has sent under is taken from it. */
const HAS_SENT_UNDER_NAME = `EXISTS (
  SELECT 1 FROM (SELECT mail_from FROM mails WHERE sender_email = @email ORDER BY date DESC LIMIT ${BATCH_SIZE})
  WHERE instr(mail_from, json_quote(trim(c.name))) > 0)`
const RENAME = `
  UPDATE contacts AS c SET name = @name, updated_at = CURRENT_TIMESTAMP
  WHERE id = ${OWNER} AND coalesce(is_deleted, 0) = 0 AND trim(coalesce(name, '')) != @name
    AND (trim(coalesce(name, '')) = ''
      OR @isCurrent AND ${PRIMARY_EMAIL_SQL} = @email COLLATE NOCASE AND NOT ${KEEPS_NAME_SQL}
        AND (@name != '' OR ${HAS_SENT_UNDER_NAME}))`

/** What some mails say of one address. */
interface Sighting {
  name: string
  /** The name comes from the latest mail that the address sent, which may have shown that it has none. */
  isCurrent: boolean
}

let isRunning = false

/** Never rejects. Does nothing while another run is at work. */
export async function syncContacts(): Promise<void> {
  if (isRunning) return console.log('Skipping contact synchronization - a run is already in progress')
  isRunning = true
  const mode = readSetting(contactSettings.autoCreate)
  await guarded('Error during contact synchronization:', () =>
    mode === 'off' ? markAllMails() : readNewMails(mode),
  )
  isRunning = false
}

async function markAllMails(): Promise<void> {
  const ceiling = await getMaxMailPidAsync()
  let marked = 0
  for (let from = 0; from < ceiling; from += MARK_WINDOW_SIZE)
    marked += await markUnsyncedContactMailsInPidRangeAsync(from, Math.min(from + MARK_WINDOW_SIZE, ceiling))
  if (marked > 0) console.log(`Contact auto-creation is disabled. Marked ${marked} mails as processed.`)
}

async function readNewMails(mode: string): Promise<void> {
  const forgotten = await guarded('Error looking for contacts that only junk knows:', forgetSendersOfJunk, 0)
  if (forgotten > 0) broadcast('contact:list-refresh')
  // Mails that arrive meanwhile belong to the next run.
  const ceiling = await getMaxMailPidAsync()
  let processed = 0
  for (let cursor = 0; cursor < ceiling; ) {
    const mails = await findUnsyncedContactMailsAfterPidAsync(BATCH_SIZE, cursor)
    if (mails.length === 0) break
    cursor = mails.at(-1)!.pid
    await guarded(`Error processing the mails up to ${cursor} (will retry next run):`, async () => {
      for (const sightings of chunkArray([...sightingsIn(mails, mode)], ADDRESSES_PER_WRITE))
        await dbAsync.batch(sightings.flatMap(statementsFor))
      await markMailsAsContactSyncedAsync(mails.map(({ pid }) => pid))
      processed += mails.length
    })
    await pause(PAUSE_MS)
  }
  if (processed === 0) return
  console.log(`Contact synchronization completed. Processed ${processed} mails.`)
  // Whoever hears of it may ask for the contacts, and so begin the next run.
  broadcast('contact:list-refresh')
}

/** As in the column of a mail. */
const entriesOf = (list: string | null) =>
  parseRowJsonArray<{ address?: unknown; name?: unknown } | null>(list).map(entry => ({
    email: normalizeEmail(entry?.address),
    name: trimOrNull(entry?.name) ?? '',
  }))

function sightingsIn(mails: UnsyncedContactMail[], mode: string): Map<string, Sighting> {
  const sightings = new Map<string, Sighting>()
  const note = (entries: ReturnType<typeof entriesOf>, isCurrent: boolean) => {
    for (const { email, name } of entries) {
      if (!email || isFilledIn(email)) continue
      const known = sightings.get(email)
      if (isCurrent || !known || (name && !known.name))
        sightings.set(email, { name, isCurrent: isCurrent || known?.isCurrent === true })
    }
  }
  const noteSender = (mail: UnsyncedContactMail) => {
    const [sender] = entriesOf(mail.mail_from)
    if (!sender) return
    const isLatest = mail.is_latest === 1
    // Of an address that may send for others, only the latest mail tells whose name it bears.
    const name = isInOthersName(mail) || (mail.may_bear_others_name && !isLatest) ? '' : sender.name
    note([{ ...sender, name }], isLatest && sender.name !== '')
    const author = AUTHOR_VIA_LIST.exec(sender.name)?.[1]
    const isAuthor = (entry: typeof sender) =>
      entry.email !== sender.email && (entry.name || author) === author
    if (author)
      note(
        entriesOf(mail.mail_replyto)
          .filter(isAuthor)
          .map(entry => ({ ...entry, name: author })),
        false,
      )
  }
  for (const mail of mails) {
    if (mode === 'all' || mode === 'senders') noteSender(mail)
    if (mode === 'all' || mode === 'recipients')
      note([mail.mail_to, mail.mail_cc, mail.mail_bcc].flatMap(entriesOf), false)
  }
  return sightings
}

/**
 * Many lists, web forms and sites that pass on comments send from one address in the name of whoever wrote. Under that
 * name the user would write to all of them in place of one person.
 */
function isInOthersName(mail: UnsyncedContactMail): boolean {
  const { mail_from, mail_to, may_bear_others_name, sender_names } = mail
  if (!may_bear_others_name) return false
  const [sender] = entriesOf(mail_from)
  return sender_names > NAMES_OF_ONE || entriesOf(mail_to).some(({ email }) => email === sender?.email)
}

function statementsFor([email, { name, isCurrent }]: [string, Sighting]): Statement[] {
  const params = [{ email, name, isCurrent: Number(isCurrent), ...avatarColorsOf(email) }]
  return [ADD_CONTACT, ADD_ADDRESS, RENAME].map(sql => ({ sql, params }))
}
