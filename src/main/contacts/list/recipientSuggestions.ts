/*
 * Turns the text typed for a recipient into a short ranked list of people and groups. SQL does the
 * coarse work: one query finds groups, a second cuts the matching addresses down to a shortlist.
 * The rows then lose blocked and no-reply addresses, are ranked together with the groups, and may
 * get the typed address itself in front. Both queries share one object of named values, which has
 * to be filled before they run. Each call also puts off a contact sync, for which the answer does
 * not wait.
 */
import { parse } from 'tldts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { type AddressEntry, isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { comparableAddress } from '#main/foundation/addresses/comparableAddress.ts'
import { isNoReplyAddress } from '#main/foundation/addresses/noReply.ts'
import { withoutAccents } from '#main/foundation/foldCase.ts'
import {
  buildSuggestionKey,
  normalizeSuggestionText,
  rankSuggestions,
} from '#main/foundation/suggestionRanking.ts'
import { getLocale } from '#main/i18n/mainI18n.ts'
import { isEmailBlocked } from '../blockedCache.ts'
import type { SuggestedRecipient } from '../channels.ts'
import { syncContacts } from '../contactSync.ts'
import { IS_LIVE_SQL, PRIMARY_EMAIL_SQL } from '../store/contactSql.ts'
import { contactSearchWords, containsWordsSql, type SqlValues, TEXT_FIELDS } from './searchCondition.ts'

/**
 * Limits the ranked matches; a typed whole address can come on top as a ninth.
 */
const SHOWN = 8
/** The full ranking is too slow for every contact; the database leaves it those that begin like the text and are most in touch. */
const SHORTLIST = 128
/**
 * What may stand before a word in the text made of name and address. That text starts with a
 * blank, so its first word counts too, and the apostrophe lets "brien" find O'Brien.
 */
const WORD_STARTS = [' ', '.', '@', '-', '_', '+', "'", '(', '"']

/** These functions leave SQLite for every row; a text that has as many bytes as characters is ASCII. */
const nameBy = (fold: 'zv_lower' | 'zv_spellings') =>
  `iif(length(c.name) < octet_length(c.name), ${fold}(c.name), lower(c.name))`

interface CandidateRow {
  name: string | null
  company: string | null
  contact_group: string | null
  email_count_from: number | null
  last_email_date: number | null
  email: string
  is_primary: number | null
  sent_count: number | null
  last_sent_at: number | null
}

/** A group whose name has a word that begins like the text, with the addresses to write to. */
const GROUPS = `
  SELECT g.name, json_group_array(json_object('name', c.name, 'email', ${PRIMARY_EMAIL_SQL})) AS members
  FROM contact_groups g JOIN contacts c ON c.contact_group_id = g.id
  WHERE instr(concat(' ', zv_spellings(g.name)), concat(' ', @whole)) AND ${IS_LIVE_SQL} AND NOT coalesce(c.is_blocked, 0)
    AND lower(${PRIMARY_EMAIL_SQL}) NOT IN (SELECT value FROM json_each(@taken))
  GROUP BY g.id`

type Person = Pick<CandidateRow, 'name' | 'email'>
type Match = Partial<CandidateRow> & { members?: AddressEntry[] }

const AFTER_TYPING_MS = 300
let whenTyped: NodeJS.Timeout | undefined

/** The people and groups that fit best to what is typed, without addresses that are `taken`, blocked or read by nobody. */
export function suggestRecipients(query: string, taken: readonly string[]): Promise<SuggestedRecipient[]> {
  // Who wrote a minute ago is told by the event that follows.
  clearTimeout(whenTyped)
  // Each call restarts the timer, so a run of keystrokes leads to one sync, 300 ms after the last.
  // `unref` lets the process end while it waits.
  whenTyped = setTimeout(syncContacts, AFTER_TYPING_MS).unref()
  return bestRecipients(query, taken)
}

