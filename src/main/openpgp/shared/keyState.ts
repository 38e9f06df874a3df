// What the columns of a key mean. Times are epoch seconds.

export const nowSeconds = () => Math.floor(Date.now() / 1000)

type KeyTrust = 'trusted' | 'pending' | 'autocrypt' | 'rejected'

/** A key from before trust levels counts as trusted. */
export function trustOf(key: { trust_status: string | null }): KeyTrust {
  return (key.trust_status?.trim().toLowerCase() || 'trusted') as KeyTrust
}

export function isExpired(key: { expiration_time: number | null }): boolean {
  return key.expiration_time !== null && key.expiration_time < nowSeconds()
}

/** In groups of four, as people read it to each other. */
export function readableFingerprint(fingerprint: string): string {
  return fingerprint.replace(/(.{4})(?=.)/g, '$1 ')
}

/** Tells the keys of one person apart, which may all have the same name. */
export const nameOfKey = (key: { email: string | null; fingerprint: string }) =>
  `${key.email ?? ''} · ${key.fingerprint.slice(-8).toUpperCase()}`
