/*
 * Joins the unpacking of TNEF mails with the calls for encrypted and signed mails, spread over
 * `emailAPI`, `pgpAPI` and `smimeAPI`. Methods that take only a mail go through one adapter, while
 * the unlock methods pass the page's arguments on unchanged.
 */
import type { Calls } from '../../calls.ts'

export function mimeBridge({ request, subscription, allow }: Calls) {
  allow('mail-attachments-changed')
  // Lets a page call with a bare pid where the channel wants an object: 7 becomes `{ mailPid: 7
  // }`, and the answer comes back untouched.
  const ofMail =
    <Answer>(send: (request: { mailPid: number }) => Answer) =>
    (mailPid: number) =>
      send({ mailPid })
  const prepareAttachments = request('crypto:prepare-attachments')
  return {
    emailAPI: {
      expandTnefMail: ofMail(request('tnef:expand-mail')),
      ensureMailCryptoContent: ofMail(request('crypto:ensure-mail-content')),
      // The passphrase is optional, and pid and passphrase travel together in one object.
      prepareEncryptedAttachments: (mailPid: number, passphrase?: string) =>
        prepareAttachments({ mailPid, passphrase }),
      onMailCryptoContentUpdated: subscription('mail-crypto-content-updated'),
      onEncryptedAttachmentNeedsPassphrase: subscription('crypto:attachment-needs-passphrase'),
    },
    pgpAPI: {
      unlockMail: request('pgp:unlock-mail'),
      verifyMail: ofMail(request('pgp:verify-mail')),
      recheckSignature: request('pgp:recheck-signature'),
    },
    smimeAPI: { unlockMail: request('smime:unlock-mail') },
  }
}
