/*
 * Calls the contact handlers in the test's own process, empties the contact tables and makes CSV
 * text with people in bulk.
 */
import { invalidateBlockedCache } from '#main/contacts/blockedCache.ts'
import type { ContactRequests } from '#main/contacts/channels.ts'
import { contactsSubsystem } from '#main/contacts/subsystem.ts'
import { db } from '#main/database/sqliteDatabase.ts'

/** Calls a contact channel as a page would. */
export async function askContacts<Channel extends keyof ContactRequests>(
  channel: Channel,
  ...values: Parameters<ContactRequests[Channel]>
): Promise<ReturnType<ContactRequests[Channel]>> {
  // Null fills the handler's first argument, which comes ahead of the page's values.
  return Reflect.apply(contactsSubsystem.requests[channel], undefined, [null, ...values])
}

export function clearContacts(): void {
  for (const table of ['contacts', 'companies', 'contact_groups', 'blocked_patterns'])
    db.exec(`DELETE FROM ${table}`)
  // Plain SQL goes past this cache, which could otherwise still hold deleted patterns.
  invalidateBlockedCache()
}

/** A CSV file's text with that many different people. */
export function manyContactsCsv(count: number): string {
  const names = ['Ada', 'Bruno', 'Chloé', 'Dmitri', 'Elif', 'Farid', 'Greta']
  // 7919 and 100003 share no factor, so surname numbers repeat only after 100003 people: n = 13
  // gives Greta Lind2944 at Firm 4.
  const line = (n: number) =>
    `"${names[n % names.length]} Lind${(n * 7919) % 100_003}",p${n}@example.org,Firm ${Math.floor(n / 3)},+49 151 ${1_000_000 + n}`
  return ['name,email,company,phone_mobile', ...Array.from({ length: count }, (_, n) => line(n))].join('\r\n')
}
