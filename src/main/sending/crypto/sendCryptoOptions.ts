import { isObject } from '#main/connections/errorFields.ts'
import type { SendCryptoOptions } from '../channels.ts'

type GivenOptions = Partial<SendCryptoOptions> | null | undefined

/** Null for anything that is no record: the mail then leaves in plain. */
export function normalizeSendCryptoOptions(value: unknown): SendCryptoOptions | null {
  if (!isObject(value)) return null
  return {
    encrypt: Boolean(value.encrypt),
    sign: Boolean(value.sign),
    signingKeyId: typeof value.signingKeyId === 'number' ? value.signingKeyId : null,
    passphrase: typeof value.passphrase === 'string' ? value.passphrase : null,
    ...(Array.isArray(value.recipientEmails) && { recipientEmails: value.recipientEmails }),
    method: value.method === 'smime' ? 'smime' : 'pgp',
    allowFromMismatch: Boolean(value.allowFromMismatch),
  }
}

/**
 * The columns by which the local Sent row says that the mail left encrypted, so that a reply
 * to it is protected too. Whether its signature holds, the server's copy tells later.
 */
export function localSentCryptoStatus(options: GivenOptions): {
  pgp_status?: 'decrypted'
  smime_status?: 'encrypted'
} {
  if (!options?.encrypt) return {}
  return options.method === 'smime' ? { smime_status: 'encrypted' } : { pgp_status: 'decrypted' }
}

export function withoutPassphrase(given: GivenOptions): {
  options: Omit<Partial<SendCryptoOptions>, 'passphrase'> | null
  passphrase: string | null
} {
  if (!isObject(given)) return { options: null, passphrase: null }
  const { passphrase, ...options } = given
  return { options, passphrase: typeof passphrase === 'string' && passphrase ? passphrase : null }
}
