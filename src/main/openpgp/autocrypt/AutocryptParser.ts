import type { PublicKey } from 'openpgp'
import { emailOfUserId } from '#main/connections/web/KeyserverLookup.ts'
import { LRUCache } from '#main/foundation/LRUCache.ts'
import { inThread } from '#main/mime/parser/messageThreads.ts'
import type { HeaderLine } from '#main/mime/parser/parsedMessage.ts'
import type { PreferEncrypt } from '../channels.ts'
import {
  fingerprintOf,
  hexKeyId,
  type KeyValidation,
  readArmoredKey,
  validateKey,
} from '../keys/PGPManager.ts'
import { loadOpenPgp } from '../library.ts'

// The header fields Autocrypt and Autocrypt-Gossip of Autocrypt Level 1.

const MAX_HEADER_SIZE = 10_240
/** Leaves room for the attributes and the folding. */
const MAX_KEYDATA = 9_500
const LINE_LENGTH = 76
const KEYDATA = 'keydata='

interface AutocryptHeader {
  addr: string
  preferEncrypt: PreferEncrypt
  keydata: string
}

export interface AutocryptKey {
  fingerprint: string
  key_id: string
  armored_key: string
  validation: KeyValidation
  /** As the key has them, such as "Bob <bob@example.org>". */
  userIds: string[]
}

/** A correspondent sends the same key with every mail, and a first sync meets thousands of them. */
const recentKeys = new LRUCache<string, Promise<AutocryptKey | null>>(100)

/** Null for a value that is too long, incomplete, or has an unknown attribute that may not be ignored. */
export function parseAutocryptHeader(value: string): AutocryptHeader | null {
  if (value.length > MAX_HEADER_SIZE) return null
  const text = value.replace(/\r?\n\s*/g, '')
  const start = /(?:^|;)\s*keydata\s*=/i.exec(text)
  if (!start) return null
  const keydata = text.slice(start.index + start[0].length).replace(/\s/g, '')
  const header: AutocryptHeader = { addr: '', preferEncrypt: 'nopreference', keydata }
  for (const attribute of text.slice(0, start.index).toLowerCase().split(';')) {
    const equals = attribute.indexOf('=')
    if (equals < 0) continue
    const [name, content] = [attribute.slice(0, equals).trim(), attribute.slice(equals + 1).trim()]
    if (name === 'addr') header.addr = content.replace(/^<|>$/g, '').trim()
    else if (name !== 'prefer-encrypt' && !name.startsWith('_')) return null
    if (name === 'prefer-encrypt' && content === 'mutual') header.preferEncrypt = 'mutual'
  }
  return header.addr && Buffer.from(keydata, 'base64').length > 0 ? header : null
}

function validHeaders(headers: readonly HeaderLine[], name: string): AutocryptHeader[] {
  return headers.flatMap(
    ({ key, value }) => (key.toLowerCase() === name && parseAutocryptHeader(value)) || [],
  )
}

/** The sender's header. Of several valid ones none counts. */
export function parseAutocryptHeaders(
  headers: readonly HeaderLine[],
  sender: string | null,
): AutocryptHeader | null {
  const [header, ...others] = validHeaders(headers, 'autocrypt').filter(({ addr }) => addr === sender)
  return others.length === 0 ? (header ?? null) : null
}

export function parseAutocryptGossipHeaders(headers: readonly HeaderLine[]): AutocryptHeader[] {
  return validHeaders(headers, 'autocrypt-gossip')
}

/** Null for key data that is no public key with a valid user. */
export function readAutocryptKey({ keydata }: AutocryptHeader): Promise<AutocryptKey | null> {
  const key = recentKeys.get(keydata) ?? readPublicKey(Buffer.from(keydata, 'base64')).catch(() => null)
  recentKeys.set(keydata, key)
  return key
}

/** The key that the sender announces, if it is one. */
export async function readSendersKey(
  headers: readonly HeaderLine[],
  sender: string | null,
): Promise<AutocryptKey | null> {
  const header = parseAutocryptHeaders(headers, sender)
  return header && readAutocryptKey(header)
}

/** Rejects for what is no key. */
export const readPublicKey = inThread(
  'readPublicKey',
  async (binaryKey: Buffer): Promise<AutocryptKey | null> => {
    const key = await (await loadOpenPgp()).readKey({ binaryKey })
    await key.getPrimaryUser()
    if (key.isPrivate()) return null
    return {
      fingerprint: fingerprintOf(key),
      key_id: hexKeyId(key.getKeyID()),
      armored_key: key.armor(),
      validation: await validateKey(key),
      userIds: key.getUserIDs(),
    }
  },
)

/**
 * Whoever knows the owner by one address is not told of the others in the key. The signatures of others go when they make
 * it so long that readers ignore the field.
 */
function keydataFor(address: string, key: PublicKey): string {
  const encoded = () => Buffer.from(key.write()).toString('base64')
  const naming = key.users.filter(
    ({ userID, revocationSignatures }) =>
      emailOfUserId(userID?.userID ?? '') === address && revocationSignatures.length === 0,
  )
  if (naming.length > 0) key.users = naming
  const whole = encoded()
  if (whole.length < MAX_KEYDATA) return whole
  for (const user of key.users) user.otherCertifications = []
  return encoded()
}

/** The whole field, folded. Throws for a key that cannot be read. */
export async function buildAutocryptField(
  name: 'Autocrypt' | 'Autocrypt-Gossip',
  address: string,
  armoredKey: string,
  preferEncrypt: PreferEncrypt = 'nopreference',
): Promise<string> {
  const keydata = keydataFor(address, (await readArmoredKey(armoredKey)).toPublic())
  const head = `${name}: addr=${address}; ${preferEncrypt === 'mutual' ? 'prefer-encrypt=mutual; ' : ''}${KEYDATA}`
  // The key is one long word, which a general folder would leave on a line beyond the limit of SMTP.
  const room = Math.max(1, LINE_LENGTH - head.length)
  const lines = [head + keydata.slice(0, room)]
  for (let at = room; at < keydata.length; at += LINE_LENGTH - 1)
    lines.push(keydata.slice(at, at + LINE_LENGTH - 1))
  return lines.join('\r\n ')
}
