/*
 * Turns a contact into the copy that a card edits, and writes that copy back through contactAPI.
 * All addresses are checked before the first write, so a refused one leaves nothing half stored.
 * The steps then run one after the other, and each answer replaces the local contact, so that
 * later steps compare the draft with what is stored by then.
 */
import type { TypedEmail } from '#main/contacts/channels.ts'
import { normalizeEmail } from '#main/contacts/shared/contactInput.ts'
import { isValidEmail, visibleAddress } from '#main/foundation/addresses/addressHeaders.ts'
import type { Contact } from '#main/foundation/records/Contact.ts'
import { t } from '#pages/i18n.ts'
import { nameOf } from '../contactActions.ts'

export interface DraftAddress extends TypedEmail {
  /** It can be corrected, but keeps its type. */
  isStored: boolean
}

type ContactDraft = ReturnType<typeof draftOf>

/** What the card edits. The primary address is the first. */
export function draftOf(contact: Contact | undefined, proposal?: { email: string; name: string }) {
  const emails: DraftAddress[] = contact
    ? contact.emails.map(({ email, type }) => ({ email, type, isStored: true }))
    : [{ email: proposal?.email ?? '', type: 'other', isStored: false }]
  // Links are copied one by one, so that edits in the card do not reach the contact before it is
  // saved.
  return {
    name: contact?.name ?? proposal?.name ?? '',
    emails,
    company: contact?.company ?? '',
    contact_group: contact?.contact_group ?? '',
    phone_business: contact?.phone_business ?? '',
    phone_mobile: contact?.phone_mobile ?? '',
    phone_private: contact?.phone_private ?? '',
    links: contact?.links.map(link => ({ ...link })) ?? [],
    profile_image: contact?.profile_image ?? null,
    is_blocked: contact?.is_blocked ?? false,
    groupBySender: Boolean(contact?.preferences.groupBySender),
  }
}

/** Saving takes several steps. After a `problem`, `contact` is what is stored by then; the next try goes on from it. */
export async function saveDraft(
  draft: ContactDraft,
  stored: Contact | undefined,
): Promise<{ contact?: Contact; problem?: string }> {
  const { contactAPI } = window
  const { emails: typed, groupBySender, links, ...fields } = draft
  // Rows without a visible address are dropped, so a row left blank is no error.
  const emails = typed.flatMap(({ email, type }) =>
    visibleAddress(email) ? { email: normalizeEmail(visibleAddress(email))!, type } : [],
  )
  const addresses = emails.map(({ email }) => email)
  let contact = stored
  const problem = await addressProblem(addresses, stored)
  if (problem) return { contact, problem }

  const email = addresses[0]!
  const failed = () => ({ contact, problem: t('contactManagement.changeFailed') })
  // Null stands for a failed step and leaves the contact as the last successful one returned it,
  // which is what failed() then hands back.
  const take = (changed: Contact | null) => {
    contact = changed ?? contact
    return changed !== null
  }
  if (!contact) {
    const created = await contactAPI.create({ email })
    if (!created.ok) return failed()
    contact = created.contact
  }
  // On a second try, addresses that the first one added are found here and skipped.
  for (const added of emails) {
    if (contact.emails.some(known => known.email.toLowerCase() === added.email)) continue
    if (!take(await contactAPI.addEmail(contact.email, added.email, added.type))) return failed()
  }
  // The order matters. To replace a by b, b is added, then made primary, and only then is a
  // removed, so the contact has a primary address throughout.
  if (contact.email !== email && !take(await contactAPI.setPrimaryEmail(email, email))) return failed()
  for (const known of contact.emails.filter(entry => !addresses.includes(entry.email.toLowerCase())))
    if (!take(await contactAPI.removeEmail(email, known.email))) return failed()
  if (!take(await contactAPI.update({ ...fields, email, links: links.map(link => ({ ...link })) })))
    return failed()
  // Off before and off now needs no call; switching it off does.
  const regroups = groupBySender || contact.preferences.groupBySender
  if (regroups && !take(await contactAPI.setPreference(email, 'groupBySender', groupBySender)))
    return failed()
  return { contact }
}

/**
 * A malformed address passes if the contact already has it in that form, so an old entry does not
 * block other changes. Without an own contact, an address with any owner counts as taken.
 */
async function addressProblem(addresses: string[], own: Contact | undefined): Promise<string | undefined> {
  if (addresses.length === 0) return t('contactCard.addressMissing')
  const malformed = addresses.find(
    email => !isValidEmail(email) && !own?.emails.some(known => known.email === email),
  )
  if (malformed) return t('contactCard.addressMalformed', { email: malformed })
  for (const [email, owner] of Object.entries(await window.contactAPI.getByEmails(addresses)))
    if (owner && owner.id !== own?.id) return t('contactCard.addressTaken', { email, name: nameOf(owner) })
}
