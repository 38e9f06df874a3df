import { parseCryptoSendError } from '#main/sending/shared/cryptoSendErrors.ts'
import { t } from '#pages/i18n.ts'
import { confirmKey } from '#pages/reading/notices/senderKeys.ts'
import { trustStoredCertificate } from '#pages/reading/notices/smimeSignature.ts'

/** Asks about each key or certificate that the mail can't be encrypted without. Undefined for any other refusal. */
export function confirmationFor(refusal: string): { label: string; run(): Promise<void> } | undefined {
  const { code, concerned = [] } = parseCryptoSendError(refusal) ?? {}
  if (code === 'PGP_UNTRUSTED_KEYS')
    return { label: t('reading.keys.confirm'), run: () => confirmKeysOf(concerned) }
  if (code === 'SMIME_UNTRUSTED_CERTS')
    return { label: t('smimeSettings.confirm'), run: () => trustCertificatesOf(concerned) }
  return undefined
}

async function confirmKeysOf(emails: string[]): Promise<void> {
  const reports = await window.pgpAPI.recipientKeys({ mail_account_id: null, emails })
  for (const { email, unconfirmed } of reports) if (unconfirmed) await confirmKey({ ...unconfirmed, email })
}

async function trustCertificatesOf(recipient_emails: string[]): Promise<void> {
  const { recipients } = await window.smimeAPI.getEncryptionRecommendation({ recipient_emails })
  for (const { fingerprint } of recipients) if (fingerprint) await trustStoredCertificate(fingerprint)
}
