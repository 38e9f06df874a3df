import { ref } from 'vue'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'

/** Asks for the passphrase of a private key until `use` accepts one or the user gives up. */
export async function withPassphrase(use: (passphrase: string) => Promise<'wrong' | 'done'>): Promise<void> {
  let message = t('reading.crypto.passphraseText')
  for (;;) {
    const passphrase = await useConfirm().prompt({
      title: t('reading.crypto.passphraseTitle'),
      message,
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
    withPassphrase(async passphrase => {
      const answer = await window.emailAPI.prepareEncryptedAttachments(pid, passphrase)
      if (!answer.ok && answer.status === 'needs-passphrase') return 'wrong'
      if (!answer.ok) useToast().error(t('reading.crypto.notUnlocked'))
      return 'done'
    })
  return { areLocked, unlock }
}
