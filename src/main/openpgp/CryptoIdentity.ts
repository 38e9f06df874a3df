import { normalizeEmailAddress } from '#main/foundation/addresses/outgoingAddresses.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import type { OwnKeyStatus } from './channels.ts'
import { isExpired, trustOf } from './shared/keyState.ts'

// Which of the user's own keys or certificates serves a From address. The lists come with the primary one first.

const MAX_ADDRESS_LENGTH = 320
const PLAIN_ADDRESS = /^[^\u0000- \u007f<>()[\]"\\,;:@]+@[^\u0000- \u007f<>()[\]"\\,;:@]+$/

type From = string | null | undefined

interface KeyAddresses {
  email: string | null
  more_emails_json?: unknown
}

interface KeyFacts extends KeyAddresses {
  is_revoked: number | null
  expiration_time: number | null
  trust_status: string | null
}

interface CertificateFacts {
  email?: string | null
  emails?: readonly string[] | null
  emails_json?: unknown
}

/** A certificate is issued for exactly what it names, so no address is read out of a longer value. */
export function certificateAddress(input: unknown): string | null {
  const address = typeof input === 'string' ? input.trim().toLowerCase() : ''
  return address.length <= MAX_ADDRESS_LENGTH && PLAIN_ADDRESS.test(address) ? address : null
}

function certEmailList(cert: CertificateFacts): string[] {
  return [
    ...(cert.emails ?? parseRowJsonArray(cert.emails_json).map(String)),
    ...(cert.email ? [cert.email] : []),
  ]
}

export function smimeCertAddresses(cert: CertificateFacts | null | undefined): string[] {
  return [...new Set(certEmailList(cert ?? {}).flatMap(entry => certificateAddress(entry) ?? []))]
}

export function smimeCertCoversAddress(cert: CertificateFacts | null | undefined, address: From): boolean {
  return smimeCertAddresses(cert).includes(normalizeEmailAddress(address))
}

/** In lower case, each once. */
export function pgpKeyAddresses({ email, more_emails_json }: KeyAddresses): string[] {
  const all = [email, ...parseRowJsonArray<string>(more_emails_json)]
  return [...new Set(all.map(normalizeEmailAddress))].filter(Boolean)
}

export function pgpKeyServes(key: KeyAddresses, address: From): boolean {
  return pgpKeyAddresses(key).includes(normalizeEmailAddress(address))
}

/** Whether the key of one account may stand in for another's. */
export function canLendPgpKey(key: KeyFacts, from: From): boolean {
  return statusOf(key) === 'ok' && pgpKeyServes(key, from)
}

function preferring<Entry>(entries: readonly Entry[], matches: (entry: Entry) => boolean) {
  const match = entries.find(matches)
  return { record: match ?? entries.at(0), matchesFrom: match !== undefined }
}

/** Without a better one it may be revoked, expired or for another address: the send then names it in its refusal. */
export function selectPgpSigningKey<Key extends KeyFacts>(keys: readonly Key[], from: From) {
  const usable = keys.filter(key => statusOf(key) === 'ok')
  return preferring([...usable, ...keys], key => pgpKeyServes(key, from))
}

export function selectSmimeSigningCert<Cert extends CertificateFacts>(certs: readonly Cert[], from: From) {
  return preferring(certs, cert => smimeCertCoversAddress(cert, from))
}

/** Without a fallback: the header's address must be the From address. */
export function selectAutocryptKey<Key extends KeyFacts>(keys: readonly Key[], from: From): Key | undefined {
  return keys.find(key => !key.is_revoked && !isExpired(key) && pgpKeyServes(key, from))
}

/** The key for the sender's own copy. An unusable one is returned too, with the reason. */
export function selectOwnPgpEncryptionKey<Key extends KeyFacts>(
  keys: readonly Key[],
  from: From,
): { record?: Key; status: OwnKeyStatus } {
  for (const status of ['ok', 'expired', 'rejected', 'revoked'] as const) {
    const { record } = selectPgpSigningKey(
      keys.filter(key => statusOf(key) === status),
      from,
    )
    if (record) return { record, status }
  }
  return { status: 'missing' }
}

function statusOf(key: KeyFacts): OwnKeyStatus {
  if (key.is_revoked) return 'revoked'
  if (trustOf(key) === 'rejected') return 'rejected'
  return isExpired(key) ? 'expired' : 'ok'
}
