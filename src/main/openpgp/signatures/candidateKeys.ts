import type { Key } from 'openpgp'
import { guarded } from '#main/foundation/failures.ts'
import { onMainThread } from '#main/mime/parser/mainThread.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { readSendersKey } from '../autocrypt/AutocryptParser.ts'
import { pgpKeyServes } from '../CryptoIdentity.ts'
import {
  type KeyRow,
  listKeysByKeyIds,
  listPrivateKeysForAccount,
  listPublicKeysByEmails,
} from '../keys/PGPKeyDAO.ts'
import { readArmoredKey } from '../keys/PGPManager.ts'
import { extractArmoredPublicKeyBlocks } from '../keys/publicKeyBlocks.ts'
import { trustOf } from '../shared/keyState.ts'

/** The first that any copy of a key has decides: a rejection beats everything. */
const TRUST_ORDER = ['rejected', 'own', 'trusted', 'pending', 'autocrypt', 'same-mail'] as const

type Trust = (typeof TRUST_ORDER)[number]

export interface VerificationCandidate {
  key: Key
  trust: Trust
}

/** What a check knows of the mail. */
export interface VerificationContext {
  mailAccountId: number | null
  /** The displayed sender, in lower case. */
  senderAddress: string | null
  /** The keys that the mail carries; a check uses them and never stores them. */
  sameMailArmoredKeys: readonly string[]
}

function trustOfRecord(row: KeyRow, senderAddress: string | null): Trust {
  const trust = trustOf(row)
  if (trust === 'rejected') return trust
  if (row.is_private) return 'own'
  if (trust === 'pending' || trust === 'autocrypt') return trust
  // The owner can add any address to a key, after the user has confirmed it for this one.
  return pgpKeyServes(row, senderAddress) ? 'trusted' : 'pending'
}

const storedKeysFor = onMainThread(
  'pgp: keys of a signature',
  (
    { mailAccountId, senderAddress }: Omit<VerificationContext, 'sameMailArmoredKeys'>,
    keyIds: readonly string[],
  ) => {
    const rows = [
      ...listPublicKeysByEmails([senderAddress]),
      ...(mailAccountId ? listPrivateKeysForAccount(mailAccountId) : []),
      ...listKeysByKeyIds(keyIds),
    ]
    return [...new Map(rows.map(row => [row.id, row])).values()].map(row => ({
      armored: row.armored_key,
      fingerprint: row.fingerprint,
      trust: trustOfRecord(row, senderAddress),
    }))
  },
)

/** In the order of `TRUST_ORDER`. */
export async function loadVerificationCandidates(
  { mailAccountId, senderAddress, sameMailArmoredKeys }: VerificationContext,
  issuerKeyIds: readonly string[] = [],
): Promise<VerificationCandidate[]> {
  const carried = await Promise.all(
    sameMailArmoredKeys.map(armored => readArmoredKey(armored).catch(() => null)),
  )
  const carriedKeys = carried.filter(key => key !== null)
  // What the user decided about a carried key counts, under whichever address it is stored.
  const keyIds = [...issuerKeyIds, ...carriedKeys.map(key => key.getKeyID().toHex().toUpperCase())]
  const candidates: VerificationCandidate[] = []
  for (const { armored, fingerprint, trust } of await storedKeysFor(
    { mailAccountId, senderAddress },
    keyIds,
  )) {
    const key =
      armored &&
      (await guarded(`[PgpSignatureCheck] unreadable key ${fingerprint}`, () => readArmoredKey(armored)))
    if (key) candidates.push({ key, trust })
  }
  candidates.push(...carriedKeys.map(key => ({ key, trust: 'same-mail' as const })))
  return candidates.sort((a, b) => TRUST_ORDER.indexOf(a.trust) - TRUST_ORDER.indexOf(b.trust))
}

/** The keys that the mail carries are that of its Autocrypt header and the first of each attached key file. */
export async function verificationContextOf(
  parsed: ParsedMessage,
  mailAccountId: number | null,
  senderAddress: string | null,
): Promise<VerificationContext> {
  const announced = await readSendersKey(parsed.headers, senderAddress)
  const attached = parsed.attachments
    .filter(({ contentType }) => contentType.toLowerCase().startsWith('application/pgp-keys'))
    .flatMap(({ content }) => extractArmoredPublicKeyBlocks(content?.toString()).slice(0, 1))
  return {
    mailAccountId,
    senderAddress,
    sameMailArmoredKeys: [...(announced ? [announced.armored_key] : []), ...attached],
  }
}
