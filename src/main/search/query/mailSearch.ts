import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { fileRowSql } from '#main/mime/InlineAttachmentRule.ts'
import type { SearchOrder } from '../channels.ts'
import { attachmentsFTSConfig, mailsFTSConfig } from '../ftsIndexes.ts'
import { matchAll, parseSearchTerms, splitSearchTerms } from '../ftsQuery.ts'
import { readListRows, toListMail } from '../lists/listRows.ts'
import { repeatedAmong } from '../lists/virtualMailboxes.ts'
import {
  beginningOfForms,
  hasUnsegmentedScript,
  MAX_SEARCH_TEXT_LENGTH,
  termPattern,
  withoutQuotes,
} from '../shared/searchTerms.ts'
import type { FoundMail, SearchCriteria } from './channels.ts'
import { buildCriteriaWhereParts, hasNoFilters, leftOutMailsSql, newParams } from './criteriaSql.ts'
import { fileMatchSql, inFileOrMailSql } from './entityQueries.ts'
import { type Explanation, explainMatches } from './explanations.ts'
import { bm25Sql, highestScore, oldestRival, recencyRankSql } from './ranking.ts'
import {
  insideWordsClauses,
  literalTermClauses,
  literalTextClause,
  mailsToRead,
  matchQueryOf,
  matchSql,
  otherFormsOf,
  textExclusionClauses,
} from './textClauses.ts'

/** A scan of every body can take seconds, so none of this reads on the lane of the lists. */
const LANE = { lane: 'search' } as const

const DEFAULT_LIMIT = 1000
const NO_LIMIT = Number.MAX_SAFE_INTEGER
const MAIL_RECENCY_WEIGHT = 0.3
const MAILS_SCANNED_AT_ONCE = 2_000
const MOST_SCORED = 20_000
/** Fewer matches are ranked at once; of more, first those that are no older than this. */
const MOST_RANKED_AT_ONCE = 1_000
const FIRST_RANKED_MS = 400 * 86_400_000
/** Among the best matches, answers that only quote what was searched for come last. */
const BEST_MATCHES = 60

/** What a list is sorted by, the highest first. */
const RANKS: Record<Exclude<SearchOrder, 'best'>, string> = {
  newest: 'm.date',
  oldest: '-m.date',
  largest: sizeSql(''),
  smallest: sizeSql('-'),
}

/** The statistics' short rows have it, for all mails but those that an update has not come to. */
function sizeSql(sign: '' | '-'): string {
  return `${sign}ifnull((SELECT size FROM mail_traffic WHERE pid = m.pid), m.size)`
}

interface Match {
  pid: number
  date: number | null
  /** 0 for one that only has a word with another ending, or a number that may mean something else. */
  asTyped: number
  rank: number | null
  score: number | null
}

const BY_RANK = 'asTyped DESC, rank DESC, ifnull(m.date, 0) DESC, m.pid DESC'
/** The same for what several statements have found. */
const byRank = (a: Match, b: Match): number =>
  b.asTyped - a.asTyped ||
  (b.rank ?? -Infinity) - (a.rank ?? -Infinity) ||
  Number(b.date) - Number(a.date) ||
  b.pid - a.pid

/** How the matches are found. The page and the count are both made of it, so they name the same mails. */
interface Plan {
  fromWhere: string
  params: object
  rank: string
  /** Left out where all matches are as typed, or in an order that the user has chosen. */
  asTyped?: string
  /** For an order by relevance. */
  score?: string
  /** The highest possible score, where it pays to rank only the newer matches. */
  mostScore?: number
  /** Counts the same mails from fewer pages of the database. */
  countSql?: string
  /** Mails of which only the name of a file says the rest of the words. */
  byFileName?: Match[]
  /** Set where the index has no part: how many mails are looked at in one go. */
  portion?: number
  /** What a row is to show of its mail. */
  patterns: RegExp[]
}

export function searchMailsPaged(
  criteria: SearchCriteria,
  offset = 0,
  limit = DEFAULT_LIMIT,
  order: SearchOrder = 'best',
): Promise<FoundMail[]> {
  return withPlan(criteria, order, 'search', [], plan => readPage(plan, offset, limit))
}

