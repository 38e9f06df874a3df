/*
 * Measures how the first page of a search behaves as the mailbox grows and, where notmuch is
 * installed, how it compares with that program. Generated mails go into an encrypted test
 * database, and the same texts are written as files for notmuch. The small mailbox must be
 * measured before the rest is stored, because both timings use the same database. Database and
 * temporary folder are removed even if a check fails.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { db } from '#main/database/sqliteDatabase.ts'
import { median, ratio, reportRatio } from '#test/bench.ts'
import { openTestDatabase } from '#test/database.ts'
import { words } from '#test/mail/generatedMail.ts'
import { storeAccount } from '#test/mail/storedMails.ts'
import { searchMailsFirstPage } from './query/mailSearch.ts'

const SMALL = 25_000
const LARGE = 200_000
const PAGE = 50
const RARE = 'quokka'
const COMMON = 'regards'

const database = openTestDatabase({ encrypted: true })
const folder = mkdtempSync(join(tmpdir(), 'search-bench-'))

/**
 * Mails are ten minutes apart, counted from the start of 2020.
 */
const dateOf = (number: number) => Date.UTC(2020, 0, 1) + number * 600_000
/**
 * The offset keeps the numbers given for subjects apart from those given for bodies, which end at
 * LARGE.
 */
const subjectOf = (number: number) => words(number + LARGE, 5)
/** The rare word is in 60 mails however many there are, the common one in every fourth. */
const textOf = (number: number) =>
  [
    words(number, 120),
    number <= 24_000 && number % 400 === 0 ? RARE : '',
    number % 4 === 0 ? COMMON : '',
  ].join(' ')

/** In one statement: the full-text index writes its pages after each. */
function store(first: number, last: number): void {
  // Registered as SQL functions so that the single INSERT below can generate its texts row by row.
  db.function('text_of', number => textOf(Number(number)))
  db.function('subject_of', number => subjectOf(Number(number)))
  db.exec(`
    WITH RECURSIVE mail (n) AS (SELECT ${first} UNION ALL SELECT n + 1 FROM mail WHERE n < ${last})
    INSERT INTO mails (uid, id, message_id, mailbox_id, mail_account_id, date, subject, body_search_text, mail_body)
    SELECT n, n, n || '@x', '1-INBOX', 1, ${dateOf(0)} + n * ${dateOf(1) - dateOf(0)}, subject_of(n), text_of(n), text_of(n) FROM mail`)
}

const search = (text: string) => searchMailsFirstPage({ text, excludeReactions: true }, PAGE)

async function timeOfRareWord(): Promise<number> {
  const times = []
  for (let round = 0; round < 31; round++) {
    const started = performance.now()
    // The multiples of 400 up to 24,000 are 60 mails, all within the small mailbox, so the total
    // is the same at both sizes.
    assert.equal((await search(RARE)).total, 60)
    times.push(performance.now() - started)
  }
  return median(times)
}

async function compareWithNotmuch(): Promise<void> {
  // Its own configuration keeps notmuch to the temporary folder, away from the mail of whoever
  // runs this.
  const env = { ...process.env, NOTMUCH_CONFIG: join(folder, 'notmuchrc') }
  const notmuch = (...args: string[]) => execFileSync('notmuch', args, { env, encoding: 'utf8' })
  mkdirSync(join(folder, 'mail'))
  writeFileSync(env.NOTMUCH_CONFIG, `[database]\npath=${join(folder, 'mail')}\n`)
  for (let number = 1; number <= SMALL; number++) {
    const head = `From: a@x.org\nMessage-ID: <${number}@x>\nDate: ${new Date(dateOf(number)).toUTCString()}\nSubject: ${subjectOf(number)}`
    writeFileSync(join(folder, 'mail', `${number}`), `${head}\n\n${textOf(number)}\n`)
  }
  notmuch('new', '--quiet')
  for (const [name, word, atMost] of [
    ['rare', RARE, 1],
    ['common', COMMON, 1.5],
  ] as const) {
    // Both must find the same number of mails before their times are compared; the common word is
    // in 6,250 of 25,000.
    assert.equal((await search(word)).total, Number(notmuch('count', word)))
    // Two calls, because a first page here brings its mails and the total together.
    const theirs = () => [notmuch('search', `--limit=${PAGE}`, word), notmuch('count', word)]
    await ratio(`a ${name} word in 25,000 mails, against notmuch`, () => search(word), theirs, atMost)
  }
}

try {
  storeAccount(1)
  store(1, SMALL)
  if (spawnSync('notmuch', ['--version']).error)
    console.log('– search against notmuch: needs the package notmuch')
  else await compareWithNotmuch()
  const inSmall = await timeOfRareWord()
  store(SMALL + 1, LARGE)
  // Eight times the mails may take at most about twice the time, as the number of hits has not
  // changed.
  reportRatio('a rare word in 200,000 mails, against 25,000', await timeOfRareWord(), inSmall, 2)
} finally {
  await database.close()
  rmSync(folder, { recursive: true })
}
