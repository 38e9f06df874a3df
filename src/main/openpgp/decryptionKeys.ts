import { requeueEncryptedMails } from '#main/decryption/cryptoFollowUp.ts'
import { clearDecryptedContent, forgetRefusals } from '#main/security/DecryptedContentCache.ts'
import { recheckUncheckedDecrypted } from './signatures/staleVerdicts.ts'

/** A private key, a certificate or a stored passphrase came. Never throws. */
export function onDecryptionKeyAdded(): void {
  forgetRefusals()
  requeueEncryptedMails()
  recheckUncheckedDecrypted()
}

/** `reason` is for the log. */
export function onDecryptionKeyRemoved(reason: string): void {
  clearDecryptedContent(reason)
}
