import type { FetchMessageObject } from 'imapflow'
import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { updateMailOnWorker } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { beginsArmored } from '#main/mime/parts/armoredMessage.ts'
import { isEncryptedContainerStructure, smimeSignedKindOfMessage } from '#main/mime/parts/cryptoStructure.ts'
import { isPgpSignatureAttachment } from '#main/openpgp/signatures/DetachedSignedParts.ts'
import { isGivenUp } from './begunDecryptions.ts'
import { scheduleCryptoFollowUp } from './cryptoFollowUp.ts'
import { announceContent, loadCryptoMailRow } from './cryptoMailRow.ts'
import { decryptStoredMail } from './MailCryptoContentDAO.ts'
import { learnKeysOfMail } from './mailKeyImport.ts'
import { owedCryptoColumns } from './owedCryptoWork.ts'
import { verifyStoredMailSignature } from './PgpVerifyMail.ts'
import { verifyStoredSmimeSignature } from './SmimeVerifyMail.ts'

// Crypto for a mail that is fetched by itself, on demand or as it arrives, and need not wait for the background pass.

/** For a body that is fetched on demand and so does not pass the sync's steps. Never rejects. */
export async function settleCryptoOfSource(
  pid: number,
  source: Buffer,
  parsed: ParsedMessage,
): Promise<void> {
  await guarded(`[CryptoContent] the keys of pid=${pid} could not be read:`, async () => {
    const row = loadCryptoMailRow(pid)
    if (row?.mail_account_id && row.account_type !== 'local')
      await learnKeysOfMail(pid, row.mail_account_id, {}, parsed)
  })
  await decryptOrVerify(pid, source, parsed)
}

/** For a stored mail whose whole message is at hand, which saves a second fetch. Never rejects. */
export async function decryptOrVerify(pid: number, source: Buffer, parsed: ParsedMessage): Promise<void> {
  await guarded(`[CryptoContent] pid=${pid} could not be decrypted or checked:`, async () => {
    if (isEncryptedContainerStructure(parsed.structure) || beginsArmored(parsed.text)) {
      if (!isGivenUp(pid)) await decryptStoredMail(pid, { source, mode: 'follow-up' })
    } else if (parsed.pgpInlineSigned || parsed.attachments.some(isPgpSignatureAttachment)) {
      await verifyStoredMailSignature(pid, { source })
    } else if (smimeSignedKindOfMessage({ source })) {
      await verifyStoredSmimeSignature(pid, { source })
    }
  })
}

/** After a fetch of the text parts alone, which is not enough to check or decrypt: marks what is owed. Never rejects. */
export async function noteCryptoOfTextParts(
  pid: number,
  message: FetchMessageObject,
  parsed: ParsedMessage,
): Promise<void> {
  await guarded(`[CryptoContent] pid=${pid} could not be marked:`, async () => {
    const owed = owedCryptoColumns(message, parsed, true)
    const row = loadCryptoMailRow(pid)
    if (!row?.mail_account_id) return
    await learnKeysOfMail(pid, row.mail_account_id, message, parsed)
    const isUnopened = [null, 'unfetched'].includes(row.crypto_content_status)
    const isUnclaimed = !row.pgp_status && !row.smime_status && isUnopened
    if (!isUnclaimed || Object.keys(owed).length === 0) return
    await withTransactionLock(() => updateMailOnWorker(pid, owed))
    announceContent(pid)
    scheduleCryptoFollowUp()
  })
}
