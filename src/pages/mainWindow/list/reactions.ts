/*
 * Asks for the reactions to the first mail of each given group and returns a function that gives a
 * group's emojis as one string.
 */
import { computed, type Ref } from 'vue'
import { messageOf } from '#main/foundation/mails/groupKeys.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import type { MailGroup } from './grouping.ts'
import type { ListRow } from './ListRow.ts'

/** The emojis that answered the mails of the rows in sight, in whatever folder the reactions lie. */
export function useReactions(groups: Ref<readonly MailGroup<ListRow>[]>) {
  // Keeping the old array while it covers all ids leaves the value unchanged, so no new query
  // starts: after a, b, c, a list of a, b asks nothing.
  const asked = computed((before?: string[]) => {
    const ids = groups.value.map(({ mails }) => messageOf(mails[0]!)).filter(id => id !== null)
    return before && ids.every(id => before.includes(id)) ? before : ids
  })
  const { data } = useQuery(
    async () => (asked.value.length > 0 ? window.emailAPI.getReactionsForMessageIds(asked.value) : []),
    { staleOn: ['mail-reactions-updated', 'refresh-all-mail-data-from-db'], initial: [] },
  )
  const byParent = computed(() => Map.groupBy(data.value, reaction => reaction.parent_message_id))

  return ({ mails }: MailGroup): string => {
    const reactions = byParent.value.get(messageOf(mails[0]!) ?? '') ?? []
    // Repeats are dropped before the cut, in order of first appearance.
    return [...new Set(reactions.map(reaction => reaction.reaction_emoji))].slice(0, 3).join('')
  }
}
