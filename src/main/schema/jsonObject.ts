/** A JSON column that holds an object, whether the connection parsed it already or not; null for anything else. */
export function jsonObject(value: unknown): Record<string, unknown> | null {
  if (typeof value === 'string') {
    try {
      return plainObject(JSON.parse(value))
    } catch {
      return null
    }
  }
  return plainObject(value)
}

function plainObject(value: unknown): Record<string, unknown> | null {
  const isObject = typeof value === 'object' && value !== null && !Array.isArray(value)
  return isObject ? (value as Record<string, unknown>) : null
}
