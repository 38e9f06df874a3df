import { type NewsletterEntry, upsertSubscription } from '#main/bodies/newsletters/NewsletterDAO.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { SenderAccount, SenderAlias } from '#main/foundation/addresses/senderIdentity.ts'
import type { NewsletterFinding } from './MailKindColumns.ts'
import { resolveNewsletterRecipientIdentity } from './NewsletterIdentity.ts'

type AddressList =
  readonly { address?: string | null | undefined; name?: string | null | undefined }[] | null | undefined

interface NewsletterMailFacts {
  from?: AddressList
  to?: AddressList
  cc?: AddressList
  date?: number | string | Date | null | undefined
  isSeen: boolean
}

/** Epoch milliseconds; now for a date that cannot be read. */
function newsletterMailDate(date: NewsletterMailFacts['date']): number {
  const time = new Date(date ?? 0).getTime()
  return time > 0 ? time : Date.now()
}

/** Who writes to a mailing list counts into its newsletter. The id of a list is its address with a dot. */
function newsletterName(
  listId: string | null,
  sender: string | undefined,
  recipients: AddressList,
): string | null {
  const addresses = (recipients ?? []).map(({ address }) => address?.trim().toLowerCase() ?? '')
  const list = addresses.find(address => address && address.replace('@', '.') === listId?.toLowerCase())
  return list ?? (sender?.trim() || null)
}

export function newsletterEntryOf(
  { newsletter, headers }: NewsletterFinding,
  mail: NewsletterMailFacts,
  account: SenderAccount,
  aliases: readonly SenderAlias[],
): NewsletterEntry {
  const sender = mail.from?.[0]
  const recipients = [...(mail.to ?? []), ...(mail.cc ?? [])]
  return {
    listId: newsletter.listId,
    senderEmail: sender?.address?.trim().toLowerCase() ?? '',
    senderName: newsletterName(newsletter.listId, sender?.name ?? undefined, recipients),
    unsubscribeUrl: newsletter.listUnsubscribeUrl,
    unsubscribeMailto: newsletter.listUnsubscribeMailto,
    hasOneClickUnsubscribe: newsletter.hasOneClickUnsubscribe,
    mailAccountId: account.id,
    mailDate: newsletterMailDate(mail.date),
    confidence: newsletter.confidence,
    isSeen: mail.isSeen,
    recipientIdentity: resolveNewsletterRecipientIdentity(recipients, account, aliases, headers),
  }
}

/**
 * The address book takes whoever posted last for the sender of a list that it does not know as one, and only the latest
 * mail can put that right.
 */
const READ_SENDER_AGAIN = `
  UPDATE mails SET is_contact_synced = 0 WHERE is_contact_synced = 1 AND pid = (
    SELECT pid FROM mails WHERE sender_email = (SELECT sender_email FROM mails WHERE pid = @pid)
    ORDER BY date DESC LIMIT 1)`

/**
 * Marks the row and counts the mail, once however often it is fetched; returns whether it counted.
 * A row that `isMarked` already counts all the same. `isCounted` tells that the mail counted with another row.
 */
export function recordNewsletterMail(
  pid: number,
  entry: NewsletterEntry,
  { isMarked = false, isCounted = false } = {},
): boolean {
  if (!(pid > 0) || !(isMarked || markAsNewsletter(pid)) || isCounted) return false
  upsertSubscription(entry)
  return true
}

function markAsNewsletter(pid: number): boolean {
  const mark = db.prepare('UPDATE mails SET is_newsletter = 1 WHERE pid = @pid AND is_newsletter IS NOT 1')
  if (mark.run({ pid }).changes === 0) return false
  db.prepare(READ_SENDER_AGAIN).run({ pid })
  return true
}
