import { isPgpEncryptedStatus } from './verdicts.ts'

/** The columns of `mails` that tell whether a mail came encrypted. */
export interface CryptoStatusColumns {
  pgp_status?: string | null
  smime_status?: string | null
  crypto_content_status?: string | null
}

/** The method is null while the mail has not been opened far enough to tell. */
interface EncryptedSource {
  method: 'pgp' | 'smime' | null
}

export const UNOPENED_CONTENT = ['unfetched', 'pending', 'locked', 'key-missing', 'failed', 'no-source']

function encryptedMethodOfStatus(pgpStatus: unknown, smimeStatus: unknown): 'pgp' | 'smime' | null {
  if (typeof smimeStatus === 'string' && smimeStatus.includes('encrypted')) return 'smime'
  return isPgpEncryptedStatus(pgpStatus) ? 'pgp' : null
}

/** Null for a mail that came in plain, signed or not. */
export function encryptedSourceOf(row: CryptoStatusColumns | null | undefined): EncryptedSource | null {
  const method = encryptedMethodOfStatus(row?.pgp_status, row?.smime_status)
  if (method) return { method }
  if (!UNOPENED_CONTENT.includes(row?.crypto_content_status ?? '')) return null
  return { method: row?.smime_status === 'error' ? 'smime' : null }
}

/** For a reply that is encrypted because its mail was. With OpenPGP, signing follows encryption. */
export function encryptedReplyOptions(method: EncryptedSource['method'], recipientEmails: string[]) {
  return { method: method ?? 'pgp', encrypt: true, sign: method !== 'smime', recipientEmails }
}
