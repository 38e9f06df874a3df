import type { Translator } from './translator.ts'

/**
 * Why a mail cannot be signed or encrypted. Such an error travels as its message alone, to a
 * page or into an outbox row: the code, and behind a colon the addresses, or the fingerprint, that it concerns.
 */

/** By code: the key of its text, and the placeholder that takes what it concerns. */
const CRYPTO_SEND_ERROR_CODES = {
  PGP_NO_SIGNING_KEY: ['compose.send_.noSigningKeyConfigured'],
  PGP_SIGNING_KEY_REVOKED: ['compose.cryptoError.pgpSigningKeyRevoked'],
  PGP_SIGNING_KEY_UNAVAILABLE: ['compose.send_.signingKeyNotAvailable'],
  PGP_SIGN_FROM_MISMATCH: ['compose.cryptoError.pgpFromMismatch', 'address'],
  PGP_PASSPHRASE_REQUIRED: ['compose.cryptoError.pgpPassphraseRequired'],
  PGP_PASSPHRASE_INVALID: ['compose.cryptoError.pgpPassphraseInvalid'],
  PGP_MISSING_KEYS: ['compose.cryptoError.pgpMissingKeys', 'emails'],
  PGP_UNTRUSTED_KEYS: ['compose.cryptoError.pgpUntrustedKeys', 'emails'],
  PGP_REVOKED_KEYS: ['compose.cryptoError.pgpRevokedKeys', 'emails'],
  PGP_OWN_KEY_REJECTED: ['compose.cryptoError.pgpOwnKeyRejected', 'emails'],
  PGP_OWN_KEY_EXPIRED: ['compose.cryptoError.pgpOwnKeyExpired'],
  PGP_UNFIT_KEYS: ['compose.cryptoError.pgpUnfitKeys', 'emails'],
  EXPIRED_KEYS: ['compose.cryptoError.pgpExpiredKeys', 'emails'],
  SMIME_NO_SIGNING_CERT: ['smime.compose.noSigningCertConfigured'],
  SMIME_SIGNING_CERT_REVOKED: ['compose.cryptoError.smimeSigningCertRevoked'],
  SMIME_SIGNING_CERT_EXPIRED: ['compose.cryptoError.smimeSigningCertExpired'],
  SMIME_SIGN_FROM_MISMATCH: ['compose.cryptoError.smimeFromMismatch', 'address'],
  SMIME_KEY_UNAVAILABLE: ['compose.cryptoError.smimeKeyUnavailable'],
  SMIME_MISSING_CERTS: ['smime.compose.encryptUnavailable', 'recipients'],
  SMIME_UNTRUSTED_CERTS: ['compose.cryptoError.smimeUntrustedCerts', 'emails'],
  SIGNED_ENTITY_INVALID: ['compose.cryptoError.signedEntityInvalid'],
  REPLY_NEEDS_ENCRYPTION: ['compose.cryptoError.replyNeedsEncryption'],
} satisfies Record<string, [key: string, placeholder?: string]>

export type CryptoSendErrorCode = keyof typeof CRYPTO_SEND_ERROR_CODES

export function cryptoSendError(
  code: CryptoSendErrorCode,
  concerned: readonly (string | null)[] = [],
): Error {
  const named = concerned.filter(Boolean).join(',')
  return new Error(named ? `${code}:${named}` : code)
}

/** Null for any other message. */
export function parseCryptoSendError(
  message: unknown,
): { code: CryptoSendErrorCode; concerned: string[] } | null {
  if (typeof message !== 'string') return null
  const [code = '', ...rest] = message.split(':')
  if (!Object.hasOwn(CRYPTO_SEND_ERROR_CODES, code)) return null
  const concerned = rest
    .join(':')
    .split(',')
    .map(one => one.trim())
  return { code: code as CryptoSendErrorCode, concerned: concerned.filter(Boolean) }
}

/** The text for the user; null for any other message. */
export function describeCryptoSendError(message: unknown, t: Translator): string | null {
  const parsed = parseCryptoSendError(message)
  if (!parsed) return null
  const [key, placeholder] = CRYPTO_SEND_ERROR_CODES[parsed.code]
  return t(key, placeholder ? { [placeholder]: parsed.concerned.join(', ') } : {})
}

/** Trying again cannot change the outcome. */
export function isPermanentCryptoError(message: unknown): boolean {
  return parseCryptoSendError(message) !== null
}
