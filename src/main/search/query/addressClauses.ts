import { addressListContainsSql, addressListHasAddressSql } from '#main/database/textMatching.ts'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { withBccCondition } from '#main/schema/tables/mailIndexes.ts'
import type { Bind } from './criteriaSql.ts'

/** The mails with an address in some of their address lists. */

export type AddressList = 'from' | 'to' | 'cc' | 'bcc'

export const RECIPIENT_LISTS: AddressList[] = ['to', 'cc', 'bcc']
export const ALL_LISTS: AddressList[] = ['from', ...RECIPIENT_LISTS]

/** These hold the first address of a list, in lower case, and have an index. */
const FIRST_ADDRESSES: { [List in AddressList]?: string } = {
  from: 'sender_email',
  to: 'first_recipient_email',
}
/** To read the rows of more mails takes longer than to look through the lists of all. */
const MOST_ROWS_READ = 3_000

/** The pids of the mails that have a piece of a name or address. */
export function addressPieceSql(value: string, lists: AddressList[], bind: Bind): string {
  const reference = bind(value)
  return lookedThrough(lists, column => addressListContainsSql(column, reference))
}

/** The same for a whole address, which does not find a longer one that ends in it. */
export function wholeAddressSql(
  value: string,
  lists: AddressList[],
  bind: Bind,
  { avoidsIndex }: { avoidsIndex: boolean },
): string {
  const reference = bind(value)
  const has = (column: string) => addressListHasAddressSql(column, reference)
  if (avoidsIndex || !isValidEmail(value)) return lookedThrough(lists, has)

  // The full-text index knows where the address may stand; for most mails the first addresses confirm it.
  const columns = lists.map(list => `${list}_text`).join(' ')
  const phrase = bind(`{${columns}} : "${value.replaceAll('"', '""')}"`)
  const first = lists
    .flatMap(list => FIRST_ADDRESSES[list] ?? [])
    .map(column => `SELECT pid FROM mails WHERE ${column} = (SELECT zv_lower(${reference}))`)
  return `
    WITH confirmed (pid) AS MATERIALIZED (${first.join(' UNION ALL ') || 'SELECT NULL WHERE 0'}),
    found AS MATERIALIZED (
      SELECT rowid AS pid, rowid IN confirmed AS is_sure FROM mails_fts WHERE mails_fts MATCH ${phrase}),
    too_many AS MATERIALIZED (SELECT 1 FROM found WHERE NOT is_sure LIMIT 1 OFFSET ${MOST_ROWS_READ})
    SELECT pid FROM found WHERE is_sure
    UNION ALL SELECT m.pid FROM found CROSS JOIN mails m ON m.pid = found.pid
    WHERE NOT is_sure AND NOT EXISTS (SELECT 1 FROM too_many) AND (${columnsOf(lists).map(has).join(' OR ')})
    UNION ALL ${lookedThrough(lists, has, 'too_many CROSS JOIN mails m')}`
}

const columnsOf = (lists: AddressList[]) => lists.map(list => `m.mail_${list}`)

/** One index covers From, To and Cc; Bcc has a partial one, which serves only a query that repeats its condition. */
function lookedThrough(lists: AddressList[], test: (column: string) => string, source = 'mails m'): string {
  const covered = columnsOf(lists.filter(list => list !== 'bcc')).map(test)
  const conditions = [covered.join(' OR ')]
  if (lists.includes('bcc')) conditions.push(`${withBccCondition('m.mail_bcc')} AND ${test('m.mail_bcc')}`)
  return conditions.map(condition => `SELECT m.pid FROM ${source} WHERE ${condition}`).join(' UNION ALL ')
}