export function countSearchMailsAuto(criteria: SearchCriteria): Promise<number> {
  return withPlan(criteria, 'best', 'count', 0, async plan => countOnce(plan, await countMatches(plan)))
}

/** Of every mail that it finds. */
export async function searchMailPids(criteria: SearchCriteria): Promise<number[]> {
  const matches = await withPlan(criteria, 'newest', 'search', [], async plan =>
    plan.portion ? (await scan(plan, NO_LIMIT)).matches : readMatches(plan, NO_LIMIT),
  )
  return matches.map(({ pid }) => pid)
}

/** Without the index, one pass finds both. Abandoned by its `signal`, the search finds nothing. */
export function searchMailsFirstPage(
  criteria: SearchCriteria,
  limit = DEFAULT_LIMIT,
  order: SearchOrder = 'best',
  signal?: AbortSignal,
): Promise<{ mails: FoundMail[]; total: number }> {
  const nothing = { mails: [], total: 0 }
  if (signal?.aborted) return Promise.resolve(nothing)
  return withPlan(criteria, order, 'search', nothing, async plan => {
    if (signal?.aborted) return nothing
    if (plan.portion) {
      const { matches, total } = await scan(plan, limit, signal)
      return { mails: await readFound(plan, matches), total: await countOnce(plan, total) }
    }
    const mails = await readPage(plan, 0, limit)
    if (signal?.aborted) return nothing
    const total = mails.length < limit ? mails.length : await countMatches(plan)
    return { mails, total: await countOnce(plan, total) }
  })
}

/** A starred Gmail mail has two rows among the matches, which the list shows as one. */
async function countOnce({ fromWhere, params, byFileName = [] }: Plan, total: number): Promise<number> {
  const named = JSON.stringify(byFileName.map(({ pid }) => pid))
  const all = `FROM mails m WHERE (m.pid IN (SELECT m.pid ${fromWhere}) OR m.pid IN (SELECT value FROM json_each(@named)))`
  const repeated = repeatedAmong(byFileName.length > 0 ? all : fromWhere)
  if (!repeated) return total
  const sql = `SELECT count(*) AS count FROM (${repeated})`
  return total - (await dbAsync.get<{ count: number }>(sql, [{ ...params, named }], LANE))!.count
}

async function countMatches(plan: Plan): Promise<number> {
  if (plan.portion) return (await scan(plan, 1)).total
  const row = await dbAsync.get<{ count: number }>(
    plan.countSql ?? `SELECT count(*) AS count ${plan.fromWhere}`,
    [plan.params],
    LANE,
  )
  return row!.count + (plan.byFileName?.length ?? 0)
}

/** Reads texts in portions, so that other reads get their turn and an abandoned search ends. */
async function scan(
  { fromWhere, params, rank, portion = Infinity }: Plan,
  limit: number,
  signal?: AbortSignal,
): Promise<{ matches: Match[]; total: number }> {
  const { last } = (await dbAsync.get<{ last: number | null }>(
    'SELECT max(pid) AS last FROM mails',
    [],
    LANE,
  ))!
  let matches: Match[] = []
  let total = 0
  for (let from = 0; from < (last ?? 0); from += portion) {
    if (signal?.aborted) return { matches: [], total: 0 }
    const found = await dbAsync.all<Match & { total: number }>(
      `SELECT m.pid, m.date, 1 AS asTyped, ${rank} AS rank, NULL AS score, count(*) OVER () AS total ${fromWhere}
         AND m.pid > @from AND m.pid <= @to
       ORDER BY ${BY_RANK} LIMIT @limit`,
      [{ ...params, limit, from, to: from + portion }],
      LANE,
    )
    total += found[0]?.total ?? 0
    matches = [...matches, ...found].sort(byRank).slice(0, limit)
  }
  return { matches, total }
}

/** Whatever goes wrong with the index, the scan answers. */
async function withPlan<T>(
  criteria: SearchCriteria,
  order: SearchOrder,
  purpose: 'search' | 'count',
  nothing: T,
  read: (plan: Plan) => Promise<T>,
): Promise<T> {
  const text = (criteria.text ?? '').slice(0, MAX_SEARCH_TEXT_LENGTH)
  try {
    const plan = shouldUseFTS(criteria)
      ? await indexPlan(text, criteria, order)
      : await scanPlan(text, criteria, order)
    return plan ? await read(plan) : nothing
  } catch (error) {
    if (criteria.useFTS === false) throw error
    console.error(`[MailSearchDAO] FTS ${purpose} error, falling back to LIKE:`, error)
    return read(await scanPlan(text, { ...criteria, useFTS: false }, order))
  }
}

