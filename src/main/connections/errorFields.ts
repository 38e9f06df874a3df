/** Errors reach the classifiers as any value; these read their fields without trusting the shape. */

export function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null
}

export function fieldsOf(error: unknown): Record<string, unknown> {
  return isObject(error) ? error : {}
}

/** A text or a number as text, the empty text for everything else. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : typeof value === 'number' ? String(value) : ''
}
