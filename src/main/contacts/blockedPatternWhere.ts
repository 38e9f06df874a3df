/**
 * The condition under which a column of lower-case addresses matches a block pattern; null for an unknown match
 * type. "_" and "%" in a pattern stand for themselves.
 */
export function blockedPatternWhere(
  matchType: string,
  pattern: string,
  column: string,
): { sql: string; params: { blockedPattern: string } } | null {
  const text = pattern.toLowerCase()
  const escaped = text.replace(/[\\%_]/g, '\\$&')
  const like = (blockedPattern: string) => ({
    sql: `${column} LIKE @blockedPattern ESCAPE '\\'`,
    params: { blockedPattern },
  })
  switch (matchType) {
    case 'exact':
      return { sql: `${column} = @blockedPattern`, params: { blockedPattern: text } }
    case 'domain':
      return like(`%@${escaped}`)
    case 'contains':
      return like(`%${escaped}%`)
    case 'starts_with':
      return like(`${escaped}%`)
    case 'ends_with':
      return like(`%${escaped}`)
    default:
      return null
  }
}
