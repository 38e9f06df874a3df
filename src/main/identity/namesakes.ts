import { hash } from 'node:crypto'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import { isDraftsSpecialUse } from '#main/foundation/flags/flagLists.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { compareMails, type MailTraits, TRAIT_COLUMNS, type TraitRow, traitsOf } from './compareMails.ts'
import { type KnownMail, knownMailsOf } from './knownMails.ts'
import { isFallbackMessageId, NAMESAKE_MARKER, plainMessageId } from './storedId.ts'

interface NewMail extends TraitRow {
  mail_from?: unknown
  mail_to?: unknown
  mail_cc?: unknown
  is_newsletter?: unknown
  mail_preview?: unknown
}

/** The columns of `mails AS m` that `storedIdsFor` reads. */
export const NAMED_MAIL_COLUMNS = `${TRAIT_COLUMNS}, m.mail_from, m.mail_to, m.mail_cc,
  m.is_newsletter, m.mail_preview`

interface Namesake extends NewMail {
  identity: string
  role: string | null
}

const NAMESAKES = `
  SELECT ${NAMED_MAIL_COLUMNS}, m.mail_identity AS identity, folder.special_use AS role
  FROM json_each(@ids) AS wanted CROSS JOIN mails AS m LEFT JOIN mailboxes AS folder ON folder.id = m.mailbox_id
  WHERE m.mail_account_id = @accountId AND m.mail_identity = wanted.value`

/** What the user attached to a mail. It stays when the mail's last row goes, since the mail may come back. */
const HAS_ATTACHED_THINGS = ['mail_tag_metadata', 'mail_note_metadata', 'mail_pin_metadata', 'snoozed_mails']
  .map(table => `SELECT 1 FROM ${table} WHERE mail_account_id = @accountId AND identity = @identity`)
  .join(' UNION ALL ')

/**
 * The ids under which new mails of a folder are stored, one for each. Tags, notes, snoozes and conversations hang off
 * them, so a mail that only shares its Message-ID with another one gets an id of its own, the same in every folder.
 */
export function storedIdsFor(accountId: number, mailboxId: string, mails: readonly NewMail[]): string[] {
  const plain = mails.map(mail => String(mail.message_id ?? ''))
  const own = mails.map(mail => namesakeIdOf(traitsOf(mail)))
  const ids = JSON.stringify([...new Set([...plain, ...own])].filter(id => !isFallbackMessageId(id)))
  const known = Map.groupBy(
    prepared<Namesake>(db, NAMESAKES).all({ accountId, ids }),
    namesake => namesake.identity,
  )
  const departed = Map.groupBy(
    knownMailsOf(accountId, [...new Set(plain.map(plainMessageId))]),
    mail => mail.messageId,
  )
  if (known.size + departed.size === 0) return plain
  const folder = prepared<{ role: string | null }>(
    db,
    'SELECT special_use AS role FROM mailboxes WHERE id = ?',
  ).get(mailboxId)
  // The revisions of a draft, and the mail that it becomes, are one.
  if (isDraftsSpecialUse(folder?.role)) return plain
  return mails.map((mail, index) => {
    if (known.has(own[index]!)) return own[index]!
    const traits = traitsOf(mail)
    const others = (known.get(plain[index]!) ?? []).filter(({ role }) => !isDraftsSpecialUse(role))
    if (others.length === 0) {
      const earlier = departed.get(traits.messageId ?? '') ?? []
      return takesOwnNameAfter(earlier, accountId, traits) ? own[index]! : plain[index]!
    }
    return others.every(other => isAnother(mail, folder?.role, other)) ? own[index]! : plain[index]!
  })
}

function isAnother(mail: NewMail, role: string | null | undefined, other: Namesake): boolean {
  const [traits, otherTraits] = [traitsOf(mail), traitsOf(other)]
  return (
    compareMails(traits, otherTraits) === 'different' &&
    namesakeIdOf(otherTraits) !== namesakeIdOf(traits) &&
    !isOwnMailBack(mail, role, other) &&
    !isCopyOfList(mail, other)
  )
}

/**
 * No mail with this Message-ID is left, but what the user attached to one may be: it waits for that very mail, and this
 * one may have had a name of its own before.
 */
function takesOwnNameAfter(earlier: readonly KnownMail[], accountId: number, mail: MailTraits): boolean {
  const own = namesakeIdOf(mail)
  if (earlier.length === 0 || own === mail.messageId) return false
  const hasThings = (identity: string) =>
    prepared(db, HAS_ATTACHED_THINGS).get({ accountId, identity }) !== undefined
  const isBack = earlier.some(
    ({ size, receivedAt }) => size === mail.size && (receivedAt ?? mail.receivedAt) === mail.receivedAt,
  )
  return hasThings(own) || (!isBack && hasThings(mail.messageId!))
}

/** A mail to oneself or to a list comes back with other headers, and is still the one in Sent. */
function isOwnMailBack(mail: NewMail, role: string | null | undefined, other: Namesake): boolean {
  const isSent = (folderRole: string | null | undefined) => /sent$/i.test(folderRole ?? '')
  const [sender, otherSender] = [mail, other].map(({ mail_from }) => displayedSenderAddress(mail_from))
  return isSent(role) !== isSent(other.role) && sender !== null && sender === otherSender
}

/**
 * Who is in To or Cc beside a list gets the mail twice. The list writes its headers, often its own sender too, and a few
 * lines below the text. Where it takes away files or formatting, its copy must not be shown in place of the other one, and
 * never that of a stranger who only names the mail's id.
 */
function isCopyOfList(mail: NewMail, other: NewMail): boolean {
  if (Boolean(mail.is_newsletter) === Boolean(other.is_newsletter)) return false
  const [listed, direct] = mail.is_newsletter ? [mail, other] : [other, mail]
  const sender = displayedSenderAddress(listed.mail_from)
  const people = [direct.mail_from, direct.mail_to, direct.mail_cc].flatMap(list => parseRowJsonArray(list))
  const isKnown = sender !== null && people.some(entry => displayedSenderAddress([entry]) === sender)
  if (!isKnown || Number(listed.size) < Number(direct.size)) return false
  return Boolean(direct.mail_preview) && String(listed.mail_preview).startsWith(String(direct.mail_preview))
}

/**
 * What a mail is stored under when another one has its Message-ID. The time of receipt is no part of it: programs that
 * move a mail by storing it anew may change that.
 */
export function namesakeIdOf({ messageId = '', size, subject }: MailTraits): string {
  if (!messageId || !size || subject === undefined) return messageId
  return `${messageId}${NAMESAKE_MARKER}${size}_${Number.parseInt(hash('sha1', subject).slice(0, 8), 16)}`
}
