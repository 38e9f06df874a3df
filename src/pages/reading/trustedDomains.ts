/*
 * Offers the domains trusted for pictures as a writable list over the stored setting.
 */
import { computed, type WritableComputedRef } from 'vue'
import { isFreemailDomain } from '#main/foundation/addresses/freemail.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { readingSettings } from './settings.ts'

/** Without those where anybody can get an address. */
export function useTrustedDomains(): WritableComputedRef<string[]> {
  const stored = useSetting(readingSettings.trustedImageDomains)
  return computed({
    // Filters only on reading: a freemail domain that is set stays stored but is not handed out.
    get: () => stored.value.filter(domain => !isFreemailDomain(domain)),
    set: domains => {
      stored.value = domains
    },
  })
}
