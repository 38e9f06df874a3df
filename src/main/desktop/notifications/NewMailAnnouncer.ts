import type { MessageEnvelopeObject } from 'imapflow'
import { cameInThisRun } from '#main/arrivals/appearance.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import { maybeNotifyBounce } from '#main/intake/kinds/BounceNotifier.ts'
import { getBounceSettings } from '#main/intake/kinds/BounceSettings.ts'
import { folderAnnouncesNewMail } from '#main/live/FolderStatusPoll.ts'
import { findById } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { isMailboxNotificationsEnabled } from '#main/localCopy/folders/MailboxDAO.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import { encryptedSourceOf } from '#main/openpgp/shared/encryptedSource.ts'
import { isDoNotDisturbOn } from '../shared/doNotDisturb.ts'
import { type Notice, queueNotice } from './noticeBursts.ts'

interface AnnounceRequest {
  accountId: number
  mailboxPath: string
  mailboxSpecialUse?: string | null
  uidValidity: unknown
  uid: number
  pid: number
  /** The row as it was written. */
  tempMessage: MailRow
  envelope: MessageEnvelopeObject
  flags?: Iterable<string>
  /** By its structure. The row of a large mail tells only once its text has come. */
  isEncrypted: boolean
  isStructuralBounce: boolean
  /** Left out when no rules run on this arrival. It must not lease a connection: a sync holds its folder's lock. */
  wouldRuleMove?: () => Promise<boolean>
}

type Outcome =
  | 'no-row'
  | 'not-arrival'
  | 'folder'
  | 'seen'
  | 'already-announced'
  | 'bounce'
  | 'rule-moves'
  | 'disabled'
  | 'queued'

const MAX_ANNOUNCED = 5_000
const announced = new Set<string>()

/** Told of every mail that arrived, and decides whether the user hears of it. Never rejects. */
export function announceIfNewArrival(request: AnnounceRequest): Promise<Outcome> {
  return guarded('[new-mail] announce failed:', () => announce(request), 'no-row' as const)
}

async function announce(request: AnnounceRequest): Promise<Outcome> {
  const { accountId, mailboxPath: path, uid, pid, tempMessage: row, flags = [], wouldRuleMove } = request
  if (!(pid > 0)) return 'no-row'
  if (!cameInThisRun(formatMailboxId(path, accountId), request.uidValidity, uid)) return 'not-arrival'
  if (!folderAnnouncesNewMail(path, request.mailboxSpecialUse, isGmailAccount(accountId))) return 'folder'
  if ([...flags].some(flag => flag.toLowerCase() === '\\seen')) return 'seen'

  const claim = () => claimNotice(request)
  const isBounce = row.is_bounce === 1
  if (isBounce) {
    if (!claim()) return 'already-announced'
    const isShown = guarded('[new-mail] bounce notification failed:', () =>
      maybeNotifyBounce(row, accountId, pid),
    )
    const { enabled, autoCleanup } = getBounceSettings()
    if (isShown || (enabled && autoCleanup === 'mark-read-archive' && request.isStructuralBounce))
      return 'bounce'
  }
  if (wouldRuleMove && (await guarded('[new-mail] rule check failed:', wouldRuleMove))) return 'rule-moves'
  if (!notificationsAllowed(accountId, path)) return 'disabled'
  if (!isBounce && !claim()) return 'already-announced'
  queueNotice(noticeOf(request))
  return 'queued'
}

/**
 * True for the first copy of a mail in the account, as lists send a second one; without a Message-ID its place names it.
 * Scanners give all their mails the same one, but not the same date.
 */
function claimNotice({ accountId, mailboxPath, uid, tempMessage, envelope }: AnnounceRequest): boolean {
  const id = plainMessageId(String(tempMessage.message_id ?? '')).toLowerCase()
  const key = id
    ? `${accountId}:${id} ${Number(envelope.date)}`
    : `${formatMailboxId(mailboxPath, accountId)}#${uid}`
  if (announced.has(key)) return false
  announced.add(key)
  if (announced.size > MAX_ANNOUNCED) announced.delete(announced.values().next().value!)
  return true
}

function notificationsAllowed(accountId: number, path: string): boolean {
  if (isDoNotDisturbOn()) return false
  const account = findById(accountId)
  return (
    account !== undefined &&
    account.notifications_enabled !== 0 &&
    isMailboxNotificationsEnabled(accountId, path)
  )
}

function noticeOf({ accountId, pid, tempMessage: row, envelope, isEncrypted }: AnnounceRequest): Notice {
  const addresses = (list: MessageEnvelopeObject['to']) =>
    (list ?? []).flatMap(({ address }) => address?.trim() || [])
  const encrypted = isEncrypted || encryptedSourceOf(row) !== null
  return {
    accountId,
    pid,
    messageId: String(row.message_id ?? ''),
    subject: String(row.subject ?? ''),
    fromName: envelope.from?.[0]?.name ?? '',
    fromAddress: envelope.from?.[0]?.address ?? '',
    encrypted,
    // What a notification shows leaves the app: it stands in the system's history and on shared screens.
    preview: encrypted
      ? ''
      : String(row.mail_preview ?? '')
          .replace(/\s+/g, ' ')
          .trim(),
    toAddresses: addresses(envelope.to),
    ccAddresses: addresses(envelope.cc),
    // A server fills in an address for one that it cannot read.
    replyToAddresses: addresses(envelope.replyTo).filter(isValidEmail),
  }
}
