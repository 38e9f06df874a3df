import { db } from '#main/database/sqliteDatabase.ts'
import { getAllOwnAddresses } from '#main/localCopy/accounts/OwnAddresses.ts'
import type { BlockRule, NewBlockedPattern } from './channels.ts'
import { normalizeEmail } from './shared/contactInput.ts'
import { IS_LIVE_SQL } from './store/contactSql.ts'

// Who is blocked, in memory: the sync asks for every mail. Nobody can block himself: spam often comes under the
// address of its recipient, and his own sent mail would follow it into the junk folder.

/** Their mails stay where they are, whoever wrote them. */
export const NEVER_EMPTIED_BY_BLOCKS = ['junk', 'spam', 'trash', 'sent', 'drafts', 'draft']

interface Blocks {
  emails: Set<string>
  patterns: BlockRule[]
}

export const BLOCKED_ADDRESSES_SQL = `
  SELECT lower(e.email) FROM contacts c CROSS JOIN contact_emails e ON e.contact_id = c.id
  WHERE c.is_blocked = 1 AND ${IS_LIVE_SQL}`

const MATCHERS = new Map<string, (address: string, pattern: string) => boolean>([
  ['exact', (address, pattern) => address === pattern],
  ['domain', (address, pattern) => address.split('@')[1] === pattern],
  ['contains', (address, pattern) => address.includes(pattern)],
  ['starts_with', (address, pattern) => address.startsWith(pattern)],
  ['ends_with', (address, pattern) => address.endsWith(pattern)],
])

/** For a column of lower-case addresses; `@own` is `ownAddressesJson()`. */
export const isNotOwnSql = (column: string) => `${column} NOT IN (SELECT value FROM json_each(@own))`

let cached: Blocks | undefined

/** Throws when it cannot be read: a mail that arrives meanwhile is held, and not taken for a welcome one. */
export function ensureBlockedCacheLoaded(): Blocks {
  cached ??= {
    emails: new Set(db.prepare<[], string>(BLOCKED_ADDRESSES_SQL).pluck().all()),
    patterns: db.prepare<[], BlockRule>('SELECT pattern, match_type FROM blocked_patterns ORDER BY id').all(),
  }
  return cached
}

export function invalidateBlockedCache(): void {
  cached = undefined
}

export function isEmailBlocked(email: unknown): boolean {
  const address = normalizeEmail(email)
  if (!address) return false
  const { emails, patterns } = ensureBlockedCacheLoaded()
  const isBlocked = emails.has(address) || patterns.some(rule => matchesRule(address, rule))
  return isBlocked && !getAllOwnAddresses().has(address)
}

function matchesRule(address: string, { match_type, pattern }: BlockRule): boolean {
  return MATCHERS.get(match_type)?.(address, pattern.trim().toLowerCase()) ?? false
}

/** The user's own address that the rule names; such a rule is refused. One for many addresses only spares his. */
export function ownAddressMatchedBy({ pattern, match_type }: NewBlockedPattern): string | null {
  const address = normalizeEmail(pattern) ?? ''
  return (match_type || 'exact') === 'exact' && getAllOwnAddresses().has(address) ? address : null
}
