import { useConfirm } from '#pages/composables/useConfirm.ts'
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
