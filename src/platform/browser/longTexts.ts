/** The browser takes long to write a long text as JSON. So it travels beside the value that it belongs to. */
const LONG = 60_000
const MARK = '\0text'

/** Moves the long texts of plain records and lists into `texts`; the value itself stays as it is. */
export function withoutLongTexts(value: unknown, texts: string[]): unknown {
  if (typeof value === 'string') return value.length > LONG ? { [MARK]: texts.push(value) - 1 } : value
  if (Array.isArray(value)) {
    const list = value.map(item => withoutLongTexts(item, texts))
    return list.some((item, i) => item !== value[i]) ? list : value
  }
  if (Object.prototype.toString.call(value) !== '[object Object]') return value
  let copy: Record<string, unknown> | null = null
  for (const [key, item] of Object.entries(value as object)) {
    const short = withoutLongTexts(item, texts)
    if (short === item) continue
    copy ??= { ...(value as object) }
    copy[key] = short
  }
  return copy ?? value
}

export function withLongTexts(value: unknown, texts: readonly string[]): unknown {
  if (texts.length === 0 || typeof value !== 'object' || value === null) return value
  if (MARK in value) return texts[value[MARK] as number]
  const isPlain = Array.isArray(value) || Object.getPrototypeOf(value) === Object.prototype
  for (const [key, item] of isPlain ? Object.entries(value) : [])
    (value as Record<string, unknown>)[key] = withLongTexts(item, texts)
  return value
}
