import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import Database from 'better-sqlite3-multiple-ciphers'
import { folderWith } from '#test/otherPrograms.ts'
import { readDatabase } from './foreignDatabase.ts'
import { keyFileBoolean, keyFileList, keyFileString, parseKeyFile, readKeyFile } from './KeyFile.ts'
import { parseMailboxList } from './MailboxText.ts'
import { quoteSqlIdentifier } from './SqlIdentifier.ts'

test('a key file merges repeated groups and skips what is no entry', t => {
  const text = '\uFEFF# note\nearly=1\n[A]\r\n key = value \r\nkey[de]=Wert\n[broken\n=x\n[B]\n[A]\nother=a=b'
  const groups = [...parseKeyFile(text)].map(([name, keys]) => [name, Object.fromEntries(keys)])
  assert.deepEqual(groups, [
    ['A', { key: 'value ', other: 'a=b' }],
    ['B', {}],
  ])
  assert.throws(() => readKeyFile(folderWith(t, {})), /not a regular file/)
})

test('the values of a key file read as text, list and boolean', () => {
  assert.equal(keyFileString(String.raw`a\sb\;c\nd\q\\n`), 'a b;c\nd\\q\\n')
  assert.deepEqual(['a;b\\;c;', 'a;;b', ''].map(keyFileList), [['a', 'b;c'], ['a', '', 'b'], []])
  assert.deepEqual([' TRUE ', '1', undefined].map(keyFileBoolean), [true, false, false])
})

test('a list of mailboxes keeps quoted commas, decodes names and takes each address once', () => {
  const written = String.raw`"Lee, \"Ann\"" <ann@a.test>, ANN@a.test, =?utf-8?q?J=C3=B6?= <jo@a.test>, x@y`
  assert.deepEqual(parseMailboxList(written), [
    { email: 'ann@a.test', displayName: 'Lee, "Ann"' },
    { email: 'jo@a.test', displayName: 'Jö' },
    { email: 'x@y' },
  ])
})

for (const locking of ['NORMAL', 'EXCLUSIVE'])
  test(`a database in use (${locking}) is read with its latest rows, and nothing endless is worked out`, t => {
    const path = join(folderWith(t, {}), 'db')
    const running = new Database(path)
    t.after(() => running.close())
    running.exec(`PRAGMA locking_mode = ${locking}; PRAGMA journal_mode = WAL; CREATE TABLE "a""; --" (n); INSERT INTO "a""; --" VALUES (7);
    CREATE VIEW accounts AS WITH RECURSIVE r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r) SELECT max(n) FROM r;
    CREATE TABLE rules (id, text AS (replace(hex(zeroblob(9)), '0', 'ab'))); INSERT INTO rules VALUES (1)`)
    const rowsOf = (table: string) =>
      readDatabase(path, db => db.prepare(`SELECT * FROM ${quoteSqlIdentifier(table)}`).all())
    assert.deepEqual(rowsOf('a"; --'), [{ n: 7 }])
    assert.deepEqual(rowsOf('accounts'), [])
    assert.deepEqual(rowsOf('rules'), [])
    assert.throws(() => quoteSqlIdentifier('a\0b'), /NUL/)
  })
