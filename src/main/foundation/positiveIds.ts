/** The ids in a list that came from a page: positive numbers, each once, in the order given. */
export function positiveIds(list: unknown): number[] {
  if (!Array.isArray(list)) return []
  return [...new Set(list.map(Number))].filter(id => Number.isSafeInteger(id) && id > 0)
}
