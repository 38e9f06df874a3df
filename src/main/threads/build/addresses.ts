import { parsedJson } from '#main/foundation/rowShaping.ts'

const MAX_DEPTH = 4
/** What stands between commas and semicolons that are neither quoted nor in angle brackets. */
const PIECE = /(?:"[^"]*"?|<[^>]*>?|[^",;<])+/g
const TOKEN_SEPARATORS = /[\s"'<>()[\]{},;:]+/

/** The addresses of a stored address field (JSON, or free text in older rows), in lower case and each once. */
export function addressesOf(field: string | null): string[] {
  const text = field?.trim() ?? ''
  const parsed = /^[[{]/.test(text) ? parsedJson(text) : undefined
  return [...new Set(addressesIn(parsed ?? text, 0))]
}

/** Names never count: one person's display name differs from mail to mail. */
function addressesIn(value: unknown, depth: number): string[] {
  if (!value || depth > MAX_DEPTH) return []
  if (typeof value === 'string') return (value.match(PIECE) ?? []).flatMap(addressInPiece)
  if (Array.isArray(value)) return value.flatMap(element => addressesIn(element, depth + 1))
  const { address, value: inner, group } = value as Record<string, unknown>
  return [
    ...(typeof address === 'string' ? addressInPiece(address) : []),
    ...addressesIn(inner, depth + 1),
    ...addressesIn(group, depth + 1),
  ]
}

function addressInPiece(piece: string): string[] {
  const tokens = (/<([^<>]*)>/.exec(piece)?.[1] ?? piece).split(TOKEN_SEPARATORS)
  const address = tokens.find(token => token.slice(1, -1).includes('@'))
  return address ? [address.toLowerCase()] : []
}
