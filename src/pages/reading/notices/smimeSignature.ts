import { computed, watch } from 'vue'
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import { readableFingerprint } from '#main/openpgp/shared/keyState.ts'
import { describeSmimeSignature, receivedAtOf } from '#main/smime/shared/SmimeSignatureVerdict.ts'
import { showDialog } from '#pages/composables/useDialog.ts'
import { useOnlineState } from '#pages/composables/useOnlineState.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import CertificateDialog from '#pages/settings/smime/CertificateDialog.vue'
import { trustCertificate } from '#pages/settings/smime/certificateActions.ts'
import type { NoticeSource } from './notice.ts'
import { type SignatureLook, signatureNotice } from './pgpSignature.ts'

const LOOKS = {
  verified: 'valid',
  unconfirmed: 'unconfirmed',
  revoked: 'revoked',
  mismatch: 'mismatch',
  invalid: 'invalid',
} satisfies Record<string, SignatureLook>

export async function trustStoredCertificate(fingerprint: string): Promise<void> {
  const cert = await window.smimeAPI.getCertificateDetails(fingerprint)
  if (cert.ok && cert.found) await trustCertificate(cert)
}

/** Also has a signature checked that still waits for it. */
export const smimeSignatureNotice: NoticeSource = ({ mail }) => {
  const { isOnline } = useOnlineState()
  const fingerprint = computed(() => mail.value.smime_signed_by)
  const { data: signer } = useQuery(
    async () => {
      const answer = fingerprint.value ? await window.smimeAPI.getSignerInfo(fingerprint.value) : null
      return answer?.ok ? answer : undefined
    },
    { staleOn: ['smime-certificates-changed'] },
  )
  const verdict = computed(() =>
    describeSmimeSignature({
      status: mail.value.smime_status,
      signatureValid: mail.value.smime_signature_valid,
      signedBy: fingerprint.value,
      signer: signer.value,
      senderAddress: displayedSenderAddress(mail.value.mail_from),
      receivedAt: receivedAtOf(mail.value.date),
    }),
  )
  const verify = () => window.pgpAPI.verifyMail(mail.value.pid)
  const isOwed = () => verdict.value.kind === 'unchecked' && mail.value.crypto_content_status !== 'pending'
  watch([isOwed, isOnline], () => isOwed() && verify(), { immediate: true })

  async function recheck(): Promise<void> {
    if (!(await verify()).ok) useToast().error(t('reading.signature.recheckFailed'))
  }

  const showCertificate = () => showDialog(CertificateDialog, { fingerprint: fingerprint.value })

  const trustSigner = () => trustStoredCertificate(fingerprint.value ?? '')

  return () => {
    const { kind, reason } = verdict.value
    if (kind === 'none' || kind === 'loading') return null
    if (kind === 'unchecked')
      return signatureNotice(kind, [], [{ label: t('reading.signature.recheck'), run: recheck }])
    const facts = signer.value?.found ? signer.value : null
    const details = [
      ...(facts
        ? [
            t('reading.signature.signer', {
              name: [facts.subject_cn, ...facts.emails].filter(Boolean).join(', '),
            }),
          ]
        : []),
      ...(fingerprint.value
        ? [t('reading.signature.certificate', { fingerprint: readableFingerprint(fingerprint.value) })]
        : []),
    ]
    if (kind === 'invalid' && mail.value.smime_error) details.push(mail.value.smime_error)
    const actions = [
      ...(reason === 'cert-unconfirmed' ? [{ label: t('smimeSettings.confirm'), run: trustSigner }] : []),
      ...(facts ? [{ label: t('reading.signature.showCertificate'), run: showCertificate }] : []),
    ]
    if (reason === 'cert-rejected') return signatureNotice('rejected', details, actions)
    return signatureNotice(
      kind === 'verified' && facts?.is_expired ? 'expired' : LOOKS[kind],
      details,
      actions,
    )
  }
}
