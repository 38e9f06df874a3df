import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { getAllOwnAddresses, normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import type { HeaderLine, ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { pgpKeyServes } from '../CryptoIdentity.ts'
import { mergeKeyMaterialIntoRow } from '../keys/arrivingKeys.ts'
import * as keys from '../keys/PGPKeyDAO.ts'
import { userIdFor } from '../keys/PGPManager.ts'
import { nowSeconds, trustOf } from '../shared/keyState.ts'
import {
  type AutocryptKey,
  parseAutocryptGossipHeaders,
  parseAutocryptHeaders,
  readAutocryptKey,
} from './AutocryptParser.ts'
import { upsertDirect, upsertGossip } from './AutocryptPeerDAO.ts'
import { autocryptMailHold, autocryptMessageHold } from './holds.ts'

/** A stored mail that may teach keys. */
interface TeachingMail {
  pid: number
  accountId: number
  /** In lower case. */
  sender: string | null
  outerHeaders: readonly HeaderLine[]
  /** Stands in for a missing Date field; epoch milliseconds. */
  receivedAt: number | null
}

/** Takes the key that the sender announces. Never rejects. */
export async function learnAutocryptKey(mail: TeachingMail): Promise<void> {
  const header = parseAutocryptHeaders(mail.outerHeaders, mail.sender)
  if (!header) return
  await guarded('Autocrypt peer update failed (non-critical):', async () => {
    const key = await readAutocryptKey(header)
    if (!key) return
    const learn = () => {
      const keyId = maySpeak(mail) && storeKey(key, header.addr, mail, 'direct')
      if (!keyId) return null
      const date = effectiveDate(mail.outerHeaders, mail.receivedAt)
      upsertDirect({ accountId: mail.accountId, email: header.addr, date, keyId }, header.preferEncrypt)
      return keyId
    }
    // Under the lock, or the main thread would stand still until a batch of the sync is written. What waits for a thread
    // stays outside, or all who write would wait with it.
    const keyId = await withTransactionLock(learn)
    if (keyId) await takeCopy(keyId, key, 'direct')
  })
}

/** Takes what a decrypted group message says of its other recipients; gossip outside the encryption never counts. */
export async function learnGossipedKeys(mail: TeachingMail, inner: ParsedMessage): Promise<void> {
  const headers = parseAutocryptGossipHeaders(inner.headers)
  if (headers.length === 0 || !maySpeak(mail)) return
  const recipients = [inner.to, inner.cc, inner.replyTo].flatMap(list => list ?? [])
  const open = new Set(recipients.map(({ address }) => normalizeAddress(address))).difference(
    getAllOwnAddresses(),
  )
  open.delete(mail.sender)
  const date = effectiveDate([...inner.headers, ...mail.outerHeaders], mail.receivedAt)
  for (const header of headers) {
    if (!open.delete(header.addr)) continue
    await guarded('Autocrypt gossip update failed (non-critical):', async () => {
      const key = await readAutocryptKey(header)
      if (!key) return
      const keyId = storeKey(key, header.addr, mail, 'gossip')
      upsertGossip({ accountId: mail.accountId, email: header.addr, date, keyId })
      await takeCopy(keyId, key, 'gossip')
    })
  }
}

function maySpeak({ pid, sender, outerHeaders }: TeachingMail): boolean {
  return (
    !getAllOwnAddresses().has(sender ?? '') && !autocryptMessageHold(outerHeaders) && !autocryptMailHold(pid)
  )
}

/** In epoch seconds, and never in the future: a peer with a wrong clock would freeze its state there. */
function effectiveDate(headers: readonly HeaderLine[], receivedAt: number | null): number {
  const written = Date.parse(headers.find(({ key }) => key.toLowerCase() === 'date')?.value ?? '')
  return Math.min(Math.floor((written || receivedAt || Date.now()) / 1000), nowSeconds())
}

type Way = 'direct' | 'gossip'

/** Returns the id of the key's public row. */
function storeKey(key: AutocryptKey, email: string, mail: TeachingMail, way: Way): number {
  const own = keys.getByFingerprint(key.fingerprint, true)
  if (own) return keys.ensureOwnPublicTwin(own)
  const stored = keys.getByFingerprint(key.fingerprint, false)
  if (!stored) return insertKey(key, email, mail)

  const trust = trustOf(stored)
  if (trust === 'rejected') return stored.id
  if (trust === 'autocrypt' || trust === 'pending') {
    const followsHeader = !stored.email || (way === 'direct' && trust === 'autocrypt')
    keys.update(stored.id, {
      source_mail_pid: mail.pid,
      last_seen_at: nowSeconds(),
      ...(followsHeader && { email, label: userIdFor(email, key.userIds) }),
    })
  } else if (!pgpKeyServes(stored, email)) {
    // For that other address the key arrives now, and so competes with the one confirmed there.
    keys.update(stored.id, { last_seen_at: nowSeconds() })
  }
  return stored.id
}

/** Merged and never replaced: anybody can send an old copy of a key, from before its revocation. */
async function takeCopy(keyId: number, key: AutocryptKey, way: Way): Promise<void> {
  const trust = trustOf(keys.getById(keyId) ?? { trust_status: 'rejected' })
  if (trust !== 'rejected' && (way === 'direct' || trust !== 'trusted'))
    await mergeKeyMaterialIntoRow(keyId, key.armored_key)
}

function insertKey(key: AutocryptKey, email: string, mail: TeachingMail): number {
  const { validation, userIds: _, ...columns } = key
  return keys.insert({
    ...columns,
    ...validation,
    mail_account_id: mail.accountId,
    email,
    label: userIdFor(email, key.userIds),
    trust_status: 'autocrypt',
    source_mail_pid: mail.pid,
  })
}
