/**
 * Where each item of a list stood before, -1 for a new one, and where those stood that are gone. Items
 * are looked up only while the two lists are out of step, so a few changes in a long list cost little.
 */
export function compareLists<T extends object>(
  before: readonly T[],
  now: readonly T[],
): { formerPlaces: number[]; gonePlaces: number[] } {
  const formerPlaces = new Array<number>(now.length).fill(-1)
  const [gone, added] = [new Map<T | undefined, number>(), new Map<T | undefined, number>()]
  for (let was = 0, is = 0; was < before.length || is < now.length; ) {
    if (before[was] === now[is]) formerPlaces[is++] = was++
    else if (added.has(before[was])) formerPlaces[added.get(before[was])!] = was++
    else if (gone.has(now[is])) {
      formerPlaces[is] = gone.get(now[is])!
      gone.delete(now[is++])
    } else {
      if (was < before.length) gone.set(before[was], was++)
      if (is < now.length) added.set(now[is], is++)
    }
  }
  return { formerPlaces, gonePlaces: [...gone.values()] }
}