async function bestRecipients(query: string, taken: readonly string[]): Promise<SuggestedRecipient[]> {
  const words = contactSearchWords(query)
  // Without words the conditions built below would be empty strings and leave the SQL malformed.
  if (words.length === 0) return []
  const values: SqlValues = {
    whole: normalizeSuggestionText(query),
    taken: JSON.stringify(taken.map(normalizeSuggestionText)),
  }
  // Also stores each word in `values` as `search_word_0` and so on; `begins` refers to them by the
  // same index, so both need the same `words` in the same order.
  const hasWords = containsWordsSql(TEXT_FIELDS, words, values, 'zv_spellings')
  const begins = words.map(
    (_, word) =>
      `(${WORD_STARTS.map(start => `instr(text, '${start.replace("'", "''")}' || @search_word_${word})`).join(' OR ')})`,
  )
  const groups = await dbAsync.all<{ name: string; members: string }>(GROUPS, [values], { lane: 'ui' })
  // One row for each address, so a contact with two can appear twice. The shortlist takes exact
  // matches first, then those where every typed word begins a word, then by contact: 9 mails sent
  // weigh 3 * ln(10), about 6.9, as much as 999 received with ln(1000).
  const rows = await dbAsync.all<CandidateRow>(
    `WITH candidates AS MATERIALIZED (
      SELECT c.id AS contact, e.id AS address, c.email_count_from AS received, e.sent_count AS sent,
        ${nameBy('zv_lower')} = @whole OR lower(e.email) = @whole AS is_exact, concat(' ', ${nameBy('zv_spellings')}, ' ', lower(e.email)) AS text
      FROM contacts c JOIN contact_emails e ON e.contact_id = c.id
      WHERE ${IS_LIVE_SQL} AND NOT coalesce(c.is_blocked, 0) AND e.email <> '' AND ${hasWords}
        AND lower(e.email) NOT IN (SELECT value FROM json_each(@taken))),
    shortlist AS MATERIALIZED (
      SELECT contact, address FROM candidates
      ORDER BY is_exact DESC, ${begins.join(' AND ')} DESC, 3 * ln(1 + coalesce(sent, 0)) + ln(1 + coalesce(received, 0)) DESC
      LIMIT ${SHORTLIST})
    SELECT c.name, c.company, c.contact_group, c.email_count_from, c.last_email_date,
      e.email, e.is_primary, e.sent_count, e.last_sent_at
    FROM shortlist JOIN contacts c ON c.id = contact JOIN contact_emails e ON e.id = address`,
    [values],
    { lane: 'ui' },
  )
  const isWelcome = ({ email }: Person) => !isEmailBlocked(email)
  const matches: Match[] = [
    ...rows.filter(row => isWelcome(row) && !isNoReplyAddress(row.email)),
    ...groups.map(({ name, members }) => ({
      name,
      members: (JSON.parse(members) as Person[]).filter(isWelcome).map(entryOf),
    })),
  ]
  const ranked = rankSuggestions(matches, keyOf, query, {
    limit: SHOWN,
    purpose: 'recipient',
    locale: getLocale(),
  })
  // A group has no address of its own: it gets an empty one and its `members`, which stay
  // undefined for a person.
  const found = ranked.map(({ name = '', email = '', members }) => ({ ...entryOf({ name, email }), members }))
  // A typed address is offered only beside known matches; when nothing is found, the list stays
  // empty even if the address is complete.
  return found.length > 0 ? withWholeAddress(query.trim(), found) : found
}

/**
 * A name that merely repeats the address, whatever its case, becomes empty.
 */
const entryOf = ({ name, email }: Person): AddressEntry => ({
  address: email,
  name: normalizeSuggestionText(name) === normalizeSuggestionText(email) ? '' : (name ?? ''),
})

/** "jane@firm.co" is an address of its own, and goes before the known "jane@firm.com" that begins like it. */
function withWholeAddress(typed: string, people: SuggestedRecipient[]): SuggestedRecipient[] {
  // The domain must end in a public ICANN suffix: "firm.co" counts as finished, while "firm.c" is
  // still being typed.
  const isWhole = isValidEmail(typed) && parse(typed.slice(typed.lastIndexOf('@') + 1)).isIcann
  const isAmong = people.some(({ address }) => comparableAddress(address) === comparableAddress(typed))
  return isWhole && !isAmong ? [{ address: typed, name: '' }, ...people] : people
}

/**
 * The name goes in with and without accents, so that either spelling can match. Groups leave all
 * but the names undefined and so get variant 1, like an address that is not primary.
 */
const keyOf = (row: Match) =>
  buildSuggestionKey({
    names: [row.name, withoutAccents(row.name)],
    addresses: [row.email],
    extra: [row.company, row.contact_group],
    sentCount: row.sent_count,
    receivedCount: row.email_count_from,
    lastSentAt: row.last_sent_at,
    lastActivityAt: row.last_email_date,
    variant: row.is_primary ? 0 : 1,
  })
