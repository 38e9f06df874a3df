/*
 * Sets the cutting of one page through `runCollatedPage` against a plain sort of the same 100,000
 * subjects with the same collator. Both sides share subjects that are built once, before either
 * runs.
 */
import { ratio } from '#test/bench.ts'
import { type KeyedRow, runCollatedPage, textCollator } from './collation.ts'

const WORDS = 'Re: Fwd: Rechnung Übersicht meeting Projekt Änderung weekly Status order Zürich report'.split(
  ' ',
)
const SUBJECTS = 100_000

/**
 * A fixed start gives the same subjects in every run.
 */
let seed = 1
const random = (below: number): number => {
  seed = (seed * 48_271) % 2_147_483_647
  return seed % below
}
const subjects = Array.from({ length: SUBJECTS }, () => {
  const words = Array.from({ length: 2 + random(5) }, () => WORDS[random(WORDS.length)])
  return `${words.join(' ')} ${random(3000)}`
})
const collator = textCollator('de')

/** A statement that has read its rows already: the page's own work is measured, not SQLite's. */
const statement = (rows: unknown[]) => ({ raw: () => {}, all: () => rows })

await ratio(
  'a page cut from 100,000 collated subjects',
  () => {
    // Built anew in each run, as the sort reorders the rows in place.
    const keys = subjects.map((subject, id): KeyedRow => [id, subject])
    runCollatedPage(sql => statement(sql === 'keys' ? keys : []), collator, {
      keySql: 'keys',
      rowSql: 'rows',
      params: [],
      desc: false,
      offset: 50_000,
      limit: 100,
    })
  },
  () => {
    subjects.toSorted(collator.compare)
  },
  1.5,
)
