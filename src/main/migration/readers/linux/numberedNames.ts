/** The names that match, in the order of the number that the pattern captures. */
export function numberedNames(names: Iterable<string>, pattern: RegExp): { name: string; number: number }[] {
  return [...names]
    .map(name => ({ name, number: Number(pattern.exec(name)?.[1]) }))
    .filter(({ number }) => !Number.isNaN(number))
    .sort((a, b) => a.number - b.number)
}