function shouldUseFTS({ text, useFTS, exactMatch }: SearchCriteria): boolean {
  if (useFTS === false || exactMatch) return false
  return useFTS === true || (text ?? '').length >= 2 || hasUnsegmentedScript(text ?? '')
}

/** Whether other endings could find more. */
export function mayHaveOtherEndings(criteria: SearchCriteria): boolean {
  const { words } = parseSearchTerms((criteria.text ?? '').slice(0, MAX_SEARCH_TEXT_LENGTH))
  return shouldUseFTS(criteria) && words.some(beginningOfForms)
}

/** Null for a text without any word. */
async function indexPlan(text: string, criteria: SearchCriteria, order: SearchOrder): Promise<Plan | null> {
  const { otherEndings } = criteria
  const { indexed, asTyped, literal } = splitSearchTerms(text)
  const patterns = wordsOf(text).map(word => {
    const beginning = otherEndings && beginningOfForms(word)
    return new RegExp(termPattern(beginning || word), 'giu')
  })
  if (indexed.length === 0 && literal.length === 0) return null
  const { params, bind } = newParams()
  if (indexed.length === 0) {
    const mails = await mailsToRead(literal)
    const parts = [
      ...(mails ? [`m.pid IN (SELECT value FROM json_each(${bind(JSON.stringify(mails))}))`] : []),
      ...buildCriteriaWhereParts(criteria, bind),
      ...literalTermClauses(literal, criteria, bind),
      ...textExclusionClauses(criteria, 'index', bind),
    ]
    return { ...scanOf(parts, order), params, patterns, portion: mails ? Infinity : MAILS_SCANNED_AT_ONCE }
  }

  const wider = otherEndings ? splitSearchTerms(text, await otherFormsOf(wordsOf(text))).indexed : indexed
  const { terms, mostScore, isCommon } = await weigh(indexed, wider, criteria)
  const isRanked = order === 'best' && !isCommon
  const query = matchQueryOf(matchAll(terms), criteria)
  const match = matchSql(query, criteria, bind)
  const rowParts = [
    ...literalTermClauses(literal, criteria, bind),
    ...textExclusionClauses(criteria, 'inMatch', bind),
  ]
  const parts = [...buildCriteriaWhereParts(criteria, bind), ...rowParts]
  const typed = new Set(asTyped.flatMap(phrases => [...phrases, ...phrases.map(wholeWord)]))
  const hasOthers = order === 'best' && terms.flat().some(phrase => !typed.has(phrase))
  const typedMatch = hasOthers ? matchSql(matchAll(asTyped), criteria, bind) : ''
  const score = bm25Sql(mailsFTSConfig)
  const rankOf = (bm25: string) =>
    isRanked
      ? recencyRankSql(bm25, 'm.date', MAIL_RECENCY_WEIGHT)
      : RANKS[order === 'best' ? 'newest' : order]
  const plan: Plan = {
    // From the matches outwards: a rare word costs the same in a mailbox of any size.
    fromWhere: `FROM mails_fts CROSS JOIN mails m INDEXED BY idx_mails_search_scope ON m.pid = mails_fts.rowid
      WHERE ${[match, ...parts].join(' AND ')}`,
    countSql:
      rowParts.length === 0 && hasNoFilters(criteria)
        ? `SELECT count(*) AS count FROM mails_fts WHERE ${match} AND +rowid NOT IN (${leftOutMailsSql(bind)})`
        : undefined,
    rank: rankOf(score),
    asTyped: hasOthers ? `m.pid IN (SELECT rowid FROM mails_fts WHERE ${typedMatch})` : undefined,
    mostScore: isRanked ? mostScore : undefined,
    params,
    score: isRanked ? score : undefined,
    patterns,
  }
  if (criteria.subjectOnly) return plan
  const conditions = [
    ...parts,
    ...textExclusionClauses(criteria, 'index', bind),
    `+m.pid NOT IN (SELECT rowid FROM mails_fts WHERE ${match})`,
  ]
  const files = `
    SELECT src.mail_pid, ${hasOthers ? inFileOrMailSql(asTyped, bind) : 1}, ${bm25Sql(attachmentsFTSConfig)}
    FROM attachments_fts CROSS JOIN attachments src ON src.id = attachments_fts.rowid
    WHERE ${fileMatchSql(terms, bind, 'filename')} AND ${fileRowSql('src')}`
  const byFileName = await dbAsync.all<Match>(
    `WITH files (pid, asTyped, score) AS MATERIALIZED (${files}),
       named AS (SELECT pid, max(asTyped) AS asTyped, min(score) AS score FROM files GROUP BY pid)
     SELECT m.pid, m.date, named.asTyped, ${rankOf('named.score')} AS rank, named.score
     FROM named CROSS JOIN mails m INDEXED BY idx_mails_search_scope ON m.pid = named.pid
     WHERE ${conditions.join(' AND ')}`,
    [params],
    LANE,
  )
  return { ...plan, byFileName }
}

