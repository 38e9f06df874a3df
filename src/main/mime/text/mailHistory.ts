import { removeDiacritics } from '#main/foundation/foldCase.ts'
import {
  collapseWhitespace,
  hasForwardSubjectPrefix,
  isSeparatorLine,
  looksLikeForwardDivider,
  looksLikeHeaderLine,
  looksLikeHistoryDivider,
  looksLikeHistoryIntroCJK,
  looksLikeHistoryIntroStrong,
  looksLikeHistoryIntroTierB,
  looksLikeOriginalMessageDivider,
} from '../shared/quoteDetection.ts'

/** The sign by which the start of quoted history was found. */
type HistoryKind = 'divider' | 'intro' | 'headers' | 'quote' | 'separator'

const QUOTED_LINES_IN_A_ROW = 3
/** How many lines above the history a forward divider may stand. */
const DIVIDER_REACH = 3

/** What the sender wrote, as one line: the text without its quoted history. A forwarded message stays. */
export function stripHistoryFromText(
  text: string | null | undefined,
  { subject }: { subject?: string | null } = {},
): string {
  const lines = (text ?? '').split(/\r\n?|\n/)
  const history = findHistory(lines)
  const isCut =
    history && !historyIsForward(lines, history.start, history.kind, hasForwardSubjectPrefix(subject))
  return collapseWhitespace((isCut ? lines.slice(0, history.start) : lines).join('\n'))
}

function fold(line: string): string {
  return removeDiacritics(line.toLowerCase())
}

function findHistory(lines: readonly string[]): { start: number; kind: HistoryKind } | null {
  const isQuoted = (line: string | undefined) => line?.trimStart().startsWith('>')
  let followsHeader = false
  for (const [start, written] of lines.entries()) {
    const line = collapseWhitespace(written)
    if (line === '') {
      followsHeader = false
      continue
    }
    const ascii = fold(line)
    if (looksLikeHistoryDivider(ascii)) return { start, kind: 'divider' }
    if (looksLikeHistoryIntroStrong(line, ascii)) return { start, kind: 'intro' }
    const isHeader = looksLikeHeaderLine(ascii)
    if (isHeader && followsHeader) return { start: start - 1, kind: 'headers' }
    followsHeader = isHeader
    const quoted = lines.slice(start, start + QUOTED_LINES_IN_A_ROW).filter(isQuoted)
    if (quoted.length === QUOTED_LINES_IN_A_ROW) return { start, kind: 'quote' }
    if (isSeparatorLine(line)) return { start, kind: 'separator' }
  }
  return null
}

/** Whether what looks like history from the line `start` on is a forwarded message, and so the mail's content. */
function historyIsForward(
  lines: readonly string[],
  start: number,
  kind: HistoryKind,
  subjectIsForward: boolean,
): boolean {
  const unquoted = (written: string) => collapseWhitespace(written).replace(/^[> ]+/, '')
  const line = unquoted(lines[start] ?? '')
  if (kind === 'intro') {
    return (
      subjectIsForward && (looksLikeHistoryIntroTierB(line, fold(line)) || looksLikeHistoryIntroCJK(line))
    )
  }
  const above =
    lines
      .slice(Math.max(0, start - DIVIDER_REACH), start)
      .map(unquoted)
      .findLast(Boolean) ?? ''
  if (looksLikeForwardDivider(line) || looksLikeForwardDivider(above)) return true
  return subjectIsForward && (kind !== 'divider' || looksLikeOriginalMessageDivider(line))
}
