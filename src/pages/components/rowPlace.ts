import { reactive, watch } from 'vue'
import type { TableRows } from '#pages/composables/usePagedRows.ts'

/** A place in a table that stays with its row while others come, go or are sorted anew. */
export function useRowPlace(rows: () => TableRows<{ id: number }>) {
  const place = reactive({ at: -1, id: undefined as number | undefined, goTo })

  function goTo(at: number): void {
    Object.assign(place, { at, id: rows().at(at)?.id })
  }

  watch(
    () => rows().at(place.at)?.id,
    id => {
      place.id ??= id
      if (id === place.id) return
      const { count, at } = rows()
      // A row that is gone, or out of reach, leaves its place to the next.
      for (let i = 0; i < count; i++) if (at(i)?.id === place.id) place.at = i
    },
  )
  return place
}
