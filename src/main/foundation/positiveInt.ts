/** An id from outside, also one written as text; null unless it is a whole number above 0. */
export function positiveInt(value: unknown): number | null {
  const number = typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN
  return Number.isInteger(number) && number > 0 ? number : null
}
