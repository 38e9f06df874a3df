import { getAllOwnAddresses, normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import { listPeersByEmails } from '../autocrypt/AutocryptPeerDAO.ts'
import { pgpKeyAddresses } from '../CryptoIdentity.ts'
import type { AutocryptPeer, KeyConflict, RecipientKeyReport } from '../channels.ts'
import { senderOfMail } from './keyRecords.ts'
import { getById, type KeyRow, listPrivateFingerprints, listPublicKeysByEmails } from './PGPKeyDAO.ts'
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
  const addresses = [...new Set(emails.flatMap(email => normalizeAddress(email) ?? []))]
  const own = listPrivateFingerprints()
  const ownAddresses = getAllOwnAddresses()
  /** An own key may also name an address that others read, such as that of an office. */
  const serves = (key: KeyRow, address: string) =>
    !own.has(key.fingerprint) || address === normalizeAddress(key.email) || ownAddresses.has(address)
  const served = listPublicKeysByEmails(addresses).flatMap(key =>
    pgpKeyAddresses(key).flatMap(address => (serves(key, address) ? { address, key } : [])),
  )
  const stored = Map.groupBy(served, ({ address }) => address)
  const peers = Map.groupBy(listPeersByEmails(addresses), peer => peer.email)
  return new Map(
    addresses.map(address => {
      const roles = bestRoles(peers.get(address) ?? [], accountId)
      const keys = stored.get(address)?.map(({ key }) => key) ?? []
      const elsewhere = [...roles.keys()]
        .filter(id => !keys.some(key => key.id === id))
        .flatMap(id => getById(id) ?? [])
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

/** By key id. */
function bestRoles(peers: readonly AutocryptPeer[], accountId: number | null): Map<number, PeerKeyRole> {
  const mentions = peers.flatMap(peer => {
    const ownAccount = peer.mail_account_id === accountId
    return [
      { id: peer.pgp_key_id, role: 'direct' as const, ownAccount, timestamp: peer.autocrypt_timestamp ?? 0 },
      { id: peer.gossip_key_id, role: 'gossip' as const, ownAccount, timestamp: peer.gossip_timestamp ?? 0 },
    ]
  })
  mentions.sort(
    ascendingBy(({ role, ownAccount, timestamp }) => [
      Number(role === 'gossip'),
      Number(!ownAccount),
      -timestamp,
    ]),
  )
  const roles = new Map<number, PeerKeyRole>()
  for (const { id, ...role } of mentions) {
    if (id && !roles.has(id)) roles.set(id, role)
  }
  return roles
}

export function describeRecipientKeys(
  accountId: number | null,
  emails: readonly unknown[],
): Promise<RecipientKeyReport[]> {
  const choices = lookupPgpRecipientKeys(
    accountId,
    emails.filter(email => typeof email === 'string').slice(0, MAX_ADDRESSES),
  )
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
