/*
 * Runs ListPager over a plain array of pids, which a test alters between two requests as mail
 * would. Each fetch answers from the array as it is at that moment. Awaiting `settled` lets the
 * pager's chain of resolved promises run out, so the rows are compared only when it has no step
 * left.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as settled } from 'node:timers/promises'
import { ListPager } from './ListPager.ts'

const range = (from: number, to: number) => Array.from({ length: to - from }, (_, at) => from + at)

function pagerOver(view: { pids: number[] }, kept = new Set<number>()) {
  const offsets: number[] = []
  const pager = new ListPager<{ pid: number }>({
    fetch: async (offset, limit) => {
      // The database takes no others.
      assert.ok(Number.isInteger(offset))
      offsets.push(offset)
      return view.pids.slice(offset, offset + limit).map(pid => ({ pid }))
    },
    keeps: ({ pid }) => kept.has(pid),
    changed() {},
    failed: error => assert.fail(error as Error),
  })
  pager.refresh()
  return {
    pager,
    offsets,
    held: () => pager.rows.map(({ pid }) => pid),
    async scroll(from: number, to: number) {
      for (let at = from; at < to; at += 10) {
        // More is wanted once fewer than 45 rows remain from `at` on: with 50 rows, 0 asks for
        // none, but 10 does, since 55 > 50.
        pager.show(pager.rows.slice(at, at + 20), at + 45 > pager.rows.length)
        await settled()
      }
    },
  }
}

test('whatever happens to a view while it is read, scrolling through it shows each of its rows once', async () => {
  for (let seed = 1; seed <= 60; seed++) {
    let state = seed
    const random = (below: number) => {
      state = (state * 48271) % 2147483647
      return state % below
    }
    const view = { pids: range(1, 1 + random(900)) }
    const { pager, held, scroll } = pagerOver(view)
    // The view starts with pids below 900, so a row put in later never repeats one.
    let nextPid = 1000
    for (let change = 0; change < 4; change++) {
      await scroll(0, random(700))
      const at = random(3) ? random(view.pids.length + 1) : 0
      const count = random(2) ? random(5) : random(300)
      if (random(2)) view.pids.splice(at, count)
      else view.pids.splice(at, 0, ...range(nextPid, nextPid + count))
      nextPid += count
      if (random(2)) view.pids.unshift(...view.pids.splice(random(view.pids.length + 1), 1))
      pager.refresh()
      await settled()
      // Only uniqueness can be checked here: rows out of sight may still be in their old order.
      assert.equal(new Set(held()).size, held().length, `seed ${seed}`)
    }
    // Further than the longest possible view, 899 + 4 * 299 = 2095 rows.
    await scroll(0, 3000)
    assert.deepEqual(held(), view.pids, `seed ${seed}`)
    assert.equal(pager.hasMore, false)
  }
})

test('a flood of new mail keeps the rows that were there, and a kept row keeps its place', async () => {
  const view = { pids: range(1, 40) }
  const { pager, held } = pagerOver(view, new Set([7]))
  await settled()
  view.pids = [...range(1000, 1400), ...view.pids.filter(pid => pid !== 7 && pid !== 8)]
  pager.refresh()
  await settled()
  // Row 7 left the view but is kept, and stays behind 6; row 8 is dropped.
  assert.deepEqual(held(), [...range(1000, 1400), ...range(1, 8), ...range(9, 40)])
})

test('a list that nobody has scrolled is read again in one page', async () => {
  const view = { pids: range(1, 1000) }
  const { pager, offsets } = pagerOver(view)
  await settled()
  view.pids.unshift(1000)
  pager.refresh()
  await settled()
  // The second page already holds old rows in its latter half, so no further offset is asked for.
  assert.deepEqual(offsets, [0, 0])
})

test('an answer that was on its way does not bring back a row that has left', async () => {
  const view = { pids: [1, 2, 3] }
  const { pager, held } = pagerOver(view)
  await settled()
  pager.refresh()
  // The refresh has already fetched 1, 2, 3 by now; the edit makes the pager discard that answer
  // and read again.
  view.pids = [1, 3]
  pager.edit(row => (row.pid === 2 ? null : row))
  await settled()
  assert.deepEqual(held(), [1, 3])
})
