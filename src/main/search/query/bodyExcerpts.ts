import type { Row } from '#main/foundation/rowShaping.ts'
import { stripHistoryFromText } from '#main/mime/text/mailHistory.ts'

/** A page of mails brings as much for each of them to the main thread, which every window waits for. */
const SNIPPET_BODY_MAX_CHARS = 65_536
const NORMALIZE_CHUNK = 4096
const CONTEXT_BEFORE = 60
const CONTEXT_AFTER = 120

/** Select-list items for `applyBodySnippet`. */
export const bodySourceColumns = [
  `substr(m.body_search_text, 1, ${SNIPPET_BODY_MAX_CHARS}) AS body_source`,
  'octet_length(m.body_search_text) AS body_source_bytes',
]

/** The row with its excerpt in place of the text that it was made from. */
export function applyBodySnippet(
  { body_source: text, body_source_bytes: bytes, ...row }: Row,
  terms: string[],
): Row {
  if (typeof text !== 'string') return row
  const excerpt = buildBodySnippet(text, terms, row.subject as string | null)
  // The hit may lie beyond what was read, so the missing excerpt proves nothing.
  const isTruncated = excerpt === null && Number(bytes) > Buffer.byteLength(text)
  return { ...row, body_snippet: excerpt, body_snippet_truncated: isTruncated }
}

/** The surroundings of the first term that occurs in what the sender wrote; quoted history gives no excerpt. */
export function buildBodySnippet(body: string, terms: string[], subject: string | null): string | null {
  const text = stripHistoryFromText(body, { subject })
  const indexOf = lazyNormalized(text)
  for (const term of terms) {
    const at = term ? indexOf(normalizeKeepLength(term)) : -1
    if (at < 0) continue
    const start = Math.max(at - CONTEXT_BEFORE, 0)
    const end = Math.min(at + term.length + CONTEXT_AFTER, text.length)
    return `${start > 0 ? '…' : ''}${text.slice(start, end).trim()}${end < text.length ? '…' : ''}`
  }
  return null
}

/** Without case and accents, one UTF-16 unit for each, so that an offset holds for the source too. */
function normalizeKeepLength(text: string): string {
  return text.replace(/[A-Z\x80-\uffff]/g, unit => unit.normalize('NFD')[0]!.toLowerCase()[0]!)
}

/** Normalizes only as much of a long text as it takes to reach the hit. */
function lazyNormalized(text: string): (needle: string) => number {
  let normalized = ''
  return needle => {
    for (let from = 0; ; ) {
      const at = normalized.indexOf(needle, from)
      const { length } = normalized
      if (at >= 0 || length === text.length) return at
      from = Math.max(length - needle.length + 1, 0)
      normalized += normalizeKeepLength(text.slice(length, length + NORMALIZE_CHUNK))
    }
  }
}
