import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { linesContainSql, literalTermMatcher, textContainsSql } from '#main/database/textMatching.ts'
import { removeDiacritics } from '#main/foundation/foldCase.ts'
import { mailsFTSConfig } from '../ftsIndexes.ts'
import { matchAll, splitSearchTerms } from '../ftsQuery.ts'
import { sanitizeExclusions } from '../shared/searchExclusions.ts'
import {
  beginningOfForms,
  hasUnsegmentedScript,
  MAX_SEARCH_TEXT_LENGTH,
  spellingVariants,
  stripFtsSyntax,
  unicodeForms,
} from '../shared/searchTerms.ts'
import type { SearchCriteria } from './channels.ts'
import { type Bind, hasFileSql, inAnyForm, negated } from './criteriaSql.ts'

/** The text of a search and its excluded words, where the index cannot or must not find them. */

const TEXT_COLUMNS = mailsFTSConfig.columns.flatMap(({ name, computed }) => (computed ? [] : `m.${name}`))
const ADDRESS_COLUMNS = mailsFTSConfig.columns
  .flatMap(({ computed }) => computed?.from ?? [])
  .map(name => `m.${name}`)

/** "literal" never touches the index; with "inMatch" the caller's own MATCH leaves out what the index finds. */
type ExclusionMode = 'literal' | 'index' | 'inMatch'

export function literalTextClause(text: string, { subjectOnly }: SearchCriteria, bind: Bind): string {
  const contains = (column: string, reference: string) => {
    if (text.includes(' ')) return linesContainSql(column, reference)
    return hasUnsegmentedScript(text)
      ? linesContainSql(column, reference, '')
      : textContainsSql(column, reference)
  }
  const columns = subjectOnly ? ['m.subject'] : TEXT_COLUMNS
  return inAnyForm(text, bind, reference => columns.map(column => contains(column, reference)).join(' OR '))
}

const UNSEGMENTED_WORDS = `term >= 'ก' AND term < '가'`
const MOST_LISTED_WORDS = 500_000

/**
 * The mails that hold any word of a script without blanks: only their texts need to be read for a certain one. Null for
 * an emoji, which may stand in each mail, and where most mails are in such a script.
 */
export async function mailsToRead(terms: string[]): Promise<number[] | null> {
  if (!terms.every(term => /\p{L}/u.test(term))) return null
  const lane = { lane: 'search' } as const
  const words = `SELECT ifnull(sum(cnt), 0) AS count FROM mail_words WHERE ${UNSEGMENTED_WORDS}`
  const { count } = (await dbAsync.get<{ count: number }>(words, [], lane))!
  if (count > MOST_LISTED_WORDS) return null
  const mails = await dbAsync.all<{ pid: number }>(
    `SELECT doc AS pid FROM mail_word_places WHERE ${UNSEGMENTED_WORDS}
     UNION SELECT mail_pid FROM attachments WHERE octet_length(filename) > length(filename)`,
    [],
    lane,
  )
  return mails.map(({ pid }) => pid)
}

const MOST_MORE_LETTERS = 5
const MOST_FORMS = 100

/** Of longer words, those that begin alike and are not much longer: mostly the same with another ending. */
export async function otherFormsOf(words: readonly string[]): Promise<Map<string, string[]>> {
  const forms = new Map<string, string[]>()
  for (const word of words) {
    const beginning = beginningOfForms(word)
    if (!beginning) continue
    const found = await dbAsync.all<{ term: string }>(
      `SELECT term FROM json_each(?) AS beginning CROSS JOIN mail_words
       ON term >= beginning.value AND term < beginning.value || char(0x10ffff)
       WHERE length(term) <= ? ORDER BY doc DESC LIMIT ${MOST_FORMS}`,
      [JSON.stringify(piecesOf(beginning)), word.length + MOST_MORE_LETTERS],
      { lane: 'search' },
    )
    forms.set(
      word,
      found.map(({ term }) => term),
    )
  }
  return forms
}

/** The word as the index may hold it, or a part of it. */
function piecesOf(word: string): string[] {
  const spellings = [word, ...spellingVariants(word)].flatMap(form => [form, removeDiacritics(form)])
  const pieces = [...new Set(spellings.map(form => form.toLowerCase()))]
  return pieces.filter(piece => !pieces.some(other => other !== piece && piece.includes(other)))
}

