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
    return before && isSame(before, record) ? before : record
  })
  const isUnchanged = records.length === known.length && records.every((record, at) => record === known[at])
  return isUnchanged ? known : records
}

/** Compares without writing either as text: hundreds of folders are compared every few seconds. */
export function isSame(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false
  if (one instanceof Date || other instanceof Date) return one.valueOf() === other.valueOf()
  if (isIterable(one) || isIterable(other)) {
    return isIterable(one) && isIterable(other) && isSameList([...one], [...other])
  }
  const keys = Object.keys(one)
  return (
    keys.length === Object.keys(other).length &&
    keys.every(key => key in other && isSame(one[key as never], other[key as never]))
  )
}

const isIterable = (value: object): value is Iterable<unknown> => Symbol.iterator in value

const isSameList = (one: readonly unknown[], other: readonly unknown[]): boolean =>
  one.length === other.length && one.every((item, at) => isSame(item, other[at]))
