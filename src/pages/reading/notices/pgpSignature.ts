import { BadgeAlert, BadgeCheck, BadgeQuestionMark, BadgeX } from 'lucide'
import { watch } from 'vue'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { readableFingerprint } from '#main/openpgp/shared/keyState.ts'
import { awaitsCheck, signatureCoversOnlyPart, signatureReasons } from '#main/openpgp/shared/verdicts.ts'
import { useOnlineState } from '#pages/composables/useOnlineState.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import type { Notice, NoticeAction, NoticeSource } from './notice.ts'
import { withPassphrase } from './passphrase.ts'
import { confirmKey, useSenderKeys } from './senderKeys.ts'

/** Only a signature without any doubt is green, and only one that speaks against the mail takes the banner. */
const SIGNATURE_LOOKS = {
  valid: { icon: BadgeCheck, tone: 'success', isQuiet: true },
  unconfirmed: { icon: BadgeQuestionMark, isQuiet: true },
  unknown: { icon: BadgeQuestionMark, isQuiet: true },
  unchecked: { icon: BadgeQuestionMark, isQuiet: true },
  expired: { icon: BadgeAlert, tone: 'warning', isQuiet: true },
  missing: { icon: BadgeAlert, tone: 'warning', isQuiet: true },
  partial: { icon: BadgeAlert, tone: 'warning' },
  unreadable: { icon: BadgeAlert, tone: 'warning' },
  mismatch: { icon: BadgeX, tone: 'danger' },
  rejected: { icon: BadgeX, tone: 'danger' },
  revoked: { icon: BadgeX, tone: 'danger' },
  invalid: { icon: BadgeX, tone: 'danger' },
} satisfies Record<string, Pick<Notice, 'icon' | 'tone' | 'isQuiet'>>

export type SignatureLook = keyof typeof SIGNATURE_LOOKS

export function signatureNotice(look: SignatureLook, details: string[], actions?: NoticeAction[]): Notice {
  return {
    ...SIGNATURE_LOOKS[look],
    label: t(`reading.signature.label.${look}`),
    text: t(`reading.signature.text.${look}`),
    details,
    actions,
  }
}

function lookOf({ pgp_signature_state: state, pgp_error }: Mail): SignatureLook {
  const reasons = signatureReasons(pgp_error)
  if (state === 'pending') return 'unchecked'
  if (state === 'error') return reasons.includes('malformed') ? 'unreadable' : 'unchecked'
  if (state === 'unknown-key') return 'unknown'
  if (reasons.includes('key-revoked')) return 'revoked'
  if (state === 'invalid') return 'invalid'
  if (state === 'mismatch') return reasons.includes('key-rejected') ? 'rejected' : 'mismatch'
  if (signatureCoversOnlyPart(pgp_error)) return 'partial'
  if (reasons.includes('key-expired')) return 'expired'
  return state === 'valid' ? 'valid' : 'unconfirmed'
}

/** Also has a signature checked that still waits for it. */
export const pgpSignatureNotice: NoticeSource = ({ mail }) => {
  const { pid } = mail.value
  const { isOnline } = useOnlineState()
  const isSigned = () => !['none', null].includes(mail.value.pgp_signature_state)
  const keys = useSenderKeys(mail, isSigned)
  const verify = () => window.pgpAPI.verifyMail(pid)
  const isOwed = () => isSigned() && awaitsCheck(mail.value) && mail.value.crypto_content_status !== 'pending'
  watch([isOwed, isOnline], () => isOwed() && verify(), { immediate: true })

  async function recheck(): Promise<void> {
    const tryWith = async (passphrase?: string) => {
      const answer = await window.pgpAPI.recheckSignature({ mailPid: pid, passphrase })
      if (!answer.ok && answer.reason.endsWith('passphrase')) return 'wrong'
      if (!answer.ok) useToast().error(t('reading.signature.recheckFailed'))
      return 'done'
    }
    if (isOwed()) {
      if (!(await verify()).ok) useToast().error(t('reading.signature.recheckFailed'))
    } else if ((await tryWith()) === 'wrong') await withPassphrase(pid, tryWith)
  }

  return () => {
    if (!isSigned()) return null
    const { pgp_signed_by: signer, pgp_error, pgp_status } = mail.value
    const look = lookOf(mail.value)
    if (look === 'unchecked') {
      const canRecheck = isOwed() || pgp_status === 'decrypted'
      return signatureNotice(
        look,
        [],
        canRecheck ? [{ label: t('reading.signature.recheck'), run: recheck }] : [],
      )
    }
    const key = keys.value.find(({ fingerprint }) => fingerprint === signer)
    const details = [
      ...signatureReasons(pgp_error).map(reason => t(`reading.signature.reason.${reason}`)),
      ...(key?.label ? [t('reading.signature.signer', { name: key.label })] : []),
      ...(signer ? [t('reading.signature.pgpKey', { fingerprint: readableFingerprint(signer) })] : []),
    ]
    const confirm =
      key && look === 'unconfirmed' ? [{ label: t('reading.keys.confirm'), run: () => confirmKey(key) }] : []
    return signatureNotice(look, details, confirm)
  }
}
