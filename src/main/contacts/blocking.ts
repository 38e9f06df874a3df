import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { Contact } from '#main/foundation/records/Contact.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { getAllOwnAddresses, ownAddressesJson } from '#main/localCopy/accounts/OwnAddresses.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { triageSettings } from '#main/triage/settings.ts'
import {
  BLOCKED_ADDRESSES_SQL,
  ensureBlockedCacheLoaded,
  invalidateBlockedCache,
  isEmailBlocked,
  isNotOwnSql,
  ownAddressMatchedBy,
} from './blockedCache.ts'
import { blockedPatternWhere } from './blockedPatternWhere.ts'
import { countBlockedSenderMails, scheduleBlockedSenderMove } from './blockedSenderMoves.ts'
import type { BlockedPattern, BlockRule, NewBlockedPattern } from './channels.ts'
import { trimOrNull } from './shared/contactInput.ts'
import { createContact, getContactByEmail, updateContact } from './store/ContactDAO.ts'
import { addressesOf } from './store/contactAddresses.ts'
import { CONTACT_SELECT_COLUMNS, IS_LIVE_SQL } from './store/contactSql.ts'

/**
 * A block shows in three places: the stored contact or pattern, the cache that new mail is tested against, and
 * `is_from_blocked_sender` of the stored mails. Every change of a block ends here, which keeps them in line.
 */

/** A mark writes the whole mail anew, and whatever else writes waits for it. */
const MARKED_AT_ONCE = 100

const FROM_ADDRESSES = `
  sender_email IN (SELECT value FROM json_each(@addresses))
  OR (sender_email IS NULL AND CASE WHEN json_valid(mail_from) THEN lower(mail_from ->> '$[0].address') END
    IN (SELECT value FROM json_each(@addresses)))`

const MARKING_FAILED = 'Marking the mails of blocked senders failed:'
const FROM_OTHERS = isNotOwnSql('sender_email')

/** The addresses that a contact blocks; a deleted one blocks none, and nobody blocks himself. */
export function blockedAddressesOf(contact: Contact | null): string[] {
  if (!contact?.is_blocked || contact.is_deleted) return []
  return [...new Set(addressesOf(contact)).difference(getAllOwnAddresses())]
}

/** An address that no contact has gets one, under `name`. Null for the user's own address, which can't be blocked. */
export async function setContactBlocked(
  email: string,
  blocked: boolean,
  name?: string,
): Promise<Contact | null> {
  if (blocked && ownAddressMatchedBy({ pattern: email })) return null
  const { contact, before, after } = writeBlock(email, blocked, name)
  await propagateIfBlockChanged(before, after)
  return contact
}

/** Writes the contact alone. Returns what `propagateIfBlockChanged` takes, to which a caller may hand several at once. */
export function writeBlock(email: string, blocked: boolean, name?: string) {
  const known = getContactByEmail(email)
  const form = { email, is_blocked: blocked }
  const contact = known ? updateContact(form) : createContact({ ...form, name })
  // Blocking once more marks and moves once more.
  return { contact, before: blocked ? [] : blockedAddressesOf(known), after: blockedAddressesOf(contact) }
}

/** Takes what contacts blocked before and after a write. An address that a pattern matches stays blocked. */
export async function propagateIfBlockChanged(before: string[], after: string[]): Promise<void> {
  const added = [...new Set(after).difference(new Set(before))]
  const dropped = [...new Set(before).difference(new Set(after))]
  if (added.length + dropped.length === 0) return
  invalidateBlockedCache()
  const freed = dropped.filter(address => !isEmailBlocked(address))
  for (const [emails, blocked] of [
    [freed, false],
    [added, true],
  ] as const) {
    if (emails.length === 0) continue
    await guarded(MARKING_FAILED, async () =>
      markMails(await pidsWhere(FROM_ADDRESSES, { addresses: JSON.stringify(emails) }), blocked),
    )
    broadcast('contact-blocked-status-changed', { emails, blocked })
  }
  scheduleBlockedSenderMove({ kind: 'addresses', addresses: added })
}

