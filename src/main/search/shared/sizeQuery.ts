/**
 * Turns a typed size into bytes and one canonical spelling, or says whether the unit is missing or
 * the text is unusable.
 */
const UNITS = [
  { name: 'kb', bytes: 1024, aliases: ['k', 'kb', 'kib', 'ko', 'кб'] },
  { name: 'mb', bytes: 1024 ** 2, aliases: ['m', 'mb', 'mib', 'mo', 'мб'] },
  { name: 'gb', bytes: 1024 ** 3, aliases: ['g', 'gb', 'gib', 'go', 'гб'] },
]

type SizeQuery =
  { ok: true; bytes: number; canonical: string } | { ok: false; reason: 'invalid' | 'missing_unit' }

/** A size as the user types it, such as "1,5 MB". A bare number is refused: nobody means bytes. */
export function parseSizeQuery(value: string): SizeQuery {
  const [, digits, letters] = /^(\d+(?:[.,]\d+)?)\s*(\p{L}*)$/u.exec(value.trim()) ?? []
  if (!digits) return { ok: false, reason: 'invalid' }
  if (!letters) return { ok: false, reason: 'missing_unit' }
  const unit = UNITS.find(({ aliases }) => aliases.includes(letters.toLowerCase()))
  if (!unit) return { ok: false, reason: 'invalid' }
  // "1,5 MB" becomes 1.5, then 1.5 × 1048576 = 1572864 bytes, with "1.5mb" as its canonical form.
  const amount = Number(digits.replace(',', '.'))
  return { ok: true, bytes: Math.round(amount * unit.bytes), canonical: `${amount}${unit.name}` }
}
