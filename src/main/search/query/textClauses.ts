import { linesContainSql, literalTermMatcher, textContainsSql } from '#main/database/textMatching.ts'
import { mailsFTSConfig } from '../ftsIndexes.ts'
import { splitFtsQuery } from '../ftsQuery.ts'
import { sanitizeExclusions } from '../shared/searchExclusions.ts'
import {
  hasUnsegmentedScript,
  MAX_SEARCH_TEXT_LENGTH,
  stripFtsSyntax,
  unicodeForms,
} from '../shared/searchTerms.ts'
import type { SearchCriteria } from './channels.ts'
import { type Bind, inAnyForm, negated } from './criteriaSql.ts'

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

/** One condition for each term: it occurs somewhere in what the index holds of the mail. */
export function literalTermClauses(terms: string[], { subjectOnly }: SearchCriteria, bind: Bind): string[] {
  return terms.map(term => {
    const { text, addressList } = boundMatcher(term, bind)
    return subjectOnly
      ? text('m.subject')
      : anyOf([...TEXT_COLUMNS.map(text), ...ADDRESS_COLUMNS.map(addressList)])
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
    .map(text => ({ ...splitFtsQuery(text), literal: stripFtsSyntax(text) }))
    .filter(({ literal }) => literal !== '')
}

const anyOf = (conditions: string[]) => `(${conditions.join(' OR ')})`
