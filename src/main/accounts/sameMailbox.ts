import { closeWithGrace, logClientErrors } from '#main/connections/imapOwnedClient.ts'
import { loginOptions, newImapFlow } from '#main/connections/newImapFlow.ts'
import { mailTrustAnchorsSettled } from '#main/connections/trust/MailTrustAnchors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { compareMails, TRAIT_COLUMNS, type TraitRow, traitsOf } from '#main/identity/compareMails.ts'

const NEWEST = `
  SELECT ${TRAIT_COLUMNS} FROM mails m
  WHERE m.mailbox_id = ? AND m.uid > 0 ORDER BY m.uid DESC LIMIT 20`

/**
 * Whether these credentials open the mailbox that the account has here, as after a provider has renamed its server: the
 * inbox has its numbers, and the newest mails theirs. False also for what can't be told.
 */
export function isSameMailbox(credentials: Partial<MailAccountCredentials>): Promise<boolean> {
  return guarded('[accounts] The new mailbox can’t be compared:', () => compareInbox(credentials), false)
}

async function compareInbox(credentials: Partial<MailAccountCredentials>): Promise<boolean> {
  const inbox = formatMailboxId('INBOX', Number(credentials.mail_account_id))
  const rows = new Map(
    db
      .prepare<[string], TraitRow>(NEWEST)
      .all(inbox)
      .map(row => [Number(row.uid), row]),
  )
  if (rows.size === 0) return false
  await mailTrustAnchorsSettled()
  const client = newImapFlow({ ...loginOptions(credentials), logger: false })
  logClientErrors(client, 'isSameMailbox')
  try {
    await client.connect()
    const { uidValidity } = await client.mailboxOpen('INBOX', { readOnly: true })
    const query = { uid: true, envelope: true, size: true, internalDate: true }
    const mails = await client.fetchAll([...rows.keys()].join(','), query, { uid: true })
    // Others may have been moved or deleted since.
    return (
      mails.length > 0 &&
      mails.every(mail => {
        const row = rows.get(mail.uid)!
        return (
          Number(row.uid_validity) === Number(uidValidity) &&
          compareMails(traitsOf(row), traitsOf(mail)) === 'same'
        )
      })
    )
  } finally {
    await closeWithGrace(client)
  }
}
