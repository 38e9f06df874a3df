import { type RowSource, readRowsInOrder, textCollator } from './collation.ts'
import { foldCase } from './foldCase.ts'

/**
 * The one order of contact suggestions, in the address fields of the compose window
 * and in every other contact picker: who begins with what was typed comes first,
 * then whom the user is most in touch with. Letter case never matters, accents do.
 */

const WORD_SPLIT = /[\s\p{P}\p{S}]+/u
const LOCAL_PART_SPLIT = /[._+-]+/
const DOMAIN_SPLIT = /[.-]+/
const DAY_MS = 24 * 60 * 60_000

export interface SuggestionCandidate {
  names?: readonly unknown[]
  addresses?: readonly unknown[]
  /** Matched only as a last resort, such as the company. */
  extra?: readonly unknown[]
  /** For the order of equals; the first name and the first address when missing. */
  sortTitle?: unknown
  sortAddress?: unknown
  /** Mails that the user sent to the candidate and received from it. */
  sentCount?: unknown
  receivedCount?: unknown
  /** Epoch milliseconds of the last mail to the candidate, and of the last one either way. */
  lastSentAt?: unknown
  lastActivityAt?: unknown
  /** Orders entries that are equal in everything else, lower first. */
  variant?: unknown
}

/** What depends on a candidate's texts alone, and may be cached. */
interface SuggestionText {
  sortTitle: string
  sortAddress: string
  fullNames: string[]
  addresses: string[]
  /** What a word of the query may be the beginning of. */
  words: Set<string>
  primaryText: string
  extraText: string
}

interface SuggestionKey {
  text: SuggestionText
  sentCount: number
  receivedCount: number
  variant: number
  lastSentAt: number | null
  lastActivityAt: number | null
}

/** Which mail weighs most: what the user sent, what they received, or both alike. */
export type SuggestionPurpose = 'recipient' | 'sender' | 'any'

interface SuggestionMatch {
  /** 0: exactly a name or an address; 1: beginnings of words; 2: inside them; 3: in the extra texts. */
  tier: 0 | 1 | 2 | 3
  /** The whole query begins a name or an address. */
  wholePrefix: boolean
}

export function normalizeSuggestionText(value: unknown): string {
  return (foldCase(value) ?? '').replace(/\s+/g, ' ').trim()
}

export function suggestionQueryTokens(query: unknown): string[] {
  return normalizeSuggestionText(query)
    .split(/[ ,;]+/)
    .filter(word => word !== '')
}

export function buildSuggestionText(candidate: SuggestionCandidate): SuggestionText {
  const fullNames = cleanList(candidate.names)
  const addresses = cleanList(candidate.addresses)
  const words = [
    ...fullNames.flatMap(name => [name, ...name.split(WORD_SPLIT)]),
    ...addresses.flatMap(partsOf),
  ]
  return {
    sortTitle: normalizeSuggestionText(candidate.sortTitle) || fullNames[0] || addresses[0] || '',
    sortAddress: normalizeSuggestionText(candidate.sortAddress) || addresses[0] || '',
    fullNames,
    addresses,
    words: new Set(words.filter(word => word !== '')),
    primaryText: [...fullNames, ...addresses].join(' '),
    extraText: cleanList(candidate.extra).join(' '),
  }
}

export function buildSuggestionKey(
  candidate: SuggestionCandidate,
  text: SuggestionText = buildSuggestionText(candidate),
): SuggestionKey {
  return {
    text,
    sentCount: countOf(candidate.sentCount),
    receivedCount: countOf(candidate.receivedCount),
    variant: countOf(candidate.variant),
    lastSentAt: momentOf(candidate.lastSentAt),
    lastActivityAt: momentOf(candidate.lastActivityAt),
  }
}

/** `whole` is the normalized query and `tokens` are its words. Null when one of them is nowhere in the texts. */
export function matchSuggestion(
  text: SuggestionText,
  whole: string,
  tokens: readonly string[],
): SuggestionMatch | null {
  if (tokens.length === 0) return null
  let tier: SuggestionMatch['tier'] = 1
  for (const token of tokens) {
    if (beginsSome(text.words, token)) continue
    if (text.primaryText.includes(token)) tier = tier === 3 ? 3 : 2
    else if (text.extraText.includes(token)) tier = 3
    else return null
  }
  const wholePrefix = beginsSome(text.fullNames, whole) || beginsSome(text.addresses, whole)
  const isExact = text.fullNames.includes(whole) || text.addresses.includes(whole)
  return { tier: isExact ? 0 : tier, wholePrefix }
}

/**
 * How much and how lately the user is in touch. The logarithm keeps thousands of
 * mails from burying whom the user writes to every week; the bonus for a late
 * contact, at most 2, fades over two months.
 */
export function suggestionScore(
  key: SuggestionKey,
  purpose: SuggestionPurpose = 'any',
  now: number = Date.now(),
): number {
  const [sentWeight, receivedWeight] =
    purpose === 'recipient' ? [3, 1] : purpose === 'sender' ? [1, 3] : [2, 2]
  const lastContact = purpose === 'recipient' ? key.lastSentAt : key.lastActivityAt
  const bonus = lastContact === null ? 0 : 2 * Math.exp(-Math.max(0, now - lastContact) / DAY_MS / 60)
  return sentWeight * Math.log1p(key.sentCount) + receivedWeight * Math.log1p(key.receivedCount) + bonus
}

