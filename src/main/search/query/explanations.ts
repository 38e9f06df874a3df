import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { inPortions } from '#main/foundation/inPortions.ts'
import type { MailAddress } from '#main/foundation/records/Mail.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { fileRowSql } from '#main/mime/InlineAttachmentRule.ts'
import { collapseWhitespace } from '#main/mime/shared/quoteDetection.ts'
import { stripHistoryFromText } from '#main/mime/text/mailHistory.ts'

/** Why a search has found a mail: what its row shows of it beside subject and name. */
export interface Explanation {
  body_snippet: string | null
  /** Some of the words stand only in an earlier mail that this one quotes. */
  only_quotes: boolean
}

/** A page of mails brings as much for each of them to the main thread, which every window waits for. */
const MOST_LETTERS = 65_536
/** The beginning of the word, and a short one before it: the row is narrow, and the word must show. */
const LEAD_IN = /(?:(?<!\S)\S{1,5}\s)?\S{0,24}$/
/** Where several places share the row. */
const WORD_START = /\S{0,24}$/
const CONTEXT_AFTER = 120
/** Behind the first hits of all words; to tell quotes from what the sender wrote takes a while. */
const READ_ON = 1_000
/** Words so close to each other show together. */
const ROW_LETTERS = 40
/** Of one word in a text. */
const MOST_PLACES = 20

interface Source {
  pid: number
  subject: string | null
  mail_from: string | null
  recipients: string | null
  copied: string | null
  is_own: number
  files: string
  text: string | null
}

const SOURCES = `
  SELECT m.pid, m.subject, m.mail_from, ifnull(folder.special_use, '') IN ('sent', 'drafts') AS is_own,
    substr(m.mail_to, 1, ${MOST_LETTERS}) AS recipients,
    substr(m.mail_cc, 1, ${MOST_LETTERS}) AS copied,
    substr(m.body_search_text, 1, ${MOST_LETTERS}) AS text,
    (SELECT json_group_array(a.filename) FROM attachments a WHERE a.mail_pid = m.pid AND ${fileRowSql('a')}) AS files
  FROM mails m LEFT JOIN mailboxes folder ON folder.id = m.mailbox_id
  WHERE m.pid IN (SELECT value FROM json_each(?))`

export async function explainMatches(
  mails: readonly { pid: number }[],
  patterns: readonly RegExp[],
): Promise<Map<number, Explanation>> {
  if (patterns.length === 0 || mails.length === 0) return new Map()
  const sources = await dbAsync.all<Source>(SOURCES, [JSON.stringify(mails.map(({ pid }) => pid))], {
    lane: 'search',
  })
  const explained = await inPortions(sources, portion =>
    portion.map((source): [number, Explanation] => [source.pid, explain(source, patterns)]),
  )
  return new Map(explained.flat())
}

function explain({ subject, text, files, ...source }: Source, patterns: readonly RegExp[]): Explanation {
  const { mail_from, recipients, copied } = source
  const [from, to, cc] = [mail_from, recipients, copied].map(list => parseRowJsonArray<MailAddress>(list))
  const names = (source.is_own ? to! : from!.slice(0, 1)).map(({ name }) => name)
  const shown = [subject, ...names].join('\n')
  const unseen = patterns.filter(pattern => shown.search(pattern) < 0)
  if (unseen.length === 0) return { body_snippet: null, only_quotes: false }

  const wordsOf = ({ name, address }: MailAddress) => [name, address]
  const copies = cc!.flatMap(wordsOf).map(names => names && t('reading.recipients.cc', { names }))
  const people = [...[...from!, ...to!].flatMap(wordsOf), ...copies]
  const read = (text ?? '').slice(
    0,
    Math.max(...unseen.map(pattern => (text ?? '').search(pattern))) + READ_ON,
  )
  const own = stripHistoryFromText(read, { subject })
  const said = sayingMost(unseen, left => [
    excerptOf(own, left),
    ...parseRowJsonArray<string>(files),
    ...people,
  ])
  const quoted = sayingMost(said.left, left => [excerptOf(collapseWhitespace(read), left)])
  return {
    body_snippet: [...said.excerpts, ...quoted.excerpts].join(' · ') || null,
    only_quotes: quoted.excerpts.length > 0,
  }
}

/** The texts that hold the words, as few as it takes, and the words that stand in none. */
function sayingMost(
  words: RegExp[],
  textsFor: (left: RegExp[]) => (string | null | undefined)[],
): { excerpts: string[]; left: RegExp[] } {
  const missingIn = (text?: string | null) => words.filter(word => !text || text.search(word) < 0)
  const [best] =
    words.length > 0 ? textsFor(words).sort((a, b) => missingIn(a).length - missingIn(b).length) : []
  const left = missingIn(best)
  if (left.length === words.length) return { excerpts: [], left }
  const others = sayingMost(left, textsFor)
  return { excerpts: [best!, ...others.excerpts], left: others.left }
}

/** The place where most of the words stand together, and behind it those of the others, so that all fit into a row. */
export function excerptOf(text: string, patterns: readonly RegExp[], leadIn = LEAD_IN): string | null {
  const places = patterns.flatMap(pattern =>
    [...text.matchAll(pattern).take(MOST_PLACES)].map(({ index, 0: found }) => ({
      index,
      end: index + found.length,
      pattern,
    })),
  )
  const placesFrom = (start: number) =>
    places.filter(({ index }) => index >= start && index < start + ROW_LETTERS)
  const wordsFrom = (start: number) => new Set(placesFrom(start).map(({ pattern }) => pattern))
  const [first] = places
    .map(({ index }) => ({ index, words: wordsFrom(index) }))
    .sort((a, b) => b.words.size - a.words.size || a.index - b.index)
  if (!first) return null
  const others = excerptOf(
    text,
    patterns.filter(pattern => !first.words.has(pattern)),
    WORD_START,
  )
  const start = text.slice(0, first.index).search(others ? WORD_START : leadIn)
  const lastHit = Math.max(...placesFrom(first.index).map(({ end }) => end))
  const end = others ? lastHit + text.slice(lastHit).search(/\s|$/) : first.index + CONTEXT_AFTER
  const rest = others ? ` ${others}` : end < text.length ? '…' : ''
  return `${start > 0 ? '…' : ''}${text.slice(start, end).trim()}${rest}`
}
