import { loadCryptoMailRow } from '#main/decryption/cryptoMailRow.ts'
import { ensureMailCryptoContent } from '#main/decryption/MailCryptoContentDAO.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { getAllOwnAddresses, getOwnAddressesForAccount } from '#main/localCopy/accounts/OwnAddresses.ts'
import { getMailForMailPid } from '#main/localCopy/mails/mailsByPid.ts'
import { sanitizeDisplayFilename } from '#main/mime/shared/AttachmentRisk.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { recentRefusal } from '#main/security/DecryptedContentCache.ts'
import { findOutboxItemForDraft } from '#main/sending/outbox/OutboxDAO.ts'
import { adoptExternalDraftAttachments } from '../drafts/externalDraftAttachments.ts'
import { inlineExternalDraftImages } from '../drafts/externalDraftImages.ts'
import { loadDraftBody } from '../drafts/externalDraftParts.ts'
import { isOwnDraft } from '../shared/isOwnDraft.ts'

const SLOW_LOAD_NOTICE_MS = 800

/** A double click must not open two windows. */
const draftsBeingPrepared = new Set<number>()

/**
 * True when the draft may be opened. A window saves what it shows and replaces the server's
 * copy with that, so the text, every file and every picture must be here first.
 */
export async function prepareDraftForEditing(pid: number): Promise<boolean> {
  if (draftsBeingPrepared.has(pid)) return false
  draftsBeingPrepared.add(pid)
  const notice = setTimeout(
    () => broadcast('show-toast', { type: 'info', title: '', message: t('compose.editDraft.loading') }),
    SLOW_LOAD_NOTICE_MS,
  )
  try {
    // A window could send it a second time.
    if (findOutboxItemForDraft(pid)) return refuse(t('compose.editDraft.queuedInOutboxMessage'), 'info')
    if (isReceived(pid)) {
      console.warn(`[editDraftGate] ${pid} not opened, it is a received mail`)
      return refuse(t('compose.editDraft.preparationFailedMessage'))
    }
    const obstacle = await loadEverything(pid)
    if (!obstacle) return true
    console.warn(`[editDraftGate] draft ${pid} not opened, its content could not be loaded`)
    return refuse(obstacle)
  } catch (error) {
    console.error('[editDraftGate] preparing the draft failed', error)
    return refuse(t('compose.editDraft.preparationFailedMessage'))
  } finally {
    clearTimeout(notice)
    draftsBeingPrepared.delete(pid)
  }
}

function isReceived(pid: number): boolean {
  const mail = getMailForMailPid(pid)
  if (!mail) return false
  const own = getOwnAddressesForAccount(mail.mail_account_id)
  // Local Folders have no address, and hold the drafts of all accounts.
  return !isOwnDraft(mail, own.size > 0 ? own : getAllOwnAddresses())
}

/** Returns what is missing, as a text for the user. */
async function loadEverything(pid: number): Promise<string | null> {
  const missing = (key: 'attachmentsUnavailableMessage' | 'imagesUnavailableMessage', names: string[]) => {
    if (names.length === 0) return null
    // The text of an encrypted draft stays readable when its key is locked again, its files do not.
    if (recentRefusal(pid)) return t('compose.editDraft.encryptedMessage')
    return t(`compose.editDraft.${key}`, {
      names: names.map(name => sanitizeDisplayFilename(name)).join(', '),
    })
  }
  if ((await loadDraftBody(pid)) === null) return t('compose.editDraft.textUnavailableMessage')
  // What a locked mail shows is a notice, and the window's first save would put that over the draft.
  if (loadCryptoMailRow(pid)?.crypto_content_status) {
    const { status } = await ensureMailCryptoContent(pid)
    if (status === 'unavailable') return t('compose.editDraft.textUnavailableMessage')
    if (status !== 'done' && status !== 'not-encrypted') return t('compose.editDraft.encryptedMessage')
  }
  const body = await loadDraftBody(pid)
  if (body === null) return t('compose.editDraft.textUnavailableMessage')
  const missingFiles = await adoptExternalDraftAttachments(pid, body)
  return (
    missing('attachmentsUnavailableMessage', missingFiles) ??
    missing(
      'imagesUnavailableMessage',
      await inlineExternalDraftImages(pid, (await loadDraftBody(pid)) ?? ''),
    )
  )
}

function refuse(message: string, type: 'error' | 'info' = 'error'): false {
  broadcast('show-toast', { type, title: t('compose.editDraft.notOpenedTitle'), message })
  return false
}
