import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { getAllOwnAddresses, normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import type { HeaderLine, ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { mergeKeyMaterialIntoRow } from '../keys/arrivingKeys.ts'
import * as keys from '../keys/PGPKeyDAO.ts'
import { nowSeconds, trustOf } from '../shared/keyState.ts'
import {
  type AutocryptHeader,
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
  // Outside the lock: a thread may have to start for it.
  await readAutocryptKey(header)
  const learn = async () => {
    const keyId = maySpeak(mail) && (await storeKey(header, mail, 'direct'))
    if (!keyId) return
    const date = effectiveDate(mail.outerHeaders, mail.receivedAt)
    upsertDirect({ accountId: mail.accountId, email: header.addr, date, keyId }, header.preferEncrypt)
  }
  // Under the lock, or the main thread would stand still until a batch of the sync is written.
  await guarded('Autocrypt peer update failed (non-critical):', () => withTransactionLock(learn))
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
      const keyId = await storeKey(header, mail, 'gossip')
      if (keyId) upsertGossip({ accountId: mail.accountId, email: header.addr, date, keyId })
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

/** The id of the key's public row; null for key data that does not read. */
async function storeKey(
  header: AutocryptHeader,
  mail: TeachingMail,
  way: 'direct' | 'gossip',
): Promise<number | null> {
  const key = await readAutocryptKey(header)
  if (!key) return null
  const own = keys.getByFingerprint(key.fingerprint, true)
  if (own) return keys.ensureOwnPublicTwin(own)
  const stored = keys.getByFingerprint(key.fingerprint, false)
  if (!stored) return insertKey(key, header.addr, mail, way)

  const trust = trustOf(stored)
  if (trust === 'rejected') return stored.id
  if (trust === 'autocrypt' || trust === 'pending') {
    const followsHeader = !stored.email || (way === 'direct' && trust === 'autocrypt')
    keys.update(stored.id, {
      source_mail_pid: mail.pid,
      last_seen_at: nowSeconds(),
      ...(followsHeader && { email: header.addr }),
    })
  } else if (stored.email !== header.addr) {
    // For that other address the key arrives now, and so competes with the one confirmed there.
    keys.update(stored.id, { last_seen_at: nowSeconds() })
  }
  // Merged and never replaced: anybody can send an old copy of a key, from before its revocation.
  if (way === 'direct' || trust !== 'trusted') await mergeKeyMaterialIntoRow(stored.id, key.armored_key)
  return stored.id
}

function insertKey(
  { validation, ...key }: AutocryptKey,
  email: string,
  mail: TeachingMail,
  way: 'direct' | 'gossip',
): number {
  return keys.insert({
    ...key,
    ...validation,
    mail_account_id: mail.accountId,
    email,
    label: `${way === 'direct' ? 'Autocrypt' : 'Autocrypt (Gossip)'}: ${email}`,
    trust_status: 'autocrypt',
    source_mail_pid: mail.pid,
  })
}
