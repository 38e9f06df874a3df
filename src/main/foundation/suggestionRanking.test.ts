/*
 * Pins the order of contact suggestions from the inside out: how one query matches a text, what
 * score the mail counts give, how a list is sorted and cut, and at last a whole search over an
 * SQLite table in memory. The expected numbers follow from the weights and tie-breakers of the
 * ranking, so a change to those shows up here.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import Database from 'better-sqlite3-multiple-ciphers'
import {
  buildSuggestionKey,
  buildSuggestionText,
  matchSuggestion,
  normalizeSuggestionText,
  rankSuggestions,
  runRankedContactSearch,
  type SuggestionCandidate,
  suggestionQueryTokens,
  suggestionScore,
} from './suggestionRanking.ts'

const DAY = 24 * 60 * 60_000

test('a query matches beginnings first, then inner letters, then company and group', () => {
  const text = buildSuggestionText({
    names: ['Mesut  Özil-Yılmaz', 'mesut özil-yılmaz'],
    addresses: ['mesut.oezil+news@mail.example.org'],
    extra: ['Arsenal'],
  })
  // Both spellings normalise to the same text, as case and double blanks go, and the repeat is
  // dropped.
  assert.equal(text.fullNames.length, 1)
  // The worst word sets the tier: in 'sut arsen', `sut` is inside `mesut` (2) and `arsen` only in
  // the extra text (3), which makes 3 in either order. Words may begin in any order, but the mark
  // needs the whole query at the start of a name or address.
  const cases: [query: string, match: [tier: number, wholePrefix: boolean] | null][] = [
    ['MESUT.OEZIL+NEWS@mail.example.org', [0, true]],
    ['mesut özil-yilmaz', [0, true]],
    ['Mes', [1, true]],
    ['ÖZ mes', [1, false]],
    ['YILMAZ', [1, false]],
    ['news example', [1, false]],
    ['sut', [2, false]],
    ['sut arsen', [3, false]],
    ['arsen sut', [3, false]],
    ['ozil', null],
    ['mesut nobody', null],
    [' ,; ', null],
  ]
  for (const [query, match] of cases) {
    const found = matchSuggestion(text, normalizeSuggestionText(query), suggestionQueryTokens(query))
    assert.deepEqual(found && [found.tier, found.wholePrefix], match, query)
  }
})

test('the purpose decides which mail weighs most, and contact fades over two months', () => {
  const now = 1000 * DAY
  const score = (candidate: SuggestionCandidate, purpose: 'recipient' | 'sender') =>
    suggestionScore(buildSuggestionKey(candidate), purpose, now).toFixed(2)
  // For a recipient, sent mail weighs 3 and received mail 1: 3 × ln 11 = 7.19 against ln 101 =
  // 4.62, so ten sent mails beat a hundred received.
  assert.deepEqual(
    [score({ sentCount: 10 }, 'recipient'), score({ receivedCount: 100 }, 'recipient')],
    ['7.19', '4.62'],
  )
  // NaN counts as 0, which leaves 1 × ln 11.
  assert.equal(score({ sentCount: 10, receivedCount: Number.NaN }, 'sender'), '2.40')
  // The bonus is 2 × e^(−days/60): 1.97 after one day, 2/e = 0.74 after sixty. A moment in the
  // future gets no more than 2.
  const bonuses = [now + DAY, now, now - DAY, now - 60 * DAY].map(lastSentAt =>
    score({ lastSentAt }, 'recipient'),
  )
  assert.deepEqual(bonuses, ['2.00', '2.00', '1.97', '0.74'])
})

test('equals follow the language, also where they straddle the limit', () => {
  const names = ['Datei 10', 'Datei 2', 'Dätei', 'Datei 2', 'Die Datei', 'xdatei']
  const rank = (limit?: number) =>
    rankSuggestions(
      names.map((name, position) => ({ name, position })),
      ({ name, position }) => buildSuggestionKey({ names: [name], sentCount: position === 4 ? 5 : 0 }),
      'datei',
      { locale: 'de', limit },
    ).map(({ position }) => position)
  // 'Die Datei' leads by its sent mails. The next three tie and go by title, 2 before 10, and the
  // two equal titles by position. 'xdatei' matches only inside a word, and 'Dätei' not at all.
  assert.deepEqual(rank(), [4, 1, 3, 0, 5])
  // Limits 2 and 3 cut through the tie, where the answer must still be the start of the full
  // order.
  for (let limit = 0; limit <= 5; limit++) assert.deepEqual(rank(limit), rank().slice(0, limit))
  assert.deepEqual(rank(-1), rank())
})

test('a contact search answers full rows, best first, and notices changed contacts', () => {
  const db = new Database(':memory:')
  db.exec(`CREATE TABLE contacts (id INTEGER PRIMARY KEY, name, company, contact_group, email_search_text,
    email_count_from, last_email_date, sent_count, last_sent_at)`)
  const insert = db.prepare('INSERT INTO contacts (name, email_search_text, sent_count) VALUES (?, ?, ?)')
  insert.run('Bob', 'annika@example.org', null)
  insert.run('Ann', 'a@example.org b@example.org', 1)
  insert.run('Anna', null, 9)
  // Shared by all searches below, so the last one finds the text of 'Anna' cached under id 3 and
  // must replace it.
  const texts = new Map()
  const search = (term: string) =>
    runRankedContactSearch(sql => db.prepare(sql), texts, {
      candidateSql: 'SELECT * FROM contacts WHERE ? IS NOT NULL',
      tokens: [term],
      rowSql: 'SELECT id, name FROM contacts WHERE id IN (SELECT value FROM json_each(?))',
      term,
      limit: 2,
      purpose: 'recipient',
    }).map(({ name }) => name)
  // 'Ann' is an exact name and beats 'Anna' despite fewer sent mails. Bob matches through his
  // address but has no score, so the limit of 2 leaves him out until Anna is renamed.
  assert.deepEqual([search('ann'), search('b@ex'), search('nobody')], [['Ann', 'Anna'], ['Ann'], []])
  db.exec(`UPDATE contacts SET name = 'Zoe' WHERE id = 3`)
  assert.deepEqual(search('ann'), ['Ann', 'Bob'])
})
