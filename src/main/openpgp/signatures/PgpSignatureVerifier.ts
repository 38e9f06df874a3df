import type { Key, Message, Signature, VerifyMessageResult } from 'openpgp'
import { errorMessage } from '#main/foundation/failures.ts'
import { fingerprintOf, hexKeyId, keyNamesAddress, validateKey } from '../keys/PGPManager.ts'
import { loadOpenPgp } from '../library.ts'
import {
  keylessVerdict,
  type PgpSignatureVerdict,
  SIGNATURE_STATES,
  type SignatureReason,
} from '../shared/verdicts.ts'
import {
  loadVerificationCandidates,
  type VerificationCandidate,
  type VerificationContext,
} from './candidateKeys.ts'

// The one place where the outcome of a verification becomes a verdict. A bad message is a verdict, never an error.

/** Each one costs a pass over the whole content, and the sender chooses how many there are. */
const MAX_SIGNATURES = 16
/** Since then, whoever has a text signed with SHA-1 can have made another one that the signature fits as well. */
const SHA1_WAS_BROKEN = new Date('2020-01-05')
/** How the library refuses what can be forged. */
const TOO_WEAK = /^insecure|too weak/i

type SignatureEntry = VerifyMessageResult['signatures'][number]

/** At no date: a good signature that seems to be of tomorrow tells of a wrong clock, the sender's or this computer's. */
export const verificationBy = (candidates: readonly VerificationCandidate[]) => ({
  verificationKeys: candidates.map(({ key }) => key.toPublic()),
  date: null as unknown as Date,
})

/** The best verdict; null without a signature. The entries must come from a verification `verificationBy` the candidates. */
export async function classifySignatures(
  entries: readonly SignatureEntry[],
  candidates: readonly VerificationCandidate[],
  sender: string | null,
): Promise<PgpSignatureVerdict | null> {
  const verdicts = await Promise.all(entries.map(entry => classifyOne(entry, candidates, sender)))
  return (
    verdicts.sort((a, b) => SIGNATURE_STATES.indexOf(a.state) - SIGNATURE_STATES.indexOf(b.state))[0] ?? null
  )
}

async function classifyOne(
  { keyID, verified, signature }: SignatureEntry,
  candidates: readonly VerificationCandidate[],
  sender: string | null,
): Promise<PgpSignatureVerdict> {
  const failure = await verified.then(() => expiryOf(signature), errorMessage)
  // The library verifies with the first key that has the ID, so the verdict speaks of the key that was used.
  const signer = candidates.find(({ key }) => key.getKeys(keyID).length > 0)
  if (!signer) return { state: 'unknown-key', signedBy: hexKeyId(keyID), reasons: [] }
  const { key, trust } = signer
  const signedBy = fingerprintOf(key)
  if (TOO_WEAK.test(failure ?? '') || (failure === null && (await isSha1OfToday(await signature))))
    return { state: 'error', signedBy, reasons: [] }
  if (failure !== null) return { state: 'invalid', signedBy, reasons: [reasonOfFailure(failure)] }

  const notes = await notesOn(key)
  if (trust === 'rejected') return { state: 'mismatch', signedBy, reasons: ['key-rejected', ...notes] }
  if (!(await keyNamesAddress(key, sender)))
    return { state: 'mismatch', signedBy, reasons: ['sender-mismatch', ...notes] }
  if (trust === 'own' || trust === 'trusted') return { state: 'valid', signedBy, reasons: notes }
  const reason = trust === 'same-mail' ? 'key-from-this-mail' : 'key-unconfirmed'
  return { state: 'valid-unconfirmed', signedBy, reasons: [reason, ...notes] }
}

async function expiryOf(signature: Promise<Signature>): Promise<string | null> {
  const { packets } = await signature
  return packets.some(packet => Number(packet.getExpirationTime()) <= Date.now())
    ? 'Signature is expired'
    : null
}

async function isSha1OfToday({ packets }: Signature): Promise<boolean> {
  const { sha1 } = (await loadOpenPgp()).enums.hash
  return packets.some(
    ({ hashAlgorithm, created }) => hashAlgorithm === sha1 && created !== null && created > SHA1_WAS_BROKEN,
  )
}

function reasonOfFailure(text: string): SignatureReason {
  if (/revoked/i.test(text)) return 'key-revoked'
  return /expired/i.test(text) ? 'key-expired' : 'bad-signature'
}

/** What has become of a key that was good when it signed. */
async function notesOn(key: Key): Promise<SignatureReason[]> {
  const { is_revoked } = await validateKey(key)
  const notes: SignatureReason[] = is_revoked ? ['key-revoked'] : []
  // Not of the part that takes encryption, which may end earlier.
  const end = await key.getExpirationTime().catch(() => null)
  return end !== null && Number(end) < Date.now() ? [...notes, 'key-expired'] : notes
}

const unreadable = (issuers: readonly string[]): PgpSignatureVerdict => ({
  ...keylessVerdict('error', 'malformed'),
  signedBy: issuers[0] ?? null,
})

export async function verifyDetached(
  signedBytes: Uint8Array,
  armoredSignature: string,
  context: VerificationContext,
): Promise<PgpSignatureVerdict> {
  const openpgp = await loadOpenPgp()
  const signature = await openpgp.readSignature({ armoredSignature }).catch(() => null)
  if (!signature) return unreadable([])
  const issuers = signature.getSigningKeyIDs().map(hexKeyId)
  if (issuers.length > MAX_SIGNATURES) return unreadable([])
  const candidates = await loadVerificationCandidates(context, issuers)
  try {
    const message = await openpgp.createMessage({ binary: signedBytes })
    const { signatures } = await openpgp.verify({
      message,
      signature,
      ...verificationBy(candidates),
      format: 'binary',
    })
    return (await classifySignatures(signatures, candidates, context.senderAddress)) ?? unreadable([])
  } catch (error) {
    console.error('[PgpSignatureVerifier] verify failed:', error)
    return unreadable(issuers)
  }
}

/** A message that is signed and not encrypted. Its content comes back whatever the verdict, to be shown. */
export async function verifySignedMessage(
  message: Message<Uint8Array | string>,
  context: VerificationContext,
): Promise<{ verdict: PgpSignatureVerdict; data: Uint8Array | null }> {
  const issuers = message.getSigningKeyIDs().map(hexKeyId)
  const candidates = await loadVerificationCandidates(context, issuers)
  try {
    if (issuers.length > MAX_SIGNATURES) throw new Error('Too many signatures')
    const { signatures, data } = await (await loadOpenPgp()).verify({
      message,
      ...verificationBy(candidates),
      format: 'binary',
    })
    return {
      verdict:
        (await classifySignatures(signatures, candidates, context.senderAddress)) ?? unreadable(issuers),
      data,
    }
  } catch (error) {
    console.error('[PgpSignatureVerifier] verifying a signed message failed:', error)
    const data = message.getLiteralData()
    return { verdict: unreadable(issuers), data: data instanceof Uint8Array ? data : null }
  }
}
