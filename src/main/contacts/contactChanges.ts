/*
 * Applies the user's edits to the address book and then brings everything that depends on a
 * contact into line. Create, update and address changes compare the addresses blocked before the
 * write with those blocked after it, and `propagateIfBlockChanged` handles the difference. So the
 * old state has to be read before the write. Deletion comes in two strengths, marking the row or
 * removing it, and both work in chunks.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import type { Contact } from '#main/foundation/records/Contact.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { ensureBlockedCacheLoaded } from './blockedCache.ts'
import { blockedAddressesOf, propagateIfBlockChanged, recalculateAllBlockedStatus } from './blocking.ts'
import type { ContactForm, CreateContactResult } from './channels.ts'
import { cleanupOrphanedProfileImages, releasePhotos } from './photos.ts'
import { normalizeEmail, PHONE_FIELDS, sanitizeAdditionalEmails } from './shared/contactInput.ts'
import { sanitizeContactLinks } from './shared/links.ts'
import {
  createContact,
  getContactByEmail,
  noteUsersOwn,
  recreateDeletedContact,
  updateContact,
} from './store/ContactDAO.ts'

// What the user does to contacts, with what follows from it for blocks and photos.

/** Other writes get their turn in between. */
const DELETE_CHUNK = 500

function cleaned(form: ContactForm): ContactForm {
  return {
    ...form,
    links: sanitizeContactLinks(form.links),
    additional_emails: sanitizeAdditionalEmails(form.additional_emails),
  }
}

export async function createContactFromForm(sent: ContactForm): Promise<CreateContactResult> {
  if (!isValidEmail(sent.email)) return { ok: false, reason: 'invalid-email' }
  const existing = getContactByEmail(sent.email)
  if (existing) return { ok: false, reason: 'exists', existing }
  // Null rather than absent, so a deleted contact that is recreated doesn't keep its old company
  // or group.
  const { company_id = null, contact_group_id = null } = sent
  const form = { ...cleaned(sent), company_id, contact_group_id, is_deleted: false }
  const contact = recreateDeletedContact(form) ?? createContact(form)
  if (!contact) return { ok: false, reason: 'failed' }
  noteUsersOwn(contact.id, Boolean(contact.name))
  // Nothing live held this address until now, so every blocked address counts as added.
  await propagateIfBlockChanged([], blockedAddressesOf(contact))
  releasePhotos([form.profile_image])
  return { ok: true, contact }
}

export async function updateContactFromForm(form: ContactForm): Promise<Contact | null> {
  const before = getContactByEmail(form.email)
  const contact = updateContact(cleaned(form))
  // Compared with the stored name, so sending the same name again doesn't make it the user's own.
  if (contact && contact.name !== before?.name) noteUsersOwn(contact.id, true)
  // With a, b before and b, c after, a is freed and c gets marked. A null contact makes all of
  // them look dropped, but those the reloaded cache still blocks aren't freed.
  await propagateIfBlockChanged(blockedAddressesOf(before), blockedAddressesOf(contact))
  if (form.profile_image !== undefined || form.is_deleted) releasePhotos([form.profile_image])
  return contact
}

/** The contact afterwards; null when nobody has `lookupEmail`, and when `change` refuses or fails. A block follows the addresses. */
export function changeAddresses(
  lookupEmail: string,
  change: (owner: Contact) => boolean,
): Promise<Contact | null> {
  const work = async () => {
    const owner = getContactByEmail(lookupEmail)
    if (!owner || !change(owner)) return null
    // The change may have taken `lookupEmail` itself away, so any address the owner had before can
    // lead to the contact.
    const contact = owner.emails.map(({ email }) => getContactByEmail(email)).find(Boolean) ?? null
    await propagateIfBlockChanged(blockedAddressesOf(owner), blockedAddressesOf(contact))
    return contact
  }
  return guarded('Changing the addresses of a contact failed:', work, null)
}

/** Only marks them: their addresses stay taken, so mail does not bring them back. */
export async function deleteContacts(emails: string[]): Promise<number> {
  const owners = 'SELECT contact_id FROM contact_emails WHERE email IN (SELECT value FROM json_each(?))'
  // Copied before the write, as the cache no longer tells afterwards who was blocked.
  const blockedBefore = [...ensureBlockedCacheLoaded().emails]
  const sql = `
    UPDATE contacts SET is_deleted = 1, name = '', ${[...PHONE_FIELDS, 'profile_image'].map(field => `${field} = NULL`)},
      updated_at = CURRENT_TIMESTAMP WHERE id IN (${owners})`
  // Addresses that can't be normalized drop out here.
  const addresses = emails.flatMap(email => normalizeEmail(email) ?? [])
  let changes = 0
  for (const chunk of chunkArray(addresses, DELETE_CHUNK))
    changes += (await dbAsync.run(sql, [JSON.stringify(chunk)])).changes
  cleanupOrphanedProfileImages()
  // Covers further addresses of the deleted contacts too, not just those passed in. The empty
  // second list means that this can only free addresses.
  await propagateIfBlockChanged(
    blockedBefore.filter(email => !getContactByEmail(email)),
    [],
  )
  return changes
}

/** Their addresses become free. */
export async function deleteContactsForGood(ids: number[]): Promise<number> {
  // Asked before the rows go; without blocked addresses the costly recalculation is skipped.
  const hadBlocks = ensureBlockedCacheLoaded().emails.size > 0
  let deleted = 0
  try {
    const sql = 'DELETE FROM contacts WHERE id IN (SELECT value FROM json_each(?))'
    for (const chunk of chunkArray(ids, DELETE_CHUNK))
      deleted += (await dbAsync.run(sql, [JSON.stringify(chunk)])).changes
  } finally {
    // Also runs when a later chunk fails, because the earlier ones are already deleted. The error
    // still reaches the caller.
    cleanupOrphanedProfileImages()
    if (hadBlocks && deleted > 0) await recalculateAllBlockedStatus()
    broadcast('contact:list-refresh')
  }
  return deleted
}

export async function deleteAllContacts(): Promise<{ deleted: number }> {
  // Takes in contacts that were merely marked as deleted.
  const deleted = await deleteContactsForGood(db.prepare<[], number>('SELECT id FROM contacts').pluck().all())
  console.log(`[contacts:delete-all-hard] hard-deleted ${deleted} contact(s)`)
  return { deleted }
}
