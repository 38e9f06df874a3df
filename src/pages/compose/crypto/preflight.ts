import type { SendCryptoOptions, SubmittedMail } from '#main/sending/channels.ts'
import { describeCryptoSendError, parseCryptoSendError } from '#main/sending/shared/cryptoSendErrors.ts'
import { type Confirmation, useConfirm } from '#pages/composables/useConfirm.ts'
import { t } from '#pages/i18n.ts'
import { origin } from '../composition.ts'
import { translate } from '../translate.ts'
import type { Protection } from './cryptoChoice.ts'
import { lookUpAbilities, protection } from './protection.ts'

/**
 * The mail with signing and encryption that are known to work, and never with less than the window showed when
 * Send was pressed, unless the user agrees to that. Null when the user goes back to the mail; throws what no answer can fix.
 */
export async function settleCrypto(mail: SubmittedMail, shown: Protection): Promise<SubmittedMail | null> {
  await lookUpAbilities()
  const now = protection.value
  // A recipient who was added at the last moment may have changed what is advised.
  const isLess = (shown.encrypt && !now.encrypt) || (shown.sign && !now.sign)
  const options: SendCryptoOptions = {
    ...(isLess ? shown : now),
    // The key that was shown may be that of a sender who was replaced at the last moment.
    signingKeyId: isLess && shown.method !== now.method ? null : now.signingKeyId,
    passphrase: null,
    allowFromMismatch: false,
  }
  const {
    mail_account_id,
    from,
    to,
    cc,
    bcc,
    contentSourcePid: sourcePid,
    draftPid,
    beganPlain,
    inReplyTo,
    forwardedOf,
  } = mail
  const content = { sourcePid, draftPid: beganPlain ? null : draftPid, inReplyTo, forwardedOf }
  let plaintextConfirmed = false

  for (;;) {
    const settled = {
      pgpOptionsJson: options.encrypt || options.sign ? JSON.stringify(options) : null,
      plaintextConfirmed,
    }
    const check = await window.smtpAPI.preflightCrypto({
      mail_account_id,
      from,
      to,
      cc,
      bcc,
      content,
      ...settled,
    })
    if (check.ok) return { ...mail, ...settled }
    const message = describeCryptoSendError(check.error, translate) ?? check.error

    const code = parseCryptoSendError(check.error)?.code
    switch (code) {
      case 'PGP_PASSPHRASE_REQUIRED':
      case 'PGP_PASSPHRASE_INVALID':
        options.passphrase = await useConfirm().prompt({
          title: t('compose.crypto.passphraseTitle'),
          // The other text is for the outbox, where nobody can be asked.
          message: code === 'PGP_PASSPHRASE_INVALID' ? message : '',
          inputType: 'password',
          confirmLabel: t('compose.window.send'),
        })
        if (options.passphrase === null) return null
        break
      case 'SMIME_SIGN_FROM_MISMATCH':
        if (
          !(await agrees({
            title: t('compose.crypto.signQuestion'),
            message,
            confirmLabel: t('compose.crypto.signAnyway'),
          }))
        )
          return null
        options.allowFromMismatch = true
        break
      case 'REPLY_NEEDS_ENCRYPTION':
        if (!(await agreesToPlain(t('compose.crypto.wasEncrypted')))) return null
        plaintextConfirmed = true
        break
      case 'PGP_MISSING_KEYS':
      case 'PGP_UNTRUSTED_KEYS':
      case 'PGP_REVOKED_KEYS':
      case 'EXPIRED_KEYS':
      case 'SMIME_MISSING_CERTS':
      case 'SMIME_UNTRUSTED_CERTS':
        // One answer settles both: that it can't be encrypted, and that its content was so far.
        plaintextConfirmed = Boolean(origin.value.protection)
        if (
          !(await agreesToPlain(
            plaintextConfirmed ? `${message} ${t('compose.crypto.wasEncrypted')}` : message,
          ))
        )
          return null
        options.encrypt = false
        break
      default:
        throw new Error(check.error)
    }
  }
}

const agrees = (question: Partial<Confirmation>) => useConfirm().confirm({ ...question, variant: 'danger' })

const agreesToPlain = (message: string) =>
  agrees({ title: t('compose.crypto.plainQuestion'), message, confirmLabel: t('compose.crypto.sendPlain') })
