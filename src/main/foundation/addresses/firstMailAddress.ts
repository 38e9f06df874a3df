/**
 * The first mail address in a text: a local part, "@", and a domain that ends in two or more letters.
 * Takes linear time, where a regular expression could be made to take minutes.
 */
export function firstMailAddress(value: string): string | null {
  const isAt = (index: number, chars: RegExp) => chars.test(value[index] ?? '')
  for (let at = value.indexOf('@', 1); at >= 0; at = value.indexOf('@', at + 1)) {
    let end = at + 1
    while (isAt(end, /[A-Za-z0-9.-]/)) end++
    let dot = end - 3
    while (dot >= at + 2 && !/^\.[A-Za-z]{2}/.test(value.slice(dot, dot + 3))) dot--
    let start = at
    while (isAt(start - 1, /[\w.%+-]/)) start--
    if (dot < at + 2 || start === at) continue
    end = dot + 1
    while (isAt(end, /[A-Za-z]/)) end++
    return value.slice(start, end)
  }
  return null
}
