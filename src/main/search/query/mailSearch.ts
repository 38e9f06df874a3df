import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { inPortions } from '#main/foundation/inPortions.ts'
import type { Row } from '#main/foundation/rowShaping.ts'
import { PINNED_AT_SELECT_SQL } from '#main/localCopy/columns/PinSql.ts'
import { mailsFTSConfig } from '../ftsIndexes.ts'
import { splitFtsQuery } from '../ftsQuery.ts'
import { readListRows, toListMail } from '../lists/listRows.ts'
import {
  hasUnsegmentedScript,
  MAX_SEARCH_TEXT_LENGTH,
  spellingVariants,
  stripFtsSyntax,
  unicodeForms,
  withoutQuotes,
} from '../shared/searchTerms.ts'
import { applyBodySnippet, bodySourceColumns } from './bodyExcerpts.ts'
import type { FoundMail, SearchCriteria } from './channels.ts'
import {
  buildCriteriaWhereParts,
  hasNoFilters,
  hasNonTextFilters,
  leftOutMailsSql,
  newParams,
} from './criteriaSql.ts'
import { bm25Sql, highestScore, oldestRival, recencyRankSql } from './ranking.ts'
import {
  literalTermClauses,
  literalTextClause,
  matchQueryOf,
  matchSql,
  textExclusionClauses,
} from './textClauses.ts'

/** A scan of every body can take seconds, so none of this reads on the lane of the lists. */
const LANE = { lane: 'search' } as const

const DEFAULT_LIMIT = 1000
const MAIL_RECENCY_WEIGHT = 0.3
const MAILS_SCANNED_AT_ONCE = 2_000
const MOST_SCORED = 20_000
/** Fewer matches are ranked at once; of more, first those that are no older than this. */
const MOST_RANKED_AT_ONCE = 1_000
const FIRST_RANKED_MS = 400 * 86_400_000
const BY_DATE = 'm.date DESC, m.pid DESC'

/** How the matches are found. The page and the count are both made of it, so they name the same mails. */
interface Plan {
  fromWhere: string
  params: object
  order: string
  /** Only the index has one. */
  score?: string
  /** For an order by relevance: the number of mails that hold the text, and of phrases in it. */
  frequency?: string
  phrases?: number
  /** The highest possible score, where it pays to rank only the newer matches. */
  mostScore?: number
  /** Counts the same mails from fewer pages of the database. */
  countSql?: string
  /** It reads the text of every mail that the filters leave. */
  isScan?: boolean
  excerptTerms: string[]
}

export function searchMailsPaged(
  criteria: SearchCriteria,
  offset = 0,
  limit = DEFAULT_LIMIT,
): Promise<FoundMail[]> {
  return withPlan(criteria, 'search', [], async plan =>
    readFound(plan, await readScores(plan, offset, limit), offset),
  )
}

export function countSearchMailsAuto(criteria: SearchCriteria): Promise<number> {
  return withPlan(criteria, 'count', 0, countMatches)
}

/** Without the index, one pass finds both. Abandoned by its `signal`, the search finds nothing. */
export function searchMailsFirstPage(
  criteria: SearchCriteria,
  limit = DEFAULT_LIMIT,
  signal?: AbortSignal,
): Promise<{ mails: FoundMail[]; total: number }> {
  const nothing = { mails: [], total: 0 }
  if (signal?.aborted) return Promise.resolve(nothing)
  return withPlan(criteria, 'search', nothing, async plan => {
    if (signal?.aborted) return nothing
    if (!plan.score) {
      const { pids, total } = await scan(plan, limit, signal)
      return { mails: await readFound(plan, new Map(pids.map(pid => [pid, null]))), total }
    }
    const scores = await readScores(plan, 0, limit)
    if (signal?.aborted) return nothing
    const mails = await readFound(plan, scores)
    if (signal?.aborted) return nothing
    return { mails, total: mails.length < limit ? mails.length : await countMatches(plan) }
  })
}

async function countMatches(plan: Plan): Promise<number> {
  if (plan.isScan) return (await scan(plan, 1)).total
  const row = await dbAsync.get<{ count: number }>(
    plan.countSql ?? `SELECT count(*) AS count ${plan.fromWhere}`,
    [plan.params],
    LANE,
  )
  return row!.count
}

