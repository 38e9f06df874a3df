/*
 * Opens the contact card and carries out deletions and exports, telling the user of the outcome by
 * toast. Before a known contact is shown it is read through contactAPI, so the card starts from
 * the stored state and not from the caller's copy. The card's component is loaded only when it is
 * first rendered.
 */
import { defineAsyncComponent } from 'vue'
import type { ContactListQuery } from '#main/contacts/channels.ts'
import { LINK_SPECS } from '#main/contacts/shared/linkKinds.ts'
import { cleanDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import type { ContactLinkKind } from '#main/foundation/contactLinks.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import type { Contact } from '#main/foundation/records/Contact.ts'
import { confirmDanger } from '#pages/composables/useConfirm.ts'
import { showDialog } from '#pages/composables/useDialog.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { counted } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'

const ContactCard = defineAsyncComponent(() => import('./card/ContactCard.vue'))

/**
 * The address stands in when nothing is left of the name after cleaning and trimming.
 */
export const nameOf = ({ name, email }: Pick<Contact, 'name' | 'email'>): string =>
  cleanDisplayText(name).trim() || email

export const linkKindName = (kind: ContactLinkKind): string =>
  LINK_SPECS[kind].name ?? t(kind === 'website' ? 'contactLinks.kinds.website' : 'contactLinks.kinds.other')

/** Without a contact the card creates one. It saves every field, and another window may have changed some. */
export async function editContact(contact?: Contact, mailAccountId?: number): Promise<void> {
  // If the contact is no longer found, the list is empty and the default puts the caller's copy in
  // its place.
  const [current = contact] = contact ? await window.contactAPI.getByIds([contact.id]) : []
  await showDialog(ContactCard, { contact: current, mailAccountId })
}

/** For an address in a mail of that account: what is known of it, which the user can edit. */
export async function showContactCard(email: string, mailAccountId: number, name = ''): Promise<void> {
  const [contact] = Object.values(await window.contactAPI.getByEmails([email]))
  // A name that merely repeats the address is passed as empty, so that it is not proposed as the
  // contact's name.
  await showDialog(
    ContactCard,
    contact
      ? { contact, mailAccountId, toRead: true }
      : { proposal: { email, name: name === email ? '' : name }, mailAccountId, toRead: true },
  )
}

/** Asks first. False when they are still there. */
export async function deleteContacts(contacts: readonly Contact[]): Promise<boolean> {
  // Needs at least one contact, since the first one's name goes into the question.
  const isWanted = await confirmDanger(
    counted('contactManagement.deleteQuestion', contacts.length, { name: nameOf(contacts[0]!) }),
    t('contactManagement.deleteMessage'),
  )
  if (!isWanted) return false
  const deleted = await window.contactAPI.deleteMany(contacts.map(({ email }) => email))
  if (deleted === 0) useToast().error(t('contactManagement.changeFailed'))
  return deleted > 0
}

export async function exportContacts(
  method: 'exportCsv' | 'exportVcf',
  query: ContactListQuery,
): Promise<void> {
  try {
    const path = await window.contactAPI[method](query)
    // Without a path there is no toast at all. Failures arrive as exceptions and end in the toast
    // below, so callers need not catch them.
    if (path) useToast().success(t('contactManagement.exported', { path }))
  } catch (error) {
    useToast().error(t('contactManagement.exportFailed', { error: errorMessage(error) }))
  }
}
