/*
 * Tells how an encrypted mail stands: decrypted, decrypted but unsigned, or still closed and why.
 * The first two notices only read the mail's status fields. The third also acts: it asks the main
 * process to decrypt when the message opens, and again when the mail's status, the connection or
 * the app's lock changes. The outcome is read back from the mail itself, apart from isOutOfReach,
 * which remembers that the last attempt got nowhere.
 */
import { Lock, LockKeyhole } from 'lucide'
import { ref, watch } from 'vue'
import { guarded } from '#main/foundation/failures.ts'
import { mailBodyStateOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { encryptedSourceOf } from '#main/openpgp/shared/encryptedSource.ts'
import { useOnlineState } from '#pages/composables/useOnlineState.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { entrance } from '#pages/entrance.ts'
import { t } from '#pages/i18n.ts'
import { roleOf } from '#pages/mailCommands/target.ts'
import type { Notice, NoticeSource } from './notice.ts'
import { useLockedFiles, withPassphrase } from './passphrase.ts'
import { signatureNotice } from './pgpSignature.ts'

/**
 * An S/MIME mail that is merely 'signed' does not count, as it was never encrypted.
 */
const isDecrypted = (pgp: string | null, smime: string | null) =>
  pgp === 'decrypted' || smime === 'encrypted' || smime === 'signed+encrypted'

export const encryptedNotice: NoticeSource =
  ({ mail }) =>
  () => {
    const { pgp_status, smime_status } = mail.value
    if (!isDecrypted(pgp_status, smime_status)) return null
    // Any pgp_status wins: the method reads S/MIME only when that field is empty.
    return {
      icon: Lock,
      tone: 'success',
      label: t('reading.crypto.encryptedLabel'),
      text: t('reading.crypto.encrypted', { method: pgp_status ? 'OpenPGP' : 'S/MIME' }),
      isQuiet: true,
    }
  }

/** Only a signature tells who encrypted a mail. */
export const unsignedNotice: NoticeSource =
  ({ mail }) =>
  () => {
    const { pgp_status, pgp_signature_state: state, smime_status, crypto_content_status: status } = mail.value
    const role = roleOf(mail.value)
    // What the user has sent shows before its copy is opened, which tells.
    if (role === 'drafts' || (role === 'sent' && status !== 'done')) return null
    // Any signature state but 'none' counts as signed, even a bad one, since another notice speaks
    // of it.
    const isSigned = smime_status === 'signed+encrypted' || (state !== null && state !== 'none')
    if (!isDecrypted(pgp_status, smime_status) || isSigned) return null
    return signatureNotice('missing', [])
  }

/** Why the text or the files of an encrypted mail cannot be read. Also has a mail decrypted that still waits for it. */
export const closedMailNotice: NoticeSource = ({ mail }) => {
  const { pid } = mail.value
  const { isOnline } = useOnlineState()
  const files = useLockedFiles(pid)
  const isOutOfReach = ref(false)

  async function decrypt(): Promise<void> {
    const { crypto_content_status: status } = mail.value
    // A mail never tried is asked for only when its body is 'unavailable'; a pending one is asked
    // for in any case. Final states such as 'key-missing' are left alone.
    const isUntried = !status || status === 'unfetched'
    if (status !== 'pending' && !(isUntried && mailBodyStateOf(mail.value) === 'unavailable')) return
    // Cleared before asking, so that a repeated attempt shows "decrypting" again instead of the
    // old failure.
    isOutOfReach.value = false
    // Refused behind the lock.
    const ask = () => window.emailAPI.ensureMailCryptoContent(pid)
    // A call that throws counts as 'unavailable' too, which leads to the button for trying again.
    const answer = await guarded('A mail could not be decrypted:', ask, { status: 'unavailable' })
    isOutOfReach.value = answer.status === 'unavailable'
  }
  const causes = [() => mail.value.crypto_content_status, isOnline, () => entrance.isLocked]
  // Runs at once for the first attempt. Later a restored connection or an unlocked app repeats it
  // without a click.
  watch(causes, decrypt, { immediate: true })

  const unlock = () =>
    withPassphrase(pid, async passphrase => {
      const { unlockMail } = mail.value.smime_status ? window.smimeAPI : window.pgpAPI
      const answer = await unlockMail({ mailPid: pid, passphrase })
      // Only a passphrase that does not fit answers 'wrong'. Any other failure is told in a toast
      // and ends the request as 'done'.
      if (!answer.ok && answer.status === 'encrypted-locked') return 'wrong'
      if (!answer.ok) useToast().error(answer.error, t('reading.crypto.notUnlocked'))
      return 'done'
    })

  return (): Notice | null => {
    const { crypto_content_status: status, pgp_status, smime_status } = mail.value
    const locked = (text: string, run: () => unknown): Notice => ({
      icon: LockKeyhole,
      label: t('reading.crypto.lockedLabel'),
      text,
      actions: [{ label: t('reading.crypto.enterPassphrase'), run }],
    })
    // Comes before the test for shown text, because files can be locked in a mail whose text is
    // already readable.
    if (files.areLocked.value) return locked(t('reading.crypto.filesLocked'), files.unlock)
    const source = encryptedSourceOf(mail.value)
    // A long text comes apart from its mail.
    const hasText = mail.value.listBodyState === 'present' || mailBodyStateOf(mail.value) === 'present'
    // Both are needed: a mail marked as decrypted whose text has not arrived still counts as
    // closed.
    const isShown = isDecrypted(pgp_status, smime_status) && hasText
    if (!source || isShown || status === 'unfetched') return null
    if (status === 'locked') return locked(t('reading.crypto.locked'), unlock)

    const closed = { icon: LockKeyhole, label: t('reading.crypto.closedLabel') }
    if (status === 'pending' && !isOutOfReach.value)
      return { ...closed, text: t('reading.crypto.decrypting') }
    if (status === 'pending')
      return {
        ...closed,
        text: t('reading.crypto.outOfReach'),
        actions: [{ label: t('reading.tryAgain'), run: decrypt }],
      }
    if (status === 'key-missing')
      return {
        ...closed,
        tone: 'warning',
        text: t(
          source.method === 'smime' ? 'reading.crypto.certificateMissing' : 'reading.crypto.keyMissing',
        ),
      }
    // What reaches this point has failed for good or for an unnamed reason. Without a recorded
    // error the empty string is filtered out and the details stay empty.
    const details = [mail.value.pgp_error ?? mail.value.smime_error ?? ''].filter(Boolean)
    return { ...closed, tone: 'warning', text: t('reading.crypto.failed'), details }
  }
}
