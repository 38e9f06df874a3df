/** What the full-text indexes hold. Each is filled from one table, under the integer key of its rows. */

interface FTSColumnConfig {
  name: string
  /** For the ranking, against the other columns. */
  weight: number
  /** For a computed column: where its text comes from, and the text as SQL over a reference to that column. */
  computed?: { from: string; text(reference: string): string }
}

export interface FTSConfig {
  ftsTableName: string
  sourceTable: string
  rowIdColumn: string
  columns: readonly FTSColumnConfig[]
  tokenizer?: string
}

export const FTS_TOKENIZER = 'unicode61 remove_diacritics 2'

/** Names and addresses of a stored address list, joined by blanks. */
function addressJsonToText(reference: string): string {
  return `(SELECT group_concat(
    ifnull(json_extract(value, '$.name'), '') || ' ' || ifnull(json_extract(value, '$.address'), ''), ' ')
    FROM json_each(CASE WHEN json_valid(${reference}) THEN ${reference} ELSE '[]' END) WHERE type = 'object')`
}

function addressText(name: string, weight: number, from: string): FTSColumnConfig {
  return { name, weight, computed: { from, text: addressJsonToText } }
}

export const mailsFTSConfig: FTSConfig = {
  ftsTableName: 'mails_fts',
  sourceTable: 'mails',
  rowIdColumn: 'pid',
  columns: [
    { name: 'subject', weight: 5 },
    { name: 'mail_preview', weight: 2 },
    { name: 'body_search_text', weight: 1 },
    addressText('from_text', 3, 'mail_from'),
    addressText('to_text', 1.5, 'mail_to'),
    addressText('cc_text', 1.5, 'mail_cc'),
    addressText('bcc_text', 1.5, 'mail_bcc'),
  ],
}

export const contactsFTSConfig: FTSConfig = {
  ftsTableName: 'contacts_fts',
  sourceTable: 'contacts',
  rowIdColumn: 'id',
  columns: [
    { name: 'name', weight: 5 },
    { name: 'company', weight: 2 },
    { name: 'contact_group', weight: 1.5 },
    { name: 'phone_business', weight: 1 },
    { name: 'phone_mobile', weight: 1 },
    { name: 'phone_private', weight: 1 },
    { name: 'email_search_text', weight: 3 },
  ],
}

/** For the contacts table, which also finds a text inside a word. */
export const contactTrigramsConfig: FTSConfig = {
  ...contactsFTSConfig,
  ftsTableName: 'contact_trigrams_fts',
  tokenizer: 'trigram remove_diacritics 1',
}

export const attachmentsFTSConfig: FTSConfig = {
  ftsTableName: 'attachments_fts',
  sourceTable: 'attachments',
  rowIdColumn: 'id',
  columns: [
    { name: 'filename', weight: 5 },
    { name: 'mime_type', weight: 1 },
  ],
}

/** The text of each column for a row of the source table (or `new`, `old` of its triggers), never NULL. */
export function indexedValues(config: FTSConfig, row = config.sourceTable): string[] {
  return config.columns.map(({ name, computed }) => {
    const value = computed ? computed.text(`${row}.${computed.from}`) : `${row}.${name}`
    return `ifnull(${value}, '')`
  })
}

/** The weights in the order of the columns, as `bm25()` takes them. */
export function buildBm25Weights(config: FTSConfig): string {
  return config.columns.map(column => column.weight.toFixed(1)).join(', ')
}