/** Reads texts in portions, so that other reads get their turn and an abandoned search ends. */
async function scan(
  { fromWhere, params, isScan }: Plan,
  limit: number,
  signal?: AbortSignal,
): Promise<{ pids: number[]; total: number }> {
  type Match = { pid: number; date: number | null; total: number }
  const { last } = (await dbAsync.get<{ last: number | null }>(
    'SELECT max(pid) AS last FROM mails',
    [],
    LANE,
  ))!
  const portion = isScan ? MAILS_SCANNED_AT_ONCE : Infinity
  let newest: Match[] = []
  let total = 0
  for (let from = 0; from < (last ?? 0); from += portion) {
    if (signal?.aborted) return { pids: [], total: 0 }
    const found = await dbAsync.all<Match>(
      `SELECT m.pid, m.date, count(*) OVER () AS total ${fromWhere} AND m.pid > @from AND m.pid <= @to
       ORDER BY ${BY_DATE} LIMIT @limit`,
      [{ ...params, limit, from, to: from + portion }],
      LANE,
    )
    total += found[0]?.total ?? 0
    newest = [...newest, ...found]
      .sort((a, b) => Number(b.date ?? -Infinity) - Number(a.date ?? -Infinity) || b.pid - a.pid)
      .slice(0, limit)
  }
  return { pids: newest.map(({ pid }) => pid), total }
}

/** Whatever goes wrong with the index, the scan answers. */
async function withPlan<T>(
  criteria: SearchCriteria,
  purpose: 'search' | 'count',
  nothing: T,
  read: (plan: Plan) => Promise<T>,
): Promise<T> {
  const text = (criteria.text ?? '').slice(0, MAX_SEARCH_TEXT_LENGTH)
  const plan = shouldUseFTS(criteria) ? indexPlan(text, criteria) : scanPlan(text, criteria)
  if (!plan) return nothing
  try {
    return await read(await withFrequency(plan))
  } catch (error) {
    if (!plan.fromWhere.includes('mails_fts')) throw error
    console.error(`[MailSearchDAO] FTS ${purpose} error, falling back to LIKE:`, error)
    return read(scanPlan(text, { ...criteria, useFTS: false }))
  }
}

/**
 * Words that most mails hold score almost nothing, so that the newest mails lead. To know it beforehand spares the
 * scores of hundreds of thousands of mails, as for the first two letters of a word.
 */
async function withFrequency(plan: Plan): Promise<Plan> {
  const { frequency, phrases = 1, params } = plan
  if (!frequency) return plan
  const { found, last, all } = (await dbAsync.get<{ found: number; last: number; all: number | null }>(
    `WITH matches AS MATERIALIZED (SELECT (${frequency}) AS found)
     SELECT found, (SELECT max(id) FROM mails_fts_docsize) AS last,
       CASE WHEN found > ${MOST_SCORED} THEN (SELECT count(*) FROM mails_fts_docsize) END AS "all"
     FROM matches`,
    [params],
    LANE,
  ))!
  if (all !== null && found > all / 2) return { ...plan, score: undefined, order: BY_DATE }
  return found > MOST_RANKED_AT_ONCE ? { ...plan, mostScore: highestScore(phrases, found, last) } : plan
}

function shouldUseFTS({ text, useFTS, exactMatch }: SearchCriteria): boolean {
  if (useFTS === false || exactMatch) return false
  return useFTS === true || (text ?? '').length >= 2 || hasUnsegmentedScript(text ?? '')
}