interface RankingOptions {
  /** Every match when missing or negative. */
  limit?: number
  purpose?: SuggestionPurpose
  locale?: string | null
}

interface Ranked<T> {
  item: T
  key: SuggestionKey
  /** Tier, score and prefix mark, each with the better one lower. */
  numbers: [number, number, number]
  position: number
}

/** The items that match the query, best first. */
export function rankSuggestions<T>(
  items: readonly T[],
  keyOf: (item: T) => SuggestionKey,
  query: unknown,
  { limit = -1, purpose, locale }: RankingOptions = {},
): T[] {
  const tokens = suggestionQueryTokens(query)
  if (tokens.length === 0 || limit === 0) return []
  const whole = normalizeSuggestionText(query)
  const now = Date.now()
  const ranked = items.flatMap((item, position): Ranked<T>[] => {
    const key = keyOf(item)
    const match = matchSuggestion(key.text, whole, tokens)
    if (!match) return []
    const numbers: Ranked<T>['numbers'] = [
      match.tier,
      -suggestionScore(key, purpose, now),
      match.wholePrefix ? 0 : 1,
    ]
    return [{ item, key, numbers, position }]
  })
  ranked.sort(byNumbers)

  // Collation is costly: only whoever ties with the last place or stands before it can get into the answer.
  const last = limit > 0 ? ranked[limit - 1] : undefined
  const contenders = last ? ranked.filter(entry => byNumbers(entry, last) <= 0) : ranked
  const { compare } = textCollator(locale)
  return contenders
    .sort(
      (a, b) =>
        byNumbers(a, b) ||
        compare(a.key.text.sortTitle, b.key.text.sortTitle) ||
        compare(a.key.text.sortAddress, b.key.text.sortAddress) ||
        a.key.variant - b.key.variant ||
        a.position - b.position,
    )
    .slice(0, limit > 0 ? limit : undefined)
    .map(({ item }) => item)
}

function byNumbers(a: Ranked<unknown>, b: Ranked<unknown>): number {
  return a.numbers[0] - b.numbers[0] || a.numbers[1] - b.numbers[1] || a.numbers[2] - b.numbers[2]
}

export interface RankedContactsRequest {
  /**
   * Yields every contact that may match, with the columns of `CandidateRow`; its
   * parameters are the `tokens`. It may yield too many, never too few.
   */
  candidateSql: string
  tokens: readonly unknown[]
  /** Yields the full rows, with their `id`, whose id is in the JSON list bound as its only parameter. */
  rowSql: string
  /** As the user typed it. */
  term: string
  limit: number
  purpose: SuggestionPurpose
  locale?: string | null
}

interface CandidateRow {
  id: number
  name: string | null
  company: string | null
  contact_group: string | null
  /** The contact's addresses, joined by blanks. */
  email_search_text: string | null
  email_count_from: number | null
  last_email_date: number | null
  sent_count: number | null
  last_sent_at: number | null
}

/** The texts of the contacts of earlier searches, by contact id. */
export type ContactTextCache = Map<number, { signature: string; text: SuggestionText }>

/** The full rows of the best contacts for a search, best first. It runs in a database worker. */
export function runRankedContactSearch(
  prepare: RowSource,
  textCache: ContactTextCache,
  request: RankedContactsRequest,
): Record<string, unknown>[] {
  const rows = prepare(request.candidateSql).all(...request.tokens) as CandidateRow[]
  const ranked = rankSuggestions(rows, row => keyOfContact(row, textCache), request.term, request)
  return readRowsInOrder(
    prepare,
    request.rowSql,
    ranked.map(({ id }) => id),
  )
}

function keyOfContact(row: CandidateRow, textCache: ContactTextCache): SuggestionKey {
  const signature = [row.name, row.email_search_text, row.company, row.contact_group]
    .map(text => text ?? '')
    .join('\u0001')
  let cached = textCache.get(row.id)
  if (cached?.signature !== signature) {
    const text = buildSuggestionText({
      names: [row.name],
      addresses: (row.email_search_text ?? '').split(' '),
      extra: [row.company, row.contact_group],
    })
    cached = { signature, text }
    textCache.set(row.id, cached)
  }
  const counts = {
    sentCount: row.sent_count,
    receivedCount: row.email_count_from,
    lastSentAt: row.last_sent_at,
    lastActivityAt: row.last_email_date,
  }
  return buildSuggestionKey(counts, cached.text)
}

/** Normalised, without empty texts and repeats. */
function cleanList(values: readonly unknown[] = []): string[] {
  return [...new Set(values.map(normalizeSuggestionText))].filter(text => text !== '')
}

/** The whole address, its local part and its domain, and the pieces of both. */
function partsOf(address: string): string[] {
  const at = address.lastIndexOf('@')
  const local = at < 0 ? address : address.slice(0, at)
  const domain = at < 0 ? '' : address.slice(at + 1)
  return [address, local, ...local.split(LOCAL_PART_SPLIT), domain, ...domain.split(DOMAIN_SPLIT)]
}

function beginsSome(texts: Iterable<string>, beginning: string): boolean {
  for (const text of texts) if (text.startsWith(beginning)) return true
  return false
}

function countOf(value: unknown): number {
  return Number.isFinite(value) ? Math.max(0, value as number) : 0
}

function momentOf(value: unknown): number | null {
  return Number.isFinite(value) ? (value as number) : null
}
