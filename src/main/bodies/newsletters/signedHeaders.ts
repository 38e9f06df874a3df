import { isAcceptableKey, isCandidateSignature } from './NewsletterUnsubscribeAuth.ts'

type Signature = Parameters<typeof isCandidateSignature>[0] & { selector: string }
type Key = Parameters<typeof isAcceptableKey>[0]

/** What it takes of DKIM to check a header block without its body. */
export interface HeaderVerifier<S extends Signature = Signature, K extends Key = Key> {
  signaturesOf(block: string): S[]
  /** Empty when none is published, or the lookup fails. */
  keysOf(signature: S): Promise<K[]>
  rsaBitsOf(key: K): number | null
  /** Neither the body hash nor an expiry counts. */
  passes(block: string, signature: S, keys: K[]): boolean | Promise<boolean>
}

let verifier: HeaderVerifier | null = null

/** Until this is called, no header block counts as verified. */
export function provideHeaderVerifier<S extends Signature, K extends Key>(
  provided: HeaderVerifier<S, K> | null,
): void {
  verifier = provided
}

/** Null unless the sender's domain signed the unsubscribe targets. `deadline` is on the clock of `performance.now`. */
export async function verifyHeaderBlock(
  block: string,
  fromDomain: string,
  deadline: number,
): Promise<{ coversOneClick: boolean } | null> {
  const dkim = verifier
  if (!dkim) return null
  let verdict = null
  for (const signature of dkim.signaturesOf(block)) {
    if (performance.now() >= deadline) break
    if (!isCandidateSignature(signature, fromDomain)) continue
    const keys = (await dkim.keysOf(signature)).filter(key => isAcceptableKey(key, dkim.rsaBitsOf(key)))
    if (keys.length === 0 || !(await dkim.passes(block, signature, keys))) continue
    verdict = { coversOneClick: signature.signedHeaders.includes('list-unsubscribe-post') }
    if (verdict.coversOneClick) break
  }
  return verdict
}
