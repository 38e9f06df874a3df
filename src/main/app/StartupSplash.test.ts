/*
 * Checks that splash texts are escaped, that the work goes on when no window can be made, and that
 * progress arrives in the page as text and percentage. The window factory is replaced where a test
 * needs it, and the replacement is undone after each test.
 */
import assert from 'node:assert/strict'
import { afterEach, mock, test } from 'node:test'
import type { AppWindow } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { buildStartupSplashHtml, showStartupSplash, splashProgress } from './StartupSplash.ts'

afterEach(() => mock.restoreAll())

test('texts never become markup', () => {
  const html = buildStartupSplashHtml({ title: '<b>Title</b>', phase: ['<i>one', 'two & three'] })
  assert.ok(!/<b>|<i>/.test(html))
  assert.match(html, /&#60;i&#62;one<br>two &#38; three/)
})

test('the work goes on without a window', async () => {
  const log = mock.method(console, 'error', () => {})
  mock.method(windows, 'create', () => {
    throw new Error('no browser')
  })
  // This must resolve although create throws. The handle then has no window, and neither update
  // nor close may throw.
  const splash = await showStartupSplash({ title: 'Title', phase: 'Phase', settleMs: 0 })
  splash.update(1, 2, 'Phase')
  splash.close()
  assert.equal(log.mock.callCount(), 1)
})

test('progress reaches the page as text and percentage', async () => {
  const scripts: string[] = []
  const window = {
    isDestroyed: () => false,
    loadHTML: async () => {},
    page: { evaluate: async (script: string) => scripts.push(script) },
  }
  mock.method(windows, 'create', () => window as unknown as AppWindow)
  const report = splashProgress(await showStartupSplash({ title: 'Title', phase: 'Phase', settleMs: 0 }))
  // 1 of 3 is rounded to 33%; the total of 0 in the next report must give 0% and no division by
  // zero.
  report(1, 3, 'creatingReadIndex', { current: 1, total: 2 })
  report(5, 0, 'finishing')
  assert.match(scripts[0]!, /"Speeding up unread emails \(1 of 2\)…"[\s\S]*'33%'/)
  assert.match(scripts[1]!, /'0%'/)
})
