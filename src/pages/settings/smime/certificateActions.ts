/*
 * Offers a file picker for certificates and builds the menu of what can be done with one of them.
 * The state of the certificate decides which entries are offered, and their work goes through
 * window.smimeAPI, apart from the details dialog. Trusting, exporting the private key and deleting
 * ask the user first, while the other entries run at once. Nothing here changes the certificate
 * object passed in, so a menu reflects the state at the time it was built.
 */
import { readableFingerprint } from '#main/openpgp/shared/keyState.ts'
import type { CertificateView, TrustStatus } from '#main/smime/channels.ts'
import { confirmDanger, useConfirm } from '#pages/composables/useConfirm.ts'
import { showDialog } from '#pages/composables/useDialog.ts'
import { t } from '#pages/i18n.ts'
import { action, type KeyAction } from '../openpgp/keyActions.ts'
import CertificateDialog from './CertificateDialog.vue'

/** One byte more than the main process takes, so that it refuses a larger file in its own words. */
const MAX_FILE_BYTES = 2 * 1024 * 1024 + 1

/** Lets the user pick a file, and reads it as Base64. */
export function chooseFile(accept: string): Promise<{ name: string; fileData: string } | undefined> {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept })
  return new Promise(resolve => {
    // Without this the promise would stay pending once the user closes the picker without a
    // choice.
    input.oncancel = () => resolve(undefined)
    input.onchange = async () => {
      const file = input.files?.[0]
      const bytes = new Uint8Array(
        file ? await file.slice(0, MAX_FILE_BYTES).arrayBuffer() : new ArrayBuffer(0),
      )
      // Each byte becomes one character, since btoa throws on codes above 255. Converting them one
      // by one avoids a single fromCharCode call with millions of arguments. A file cut at
      // 2,097,153 bytes gives 2,796,204 Base64 characters, and an empty file gives an empty
      // string.
      resolve(
        file && {
          name: file.name,
          fileData: btoa(Array.from(bytes, byte => String.fromCharCode(byte)).join('')),
        },
      )
    }
    // The handlers are in place before the picker opens.
    input.click()
  })
}

export const chooseCertificateFile = () => chooseFile('.cer,.crt,.pem,.der')

export async function trustCertificate({
  id,
  emails,
  fingerprint,
}: Pick<CertificateView, 'id' | 'emails' | 'fingerprint'>): Promise<void> {
  const isSure = await useConfirm().confirm({
    title: t('smimeSettings.confirmTitle'),
    message: t('smimeSettings.confirmText', {
      address: emails.join(', '),
      fingerprint: readableFingerprint(fingerprint),
    }),
    confirmLabel: t('smimeSettings.confirm'),
  })
  if (isSure) await window.smimeAPI.setTrustStatus({ id, status: 'trusted' })
}

/** What can be done with a certificate, in the groups of its menu. */
export function certificateActions(cert: CertificateView): KeyAction[][] {
  const { smimeAPI } = window
  const { id, is_private: isOwn, trust_status: trust } = cert
  // Being the primary certificate needs both a private key and a mail account.
  const hasAccount = isOwn && cert.mail_account_id !== null
  // Returns a function, so the status is sent when the entry runs and not while the menu is built.
  const setTrust = (status: TrustStatus) => () => smimeAPI.setTrustStatus({ id, status })
  // Declining yields false, and the && then skips the export.
  const exportKey = async () =>
    (await confirmDanger(t('smimeSettings.exportKey'), t('smimeSettings.exportKeyText'), t('common.save'))) &&
    smimeAPI.exportToFile({ id, includePrivate: true })
  const remove = async () =>
    (await confirmDanger(
      t('smimeSettings.deleteTitle'),
      t(isOwn ? 'smimeSettings.deleteOwnText' : 'smimeSettings.deleteOtherText'),
    )) && smimeAPI.deleteCertificate(id)
  // Someone else's certificate that is 'pending' is offered confirm and reject; once 'trusted', it
  // is offered withdraw and reject instead.
  return [
    [
      {
        label: t('smimeSettings.details'),
        run: () => showDialog(CertificateDialog, { fingerprint: cert.fingerprint, stored: cert }),
      },
    ],
    [
      ...action(hasAccount && !cert.is_primary_signing, t('smimeSettings.useForSigning'), () =>
        smimeAPI.setPrimarySigning(id),
      ),
      ...action(hasAccount && !cert.is_primary_encryption, t('smimeSettings.useForEncryption'), () =>
        smimeAPI.setPrimaryEncryption(id),
      ),
      ...action(trust !== 'trusted', t('smimeSettings.confirm'), () => trustCertificate(cert)),
      ...action(!isOwn && trust === 'trusted', t('smimeSettings.withdraw'), setTrust('pending')),
      ...action(!isOwn && trust !== 'rejected', t('smimeSettings.reject'), setTrust('rejected')),
    ],
    [
      ...action(true, t('smimeSettings.revalidate'), () => smimeAPI.revalidateCertificate(id)),
      ...action(true, t('smimeSettings.export'), () => smimeAPI.exportToFile({ id })),
      ...action(isOwn, t('smimeSettings.exportKey'), exportKey),
    ],
    action(true, t('common.delete'), remove),
  ]
}
