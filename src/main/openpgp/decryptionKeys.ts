import { requeueEncryptedMails } from '#main/decryption/cryptoFollowUp.ts'
import { clearDecryptedContent, forgetRefusals } from '#main/security/DecryptedContentCache.ts'
import { recheckUncheckedDecrypted } from './signatures/staleVerdicts.ts'

/** A private key, a certificate or a stored passphrase came, for one account or (null) for any. Never throws. */
export function onDecryptionKeyAdded(accountId: number | null): void {
  forgetRefusals()
  requeueEncryptedMails(accountId)
  recheckUncheckedDecrypted()
}

/** `reason` is for the log. */
export function onDecryptionKeyRemoved(reason: string): void {
  clearDecryptedContent(reason)
}