export async function getAllBlockedContacts(): Promise<Contact[]> {
  const sql = `SELECT ${CONTACT_SELECT_COLUMNS} FROM contacts c WHERE c.is_blocked = 1 AND ${IS_LIVE_SQL}
    ORDER BY +c.created_at DESC, c.id DESC`
  return (await dbAsync.all(sql, [], { lane: 'ui' })).map(row => new Contact(row))
}

export function getAllBlockedPatterns(): BlockedPattern[] {
  return db
    .prepare<[], BlockedPattern>('SELECT * FROM blocked_patterns ORDER BY created_at DESC, id DESC')
    .all()
}

export async function addBlockedPattern(rule: NewBlockedPattern): Promise<BlockedPattern | null> {
  const pattern = trimOrNull(rule.pattern)
  if (!pattern || ownAddressMatchedBy(rule)) return null
  const sql = 'INSERT INTO blocked_patterns (pattern, match_type, description) VALUES (?, ?, ?) RETURNING *'
  const row = db
    .prepare<unknown[], BlockedPattern>(sql)
    .get(pattern, rule.match_type || 'exact', trimOrNull(rule.description))!
  invalidateBlockedCache()
  await guarded(MARKING_FAILED, async () => markMails(await pidsOfPattern(row), true))
  announceFullRefresh()
  scheduleBlockedSenderMove({ kind: 'pattern', pattern, matchType: row.match_type })
  return row
}

export async function removeBlockedPattern(id: number): Promise<boolean> {
  if (db.prepare('DELETE FROM blocked_patterns WHERE id = ?').run(id).changes === 0) return false
  await recalculateAllBlockedStatus()
  return true
}

/** How many stored mails would move when the pattern is added. */
export async function countBlockedPatternMatches({
  pattern = '',
  match_type,
}: NewBlockedPattern): Promise<number> {
  if (readSetting(triageSettings.moveBlockedWhen) !== 'new_and_immediate') return 0
  return countBlockedSenderMails({ kind: 'pattern', pattern, matchType: match_type || 'exact' })
}

/** For when blocks are gone and nobody knows whose mails they had marked. */
export async function recalculateAllBlockedStatus(): Promise<void> {
  invalidateBlockedCache()
  await guarded(MARKING_FAILED, async () => {
    const marked = await pidsWhere('is_from_blocked_sender = 1')
    let blocked = await pidsWhere(`${FROM_OTHERS} AND sender_email IN (${BLOCKED_ADDRESSES_SQL})`)
    for (const rule of ensureBlockedCacheLoaded().patterns) blocked = blocked.union(await pidsOfPattern(rule))
    await markMails(marked.difference(blocked), false)
    await markMails(blocked, true)
  })
  announceFullRefresh()
}

async function pidsOfPattern({ pattern, match_type }: BlockRule): Promise<Set<number>> {
  const where = blockedPatternWhere(match_type, pattern, 'sender_email')
  return where ? pidsWhere(`${FROM_OTHERS} AND ${where.sql}`, where.params) : new Set()
}

/** Not within the write, since it may look at every sender. */
async function pidsWhere(condition: string, params: object = {}): Promise<Set<number>> {
  const sql = `SELECT json_group_array(pid) AS pids FROM mails WHERE ${condition}`
  const row = await dbAsync.get<{ pids: string }>(sql, [{ ...params, own: ownAddressesJson() }])
  return new Set(JSON.parse(row!.pids))
}

/** After a failure the block still holds for new mail. */
async function markMails(pids: Set<number>, isBlocked: boolean): Promise<void> {
  const sql = `UPDATE mails SET is_from_blocked_sender = @flag
    WHERE pid IN (SELECT value FROM json_each(@pids)) AND is_from_blocked_sender IS NOT @flag`
  for (const chunk of chunkArray([...pids], MARKED_AT_ONCE))
    await dbAsync.run(sql, [{ flag: Number(isBlocked), pids: JSON.stringify(chunk) }])
}

function announceFullRefresh(): void {
  broadcast('contact-blocked-status-changed', { fullRefresh: true })
  broadcast('refresh-all-mail-data-from-db')
}
