/*
 * Answers one typed query with contacts and attachments. The entry function decides which kinds
 * are wanted and runs the same generic search for each side by side; that search builds the SQL,
 * reads a page and its count in one batch, and hands the rows to a mapper for its kind. The
 * mappers make a second read for what the hit rows lack, and return records in the order of the
 * hits. Mails are not searched here, so their count is fixed at 0.
 */
import { CONTACT_SELECT_COLUMNS } from '#main/contacts/store/contactSql.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { Attachment } from '#main/foundation/records/Attachment.ts'
import { Contact } from '#main/foundation/records/Contact.ts'
import type { MailAddress } from '#main/foundation/records/Mail.ts'
import { parseRowJsonArray, type Row } from '#main/foundation/rowShaping.ts'
import { attachmentsFTSConfig, contactsFTSConfig, type FTSConfig } from '../ftsIndexes.ts'
import { MAX_SEARCH_TEXT_LENGTH } from '../shared/searchTerms.ts'
import type { FoundFile, GlobalSearchCriteria, GlobalSearchResult, SearchHit } from './channels.ts'
import { getExcludedMailboxIds } from './criteriaSql.ts'
import { buildEntitySearch, literalSnippet } from './entityQueries.ts'

const DEFAULT_LIMIT = 50

/** One page and the count of each kind. Where one cannot be searched, the other answers all the same. */
export async function searchGlobal(criteria: GlobalSearchCriteria): Promise<GlobalSearchResult> {
  const isWanted = (kind: 'contact' | 'attachment') =>
    Boolean(criteria.query?.trim()) && criteria.entities.includes(kind)
  const wanted = { contact: isWanted('contact'), attachment: isWanted('attachment') }
  // A kind that isn't wanted settles as a fulfilled null, so it counts as 0 and never as a
  // failure.
  const [contacts, attachments] = await Promise.allSettled([
    wanted.contact ? searchEntity(contactsFTSConfig, criteria, mapContactRows) : null,
    wanted.attachment ? searchEntity(attachmentsFTSConfig, criteria, mapAttachmentRows) : null,
  ])
  const failures = [contacts, attachments].flatMap(one => (one.status === 'rejected' ? [one.reason] : []))
  for (const failure of failures) console.error('[FTS] Search error:', failure)
  // Throws only when every wanted kind has failed. With both wanted and one failing, 1 is not 2
  // and the other's hits are returned; with only contacts wanted, 1 equals 1 and the caller gets
  // the error.
  if (failures.length > 0 && failures.length === Object.values(wanted).filter(Boolean).length)
    throw failures[0]
  // Undefined marks a kind whose search failed, unlike 0 for one without hits; the total takes
  // both as 0.
  const countOf = (found: PromiseSettledResult<{ count: number } | null>) =>
    found.status === 'fulfilled' ? (found.value?.count ?? 0) : undefined
  const counts = { mail: 0, contact: countOf(contacts), attachment: countOf(attachments) }
  return {
    totalCount: (counts.contact ?? 0) + (counts.attachment ?? 0),
    counts,
    ...(contacts.status === 'fulfilled' && contacts.value && { contacts: contacts.value.hits }),
    ...(attachments.status === 'fulfilled' && attachments.value && { attachments: attachments.value.hits }),
  }
}

/**
 * Expects a query that isn't blank, which the caller has checked. `toRecords` must return one
 * record per row in the same order, since records and rows are paired by position.
 */
async function searchEntity<Entity>(
  config: FTSConfig,
  { query, limit = DEFAULT_LIMIT, offset = 0, includeSnippets = true, skipExclusions }: GlobalSearchCriteria,
  toRecords: (rows: Row[]) => Promise<Entity[]>,
): Promise<{ hits: SearchHit<Entity>[]; count: number }> {
  const leftOut = skipExclusions ? [] : getExcludedMailboxIds()
  const search = buildEntitySearch(config, query.slice(0, MAX_SEARCH_TEXT_LENGTH), leftOut)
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
  // `IN` promises no order, so the ranking is restored by walking the hits. A contact that the
  // second read doesn't find is built from its hit row alone.
  return hits.map(hit => new Contact(whole.find(row => row.id === hit.id) ?? hit))
}

/** Many files have the same name: only their mails tell them apart. */
async function mapAttachmentRows(hits: Row[]): Promise<FoundFile[]> {
  if (hits.length === 0) return []
  const sql = `SELECT pid, subject, mail_from, date AS mail_date FROM mails WHERE pid IN (SELECT value FROM json_each(?))`
  const mails = await dbAsync.all<Row>(sql, [JSON.stringify(hits.map(hit => hit.mail_pid))], {
    lane: 'search',
  })
  // Several files of one mail share its entry. Where the mail isn't found, subject and date become
  // null and the file stays in the list, which keeps the positions aligned.
  const mailOf = new Map(mails.map(mail => [mail.pid, mail]))
  return hits.map(hit => {
    const { subject = null, mail_from, mail_date = null } = mailOf.get(hit.mail_pid) ?? {}
    return Object.assign(new Attachment(hit), {
      subject: subject as string | null,
      mail_from: parseRowJsonArray<MailAddress>(mail_from),
      mail_date: mail_date as number | null,
    })
  })
}
