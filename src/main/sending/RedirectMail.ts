/*
 * Sends a stored mail on to new recipients and answers with a result code. The request is checked
 * first against the database and local state, which costs no traffic. Then come the sign-in, the
 * fetch of the raw source, the comparison of that source with the stored row, and the delivery
 * with Resent fields in front. The Sent copy and the local marker are recorded only after
 * delivery, and their failure does not change the result.
 */
import { smtpSignInGate } from '#main/connections/AccountSignInGate.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { type AddressEntry, isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { generateStableMessageId } from '#main/foundation/addresses/outgoingAddresses.ts'
import { resolveFromSelection, type SenderIdentity } from '#main/foundation/addresses/senderIdentity.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { isDraftsSpecialUse } from '#main/foundation/flags/flagLists.ts'
import { mailboxPathSql } from '#main/foundation/mailboxIds.ts'
import { getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { identityMatches } from '#main/identity/envelopeIdentity.ts'
import { messageIdOf, plainMessageId } from '#main/identity/storedId.ts'
import { listByAccount } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { findAccount, findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { fetchRawSourceBuffer } from '#main/localCopy/mails/MailRawSourceDAO.ts'
import { hasUnfinishedMoveForPid } from '#main/localCopy/queue/movingMails.ts'
import { formatAddressHeaderForWire } from '#main/mime/raw/AddressHeaderWire.ts'
import { headerBlocksOf } from '#main/mime/raw/MimeRaw.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { SYNTHETIC_MESSAGE_ID_SUFFIX } from '#main/threads/joinRules.ts'
import type { RedirectRequest, RedirectResult } from './channels.ts'
import {
  AnswerLostError,
  deliverRawMessage,
  freshSmtpCredentials,
  SmtpRefusalError,
} from './deliverMessage.ts'
import { buildResentHeaderBlock, prependResentHeaders } from './ResentHeaders.ts'
import { explainFailure } from './sendSMTPMail.ts'
import { processSentCopies } from './sentCopies/processSentCopies.ts'
import { enqueueSentCopy, withStoredCopy } from './sentCopies/SentCopyDAO.ts'

/**
 * Sends a received mail on unchanged. It goes to a third party, so only the pid is taken from
 * the page, and the fetched bytes must prove to be that mail before they leave.
 */

interface RedirectTarget {
  pid: number
  uid: number | null
  mail_account_id: number
  message_id: string | null
  subject: string | null
  uid_validity: number | null
  path: string | null
  special_use: string | null
  /**
   * Compared beside the mail's own `uid_validity`; a match with either is enough.
   */
  folder_uid_validity: number | string | null
}

/**
 * An account id of 0 counts as missing: 0 in the mail and 3 in its folder gives 3. The left join
 * keeps a mail whose folder row is gone, with the path then derived from `mailbox_id`.
 */
const REDIRECT_TARGET_SQL = `
  SELECT m.pid, m.uid, COALESCE(NULLIF(m.mail_account_id, 0), mb.mail_account_id) AS mail_account_id, m.message_id,
    m.subject, m.uid_validity, ifnull(mb.path, ${mailboxPathSql('m.mailbox_id')}) AS path, mb.special_use, mb.uid_validity AS folder_uid_validity
  FROM mails m LEFT JOIN mailboxes mb ON mb.id = m.mailbox_id WHERE m.pid = ?`

export const redirectRequests = {
  'message-context-redirect': (_event, request) =>
    redirectMail(request).catch((error): RedirectResult => {
      // Only for a refusal thrown outside the try in `fetchAndSend`. One thrown by the delivery
      // itself is caught there and comes back as `send_failed`.
      if (error instanceof SmtpRefusalError && error.smtpRefusal.cause === 'reauth-required')
        return { ok: false, code: 'reauth_required' }
      console.error('message-context-redirect failed', error)
      return { ok: false, code: 'send_failed', error: errorMessage(error) }
    }),
} satisfies Handlers

export async function redirectMail(request: RedirectRequest): Promise<RedirectResult> {
  const pid = positiveInt(request.selection?.[0]?.pid)
  if (!pid) return { ok: false, code: 'no_uid' }
  // Shared by both lists, with To read first: To [A, B] and Cc [b, C] leave Cc [C], so B gets the
  // mail once.
  const taken = new Set<string>()
  const to = newRecipients(request.to, taken)
  const cc = newRecipients(request.cc, taken)
  const invalid = [...to, ...cc].find(({ address }) => !isValidEmail(address))
  if (invalid) return { ok: false, code: 'invalid_recipient', error: invalid.address }
  // Counted after blanks and duplicates are dropped. Cc recipients alone are not enough.
  if (to.length === 0) return { ok: false, code: 'no_recipients' }

  const target = db.prepare<[number], RedirectTarget>(REDIRECT_TARGET_SQL).get(pid)
  if (!target) return { ok: false, code: 'stale_target' }
  const refusal = refusalOf(target)
  if (refusal) return refusal
  const identity = resolveFromSelection(
    request.fromSelection,
    findAll(),
    listByAccount(target.mail_account_id),
  )
  // Also refuses when nothing was resolved, as undefined equals no account id. The credentials
  // used later belong to the mail's account, so the sender must too.
  if (identity?.mailAccountId !== target.mail_account_id) return { ok: false, code: 'invalid_identity' }
  return fetchAndSend(target, identity, to, cc)
}

function newRecipients(entries: RedirectRequest['cc'], taken: Set<string>): AddressEntry[] {
  return (Array.isArray(entries) ? entries : []).flatMap(entry => {
    const address = String(entry?.address ?? '').trim()
    // Compared in lower case but kept as typed; the first spelling and its name win.
    if (!address || taken.has(address.toLowerCase())) return []
    taken.add(address.toLowerCase())
    return { address, name: String(entry.name ?? '').trim() }
  })
}

/**
 * Null means the redirect may go on. The order decides which code is reported: a draft is
 * `is_draft` even while offline.
 */
function refusalOf(target: RedirectTarget): RedirectResult | null {
  const account = findAccount(target.mail_account_id)
  // `fetchAndSend` relies on this check where it asserts that `uid` and `path` are not null.
  if (!positiveInt(target.uid) || !target.path || !account || account.account_type === 'local')
    return { ok: false, code: 'no_uid' }
  if (isDraftsSpecialUse(target.special_use)) return { ok: false, code: 'is_draft' }
  if (!networkMonitor.isOnline) return { ok: false, code: 'offline', transient: true }
  // Such a row lies in its new folder with the UID of the old one, which names another mail there.
  if (!hasUnfinishedMoveForPid(db, target.pid)) return null
  console.warn(`[Redirect] Refused pid=${target.pid}: a queued move has not replayed yet`)
  return { ok: false, code: 'pending_move', transient: true }
}

async function fetchAndSend(
  target: RedirectTarget,
  sender: SenderIdentity,
  to: AddressEntry[],
  cc: AddressEntry[],
): Promise<RedirectResult> {
  const accountId = target.mail_account_id
  smtpSignInGate.allowRetry([accountId])
  // Asked for before the fetch, so that without credentials no mail is downloaded.
  const credentials = await freshSmtpCredentials(accountId, { toastOnReauth: false })
  if (!credentials) return { ok: false, code: 'no_credentials' }

  const fetched = await fetchRawSourceBuffer(target.uid!, accountId, target.path!)
  if (!fetched.success) return { ok: false, code: 'fetch_failed', error: fetched.error }
  // A UID names a mail only under one UIDVALIDITY, so this can be decided only once the server has
  // answered.
  if (!isTheSameMail(target, fetched.source, fetched.uidValidity)) {
    console.warn(`[Redirect] Refused pid=${target.pid}: uid ${target.uid} names another mail now`)
    return { ok: false, code: 'stale_target' }
  }

  // Names this resending only. The mail keeps its own Message-ID in the source.
  const messageId = generateStableMessageId(sender.fromAddress)
  const onWire = ({ name, address }: AddressEntry) => formatAddressHeaderForWire(name, address)
  const from = formatAddressHeaderForWire(sender.fromName, sender.fromAddress)
  const block = buildResentHeaderBlock({
    from,
    to: to.map(onWire),
    cc: cc.map(onWire),
    date: new Date(),
    messageId,
  })
  const raw = prependResentHeaders(fetched.source, block)
  // Built from the new lists, not from the message's headers, or the original To and Cc would be
  // sent the mail again.
  const envelope = { from: sender.fromAddress, to: [...to, ...cc].map(({ address }) => address) }
  const send = async (copyFile: string | null): Promise<RedirectResult> => {
    // A partial rejection still counts as success: with three recipients and one rejected,
    // `recipients` is 2.
    const rejected = await deliverRawMessage(accountId, credentials, { raw, envelope })
    const recipients = envelope.to.length - rejected.length
    console.log(
      `[Redirect] Sent pid=${target.pid} (${raw.length} bytes) to ${recipients} of ${envelope.to.length} recipient(s)`,
    )
    recordRedirect(target, raw, messageId, copyFile)
    return { ok: true, recipients, ...(rejected.length > 0 && { rejectedRecipients: rejected }) }
  }
  try {
    // The await matters: without it a rejected delivery would bypass the catch below.
    return await withStoredCopy(raw, send)
  } catch (error) {
    console.error(`[Redirect] SMTP send failed for pid=${target.pid}`, error)
    const { text } = await explainFailure(error, accountId)
    // Spreading false adds no key, so the flag appears only when the outcome is unknown and
    // another try could deliver the mail twice.
    const mayHaveLeft = error instanceof AnswerLostError && { mayHaveLeft: true }
    return { ok: false, code: 'send_failed', error: text, transient: isNetworkError(error), ...mayHaveLeft }
  }
}

/** A row whose Message-ID is made up stands for a message that has none. */
function isTheSameMail(target: RedirectTarget, source: Buffer, uidValidity: number): boolean {
  const known = [target.uid_validity, target.folder_uid_validity].flatMap(value => positiveInt(value) ?? [])
  // With 7 in the row and 9 in the folder, a fetched 9 passes and a 12 fails. If either side has
  // no value, the Message-ID alone decides.
  if (uidValidity > 0 && known.length > 0 && !known.includes(uidValidity)) return false
  // A gateway may have added its own, and each server takes another one of the two.
  const ids = messageIdsInSource(source).filter(messageId => messageIdOf({ messageId }))
  // One match among the source's usable IDs is enough; without a match the mail is refused.
  if (ids.length > 0) return ids.some(messageId => identityMatches(target.message_id, { messageId }))
  const stored = plainMessageId(target.message_id ?? '')
  // The source has no usable ID here, so it fits only a row that has no real one either.
  return !stored.includes('@') || stored.endsWith(SYNTHETIC_MESSAGE_ID_SUFFIX)
}

/** Read as UTF-8, as the mail client reads the envelope. */
function messageIdsInSource(source: Buffer): string[] {
  // The values hold one character per byte: C3 A9 arrives as two characters and becomes a single
  // é. The exact name keeps Resent-Message-ID out.
  return headerBlocksOf(source)
    .filter(({ lowerName }) => lowerName === 'message-id')
    .map(({ value }) => Buffer.from(value, 'latin1').toString())
}

/** The column is set at once: a server that keeps no keywords would never tell of $Redirected. Never throws. */
function recordRedirect(
  target: RedirectTarget,
  raw: Buffer,
  resentMessageId: string,
  copyFile: string | null,
): void {
  // Guarded apart from the marker below, so that either can fail without stopping the other.
  const jobId = guarded('[Redirect] Could not enqueue the Sent copy:', () =>
    enqueueSentCopy({
      mail_account_id: target.mail_account_id,
      raw_file: copyFile,
      message_id: getSanitizedMessageId(messageIdsInSource(raw)[0] ?? ''),
      subject: target.subject,
      redirected_pid: target.pid,
      resent_message_id: getSanitizedMessageId(resentMessageId),
    }),
  )
  guarded('[Redirect] Could not set the local redirected marker:', () => {
    db.prepare('UPDATE mails SET is_redirected = 1 WHERE pid = ?').run(target.pid)
    // Comes after the update, so that windows reading the database again find the new mark.
    broadcast('refresh-all-mail-data-from-db')
  })
  // Not awaited: the page gets its result without waiting for the Sent copy.
  if (jobId) void guarded('[Redirect] processSentCopies failed:', processSentCopies)
}
