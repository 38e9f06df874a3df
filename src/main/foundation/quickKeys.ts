import type { KeyObject } from 'node:crypto'

/** Real RSA keys are below these. A check takes ever longer with them, and the windows may wait for it. */
const MAX_RSA_BITS = 8192
const MAX_RSA_EXPONENT = 2n ** 32n

/** Ask before a signature is checked with a public key that anybody may have made. */
export function isQuickToCheck({ asymmetricKeyDetails: key }: KeyObject): boolean {
  return (key?.modulusLength ?? 0) <= MAX_RSA_BITS && (key?.publicExponent ?? 0n) <= MAX_RSA_EXPONENT
}
