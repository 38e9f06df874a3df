import { computed } from 'vue'
import type { SuggestedRecipient } from '#main/contacts/channels.ts'
import { useQuery } from '#pages/composables/useQuery.ts'

/** Never rejects: an address can always be typed in full. */
export async function suggestRecipients(
  typed: string,
  taken: readonly string[],
): Promise<SuggestedRecipient[]> {
  if (!typed.trim()) return []
  return window.contactAPI.suggestRecipients(typed, [...taken]).catch(error => {
    console.warn('No suggestions:', error)
    return []
  })
}

/** The contacts that fit to what `typed` returns. While an answer is on its way, the last one stays, with the text that it is for. */
export function useRecipientSuggestions(typed: () => string, taken: () => readonly string[] = () => []) {
  const ask = async (text: string) => ({ text, found: await suggestRecipients(text, taken()) })
  const { data } = useQuery(() => ask(typed()), {
    initial: { text: '', found: [] },
    staleOn: ['contact:list-refresh'],
  })
  return {
    suggestions: computed(() => (typed() ? data.value.found : [])),
    answeredText: computed(() => data.value.text),
  }
}
