import { randomBytes, timingSafeEqual } from 'node:crypto'

/**
 * Ties a callback to the sign-in that sent the user away. Hexadecimal, because a callback may come
 * through a redirect page and an address of the app's own scheme.
 */
export function generateOAuthState(): string {
  return randomBytes(32).toString('hex')
}

/** A callback without a state never matches: a provider sends it back with its errors, too. */
export function isExpectedOAuthState(received: string | null | undefined, expected: string): boolean {
  const [one, other] = [received ?? '', expected].map(state => Buffer.from(state)) as [Buffer, Buffer]
  return one.length > 0 && one.length === other.length && timingSafeEqual(one, other)
}
