import { CONTACT_SELECT_COLUMNS } from '#main/contacts/store/contactSql.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { Attachment } from '#main/foundation/records/Attachment.ts'
import { Contact } from '#main/foundation/records/Contact.ts'
import type { Row } from '#main/foundation/rowShaping.ts'
import { attachmentsFTSConfig, contactsFTSConfig, type FTSConfig } from '../ftsIndexes.ts'
import { MAX_SEARCH_TEXT_LENGTH } from '../shared/searchTerms.ts'
import type { GlobalSearchCriteria, GlobalSearchResult, SearchHit } from './channels.ts'
import { getExcludedMailboxIds } from './criteriaSql.ts'
import { buildEntitySearch, literalSnippet, type Ranking } from './entityQueries.ts'

const DEFAULT_LIMIT = 50

const CONTACT_RANKING: Ranking = {
  dateColumn: 'last_email_date',
  dateWeight: 0.7,
  emailCountToColumn: 'email_count_to',
  emailCountFromColumn: 'email_count_from',
  interactionWeight: 0.15,
}

/** One page and the count of each kind. */
export async function searchGlobal(criteria: GlobalSearchCriteria): Promise<GlobalSearchResult> {
  const isWanted = (kind: FTSConfig['entityType']) =>
    criteria.query?.trim() && criteria.entities.includes(kind)
  const [contacts, attachments] = await Promise.all([
    isWanted('contact') ? searchEntity(contactsFTSConfig, criteria, mapContactRows, CONTACT_RANKING) : null,
    isWanted('attachment')
      ? searchEntity(attachmentsFTSConfig, criteria, async rows => rows.map(row => new Attachment(row)))
      : null,
  ])
  const counts = { mail: 0, contact: contacts?.count ?? 0, attachment: attachments?.count ?? 0 }
  return {
    totalCount: counts.contact + counts.attachment,
    counts,
    ...(contacts && { contacts: contacts.hits }),
    ...(attachments && { attachments: attachments.hits }),
  }
}

async function searchEntity<Entity>(
  config: FTSConfig,
  { query, limit = DEFAULT_LIMIT, offset = 0, includeSnippets = true, skipExclusions }: GlobalSearchCriteria,
  toRecords: (rows: Row[]) => Promise<Entity[]>,
  ranking?: Ranking,
): Promise<{ hits: SearchHit<Entity>[]; count: number }> {
  const excludeMailboxIds = skipExclusions ? [] : getExcludedMailboxIds()
  const search = buildEntitySearch(config, query.slice(0, MAX_SEARCH_TEXT_LENGTH), {
    ranking,
    excludeMailboxIds,
  })
  if (!search) return { hits: [], count: 0 }
  const params = [{ ...search.params, limit, offset }]
  const snippetOf = (row: Row) =>
    search.scanTerms ? literalSnippet(config, row, search.scanTerms) : (row.snippet as string)

  const [rows, { count }] = await dbAsync.batch<[Row[], { count: number }]>(
    [
      { sql: search.pageSql, params, method: 'all' },
      { sql: search.countSql, params, method: 'get' },
    ],
    { lane: 'search' },
  )
  const records = await toRecords(rows)
  const hits = rows.map((row, at) => ({
    entity: records[at]!,
    score: row.fts_score as number | null,
    snippet: includeSnippets ? snippetOf(row) : undefined,
  }))
  return { hits, count }
}

/** A hit lacks the contact's addresses, which have a table of their own. */
async function mapContactRows(hits: Row[]): Promise<Contact[]> {
  if (hits.length === 0) return []
  const sql = `SELECT ${CONTACT_SELECT_COLUMNS} FROM contacts c WHERE c.id IN (SELECT value FROM json_each(?))`
  const whole = await dbAsync.all<Row>(sql, [JSON.stringify(hits.map(hit => hit.id))], { lane: 'search' })
  return hits.map(hit => new Contact(whole.find(row => row.id === hit.id) ?? hit))
}
