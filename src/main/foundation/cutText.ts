/** At most `max` code units, and never half of a surrogate pair. */
export function cutAt(text: string, max: number): string {
  if (text.length <= max) return text
  return text.slice(0, /[\uD800-\uDBFF]/.test(text[max - 1] ?? '') ? max - 1 : max)
}

export function truncateWithEllipsis(text: string, max: number): string {
  return text.length > max ? `${cutAt(text, max - 3)}...` : text
}
