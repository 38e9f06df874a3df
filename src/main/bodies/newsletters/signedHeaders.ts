import { lookupDkimPublicKey, type PublishedKey } from '#main/authenticity/dkim/dkimKeys.ts'
import { parseDkimSignatures, readDkimMessage } from '#main/authenticity/dkim/dkimMessage.ts'
import { rsaKeyBits, verifyDkimSignatureWithKeys } from '#main/authenticity/dkim/verifySignature.ts'
import { isCandidateSignature } from './NewsletterUnsubscribeAuth.ts'

/** Honest mails have one or two that count. */
const MAX_SIGNATURES = 5

/**
 * Null unless the sender's domain signed the unsubscribe targets; "unknown" when its key could not be asked for.
 * Neither the body hash nor an expiry counts. `deadline` is on the clock of `performance.now`.
 */
export async function verifyHeaderBlock(
  block: Buffer,
  fromDomain: string,
  deadline: number,
): Promise<{ coversOneClick: boolean } | 'unknown' | null> {
  const message = readDkimMessage(block)
  let verdict = null
  let isUnknown = false
  const candidates = parseDkimSignatures(message).filter(signature =>
    isCandidateSignature(signature, fromDomain),
  )
  for (const signature of candidates.slice(0, MAX_SIGNATURES)) {
    if (performance.now() >= deadline) break
    const published = await lookupDkimPublicKey(signature.domain, signature.selector)
    isUnknown ||= published.status === 'error'
    const keys = published.keys.filter(isAcceptableKey)
    if (keys.length === 0) continue
    if (verifyDkimSignatureWithKeys(message, signature, keys, { headersOnly: true }).status !== 'pass')
      continue
    verdict = { coversOneClick: signature.signedHeaders.includes('list-unsubscribe-post') }
    if (verdict.coversOneClick) break
  }
  return verdict ?? (isUnknown ? 'unknown' : null)
}

/** The flag "y" marks a key under test, whose mail counts as unsigned. */
function isAcceptableKey(key: PublishedKey): boolean {
  if (key.flags.some(flag => flag.trim().toLowerCase() === 'y')) return false
  return key.keyType === 'ed25519' || rsaKeyBits(key) !== null
}
