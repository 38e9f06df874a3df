interface Identified {
  id: unknown
}

/**
 * The fresh records, but the known one wherever nothing in it has changed: what was drawn from that is not drawn again.
 * The known list itself when all is as it was.
 */
export function keepUnchanged<T extends Identified>(known: readonly T[], fresh: readonly T[]): readonly T[] {
  const byId = new Map(known.map(record => [record.id, record]))
  const records = fresh.map(record => {
    const before = byId.get(record.id)
    return before && textOf(before) === textOf(record) ? before : record
  })
  const isSame = records.length === known.length && records.every((record, at) => record === known[at])
  return isSame ? known : records
}

function textOf(record: unknown): string {
  return JSON.stringify(record, (_, value) =>
    value instanceof Set || value instanceof Map ? [...value] : value,
  )
}
