import { fetchWithFiles } from '#main/attachments/reading/wholeMails.ts'
import { MAX_UNASKED_MAIL_BYTES } from '#main/attachments/stores/AttachmentCache.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { batchSyncingAccounts, isAccountBatchSyncing, isShuttingDown } from '#main/connections/SyncState.ts'
import { isWantedSenderSql } from '#main/contacts/wantedSenders.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import { ownAddressesJson } from '#main/localCopy/accounts/OwnAddresses.ts'
import { openSourceReader } from '#main/localCopy/mails/MailRawSourceDAO.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { lookupBimi } from './bimi/BimiService.ts'
import { MAY_BE_RETRIED_SQL, verifyDkim } from './dkim/DkimVerifierService.ts'
import { domainOfAuthValue } from './shared/alignment.ts'
import { isBimiAuthEligible, type StoredAuthResults } from './shared/bimiEligibility.ts'

const DAY_MS = 24 * 60 * 60_000
const RETRY_MS = 60 * 60_000
/** Each one downloads its message, so an account that was just added has its mails checked little by little. */
const MAILS_IN_A_PASS = 20

/** The latest alone: reading all would cost more than it finds. */
const UNCHECKED_MAILS = `
  SELECT *, mail_account_id AS accountId, ${isWantedSenderSql('mail')} AS isWanted FROM (
    SELECT pid, mail_identity, sender_email, sender_domain, m.mail_account_id, mail_from AS sender,
      auth_dmarc_policy AS policy, auth_spf_result, auth_spf_domain, auth_dkim_result, auth_dkim_domain,
      auth_dmarc_result, auth_dmarc_domain
    FROM mails m JOIN mailboxes folder ON folder.id = m.mailbox_id
    WHERE pid IN (SELECT pid FROM mails WHERE date > @now - ${7 * DAY_MS} ORDER BY date DESC LIMIT 2000)
      AND m.mail_account_id NOT IN (SELECT value FROM json_each(@busyAccounts))
      AND ifnull(folder.special_use, '') NOT IN ('sent', 'drafts', 'junk', 'spam', 'trash')
      AND is_from_blocked_sender IS NOT 1 AND ifnull(m.size, 0) <= ${MAX_UNASKED_MAIL_BYTES}
      AND (
        ifnull(dkim_client_checked, 0) = 0
        OR (${MAY_BE_RETRIED_SQL} AND date > @now - ${DAY_MS} AND dkim_client_checked_at < @now - ${RETRY_MS})
      )
    ORDER BY date DESC LIMIT ${MAILS_IN_A_PASS}
  ) AS mail`

const IDLE_MS = 5 * 60_000

/** The newest mail when nothing was left to check, and the time of that. */
let settled = { pid: 0, at: 0 }

/** Their mails are being checked. No account waits for another one's server. */
const checkedAccounts = new Set<number>()

interface UncheckedMail extends StoredAuthResults {
  pid: number
  accountId: number
  sender: unknown
  policy: string | null
  isWanted: 0 | 1
}

/**
 * Verifies the signatures and fetches the brand logos of new mail soon after it came. A name in the DNS can be made for
 * one recipient, and its owner would see when that one reads the mail, or only has the computer on. So nothing is asked
 * when a mail is opened, and of strangers nothing at all.
 */
export async function checkNewSenders(): Promise<void> {
  if (!networkMonitor.isOnline) return
  const newest = prepared<{ pid: number | null }>(db, 'SELECT max(pid) AS pid FROM mails').get()?.pid ?? 0
  if (newest === settled.pid && Math.abs(Date.now() - settled.at) < IDLE_MS) return
  const busy = [...checkedAccounts, ...batchSyncingAccounts()]
  const mails = (await dbAsync.all(UNCHECKED_MAILS, [
    { now: Date.now(), busyAccounts: JSON.stringify(busy), own: ownAddressesJson() },
  ])) as UncheckedMail[]
  if (mails.length + busy.length === 0) settled = { pid: newest, at: Date.now() }
  const ofAccounts = [...Map.groupBy(mails, mail => mail.accountId)]
  await Promise.all(ofAccounts.map(([accountId, mails]) => checkInTurn(accountId, mails)))
}

async function checkInTurn(accountId: number, mails: readonly UncheckedMail[]): Promise<void> {
  if (checkedAccounts.has(accountId)) return
  checkedAccounts.add(accountId)
  const sources = openSourceReader()
  try {
    for (const mail of mails) {
      if (isShuttingDown() || isAccountBatchSyncing(accountId)) return
      const read = async (pid: number) => (await fetchWithFiles(pid)) ?? sources.read(pid)
      await verifyDkim(mail.pid, mail.isWanted ? 'sender' : 'nobody', read)
      const domain = domainOfAuthValue(displayedSenderAddress(mail.sender))
      if (mail.isWanted && isBimiAuthEligible(mail, domain))
        await lookupBimi(domain, mail.auth_dmarc_result, mail.policy)
      broadcast('sender-checked', mail.pid)
    }
  } finally {
    await sources.close()
    checkedAccounts.delete(accountId)
  }
}
