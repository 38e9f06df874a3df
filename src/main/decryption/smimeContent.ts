/*
 * Maps what S/MIME processing reports for one mail to the columns to store, the content to show
 * and an encryption state. The outcomes are sorted out in steps: no S/MIME, content still closed,
 * content that cannot be read, and last the mails that were opened or are signed. Only that last
 * group gets a signer and a signature verdict.
 */
import { isEncryptedContainerSource } from '#main/mime/parts/cryptoStructure.ts'
import {
  SMIME_KEY_MISSING_NOTICE_BODY,
  SMIME_LOCKED_NOTICE_BODY,
} from '#main/mime/shared/encryptedNotices.ts'
import { plainTextToHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { processIncomingSMIME } from '#main/smime/SMIMEMailProcessor.ts'
import type { MailCryptoContext, MethodResult } from './mailCrypto.ts'

const CLOSED = {
  'encrypted-key-missing': {
    encryption: 'key-missing',
    shown: { html: SMIME_KEY_MISSING_NOTICE_BODY, text: 'S/MIME encrypted – certificate missing.' },
  },
  'encrypted-locked': {
    encryption: 'locked',
    shown: { html: SMIME_LOCKED_NOTICE_BODY, text: 'S/MIME encrypted – passphrase required.' },
  },
} as const

/** Null for a mail whose own type is not S/MIME. */
export async function processSmime(source: Buffer, context: MailCryptoContext): Promise<MethodResult | null> {
  const { accountId, senderAddress, skipAutoCollect } = context
  const result = await processIncomingSMIME(source, accountId ?? 0, { senderAddress, skipAutoCollect })
  if (result.status === 'not-smime') return null
  const columns = { smime_status: result.status, smime_error: result.reason ?? null }
  if (result.status === 'encrypted-key-missing' || result.status === 'encrypted-locked')
    return { ...CLOSED[result.status], columns }
  // A detached signature that cannot be read leaves the mail's own text as it is.
  if (result.status !== 'signed' && !('decryptedRaw' in result))
    return { columns, encryption: isEncryptedContainerSource(source) ? 'failed' : undefined }

  // For 'encrypted' the verdict is null, as there is no signature to judge. Otherwise only an
  // exact true gives 1, so a missing signatureValid counts as 0.
  const verdict = {
    ...columns,
    smime_signed_by: result.signerFingerprint ?? result.signerEmail ?? null,
    smime_signature_valid: result.status === 'encrypted' ? null : Number(result.signatureValid === true),
  }
  // Undefined means there is nothing to show in place of the mail's text. An empty string goes on,
  // and the plain text is then turned into HTML.
  if (result.html === undefined) return { columns: verdict }
  const text = result.text ?? null
  const shown = { html: result.html || plainTextToHtml(text), text }
  const innerMime = result.status === 'signed' ? result.innerMime : result.decryptedRaw
  return { columns: verdict, shown, ...(innerMime && { encryption: 'decrypted', innerMime }) }
}
