import { createHash, randomBytes } from 'node:crypto'

/** Proof that the one who exchanges an authorization code is the one who asked for it (RFC 7636). */

export const PKCE_CHALLENGE_METHOD = 'S256'

export interface PkcePair {
  /** Stays here until the exchange. */
  codeVerifier: string
  /** Goes to the provider with the browser. */
  codeChallenge: string
}

export function generatePkcePair(): PkcePair {
  const codeVerifier = randomBytes(64).toString('base64url')
  return { codeVerifier, codeChallenge: pkceChallengeFor(codeVerifier) }
}

export function pkceChallengeFor(codeVerifier: string): string {
  return createHash('sha256').update(codeVerifier, 'ascii').digest('base64url')
}
