import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { normalizeLabel } from '../tagNameRules.ts'

/** The keywords of a flag state (a set, a list or its JSON text), each once, as first spelled. */
export function keywordsIn(flags: unknown): string[] {
  const keywords = new Map<string, string>()
  for (const flag of parseRowJsonArray(flags)) {
    const keyword = String(flag).trim()
    const key = keyword.toLowerCase()
    if (keyword !== '' && !keyword.startsWith('\\') && !keywords.has(key)) keywords.set(key, keyword)
  }
  return [...keywords.values()]
}

/** The same in lower case. */
export function serverKeywordSet(flags: unknown): Set<string> {
  return new Set(keywordsIn(flags).map(normalizeLabel))
}

interface DropContext {
  /** Both in lower case. */
  oldKeywords: ReadonlySet<string>
  newKeywords: ReadonlySet<string>
  allowsKeyword(keyword: string): boolean
  otherCopyCarries(keyword: string): boolean
  /** The app changed this tag on this message a moment ago. */
  recent: boolean
}

/** Whether a tag goes because its keywords left one copy of the message. */
export function tagDropVerdict(
  tagKeywords: readonly string[],
  context: DropContext,
): 'keep' | 'later' | 'drop' {
  const keywords = tagKeywords.map(normalizeLabel).filter(Boolean)
  if (keywords.some(keyword => context.newKeywords.has(keyword))) return 'keep'
  // The absence of a keyword that the folder cannot store says nothing.
  const vanished = keywords.filter(keyword => context.oldKeywords.has(keyword))
  if (!vanished.some(keyword => context.allowsKeyword(keyword))) return 'keep'
  if (context.recent) return 'later'
  return keywords.some(keyword => context.otherCopyCarries(keyword)) ? 'keep' : 'drop'
}

/** A tag whose Gmail label is gone stays while one of its keywords is on the message. */
export function mayDeleteAssignment(tagKeywords: readonly unknown[], keywords: ReadonlySet<string>): boolean {
  return !tagKeywords.some(keyword => keywords.has(normalizeLabel(keyword)))
}
