export const BUILT_IN_SOURCE = 'mozilla-email'
/** An earlier seeding took the roots for TLS. */
export const TLS_ROOTS_SOURCE = 'node-roots'

export function isBuiltInAuthority({ source }: { source: string | null }): boolean {
  return source === BUILT_IN_SOURCE || source === TLS_ROOTS_SOURCE
}
