/**
 * The compact IMAP set of UIDs or sequence numbers, such as "1:3,7,9:12".
 * Empty when there is none: callers then skip the command.
 */
export function buildSequenceString(numbers: readonly unknown[] | null | undefined): string {
  if (!Array.isArray(numbers)) return ''
  const valid = new Set<number>()
  for (const element of numbers) {
    const number = Number(element)
    if (Number.isSafeInteger(number) && number > 0) valid.add(number)
  }
  const runs: string[] = []
  let first = 0
  let last = -1
  const close = () => {
    if (first > 0) runs.push(first === last ? `${first}` : `${first}:${last}`)
  }
  for (const number of [...valid].sort((a, b) => a - b)) {
    if (number !== last + 1) {
      close()
      first = number
    }
    last = number
  }
  close()
  return runs.join(',')
}

/** Consecutive slices of at most `size` items; all items in one slice when the size is no positive number. */
export function chunkArray<T>(items: readonly T[] | null | undefined, size: number): T[][] {
  if (!Array.isArray(items) || items.length === 0) return []
  if (!Number.isFinite(size) || size <= 0) return [items.slice()]
  const step = Math.max(1, Math.floor(size))
  const chunks: T[][] = []
  for (let start = 0; start < items.length; start += step) chunks.push(items.slice(start, start + step))
  return chunks
}
