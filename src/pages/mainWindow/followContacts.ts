import { onScopeDispose, watch } from 'vue'
import { guarded } from '#main/foundation/failures.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { contactEmailsWithGroupBySender } from './list/listState.ts'

/** For the main window: keeps the contacts' mail counts fresh, and tells the list whose mails it groups. */
export function followContacts(): void {
  const recount = () =>
    void guarded('The contacts could not be recounted:', () => window.contactAPI.updateEmailCounts())
  recount()
  useEvent('imap-sync-done', frame => frame?.isBackgroundHydration || recount())
  window.addEventListener('contact:list-refresh', recount)
  onScopeDispose(() => window.removeEventListener('contact:list-refresh', recount))

  const { data } = useQuery(() => window.contactAPI.getEmailsWithGroupBySender(), {
    staleOn: ['contact-group-by-sender-changed', 'contact:list-refresh'],
  })
  watch(data, (emails = []) => {
    // Another set has the whole list grouped again.
    const grouped = new Set(emails)
    if (grouped.symmetricDifference(contactEmailsWithGroupBySender.value).size > 0)
      contactEmailsWithGroupBySender.value = grouped
  })
}
