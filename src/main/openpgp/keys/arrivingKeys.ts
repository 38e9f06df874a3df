import { guarded } from '#main/foundation/failures.ts'
import { normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import type { KeyHint } from '../channels.ts'
import { nowSeconds, trustOf } from '../shared/keyState.ts'
import { keyCondition } from './keyRecords.ts'
import * as keys from './PGPKeyDAO.ts'
import { addressOfKey, analyzeArmoredKey, type KeyAnalysis, uniteKeys } from './PGPManager.ts'

// The one way for public keys from mail and key servers into the store. Nothing that arrives is confirmed, and a
// copy of a stored key is merged into it: what its owner published takes effect, and an old copy changes nothing.

/** The mail that brought a key. Its sender stands in for a key that names nobody. */
interface KeyOrigin {
  mailPid?: number
  fallbackEmail?: string | null
  fallbackName?: string
}

interface StoredKey {
  record: keys.KeyRow
  inserted: boolean
}

export async function storeArrivedPublicKey(key: KeyAnalysis, origin: KeyOrigin = {}): Promise<StoredKey> {
  const { fingerprint } = key
  const own = keys.getByFingerprint(fingerprint, true)
  if (own) return { record: keys.getById(keys.ensureOwnPublicTwin(own))!, inserted: false }

  const sender = normalizeAddress(origin.fallbackEmail)
  const namesSender = sender !== null && key.addresses.includes(sender)
  const email = namesSender ? sender : normalizeAddress(addressOfKey(key) ?? sender)
  const label = key.primaryUserId || origin.fallbackName || fingerprint
  const stored = keys.getByFingerprint(fingerprint, false)
  const material = { armored_key: key.publicKeyArmored, ...key.validation }
  if (!stored) {
    const trust_status = key.validation.is_revoked ? 'rejected' : 'pending'
    const source_mail_pid = origin.mailPid ?? null
    const id = keys.insert({
      fingerprint,
      key_id: key.keyID,
      email,
      label,
      trust_status,
      source_mail_pid,
      ...material,
    })
    return { record: keys.getById(id)!, inserted: true }
  }

  const isUndecided = ['pending', 'autocrypt'].includes(trustOf(stored))
  keys.update(stored.id, {
    email: namesSender && trustOf(stored) === 'pending' ? sender : (stored.email ?? email),
    label: isUndecided ? label : (stored.label ?? label),
    source_mail_pid: (isUndecided && origin.mailPid) || stored.source_mail_pid,
    last_seen_at: nowSeconds(),
    ...(!stored.armored_key && material),
  })
  await mergeKeyMaterialIntoRow(stored.id, key.publicKeyArmored)
  const merged = keys.getById(stored.id)
  if (merged?.is_revoked && trustOf(merged) === 'pending')
    keys.update(stored.id, { trust_status: 'rejected' })
  return { record: keys.getById(stored.id) ?? stored, inserted: false }
}

/** True when the copy brought something new. The public part of an own key takes nothing from outside. */
export async function mergeKeyMaterialIntoRow(id: number, incomingArmored: string): Promise<boolean> {
  const row = keys.getById(id)
  if (!row?.armored_key || keys.hasPrivateKey(row.fingerprint)) return false
  if (row.armored_key.trim() === incomingArmored.trim()) return false
  const merged = await uniteKeys(row.armored_key, incomingArmored).catch(() => null)
  if (!merged) return false
  // Another copy may have been merged meanwhile, and its revocation must not get lost.
  if (keys.getById(id)?.armored_key !== row.armored_key) return mergeKeyMaterialIntoRow(id, incomingArmored)
  keys.update(id, { armored_key: merged.armored, ...merged.validation })
  return true
}

/** Each key once. A block that fails is logged and passed over. */
export async function storePublicKeysFromMail(
  blocks: Iterable<string>,
  origin: KeyOrigin,
): Promise<StoredKey[]> {
  const stored = new Map<string, StoredKey>()
  for (const block of blocks) {
    await guarded('[PgpMailKeyStore] storing a key from a mail failed:', async () => {
      const key = await analyzeArmoredKey(block)
      if (!key.privateKeyArmored && !stored.has(key.fingerprint))
        stored.set(key.fingerprint, await storeArrivedPublicKey(key, origin))
    })
  }
  return [...stored.values()]
}

export function autoImportedKeyPayload(
  record: keys.KeyRow,
  origin: KeyHint['origin'],
  sender: string | null,
): KeyHint {
  const { id, email, fingerprint, key_id, label, trust_status, source_mail_pid } = record
  return {
    id,
    email,
    fingerprint,
    key_id,
    label,
    trust_status,
    source_mail_pid,
    ...keyCondition(record),
    origin,
    sender,
  }
}
