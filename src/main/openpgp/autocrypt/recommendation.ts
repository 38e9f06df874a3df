import type { AutocryptPeer, PeerKeySource, Recommendation } from '../channels.ts'
import { getById, type KeyRow } from '../keys/PGPKeyDAO.ts'
import type { RecipientKeyChoice } from '../keys/PgpRecipientKeyChoice.ts'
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
  const isUsable =
    key?.armored_key && !key.is_revoked && !isExpired(key) && !['rejected', 'pending'].includes(trustOf(key))
  return isUsable ? { key, source } : null
}

/** What the peer says of itself wins over gossip, whatever the dates. */
export function selectTargetKey(peer: AutocryptPeer): TargetKey | null {
  return usableAs('direct', getById(peer.pgp_key_id)) ?? usableAs('gossip', getById(peer.gossip_key_id))
}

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

/** A confirmed key stands in for whatever the peer announced, and never counts as old. */
function withConfirmedKey(peer: AutocryptPeer, { chosen, source }: RecipientKeyChoice): AutocryptPeer {
  if (!chosen || (source !== 'trusted' && source !== 'own')) return peer
  return { ...peer, pgp_key_id: chosen.id, autocrypt_timestamp: peer.last_seen, gossip_key_id: null }
}

export function getEncryptionRecommendation(
  accountId: number,
  recipients: readonly unknown[],
  replyToEncrypted: boolean,
) {
  const choices = lookupPgpRecipientKeys(accountId, recipients)
  const isWantedHere = getAccountAutocryptPreferEncrypt(accountId) === 'mutual'
  const recommend = (peer: AutocryptPeer, target: TargetKey | null): Recommendation => {
    if (!target) return 'disable'
    if (replyToEncrypted) return 'encrypt'
    if (target.source === 'gossip' || isStale(peer)) return 'discourage'
    return isWantedHere && peer.prefer_encrypt === 'mutual' ? 'encrypt' : 'available'
  }
  const peers = listPeersByEmails([...choices.keys()])
    .filter(peer => peer.mail_account_id === accountId)
    .map(stored => {
      const peer = withConfirmedKey(stored, choices.get(stored.email)!)
      const target = selectTargetKey(peer)
      return { ...peerSummary(peer, target), recommendation: recommend(peer, target) }
    })
  const weakest = WEAKEST_FIRST.find(value => peers.some(peer => peer.recommendation === value))
  const recommendation: Recommendation = weakest && peers.length === choices.size ? weakest : 'disable'
  return { recommendation, peers }
}