const wordsOf = (text: string): string[] => {
  const { phrases, words } = parseSearchTerms(text)
  return [...phrases, ...words]
}

const wholeWord = (phrase: string): string => phrase.replace(/\*$/, '')

/**
 * Leaves out the spellings that stand nowhere, and adds whole words, which are rarer than their beginnings and so rank
 * higher: "Mai" before "Mailand". What most mails hold scores almost nothing: the newest lead then, which spares the
 * scores of hundreds of thousands of mails, as for the first two letters of a word.
 */
async function weigh(
  typed: string[][],
  wider: string[][],
  { subjectOnly }: SearchCriteria,
): Promise<{ terms: string[][]; mostScore?: number; isCommon: boolean }> {
  const withWholeWords = typed.map((phrases, at) => [
    ...new Set([...phrases.flatMap(phrase => [phrase, wholeWord(phrase)]), ...wider[at]!]),
  ])
  const counts = await dbAsync.all<{ value: string; found: number; isFile: number }>(
    `SELECT value, (SELECT count(*) FROM mails_fts WHERE mails_fts.${subjectOnly ? 'subject' : 'mails_fts'} MATCH value) AS found,
       EXISTS (SELECT 1 FROM attachments_fts WHERE attachments_fts MATCH value) AS isFile FROM json_each(?)`,
    [JSON.stringify([...new Set(withWholeWords.flat())])],
    LANE,
  )
  const known = new Map(counts.map(count => [count.value, count]))
  const foundBy = (phrase: string) => known.get(phrase)!.found
  const terms = withWholeWords.map(phrases => {
    const used = phrases.filter(phrase => {
      const { found, isFile } = known.get(phrase)!
      return found + isFile > 0 && !(phrases.includes(`${phrase}*`) && found === foundBy(`${phrase}*`))
    })
    return used.length > 0 ? used : [phrases[0]!]
  })
  const most = Math.min(...terms.map(phrases => phrases.reduce((sum, phrase) => sum + foundBy(phrase), 0)))
  if (most <= MOST_RANKED_AT_ONCE) return { terms, isCommon: false }
  const { last, all } = (await dbAsync.get<{ last: number; all: number }>(
    `SELECT max(id) AS last, ${most > MOST_SCORED ? 'count(*)' : 'NULL'} AS "all" FROM mails_fts_docsize`,
    [],
    LANE,
  ))!
  return {
    terms,
    mostScore: terms.flat().reduce((sum, phrase) => sum + highestScore(foundBy(phrase), last), 0),
    isCommon: most > MOST_SCORED && terms.every(phrases => phrases.some(phrase => foundBy(phrase) > all / 2)),
  }
}

