import { ref } from 'vue'
import type { PgpKey } from '#main/openpgp/channels.ts'
import { nameOfKey } from '#main/openpgp/shared/keyState.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'

/** Asks for the passphrase of the key that opens the mail until `use` accepts one or the user gives up. */
export async function withPassphrase(
  mailPid: number,
  use: (passphrase: string) => Promise<'wrong' | 'done'>,
): Promise<void> {
  const keys = await lockedKeysFor(mailPid)
  let message = t('reading.crypto.passphraseText')
  for (;;) {
    const passphrase = await useConfirm().prompt({
      title: t('reading.crypto.passphraseTitle'),
      message: [message, ...keys.map(nameOfKey)].join('\n'),
      inputType: 'password',
      confirmLabel: t('reading.crypto.unlock'),
    })
    if (passphrase === null || (passphrase.trim() && (await use(passphrase)) === 'done')) return
    message = t('reading.crypto.passphraseWrong')
  }
}

/** The files of an encrypted mail, once one of them has asked for the passphrase. */
export function useLockedFiles(pid: number) {
  const areLocked = ref(false)
  useEvent('crypto:attachment-needs-passphrase', ({ mailPid }) => {
    if (mailPid === pid) areLocked.value = true
  })
  useEvent('mail-crypto-content-updated', ({ pids }) => {
    if (pids.includes(pid)) areLocked.value = false
  })
  const unlock = () =>
    withPassphrase(pid, async passphrase => {
      const answer = await window.emailAPI.prepareEncryptedAttachments(pid, passphrase)
      if (!answer.ok && answer.status === 'needs-passphrase') return 'wrong'
      if (!answer.ok) useToast().error(t('reading.crypto.notUnlocked'))
      return 'done'
    })
  return { areLocked, unlock }
}

/** The OpenPGP keys of the addresses that it was sent to, or else all that have a passphrase. */
async function lockedKeysFor(mailPid: number): Promise<PgpKey[]> {
  const mail = await window.emailAPI.getMailForMailPid(mailPid)
  if (!mail || mail.smime_status) return []
  const keys = await window.pgpAPI.listKeys({ scope: 'private' })
  const locked = keys.filter(key => key.is_passphrase_protected && !key.passphrase_stored)
  const recipients = [...mail.mail_to, ...mail.mail_cc].map(({ address }) => address?.toLowerCase())
  const addressed = locked.filter(({ email }) => recipients.includes(email ?? ''))
  return addressed.length > 0 ? addressed : locked
}
