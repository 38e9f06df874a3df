import type { Key } from 'openpgp'
import { normalizeEmailAddress } from '#main/foundation/addresses/outgoingAddresses.ts'
import { guarded } from '#main/foundation/failures.ts'
import { getOwnAddressesForAccount } from '#main/localCopy/accounts/OwnAddresses.ts'
import { buildAutocryptField } from '#main/openpgp/autocrypt/AutocryptParser.ts'
import { getAccountAutocryptPreferEncrypt } from '#main/openpgp/autocrypt/AutocryptPeerDAO.ts'
import { selectAutocryptKey } from '#main/openpgp/CryptoIdentity.ts'
import { listPrivateKeysForAccount } from '#main/openpgp/keys/PGPKeyDAO.ts'
import type { SendCryptoOptions } from '../channels.ts'
import type { CryptoParties } from './cryptoParties.ts'
import { resolvePgpSendKeys } from './pgpSendKeys.ts'
import { addHeaderFields, encryptWithPgp, signWithPgp } from './protectedForms.ts'

/** The PGP/MIME form (RFC 3156) of a compiled message. The options ask for signing, encryption or both. */
export async function applyPgpToRawMessage(
  parties: CryptoParties,
  raw: Buffer,
  options: SendCryptoOptions,
): Promise<Buffer> {
  const { unlockedKey, recipientKeys } = await resolvePgpSendKeys(parties, options)
  if (!recipientKeys) return signWithPgp(raw, unlockedKey!)
  const innerFields = await guarded(
    'Autocrypt-Gossip header generation failed:',
    () => gossipFields(parties, recipientKeys),
    [],
  )
  const publicKeys = [...recipientKeys.values()].map(key => key.toPublic().write())
  return encryptWithPgp(raw, { recipientKeys: publicKeys, unlockedKey, innerFields })
}

/** Tells the recipients of a group mail each other's keys. Never of Bcc, which would give the hidden copy away. */
async function gossipFields(
  { accountId, visible }: CryptoParties,
  keys: Map<string, Key>,
): Promise<string[]> {
  const own = getOwnAddressesForAccount(accountId)
  const targets = visible.filter(address => !own.has(address))
  if (targets.length < 2) return []
  return Promise.all(
    targets.map(address => buildAutocryptField('Autocrypt-Gossip', address, keys.get(address)!.armor())),
  )
}

/** Announces the sender's key, if there is one for exactly this address. It never fails a send. */
export function withAutocryptHeader(raw: Buffer, accountId: number, from: string): Promise<Buffer> {
  const announce = async () => {
    const armored = selectAutocryptKey(listPrivateKeysForAccount(accountId, from), from)?.armored_key
    if (!armored) return raw
    const field = await buildAutocryptField(
      'Autocrypt',
      normalizeEmailAddress(from),
      armored,
      getAccountAutocryptPreferEncrypt(accountId),
    )
    return addHeaderFields(raw, [field])
  }
  return guarded('Autocrypt header generation failed:', announce, raw)
}
