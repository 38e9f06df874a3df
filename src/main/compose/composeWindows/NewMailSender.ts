/*
 * Chooses the sender identity for new mails. After a mail has left, its identity is written to the
 * settings and broadcast; for a given recipient, the sent mails are searched instead, newest
 * first, until one yields an identity that may still be offered.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { type AddressEntry, parseFromHeader } from '#main/foundation/addresses/addressHeaders.ts'
import {
  fromSelectionForAddress,
  fromSelectionValueForAccount,
} from '#main/foundation/addresses/senderIdentity.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { readSetting, writeSetting } from '#main/foundation/settings.ts'
import { listAll, listByAccount } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { findAccount, findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import { broadcastAppSettings } from '#main/runtime/IPC-Store.ts'
import { composeSettings } from '../settings.ts'

const RECIPIENT_LOOKUP_LIMIT = 25
const MAX_ADDRESS_LENGTH = 320

type SentMail = { mail_account_id: number } & Record<
  'mail_from' | 'mail_to' | 'mail_cc' | 'mail_bcc',
  string | null
>

/**
 * CROSS JOIN makes SQLite start from the index hits instead of walking through the mails. IS NOT
 * 'local' also keeps accounts whose type is null. The limit counts hits before the exact
 * comparison of addresses.
 */
const SENT_TO = `
  SELECT m.mail_account_id, m.mail_from, m.mail_to, m.mail_cc, m.mail_bcc
  FROM mails_fts CROSS JOIN mails m ON m.pid = mails_fts.rowid
    JOIN mailboxes mb ON mb.id = m.mailbox_id JOIN mail_accounts a ON a.id = m.mail_account_id
  WHERE mails_fts MATCH @query AND mb.special_use = 'sent' AND a.account_type IS NOT 'local'
  ORDER BY m.date DESC LIMIT ${RECIPIENT_LOOKUP_LIMIT}`

/** After every mail that was sent or queued. Never throws. */
export function rememberLastUsedSender(accountId: number, fromHeader: string): void {
  guarded('[NewMailSender] could not remember the sender', () => {
    const account = findAccount(accountId)
    if (!account) return
    const { address, name } = parseFromHeader(fromHeader)
    // A From address that matches neither the account nor its aliases falls back to the account's
    // own identity.
    const selection =
      fromSelectionForAddress(address, [account], listByAccount(accountId), accountId, name) ??
      fromSelectionValueForAccount(accountId)
    // An unchanged choice ends here, without a write or a broadcast to the windows.
    if (selection === readSetting(composeSettings.lastUsedSender)) return
    writeSetting(composeSettings.lastUsedSender, selection)
    // The window for the next mail has been prepared before this one left.
    broadcastAppSettings()
  })
}

/** The identity that the newest mail to this address left from, of those that a new mail is offered. */
export async function findSenderForRecipient(recipient: string): Promise<string | null> {
  const address = normalizeAddress(recipient)
  if (!address?.includes('@') || address.length > MAX_ADDRESS_LENGTH) return null
  const query = `{to_text cc_text bcc_text} : "${address.replaceAll('"', '""')}"`
  // A failed search counts as no hits, so the caller gets null and no error.
  const mails = await guarded(
    '[NewMailSender] recipient lookup failed',
    () => dbAsync.all<SentMail>(SENT_TO, [{ query }], { lane: 'search' }),
    [],
  )
  const accounts = findAll().filter(account => !account.hide_from_compose)
  // Aliases of hidden accounts drop out with their accounts.
  const aliases = listAll().filter(alias => accounts.some(({ id }) => id === alias.mail_account_id))
  for (const { mail_account_id, mail_from, mail_to, mail_cc, mail_bcc } of mails) {
    // The index also finds longer addresses that contain the same words.
    if (![mail_to, mail_cc, mail_bcc].flatMap(addressList).includes(address)) continue
    const [from] = parseRowJsonArray<AddressEntry>(mail_from)
    // No match means that the identity is gone or hidden, so the next older mail is tried.
    const selection = fromSelectionForAddress(from?.address, accounts, aliases, mail_account_id, from?.name)
    if (selection) return selection
  }
  return null
}

function addressList(column: unknown): string[] {
  return parseRowJsonArray<AddressEntry>(column).flatMap(entry => normalizeAddress(entry?.address) ?? [])
}