/** Null for a text without any word. */
function indexPlan(text: string, criteria: SearchCriteria): Plan | null {
  const { ftsQuery, literalTerms } = splitFtsQuery(text)
  if (!ftsQuery && literalTerms.length === 0) return null
  const { params, bind } = newParams()
  const words = stripFtsSyntax(text)
    .split(' ')
    .filter(word => word.length >= 2)
  const terms = new Set([
    ...words.flatMap(word => [word, ...spellingVariants(word)]),
    ...literalTerms.flatMap(unicodeForms),
  ])
  const excerptTerms = criteria.subjectOnly ? [] : [...terms]
  const rowParts = [
    ...literalTermClauses(literalTerms, criteria, bind),
    ...textExclusionClauses(criteria, ftsQuery ? 'inMatch' : 'index', bind),
  ]
  const parts = [...buildCriteriaWhereParts(criteria, bind), ...rowParts]
  if (!ftsQuery) return { ...scanOf(parts), params, excerptTerms, isScan: true }

  const score = bm25Sql(mailsFTSConfig)
  const isByDate = hasNonTextFilters(criteria) || rowParts.length > 0
  const query = matchQueryOf(ftsQuery, criteria)
  const match = matchSql(query, criteria, bind)
  // Among alternatives, a rare one may score high.
  const hasOneScore = !isByDate && !/ (?:OR|NOT) /.test(query)
  return {
    // From the matches outwards: a rare word costs the same in a mailbox of any size.
    fromWhere: `FROM mails_fts CROSS JOIN mails m INDEXED BY idx_mails_search_scope ON m.pid = mails_fts.rowid
      WHERE ${[match, ...parts].join(' AND ')}`,
    frequency: hasOneScore ? `SELECT count(*) FROM mails_fts WHERE ${match}` : undefined,
    phrases: query.split('"').length >> 1,
    countSql:
      rowParts.length === 0 && hasNoFilters(criteria)
        ? `SELECT count(*) AS count FROM mails_fts WHERE ${match} AND +rowid NOT IN (${leftOutMailsSql(bind)})`
        : undefined,
    order: isByDate
      ? 'm.date DESC, m.pid'
      : `${recencyRankSql(score, 'm.date', MAIL_RECENCY_WEIGHT)} DESC, ifnull(m.date, 0) DESC, m.pid`,
    params,
    score,
    excerptTerms,
  }
}

function scanPlan(typed: string, criteria: SearchCriteria): Plan {
  const { params, bind } = newParams()
  const text = withoutQuotes(typed)
  const avoidsIndex = criteria.useFTS === false || criteria.exactMatch
  const parts = [
    ...buildCriteriaWhereParts(criteria, bind),
    ...(text ? [literalTextClause(text, criteria, bind)] : []),
    ...textExclusionClauses(criteria, avoidsIndex ? 'literal' : 'index', bind),
  ]
  const excerptTerms = text && !criteria.subjectOnly ? [text] : []
  if (text) return { ...scanOf(parts), params, excerptTerms, isScan: true }
  return { ...scanOf(parts, 'INDEXED BY idx_mails_search_scope'), params, excerptTerms }
}

/** Without a text to read, the conditions ask only for what that index holds. */
function scanOf(parts: string[], index = ''): Pick<Plan, 'fromWhere' | 'order'> {
  return {
    fromWhere: `FROM mails m ${index} WHERE ${parts.join(' AND ')}`,
    order: BY_DATE,
  }
}

/**
 * SQLite sorts every match, so it sorts bare pids; the wide rows are built for the page alone. Where many mails match,
 * the newer ones are ranked first, and of the older only those that could still get onto the page.
 */
async function readScores(
  { fromWhere, params, order, score = 'NULL', mostScore }: Plan,
  offset: number,
  limit: number,
): Promise<Map<number, number | null>> {
  type Match = { pid: number; date: number | null; score: number }
  let since = mostScore && limit > 0 ? Date.now() - FIRST_RANKED_MS : 0
  for (;;) {
    const isNewer = since > 0 ? 'AND +mails_fts.rowid IN (SELECT pid FROM mails WHERE date >= @since)' : ''
    const page = await dbAsync.all<Match>(
      `SELECT m.pid, m.date, ${score} AS score ${fromWhere} ${isNewer}
       ORDER BY ${order} LIMIT @limit OFFSET @offset`,
      [{ ...params, limit, offset, since }],
      LANE,
    )
    const needed =
      since > 0 && page.length === limit ? oldestRival(page.at(-1)!, mostScore!, MAIL_RECENCY_WEIGHT) : 0
    if (since <= 0 || needed >= since) return new Map(page.map(({ pid, score }) => [pid, score]))
    since = needed
  }
}

async function readFound(
  plan: Plan,
  scores: ReadonlyMap<number, number | null>,
  offset = 0,
): Promise<FoundMail[]> {
  const { excerptTerms } = plan
  const columns = [PINNED_AT_SELECT_SQL, ...(excerptTerms.length > 0 ? bodySourceColumns : [])]
  const foundMail = (row: Row): FoundMail => {
    const mail = toListMail(applyBodySnippet(row, excerptTerms))
    return Object.assign(mail, { relevance_score: scores.get(mail.pid) ?? undefined })
  }
  const rows = await readListRows([...scores.keys()], columns, LANE)
  const mails = (await inPortions(rows, portion => portion.map(foundMail))).flat()
  const gone = scores.size - mails.length
  if (gone === 0) return mails
  // A page that lacks them would pass for the last one.
  const next = offset + mails.length
  return [...mails, ...(await readFound(plan, await readScores(plan, next, gone), next))]
}
