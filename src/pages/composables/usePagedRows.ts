import { computed, ref, watch } from 'vue'
import { turn } from './turns.ts'
import { type QueryOptions, useQuery } from './useQuery.ts'

const PAGE_SIZE = 100

/** What a `DataTable` shows. */
export interface TableRows<Row> {
  count: number
  /** Nothing for a row that is not loaded yet. */
  at(index: number): Row | undefined
  /** The table tells which rows it draws. */
  show?(start: number, end: number): void
  /** All rows of a range, also those that `at` lacks. */
  load?(start: number, end: number): Promise<Row[]>
}

/**
 * The rows of a long table, of which only the pages in sight are loaded. Both functions are
 * queries: they run again when something reactive that they read changes.
 */
export function usePagedRows<Row>(
  countRows: () => Promise<number>,
  loadRows: (offset: number, limit: number) => Promise<Row[]>,
  options?: QueryOptions,
) {
  const firstPage = ref(0)
  const total = useQuery(countRows, options)
  const loaded = useQuery(async () => {
    const offset = firstPage.value * PAGE_SIZE
    const rows = await loadRows(offset, 2 * PAGE_SIZE)
    // To take the answer in is one piece of work, to draw it another.
    await turn()
    return { offset, rows }
  }, options)
  watch(total.data, (count = 0) => {
    if (firstPage.value * PAGE_SIZE >= count) firstPage.value = 0
  })

  const rows = computed<TableRows<Row>>(() => ({
    count: total.data.value ?? 0,
    at: index => loaded.data.value?.rows[index - loaded.data.value.offset],
    show(start) {
      firstPage.value = Math.floor(start / PAGE_SIZE)
    },
    load: (start, end) => loadRows(start, end - start),
  }))
  return {
    rows,
    isLoaded: computed(() => total.data.value !== undefined),
    hasFailed: computed(() => total.error.value !== null || loaded.error.value !== null),
    reload: () => Promise.all([total.reload(), loaded.reload()]),
  }
}
