import type { PeerKeySource, RecipientKeySource, RecipientKeyStatus } from '../channels.ts'
import { isExpired, trustOf } from '../shared/keyState.ts'
import type { KeyRow } from './PGPKeyDAO.ts'

// The one rule for which key a recipient gets: a confirmed key before one that merely arrived, and what the peer
// announced before hearsay. An expired key keeps its rank, so that the send refuses and takes no weaker key.

const SOURCE_OF_RANK: readonly RecipientKeySource[] = [
  'own',
  'trusted',
  'direct',
  'direct',
  'gossip',
  'autocrypt',
]
const LAST_CONFIRMED_RANK = 1

/** How an Autocrypt peer of the address points at a key. */
export interface PeerKeyRole {
  role: PeerKeySource
  /** The peer belongs to the sending account. */
  ownAccount: boolean
  timestamp: number
}

export interface RecipientKeyCandidate {
  key: KeyRow
  peer?: PeerKeyRole
  /** The user's own key for an address of his own. */
  isOwn: boolean
  /** Stored under the address, and not only announced for it. */
  servesAddress: boolean
}

export interface RecipientKeyChoice {
  status: RecipientKeyStatus
  chosen: KeyRow | null
  source: RecipientKeySource | null
  /** The keys that arrived after the chosen one was confirmed, the latest first. */
  conflicts: RecipientKeyCandidate[]
  confirmedKeyRevoked: boolean
  /** The key that the user has yet to confirm: the chosen one, or without one that which waits for it. */
  unconfirmed: KeyRow | null
  /** Another key has come for the address as well, and the user has confirmed neither. */
  hasChanged: boolean
}

/** For sorting by several criteria; the first that differs decides, and the lower number wins. */
export function ascendingBy<Entry>(criteria: (entry: Entry) => number[]) {
  return (a: Entry, b: Entry): number => {
    const ofB = criteria(b)
    return (
      criteria(a)
        .map((value, index) => value - ofB[index]!)
        .find(Boolean) ?? 0
    )
  }
}

function isStoredAs(trust: string, { key, servesAddress }: RecipientKeyCandidate): boolean {
  return servesAddress && trustOf(key) === trust
}

/** Null for a key that is never used. */
function rankOf(candidate: RecipientKeyCandidate): number | null {
  const { key, peer, isOwn } = candidate
  if (key.is_revoked || !['trusted', 'autocrypt'].includes(trustOf(key))) return null
  if (isStoredAs('trusted', candidate)) return isOwn ? 0 : 1
  if (peer?.role === 'direct') return peer.ownAccount ? 2 : 3
  if (peer) return 4
  return isStoredAs('autocrypt', candidate) ? 5 : null
}

/** `candidates`: the public keys stored under the address, and those that its Autocrypt peers point at. */
export function choosePgpRecipientKey(candidates: readonly RecipientKeyCandidate[]): RecipientKeyChoice {
  const [best] = candidates
    .flatMap(candidate => {
      const rank = rankOf(candidate)
      return rank === null ? [] : { ...candidate, rank }
    })
    .sort(
      ascendingBy(({ key, peer, rank }) => [
        rank,
        Number(isExpired(key)),
        rank === 4 && !peer?.ownAccount ? 1 : 0,
        -((rank <= LAST_CONFIRMED_RANK ? key.trusted_at : peer?.timestamp) ?? 0),
        -(key.updated_at ?? 0),
        -key.id,
      ]),
    )
  const isConfirmed = best !== undefined && best.rank <= LAST_CONFIRMED_RANK
  const confirmedKeyRevoked =
    !isConfirmed && candidates.some(entry => entry.key.is_revoked && isStoredAs('trusted', entry))
  if (!best)
    return {
      status: whyNone(candidates),
      chosen: null,
      source: null,
      conflicts: [],
      confirmedKeyRevoked,
      unconfirmed: candidates.find(waitsForUser)?.key ?? null,
      hasChanged: false,
    }
  const source = SOURCE_OF_RANK[best.rank]!
  return {
    status: isExpired(best.key) ? 'expired' : 'ok',
    chosen: best.key,
    source,
    conflicts: source === 'trusted' ? arrivedSince(best.key.trusted_at ?? 0, candidates) : [],
    confirmedKeyRevoked,
    unconfirmed: isConfirmed ? null : best.key,
    hasChanged: !isConfirmed && candidates.some(({ key }) => key.id !== best.key.id && mayBeTheirs(key)),
  }
}

const mayBeTheirs = (key: KeyRow) => !key.is_revoked && trustOf(key) !== 'rejected'
const waitsForUser = (entry: RecipientKeyCandidate) => !entry.key.is_revoked && isStoredAs('pending', entry)

function whyNone(candidates: readonly RecipientKeyCandidate[]): RecipientKeyStatus {
  if (candidates.some(waitsForUser)) return 'unconfirmed'
  return candidates.some(({ key }) => key.is_revoked && trustOf(key) !== 'rejected') ? 'revoked' : 'missing'
}

function arrivedSince(moment: number, candidates: readonly RecipientKeyCandidate[]) {
  return candidates
    .filter(entry => mayBeTheirs(entry.key) && !isStoredAs('trusted', entry))
    .filter(({ key }) => (key.last_seen_at ?? 0) > moment)
    .sort(ascendingBy(({ key }) => [-key.last_seen_at!, -key.id]))
}
