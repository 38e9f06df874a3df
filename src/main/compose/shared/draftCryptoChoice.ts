import { positiveInt } from '#main/foundation/positiveInt.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import type { DraftCryptoChoice, EncryptChoice } from '../channels.ts'

/** From JSON text or a record. Null for a choice that is malformed, and for one with every switch at its default. */
export function parseDraftCryptoChoice(raw: unknown): DraftCryptoChoice | null {
  const choice = parseRowJsonObject(raw)
  const pgp = parseRowJsonObject(choice.pgp)
  const smime = parseRowJsonObject(choice.smime)
  const { sign } = pgp
  if (!isEncryptChoice(pgp.encrypt) || !isEncryptChoice(smime.encrypt) || typeof smime.sign !== 'boolean')
    return null
  if (sign !== 'follow' && sign !== 'on' && sign !== 'off') return null
  if (pgp.encrypt === 'auto' && sign === 'follow' && smime.encrypt === 'auto' && !smime.sign) return null
  return {
    pgp: { encrypt: pgp.encrypt, sign, signingKeyId: positiveInt(pgp.signingKeyId) },
    smime: { encrypt: smime.encrypt, sign: smime.sign, signingCertId: positiveInt(smime.signingCertId) },
  }
}

function isEncryptChoice(value: unknown): value is EncryptChoice {
  return value === 'auto' || value === 'on' || value === 'off'
}
