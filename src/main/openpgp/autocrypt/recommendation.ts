/*
 * Decides which key of a peer can be used and how strongly to advise encryption for a set of
 * recipients. `getEncryptionRecommendation` judges each address by itself and then lets the
 * weakest result stand for the whole message. Addresses without a confirmed key depend on
 * `selectTargetKey`.
 */
import type { AutocryptPeer, PeerKeySource, Recommendation } from '../channels.ts'
import { getById, type KeyRow } from '../keys/PGPKeyDAO.ts'
import { lookupPgpRecipientKeys } from '../keys/PgpRecipientKeyLookup.ts'
import { isExpired, trustOf } from '../shared/keyState.ts'
import { getAccountAutocryptPreferEncrypt, listPeersByEmails } from './AutocryptPeerDAO.ts'

const STALE_AFTER_SECONDS = 35 * 24 * 60 * 60
/** A message gets the weakest recommendation among its recipients. */
const WEAKEST_FIRST: readonly Recommendation[] = ['disable', 'discourage', 'available', 'encrypt']

interface TargetKey {
  key: KeyRow
  source: PeerKeySource
}

function usableAs(source: PeerKeySource, key: KeyRow | null | undefined): TargetKey | null {
  // Trust "autocrypt" passes, so a key that the user never confirmed can be used, but one marked
  // "pending" has to wait for the decision.
  const isUsable =
    key?.armored_key && !key.is_revoked && !isExpired(key) && !['rejected', 'pending'].includes(trustOf(key))
  return isUsable ? { key, source } : null
}

/** What the peer says of itself wins over gossip, whatever the dates. */
export function selectTargetKey(peer: AutocryptPeer): TargetKey | null {
  return usableAs('direct', getById(peer.pgp_key_id)) ?? usableAs('gossip', getById(peer.gossip_key_id))
}

/**
 * Exactly 35 days, or 3,024,000 seconds, is not stale yet. A peer known from gossip alone has no
 * timestamp and is never stale.
 */
export function isStale({ autocrypt_timestamp, last_seen }: AutocryptPeer): boolean {
  return autocrypt_timestamp !== null && last_seen - autocrypt_timestamp > STALE_AFTER_SECONDS
}

export function peerSummary(peer: AutocryptPeer, target: TargetKey | null) {
  return {
    email: peer.email,
    fingerprint: target?.key.fingerprint ?? null,
    preferEncrypt: peer.prefer_encrypt,
    lastSeen: peer.last_seen,
    autocryptTimestamp: peer.autocrypt_timestamp,
    source: target?.source ?? null,
  }
}

/** What counts is a confirmed key, or else what the account's peers have announced. */
export function getEncryptionRecommendation(
  accountId: number,
  recipients: readonly unknown[],
  replyToEncrypted: boolean,
) {
  const choices = lookupPgpRecipientKeys(accountId, recipients)
  const isWantedHere = getAccountAutocryptPreferEncrypt(accountId) === 'mutual'
  const stored = listPeersByEmails([...choices.keys()]).filter(peer => peer.mail_account_id === accountId)
  const judged = Array.from(choices, ([email, { chosen, source }]) => {
    const peer = stored.find(one => one.email === email)
    const isConfirmed = source === 'trusted' || source === 'own'
    // A confirmed key needs no peer row. If it is expired or revoked the target is null, with no
    // fallback to the peer's announced keys.
    const target = isConfirmed ? usableAs('direct', chosen) : peer ? selectTargetKey(peer) : null
    // The order decides: a gossiped key gives "encrypt" in a reply to an encrypted mail and
    // "discourage" otherwise. `peer!` holds because an unconfirmed target can only come from a
    // peer row.
    const recommend = (): Recommendation => {
      if (!target) return 'disable'
      if (replyToEncrypted) return 'encrypt'
      if (!isConfirmed && (target.source === 'gossip' || isStale(peer!))) return 'discourage'
      return isWantedHere && (isConfirmed || peer!.prefer_encrypt === 'mutual') ? 'encrypt' : 'available'
    }
    return { peer, target, recommendation: recommend() }
  })
  // One "encrypt" and one "available" make "available"; no recipients at all make "disable". A
  // recipient without a peer row is left out of `peers` but still counts here.
  return {
    recommendation:
      WEAKEST_FIRST.find(value => judged.some(one => one.recommendation === value)) ?? 'disable',
    peers: judged.flatMap(({ peer, target, recommendation }) =>
      peer ? { ...peerSummary(peer, target), recommendation } : [],
    ),
  }
}
