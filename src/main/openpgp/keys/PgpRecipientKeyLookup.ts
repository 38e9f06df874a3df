/*
 * Collects, for a set of recipient addresses, the stored public keys and those that Autocrypt
 * peers point at, and has choosePgpRecipientKey decide among them. The plain lookup runs
 * synchronously. The asynchronous search starts from its result and, for addresses left without a
 * key, goes through confirmed keys of other addresses, which costs a signature check in a thread.
 * The reports build on that search and reduce each choice to ids, fingerprints and a few described
 * conflicts.
 */
import { getAllOwnAddresses, normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import { listPeersByEmails } from '../autocrypt/AutocryptPeerDAO.ts'
import { pgpKeyAddresses } from '../CryptoIdentity.ts'
import type { AutocryptPeer, KeyConflict, RecipientKeyReport } from '../channels.ts'
import { trustOf } from '../shared/keyState.ts'
import { senderOfMail } from './keyRecords.ts'
import { getById, type KeyRow, list, listPrivateFingerprints, listPublicKeysByEmails } from './PGPKeyDAO.ts'
import { storedKeyNamesAddress } from './PGPManager.ts'
import {
  ascendingBy,
  choosePgpRecipientKey,
  type PeerKeyRole,
  type RecipientKeyCandidate,
  type RecipientKeyChoice,
} from './PgpRecipientKeyChoice.ts'

const MAX_ADDRESSES = 2000
const MAX_DESCRIBED_CONFLICTS = 3

/** A choice for each distinct address, in lower case. The peers of all accounts count, the sending one's first. */
export function lookupPgpRecipientKeys(
  accountId: number | null,
  emails: readonly unknown[],
): Map<string, RecipientKeyChoice> {
  // An entry that normalizeAddress answers with null drops out, so the map has no choice for it.
  const addresses = [...new Set(emails.flatMap(email => normalizeAddress(email) ?? []))]
  const own = listPrivateFingerprints()
  const ownAddresses = getAllOwnAddresses()
  /** An own key may also name an address that others read, such as that of an office. */
  const serves = (key: KeyRow, address: string) =>
    !own.has(key.fingerprint) || address === normalizeAddress(key.email) || ownAddresses.has(address)
  // A key that names several addresses appears once for each. Addresses that nobody asked for form
  // groups that are never looked up.
  const served = listPublicKeysByEmails(addresses).flatMap(key =>
    pgpKeyAddresses(key).flatMap(address => (serves(key, address) ? { address, key } : [])),
  )
  const stored = Map.groupBy(served, ({ address }) => address)
  const peers = Map.groupBy(listPeersByEmails(addresses), peer => peer.email)
  return new Map(
    addresses.map(address => {
      const roles = bestRoles(peers.get(address) ?? [], accountId)
      const keys = stored.get(address)?.map(({ key }) => key) ?? []
      // Keys that a peer points at but that are not stored under the address. An own key that
      // `serves` turned away can return here, though only with the rank of its peer's role. An id
      // whose row is gone is dropped.
      const elsewhere = [...roles.keys()]
        .filter(id => !keys.some(key => key.id === id))
        .flatMap(id => getById(id) ?? [])
      // `includes` compares row objects, so `keys` must be spread unchanged. The flag matters for
      // the rank: a trusted key stored under another address and merely gossiped for this one gets
      // rank 4, not 1.
      const candidates = [...keys, ...elsewhere].map(key => ({
        key,
        peer: roles.get(key.id),
        isOwn: own.has(key.fingerprint) && ownAddresses.has(address),
        servesAddress: keys.includes(key),
      }))
      return [address, choosePgpRecipientKey(candidates)]
    }),
  )
}

/**
 * The same, for those who can ask the user: where an address has no key, one that he has confirmed for another may name it,
 * and waits for his word.
 */
export async function findPgpRecipientKeys(
  ...asked: Parameters<typeof lookupPgpRecipientKeys>
): Promise<Map<string, RecipientKeyChoice>> {
  const choices = lookupPgpRecipientKeys(...asked)
  // Only 'missing' is searched further; a revoked, expired or waiting key keeps its own status.
  const missing = [...choices].filter(([, { status }]) => status === 'missing')
  if (missing.length === 0) return choices
  const own = listPrivateFingerprints()
  // Each text is decoded once before the loops, so that a further address costs only a string
  // search per key.
  const confirmed = list({ is_private: 0 })
    .filter(key => trustOf(key) === 'trusted' && !key.is_revoked && !own.has(key.fingerprint))
    .map(key => ({ key, text: textInside(key.armored_key ?? '') }))
  // The text search is a cheap filter and proves nothing, since anybody can append a name; the
  // signature check decides, and null for an unreadable key counts as no. `chosen` stays null, so
  // the key is offered for confirmation and not used. If several keys name the address, the last
  // one stays.
  for (const [address, choice] of missing)
    for (const { key, text } of confirmed)
      if (text.includes(address) && (await storedKeyNamesAddress(key.armored_key!, address)))
        choices.set(address, { ...choice, status: 'unconfirmed', unconfirmed: key })
  return choices
}

/** To read many keys takes long. Their names stand in them as they are. */
function textInside(armored: string): string {
  // The base64 data of an armored key follows the first blank line. Names are plain UTF-8 in the
  // packets, so they survive the decoding while the binary around them turns to noise. Lower case
  // matches the normalized addresses.
  const [, body = ''] = armored.split(/\r?\n\s*\r?\n/, 2)
  return Buffer.from(body, 'base64').toString('utf8').toLowerCase()
}

/** By key id. */
function bestRoles(peers: readonly AutocryptPeer[], accountId: number | null): Map<number, PeerKeyRole> {
  const mentions = peers.flatMap(peer => {
    const ownAccount = peer.mail_account_id === accountId
    return [
      { id: peer.pgp_key_id, role: 'direct' as const, ownAccount, timestamp: peer.autocrypt_timestamp ?? 0 },
      { id: peer.gossip_key_id, role: 'gossip' as const, ownAccount, timestamp: peer.gossip_timestamp ?? 0 },
    ]
  })
  // The order decides which mention of a key counts, as the loop below keeps the first. If key 7
  // was gossiped to the sending account at 200 and announced directly to another at 100, it stays
  // 'direct' with timestamp 100.
  mentions.sort(
    ascendingBy(({ role, ownAccount, timestamp }) => [
      Number(role === 'gossip'),
      Number(!ownAccount),
      -timestamp,
    ]),
  )
  const roles = new Map<number, PeerKeyRole>()
  for (const { id, ...role } of mentions) {
    // A peer without a direct or a gossip key leaves that id empty.
    if (id && !roles.has(id)) roles.set(id, role)
  }
  return roles
}

export async function describeRecipientKeys(
  accountId: number | null,
  emails: readonly unknown[],
): Promise<RecipientKeyReport[]> {
  // The limit applies before duplicates collapse; addresses beyond it get no report.
  const choices = await findPgpRecipientKeys(
    accountId,
    emails.filter(email => typeof email === 'string').slice(0, MAX_ADDRESSES),
  )
  // `conflictCount` covers all conflicts, though only the first few, the latest to arrive, are
  // described, as each description costs a signature check.
  return Promise.all(
    Array.from(choices, async ([email, { status, chosen, source, unconfirmed, conflicts, ...choice }]) => ({
      email,
      status,
      chosen: chosen && source && { id: chosen.id, fingerprint: chosen.fingerprint, source },
      confirmedKeyRevoked: choice.confirmedKeyRevoked,
      unconfirmed: unconfirmed && { id: unconfirmed.id, fingerprint: unconfirmed.fingerprint },
      hasChanged: choice.hasChanged,
      conflictCount: conflicts.length,
      conflicts: await Promise.all(
        conflicts.slice(0, MAX_DESCRIBED_CONFLICTS).map(rival => describeConflict(email, rival)),
      ),
    })),
  )
}

async function describeConflict(address: string, { key, peer }: RecipientKeyCandidate): Promise<KeyConflict> {
  // `storedUnder` ends up null both for a key stored under this address and for one without a
  // usable address.
  const storedUnder = normalizeAddress(key.email)
  const otherWay = key.source_mail_pid ? 'mail' : 'import'
  return {
    id: key.id,
    fingerprint: key.fingerprint,
    trust_status: key.trust_status,
    way: peer?.role === 'direct' ? 'autocrypt' : (peer?.role ?? otherWay),
    storedUnder: storedUnder === address ? null : storedUnder,
    namesAddress: await storedKeyNamesAddress(key.armored_key ?? '', address),
    arrivedAt: key.last_seen_at,
    from: senderOfMail(key.source_mail_pid),
  }
}
