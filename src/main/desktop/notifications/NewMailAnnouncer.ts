import type { MessageEnvelopeObject } from 'imapflow'
import { cameInThisRun } from '#main/arrivals/appearance.ts'
import type { RuleMove } from '#main/automation/engine/arrivalRules.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { guarded } from '#main/foundation/failures.ts'
import { hasMailFlag } from '#main/foundation/flags/flagLists.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import { maybeNotifyBounce } from '#main/intake/kinds/BounceNotifier.ts'
import { getBounceSettings } from '#main/intake/kinds/BounceSettings.ts'
import type { FolderContext, PreparedMailItem } from '#main/intake/pipeline/prepareMailWrite.ts'
import { folderAnnouncesNewMail } from '#main/live/shared/announcingFolders.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { isMailboxNotificationsEnabled } from '#main/localCopy/folders/MailboxDAO.ts'
import { isEncryptedContainerMessage } from '#main/mime/parts/cryptoStructure.ts'
import { encryptedSourceOf } from '#main/openpgp/shared/encryptedSource.ts'
import { isDoNotDisturbOn } from '../shared/doNotDisturb.ts'
import { type Notice, queueNotice } from './noticeBursts.ts'

interface Arrival {
  pid: number
  /** As it was written. */
  item: PreparedMailItem
  folder: FolderContext
  /** Left out when no rules run on this arrival. It must not lease a connection: a sync holds its folder's lock. */
  readRuleMove?: () => Promise<RuleMove | undefined>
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
export function announceIfNewArrival(arrival: Arrival): Promise<Outcome> {
  return guarded('[new-mail] announce failed:', () => announce(arrival), 'no-row' as const)
}

async function announce(arrival: Arrival): Promise<Outcome> {
  const { pid, item, folder, readRuleMove } = arrival
  const { row, message, uid } = item
  const { path, specialUse } = folder.mailbox
  const accountId = folder.mailAccount.id
  if (!(pid > 0)) return 'no-row'
  if (!cameInThisRun(folder.mailboxId, row.uid_validity, uid)) return 'not-arrival'
  if (!folderAnnouncesNewMail(path, specialUse, isGmailAccount(accountId))) return 'folder'
  if (hasMailFlag(message.flags, 'seen')) return 'seen'

  const claim = () => claimNotice(item, folder)
  const isBounce = row.is_bounce === 1
  if (isBounce) {
    if (!claim()) return 'already-announced'
    const isShown = guarded('[new-mail] bounce notification failed:', () =>
      maybeNotifyBounce(row, accountId, pid),
    )
    const { enabled, autoCleanup } = getBounceSettings()
    if (isShown || (enabled && autoCleanup === 'mark-read-archive' && item.structuralBounce)) return 'bounce'
  }
  const move = readRuleMove && (await guarded('[new-mail] rule check failed:', readRuleMove))
  if (move) {
    // What the user has filed where he wants to hear of new mail is told as if the server had filed it.
    const { target, marksRead } = move
    if (marksRead || !target || !notificationsAllowed(target.accountId, target.path)) return 'rule-moves'
  } else if (!notificationsAllowed(accountId, path)) return 'disabled'
  if (!isBounce && !claim()) return 'already-announced'
  queueNotice(noticeOf(arrival))
  return 'queued'
}

/**
 * True for the first copy of a mail in the account, as lists send a second one; without a Message-ID its place names it.
 * Scanners give all their mails the same one, but not the same date.
 */
function claimNotice({ uid, row, message }: PreparedMailItem, folder: FolderContext): boolean {
  const id = plainMessageId(String(row.message_id ?? '')).toLowerCase()
  const key = id
    ? `${folder.mailAccount.id}:${id} ${Number(message.envelope.date)}`
    : `${folder.mailboxId}#${uid}`
  if (announced.has(key)) return false
  announced.add(key)
  if (announced.size > MAX_ANNOUNCED) announced.delete(announced.values().next().value!)
  return true
}

function notificationsAllowed(accountId: number, path: string): boolean {
  if (isDoNotDisturbOn()) return false
  const account = findAccount(accountId)
  return (
    account !== undefined &&
    account.notifications_enabled !== 0 &&
    isMailboxNotificationsEnabled(accountId, path)
  )
}

function noticeOf({ pid, item, folder }: Arrival): Notice {
  const { row, message } = item
  const { envelope } = message
  const addresses = (list: MessageEnvelopeObject['to']) =>
    (list ?? []).flatMap(({ address }) => address?.trim() || [])
  // The row of a large mail tells only once its text has come.
  const encrypted = isEncryptedContainerMessage(message) || encryptedSourceOf(row) !== null
  return {
    accountId: folder.mailAccount.id,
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
