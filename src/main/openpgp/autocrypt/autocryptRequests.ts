/*
 * Answers the `autocrypt:` requests about stored peers and about an account's encryption
 * preference. Each handler works inside `answering`, so a throw becomes an `ok: false` answer,
 * while bad parameters are turned down with `refused` before a query runs. A peer's row holds only
 * the ids of its keys, so `withKeyFacts` looks these up and `listedPeer` builds the entries of the
 * list on top of it.
 */
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { answering } from '../answering.ts'
import type { AutocryptPeer, ListedPeer } from '../channels.ts'
import { getById } from '../keys/PGPKeyDAO.ts'
import {
  listPeers,
  listPeersByEmails,
  removePeer,
  setAccountAutocryptPreferEncrypt,
} from './AutocryptPeerDAO.ts'
import { getEncryptionRecommendation, isStale, peerSummary, selectTargetKey } from './recommendation.ts'

/**
 * The literal types of `ok` here and in `done` let callers tell the two answers apart; a plain
 * boolean would not fit `Answer`.
 */
const refused = (error: string) => ({ ok: false as const, error })
const done = <Fields>(fields: Fields) => ({ ok: true as const, ...fields })

export const autocryptRequests = {
  'autocrypt:get-peer-state': (_event, request) =>
    answering('autocrypt:get-peer-state', () => {
      const [accountId, email] = [positiveInt(request?.mail_account_id), normalizeAddress(request?.email)]
      if (!accountId || !email) return refused('Missing required parameters')
      // The query spans all accounts, so this account's row has to be picked out. An address that
      // only another account knows gives `peer: null`, which is still an ok answer.
      const peer = listPeersByEmails([email]).find(({ mail_account_id }) => mail_account_id === accountId)
      return done({ peer: peer ? withKeyFacts(peer) : null })
    }),

  'autocrypt:get-encryption-recommendation': (_event, request) =>
    answering('autocrypt:get-encryption-recommendation', () => {
      const accountId = positiveInt(request?.mail_account_id)
      if (!accountId || !Array.isArray(request.recipient_emails))
        return refused('Missing required parameters')
      // Anything but a real `true` counts as no reply to an encrypted mail, because this flag
      // alone can raise the advice to "encrypt".
      return done(
        getEncryptionRecommendation(accountId, request.recipient_emails, request.reply_to_encrypted === true),
      )
    }),

  'autocrypt:list-peers': (_event, filter) =>
    answering('autocrypt:list-peers', () =>
      done({ peers: listPeers(positiveInt(filter?.mail_account_id)).map(listedPeer) }),
    ),

  'autocrypt:delete-peer': (_event, request) =>
    answering('autocrypt:delete-peer', () => {
      if (!request?.id) return refused('Missing peer id')
      removePeer(request.id)
      // `removePeer` does not tell whether a row went away, so an id without a peer is answered
      // the same way.
      return done({})
    }),

  'autocrypt:set-prefer-encrypt': (_event, request) =>
    answering('autocrypt:set-prefer-encrypt', () => {
      const accountId = positiveInt(request?.mail_account_id)
      if (!accountId || !['mutual', 'nopreference'].includes(request.prefer_encrypt))
        return refused('Invalid parameters')
      const { prefer_encrypt } = request
      return setAccountAutocryptPreferEncrypt(accountId, prefer_encrypt)
        ? done({ prefer_encrypt })
        : refused('Account not found')
    }),
} satisfies Handlers

function withKeyFacts(peer: AutocryptPeer) {
  const [direct, gossip] = [getById(peer.pgp_key_id), getById(peer.gossip_key_id)]
  // The direct key wins here even when it is revoked or expired. With a revoked direct key and a
  // good gossiped one this gives the direct key, where `selectTargetKey` gives the gossiped one.
  const key = direct ?? gossip
  return {
    ...peer,
    fingerprint: key?.fingerprint ?? null,
    key_id: key?.key_id ?? null,
    armored_key: key?.armored_key ?? null,
    source: key ? (key === direct ? ('direct' as const) : ('gossip' as const)) : null,
    gossip_fingerprint: gossip?.fingerprint ?? null,
  }
}

/** A peer without a usable key is listed with the one it has. */
function listedPeer(peer: AutocryptPeer): ListedPeer {
  const target = selectTargetKey(peer)
  const facts = withKeyFacts(peer)
  // The order of the spreads matters: without a target `peerSummary` sets the fingerprint to null,
  // and the second spread then puts the stored key's in its place.
  return {
    ...peerSummary(peer, target),
    ...(!target && { fingerprint: facts.fingerprint, source: peer.gossip_key_id ? 'gossip' : facts.source }),
    id: peer.id,
    keyId: target?.key.key_id ?? facts.key_id,
    isStale: isStale(peer),
    gossipTimestamp: peer.gossip_timestamp,
    gossipFingerprint: facts.gossip_fingerprint,
  }
}
