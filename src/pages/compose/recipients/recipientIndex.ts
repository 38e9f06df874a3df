/*
 * Turns the contacts into one flat list of entries, an entry per address, and hands back a
 * function that searches this list on each query. Building it is the slow part and runs once:
 * texts are normalized, scores computed and the list sorted, with pauses between slices. A query
 * then picks a short list by plain text comparison, and the full ranking sees just that. The order
 * of the sorted list decides who gets onto the short list, so the sorting has to be done before
 * the function is returned.
 */
import type { AddressEntry } from '#main/foundation/addresses/addressHeaders.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import {
  buildSuggestionKey,
  normalizeSuggestionText,
  rankSuggestions,
  type SuggestionCandidate,
  type SuggestionText,
  suggestionQueryTokens,
  suggestionScore,
} from '#main/foundation/suggestionRanking.ts'

const SHOWN = 8
/** The full ranking is too slow for every contact; it gets so many of each kind of match, those most in touch first. */
const SHORTLIST = 64
const CONTACTS_PER_SLICE = 2_000
const BETWEEN_WORDS = /[\s\p{P}\p{S}]+/gu

interface DirectoryContact {
  name: string | null
  company: string | null
  contact_group: string | null
  email_count_from: number | null
  last_email_date: number | null
  is_blocked: number | null
  contact_emails_json: unknown
}

interface ContactAddress {
  email: string
  is_primary: number | null
  sent_count: number | null
  last_sent_at: number | null
}

interface Entry {
  recipient: AddressEntry
  candidate: SuggestionCandidate
  score: number
  name: string
  address: string
  /** All that a query may match. */
  text: string
  /** Name and address, with one blank before each of their words. */
  words: string
}

export type Suggest = (query: string, taken: readonly string[]) => AddressEntry[]

/** `pause` is awaited between slices of the work, so that the page keeps taking keys. */
export async function buildRecipientIndex(
  contacts: readonly DirectoryContact[],
  pause: () => Promise<unknown>,
): Promise<Suggest> {
  const entries: Entry[] = []
  for (let from = 0; from < contacts.length; from += CONTACTS_PER_SLICE) {
    // The slice keeps the spread small as well: `push` takes its items as arguments, and a huge
    // number of them can overflow the stack.
    entries.push(...contacts.slice(from, from + CONTACTS_PER_SLICE).flatMap(entriesOf))
    await pause()
  }
  // Highest score first, and equal scores by text, so that `shortlist` can take the first matches
  // it meets as the best ones.
  entries.sort((a, b) => b.score - a.score || (a.text < b.text ? -1 : 1))

  return (query, taken) => {
    const candidates = shortlist(entries, query, new Set(taken.map(normalizeSuggestionText)))
    const ranked = rankSuggestions(candidates, ({ candidate }) => buildSuggestionKey(candidate), query, {
      limit: SHOWN,
      purpose: 'recipient',
    })
    return ranked.map(({ recipient }) => recipient)
  }
}

function entriesOf(contact: DirectoryContact): Entry[] {
  if (contact.is_blocked) return []
  const name = normalizeSuggestionText(contact.name)
  const extra = [contact.company, contact.contact_group]
  return parseRowJsonArray<ContactAddress>(contact.contact_emails_json).flatMap(one => {
    // An element may be null or lack an address; both come out as an empty text and are dropped on
    // the next line.
    const address = normalizeSuggestionText(one?.email)
    if (!address) return []
    const candidate = {
      names: [contact.name],
      addresses: [one.email],
      extra,
      sentCount: one.sent_count,
      receivedCount: contact.email_count_from,
      lastSentAt: one.last_sent_at,
      lastActivityAt: contact.last_email_date,
      variant: one.is_primary ? 0 : 1,
    }
    return {
      recipient: { address: one.email, name: name === address ? '' : (contact.name ?? '') },
      candidate,
      // The score does not read the texts, and they are what takes time.
      score: suggestionScore(buildSuggestionKey(candidate, {} as SuggestionText), 'recipient'),
      name,
      address,
      text: [name, address, ...extra.map(normalizeSuggestionText)].join(' '),
      words: ` ${name} ${address}`.replace(BETWEEN_WORDS, ' '),
    }
  })
}

function shortlist(entries: readonly Entry[], query: string, taken: ReadonlySet<string>): Entry[] {
  const tokens = suggestionQueryTokens(query)
  if (tokens.length === 0) return []
  const whole = normalizeSuggestionText(query)
  const beginnings = tokens.map(token => ` ${token}`.replace(BETWEEN_WORDS, ' '))
  const [exact, atBeginnings, inside]: [Entry[], Entry[], Entry[]] = [[], [], []]
  for (const entry of entries) {
    const isExact = entry.name === whole || entry.address === whole
    // With 64 matches at beginnings, a weaker match is no longer worth the test. The loop still
    // runs to the end, since an exact match may have a low score and stand far down.
    if (!isExact && atBeginnings.length >= SHORTLIST) continue
    if (!tokens.every(token => entry.text.includes(token)) || taken.has(entry.address)) continue
    const kind = isExact
      ? exact
      : beginnings.every(start => entry.words.includes(start))
        ? atBeginnings
        : inside
    // A full kind drops what comes later, so at most 3 × 64 = 192 entries reach the ranking.
    if (kind.length < SHORTLIST) kind.push(entry)
  }
  return [...exact, ...atBeginnings, ...inside]
}
