/*
 * Gives the page its calls for decrypting mails, checking signatures and unlocking with PGP or
 * S/MIME. Methods that need just a mail share one adapter, and two listeners report updated
 * content and attachments that need a passphrase.
 */
import type { Calls } from '../../calls.ts'

export function decryptionBridge({ request, subscription }: Calls) {
  // Turns a call that takes an object into one that takes the bare pid, keeping its answer type:
  // `ofMail(send)(7)` runs `send({ mailPid: 7 })`.
  const ofMail =
    <Answer>(send: (request: { mailPid: number }) => Answer) =>
    (mailPid: number) =>
      send({ mailPid })
  const prepareAttachments = request('crypto:prepare-attachments')
  return {
    emailAPI: {
      ensureMailCryptoContent: ofMail(request('crypto:ensure-mail-content')),
      // Without a passphrase the key is still sent, holding undefined.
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
