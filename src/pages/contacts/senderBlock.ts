import { computed } from 'vue'
import { actionSettings } from '#main/actions/settings.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'

/** One wrong row of a menu blocks a friend: wherever she is seen, it says so and offers the way back. */
export function useSenderBlock(address: () => string) {
  const { contactAPI } = window
  const folder = useSetting(actionSettings.blockedSendersFolder)
  const { data: isBlocked } = useQuery(() => contactAPI.isEmailBlocked(address()), {
    staleOn: ['contact-blocked-status-changed'],
  })
  /** Empty while the sender is welcome. */
  const blockText = computed(() => (isBlocked.value ? t(`blockedSenders.newMailGoesTo.${folder.value}`) : ''))

  async function unblock(): Promise<void> {
    const emails = address()
    await contactAPI.unblockContact(emails)
    if (await contactAPI.isEmailBlocked(emails))
      useToast().warning(t('mainProcess.toast.contactsStillBlocked', { emails }))
    else useToast().success(t('mainProcess.toast.contactsUnblocked', { emails }))
  }
  return { blockText, unblock }
}