/** One condition for each term: it occurs somewhere in what the index holds of the mail, or in the name of a file. */
export function literalTermClauses(terms: string[], criteria: SearchCriteria, bind: Bind): string[] {
  return terms.map(term => {
    const { text, addressList } = boundMatcher(term, bind)
    if (criteria.subjectOnly) return text('m.subject')
    const inMail = [...TEXT_COLUMNS.map(text), ...ADDRESS_COLUMNS.map(addressList)]
    return anyOf([...inMail, hasFileSql(text('a.filename'))])
  })
}

/**
 * One condition for each word or phrase: it occurs somewhere, also in the middle of a word. The index knows its words, so
 * that only the mails of a phrase need to be read.
 */
export async function insideWordsClauses(
  terms: string[],
  { subjectOnly, ...criteria }: SearchCriteria,
  bind: Bind,
): Promise<string[]> {
  const wordsOf = (term: string) =>
    hasUnsegmentedScript(term) ? [] : (term.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [])
  const pieces = [...new Set(terms.flatMap(wordsOf).flatMap(piecesOf))]
  const known = await dbAsync.all<{ term: string }>(
    `SELECT term FROM mail_words WHERE ${pieces.map(() => 'instr(term, ?) > 0').join(' OR ') || 'FALSE'}`,
    pieces,
    { lane: 'search' },
  )
  const holding = (word: string) => {
    const wanted = piecesOf(word)
    const holders = known.filter(({ term }) => wanted.some(piece => term.includes(piece)))
    return `m.pid IN (
      SELECT place.doc FROM json_each(${bind(JSON.stringify(holders.map(({ term }) => term)))})
      CROSS JOIN mail_word_places place ON place.term = value ${subjectOnly ? "WHERE place.col = 'subject'" : ''})`
  }
  return terms.map(term => {
    const words = wordsOf(term)
    if (words.length === 0) return literalTermClauses([term], { ...criteria, subjectOnly }, bind)[0]!
    const isWhole = words[0] === term ? [] : [literalTextClause(term, { subjectOnly }, bind)]
    const inMail = `(${[...words.map(holding), ...isWhole].join(' AND ')})`
    return subjectOnly ? inMail : anyOf([inMail, hasFileSql(boundMatcher(term, bind).text('a.filename'))])
  })
}

export function boundMatcher(term: string, bind: Bind) {
  const matchers = unicodeForms(term).map(form => {
    const { value } = literalTermMatcher(form, '@term')
    return literalTermMatcher(form, bind(value))
  })
  return {
    text: (column: string) => anyOf(matchers.map(matcher => matcher.text(column))),
    addressList: (column: string) => anyOf(matchers.map(matcher => matcher.addressList(column))),
  }
}

export function textExclusionClauses(criteria: SearchCriteria, mode: ExclusionMode, bind: Bind): string[] {
  const matching = (query: string) =>
    `+m.pid IN (SELECT rowid FROM mails_fts WHERE ${matchSql(query, criteria, bind)})`
  return textExclusionsOf(criteria).flatMap(({ ftsQuery, literalTerms, literal }) => {
    if (mode === 'literal') return negated(literalTextClause(literal, criteria, bind))
    if (mode === 'inMatch' && literalTerms.length === 0) return []
    const tests = [
      ...(ftsQuery ? [matching(ftsQuery)] : []),
      ...literalTermClauses(literalTerms, criteria, bind),
    ]
    return negated(tests.join(' AND '))
  })
}

/** The query without the excluded words that the index can find by itself. */
export function matchQueryOf(ftsQuery: string, criteria: SearchCriteria): string {
  const excluded = textExclusionsOf(criteria)
    .filter(({ literalTerms }) => literalTerms.length === 0)
    .map(exclusion => `(${exclusion.ftsQuery})`)
  return excluded.length > 0 ? `(${ftsQuery}) NOT (${excluded.join(' OR ')})` : ftsQuery
}

export function matchSql(query: string, { subjectOnly }: SearchCriteria, bind: Bind): string {
  return `mails_fts.${subjectOnly ? 'subject' : 'mails_fts'} MATCH ${bind(query)}`
}

function textExclusionsOf({ exclude }: SearchCriteria) {
  return sanitizeExclusions(exclude)
    .filter(({ field }) => field === 'text')
    .map(({ value }) => value!.slice(0, MAX_SEARCH_TEXT_LENGTH))
    .map(text => {
      const { indexed, literal } = splitSearchTerms(text)
      return { ftsQuery: matchAll(indexed), literalTerms: literal, literal: stripFtsSyntax(text) }
    })
    .filter(({ literal }) => literal !== '')
}

const anyOf = (conditions: string[]) => `(${conditions.join(' OR ')})`