async function scanPlan(typed: string, criteria: SearchCriteria, order: SearchOrder): Promise<Plan> {
  const { params, bind } = newParams()
  const { exactMatch, useFTS } = criteria
  const text = withoutQuotes(typed)
  const words = wordsOf(typed)
  const patterns = words.map(word => new RegExp(termPattern(word, true), 'giu'))
  const looksInside = exactMatch && useFTS !== false && words.length > 0
  const inside = looksInside ? await insideWordsClauses(words, criteria, bind) : null
  const parts = [
    ...buildCriteriaWhereParts(criteria, bind),
    ...(inside ?? (text ? [literalTextClause(text, criteria, bind)] : [])),
    ...textExclusionClauses(criteria, exactMatch || useFTS === false ? 'literal' : 'index', bind),
  ]
  const isScan = Boolean(text) && !inside
  // Without a text to read, the conditions ask only for what that index holds.
  const index = isScan ? '' : 'INDEXED BY idx_mails_search_scope'
  return {
    ...scanOf(parts, order, index),
    params,
    patterns,
    portion: isScan ? MAILS_SCANNED_AT_ONCE : Infinity,
  }
}

function scanOf(parts: string[], order: SearchOrder, index = ''): Pick<Plan, 'fromWhere' | 'rank'> {
  return {
    fromWhere: `FROM mails m ${index} WHERE ${parts.join(' AND ')}`,
    rank: RANKS[order === 'best' ? 'newest' : order],
  }
}

/**
 * SQLite sorts every match, so it sorts bare pids; the wide rows are built for the page alone. Where many mails match,
 * the newer ones are ranked first, and of the older only those that could still get onto the page.
 */
async function readMatches(
  { fromWhere, params, rank, asTyped = '1', score = 'NULL', mostScore, byFileName = [] }: Plan,
  limit: number,
): Promise<Match[]> {
  let since = mostScore && limit > 0 ? Date.now() - FIRST_RANKED_MS : 0
  for (;;) {
    const isNewer = since > 0 ? 'AND +mails_fts.rowid IN (SELECT pid FROM mails WHERE date >= @since)' : ''
    const found = await dbAsync.all<Match>(
      `SELECT m.pid, m.date, ${asTyped} AS asTyped, ${rank} AS rank, ${score} AS score ${fromWhere} ${isNewer}
       ORDER BY ${BY_RANK} LIMIT @limit`,
      [{ ...params, limit, since }],
      LANE,
    )
    const needed =
      since > 0 && found.length === limit && found.at(-1)!.asTyped
        ? oldestRival(
            { score: found.at(-1)!.score!, date: found.at(-1)!.date },
            mostScore!,
            MAIL_RECENCY_WEIGHT,
          )
        : 0
    if (since <= 0 || needed >= since)
      return byFileName.length > 0 ? [...found, ...byFileName].sort(byRank).slice(0, limit) : found
    since = needed
  }
}

async function readPage(plan: Plan, offset: number, limit: number): Promise<FoundMail[]> {
  const ranksQuotes = plan.score !== undefined && offset < BEST_MATCHES
  const matches = await readMatches(plan, Math.max(offset + limit, ranksQuotes ? BEST_MATCHES : 0))
  const best = ranksQuotes ? matches.splice(0, BEST_MATCHES) : []
  const explained = await explainMatches(best, plan.patterns)
  const quotes = ({ pid }: Match) => Number(explained.get(pid)?.only_quotes ?? false)
  const inOrder = best.sort((a, b) => b.asTyped - a.asTyped || quotes(a) - quotes(b))
  const page = [...inOrder, ...matches].slice(offset, offset + limit)
  return readFound(plan, page, offset, explained)
}

async function readFound(
  plan: Plan,
  matches: readonly Match[],
  offset = 0,
  known: ReadonlyMap<number, Explanation> = new Map(),
): Promise<FoundMail[]> {
  const scores = new Map(matches.map(({ pid, score }) => [pid, score ?? undefined]))
  const others = await explainMatches(
    matches.filter(({ pid }) => !known.has(pid)),
    plan.patterns,
  )
  const rows = await readListRows([...scores.keys()], LANE)
  const mails = rows.map((row): FoundMail => {
    const explanation = known.get(row.pid as number) ?? others.get(row.pid as number)
    const mail = toListMail({ ...row, body_snippet: explanation?.body_snippet })
    return Object.assign(mail, {
      relevance_score: scores.get(mail.pid),
      only_quotes: explanation?.only_quotes,
    })
  })
  const gone = matches.length - mails.length
  if (gone === 0) return mails
  // A page that lacks them would pass for the last one.
  return [...mails, ...(await readPage(plan, offset + mails.length, gone))]
}
