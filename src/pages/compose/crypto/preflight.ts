import { nameOfKey } from '#main/openpgp/shared/keyState.ts'
import type { SendCryptoOptions, SubmittedMail } from '#main/sending/channels.ts'
import { describeCryptoSendError, parseCryptoSendError } from '#main/sending/shared/cryptoSendErrors.ts'
import { type Confirmation, useConfirm } from '#pages/composables/useConfirm.ts'
import { t } from '#pages/i18n.ts'
import { origin } from '../composition.ts'
import { translate } from '../translate.ts'
import { confirmationFor } from './confirming.ts'
import type { Protection } from './cryptoChoice.ts'
import { abilities, lookUpAbilities, protection } from './protection.ts'

/**
 * The mail with signing and encryption that are known to work, and never with less than the window showed when
 * Send was pressed, unless the user agrees to that. Null when the user goes back to the mail; throws what no answer can fix.
 */
export async function settleCrypto(mail: SubmittedMail, shown: Protection): Promise<SubmittedMail | null> {
  await lookUpAbilities()
  const options: SendCryptoOptions = {
    ...protection.value,
    // A sender who was taken at the last moment may have no key for it.
    sign: shown.sign || protection.value.sign,
    passphrase: null,
    allowFromMismatch: false,
  }
  const { mail_account_id, from, to, cc, bcc, contentSourcePid: sourcePid } = mail
  const { draftPid, beganPlain, inReplyTo, forwardedOf } = mail
  const content = { sourcePid, draftPid: beganPlain ? null : draftPid, inReplyTo, forwardedOf }
  const asked = { mail_account_id, from, to, cc, bcc, content }
  let plaintextConfirmed = false

  for (;;) {
    const settled = {
      pgpOptionsJson: options.encrypt || options.sign ? JSON.stringify(options) : null,
      plaintextConfirmed,
    }
    const check = await window.smtpAPI.preflightCrypto({ ...asked, ...settled })
    if (check.ok) return { ...mail, ...settled }
    const answer = await askAbout(check.error)
    if (!answer) return null
    Object.assign(options, answer.options)
    plaintextConfirmed = answer.plaintextConfirmed ?? plaintextConfirmed
  }
}

interface Answer {
  options?: Partial<SendCryptoOptions>
  plaintextConfirmed?: boolean
}

/** What the user allows after a refusal. Null when the user goes back to the mail; throws what no answer can fix. */
async function askAbout(error: string): Promise<Answer | null> {
  const message = describeCryptoSendError(error, translate) ?? error
  const { code, concerned = [] } = parseCryptoSendError(error) ?? {}
  switch (code) {
    case 'PGP_PASSPHRASE_REQUIRED':
    case 'PGP_PASSPHRASE_INVALID': {
      const key = abilities.value.pgp.keys?.find(({ fingerprint }) => concerned.includes(fingerprint))
      const passphrase = await useConfirm().prompt({
        title: t('compose.crypto.passphraseTitle'),
        // The other text is for the outbox, where nobody can be asked.
        message: [code === 'PGP_PASSPHRASE_INVALID' && message, key && nameOfKey(key)]
          .filter(Boolean)
          .join('\n'),
        inputType: 'password',
        confirmLabel: t('compose.window.send'),
      })
      return passphrase === null ? null : { options: { passphrase } }
    }
    case 'PGP_SIGN_FROM_MISMATCH':
    case 'SMIME_SIGN_FROM_MISMATCH': {
      const question = {
        title: t(`compose.crypto.${code === 'PGP_SIGN_FROM_MISMATCH' ? 'signKeyQuestion' : 'signQuestion'}`),
        message,
        confirmLabel: t('compose.crypto.signAnyway'),
      }
      return (await ask(question)) === 'confirm' ? { options: { allowFromMismatch: true } } : null
    }
    case 'REPLY_NEEDS_ENCRYPTION':
      return (await askForPlain(t('compose.crypto.wasEncrypted'))) === 'confirm'
        ? { plaintextConfirmed: true }
        : null
    case 'PGP_MISSING_KEYS':
    case 'PGP_UNTRUSTED_KEYS':
    case 'PGP_REVOKED_KEYS':
    case 'PGP_UNFIT_KEYS':
    case 'EXPIRED_KEYS':
    case 'SMIME_MISSING_CERTS':
    case 'SMIME_UNTRUSTED_CERTS': {
      // One answer settles both: that it can't be encrypted, and that its content was so far.
      const plaintextConfirmed = Boolean(origin.value.protection)
      const question = plaintextConfirmed ? `${message} ${t('compose.crypto.wasEncrypted')}` : message
      const confirmation = confirmationFor(error)
      const choice = await askForPlain(question, confirmation?.label)
      if (choice === 'secondary') await confirmation?.run()
      if (choice !== 'confirm') return choice === 'secondary' ? {} : null
      return { options: { encrypt: false }, plaintextConfirmed }
    }
    default:
      throw new Error(error)
  }
}

const ask = (question: Partial<Confirmation>) => useConfirm().ask({ ...question, variant: 'danger' })

const askForPlain = (message: string, secondaryLabel = '') =>
  ask({
    title: t('compose.crypto.plainQuestion'),
    message,
    confirmLabel: t('compose.crypto.sendPlain'),
    secondaryLabel,
  })
