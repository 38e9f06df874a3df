import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { PINNED_AT_SELECT_SQL } from '#main/triage/PinSql.ts'
import { mailsFTSConfig } from '../ftsIndexes.ts'
import { splitFtsQuery } from '../ftsQuery.ts'
import { readListRows, toMail } from '../lists/listRows.ts'
import {
  hasUnsegmentedScript,
  MAX_SEARCH_TEXT_LENGTH,
  spellingVariants,
  stripFtsSyntax,
} from '../shared/searchTerms.ts'
import { applyBodySnippet, bodySourceColumns } from './bodyExcerpts.ts'
import type { FoundMail, SearchCriteria } from './channels.ts'
import { buildCriteriaWhereParts, hasNonTextFilters, newParams } from './criteriaSql.ts'
import { bm25Sql, recencyRankSql } from './ranking.ts'
import {
  literalTermClauses,
  literalTextClause,
  matchQueryOf,
  matchSql,
  textExclusionClauses,
} from './textClauses.ts'

/** A scan of every body can take seconds, so all of this reads on the background lane, never on that of the lists. */

const DEFAULT_LIMIT = 1000
const MAIL_RECENCY_WEIGHT = 0.3

/** How the matches are found. The page and the count are both made of it, so they name the same mails. */
interface Plan {
  fromWhere: string
  params: object
  order: string
  /** Only the index has one. */
  score?: string
  excerptTerms: string[]
}

export function searchMailsPaged(
  criteria: SearchCriteria,
  offset = 0,
  limit = DEFAULT_LIMIT,
): Promise<FoundMail[]> {
  return withPlan(criteria, 'search', [], plan => readPage(plan, offset, limit))
}

export function countSearchMailsAuto(criteria: SearchCriteria): Promise<number> {
  return withPlan(criteria, 'count', 0, async ({ fromWhere, params }) => {
    const row = await dbAsync.get<{ count: number }>(`SELECT count(*) AS count ${fromWhere}`, [params])
    return row!.count
  })
}

/** A short page spares the count, which for a scan is a second pass over every body. */
export async function searchMailsFirstPage(criteria: SearchCriteria, limit = DEFAULT_LIMIT) {
  const mails = await searchMailsPaged(criteria, 0, limit)
  return { mails, total: mails.length < limit ? mails.length : await countSearchMailsAuto(criteria) }
}

/** Whatever goes wrong with the index, the scan answers. */
async function withPlan<T>(
  criteria: SearchCriteria,
  purpose: 'search' | 'count',
  nothing: T,
  read: (plan: Plan) => Promise<T>,
): Promise<T> {
  const text = (criteria.text ?? '').slice(0, MAX_SEARCH_TEXT_LENGTH)
  if (!shouldUseFTS(criteria)) return read(scanPlan(text, criteria))
  const plan = indexPlan(text, criteria)
  if (!plan) return nothing
  try {
    return await read(plan)
  } catch (error) {
    if (!plan.score) throw error
    console.error(`[MailSearchDAO] FTS ${purpose} error, falling back to LIKE:`, error)
    return read(scanPlan(text, { ...criteria, useFTS: false }))
  }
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
  const terms = new Set([...words.flatMap(word => [word, ...spellingVariants(word)]), ...literalTerms])
  const excerptTerms = criteria.subjectOnly ? [] : [...terms]
  const rowParts = [
    ...literalTermClauses(literalTerms, criteria, bind),
    ...textExclusionClauses(criteria, ftsQuery ? 'inMatch' : 'index', bind),
  ]
  const parts = [...buildCriteriaWhereParts(criteria, bind), ...rowParts]
  if (!ftsQuery) return { ...scanOf(parts), params, excerptTerms }

  const score = bm25Sql(mailsFTSConfig)
  const isByDate = hasNonTextFilters(criteria) || rowParts.length > 0
  return {
    // From the matches outwards: a rare word costs the same in a mailbox of any size.
    fromWhere: `FROM mails_fts CROSS JOIN mails m INDEXED BY idx_mails_search_scope ON m.pid = mails_fts.rowid
      WHERE ${[matchSql(matchQueryOf(ftsQuery, criteria), criteria, bind), ...parts].join(' AND ')}`,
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
  const text = typed.replaceAll('"', '')
  const avoidsIndex = criteria.useFTS === false || criteria.exactMatch
  const parts = [
    ...buildCriteriaWhereParts(criteria, bind),
    ...(text ? [literalTextClause(text, criteria, bind)] : []),
    ...textExclusionClauses(criteria, avoidsIndex ? 'literal' : 'index', bind),
  ]
  return { ...scanOf(parts), params, excerptTerms: text && !criteria.subjectOnly ? [text] : [] }
}

function scanOf(parts: string[]): Pick<Plan, 'fromWhere' | 'order'> {
  return { fromWhere: `FROM mails m WHERE ${parts.join(' AND ')}`, order: 'm.date DESC, m.pid DESC' }
}

/** SQLite sorts every match, so it sorts bare pids; the wide rows are built for the page alone. */
async function readPage(plan: Plan, offset: number, limit: number): Promise<FoundMail[]> {
  const { fromWhere, params, order, score = 'NULL', excerptTerms } = plan
  const page = await dbAsync.all<{ pid: number; score: number | null }>(
    `SELECT m.pid, ${score} AS score ${fromWhere} ORDER BY ${order} LIMIT @limit OFFSET @offset`,
    [{ ...params, limit, offset }],
  )
  const scores = new Map(page.map(({ pid, score }) => [pid, score]))
  const columns = [PINNED_AT_SELECT_SQL, ...(excerptTerms.length > 0 ? bodySourceColumns : [])]
  return (await readListRows([...scores.keys()], columns)).map(row => {
    const mail = toMail({ ...applyBodySnippet(row, excerptTerms), mail_body: METADATA_BODY_PLACEHOLDER })
    return Object.assign(mail, { relevance_score: scores.get(mail.pid) ?? undefined })
  })
}
