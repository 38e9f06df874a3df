import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { eventually } from '#test/pages/hands.ts'
import { openPages, type PageOptions } from '#test/pages/openPages.ts'

let pages: Awaited<ReturnType<typeof openPages>>
before(async () => {
  pages = await openPages()
})
after(() => pages.close())

const never = () => new Promise<never>(() => {})

/** The first frame of a page that finds this in its cache. */
function firstFrame(bootCache: string, options: PageOptions = {}) {
  return pages.open({ ...options, bootCache, firstFrame: true, answers: { 'store-get': never } })
}

const isSkeletonShown = `!document.getElementById('qx-boot-skeleton').hidden`

test('the next start looks as the settings were left', async () => {
  const settings = { theme: 'dark', accentColor: '#1D6FD1', ui: { fontSize: 'xl' } }
  const earlier = await pages.open({ settings })
  const page = await firstFrame(await earlier.evaluate(`localStorage.getItem('qx.boot')`))
  const look = `(() => {
    const root = document.documentElement
    const { fontSize } = getComputedStyle(root)
    const variable = name => root.style.getPropertyValue(name)
    return [root.className, fontSize, variable('--color-accent-600'), variable('--color-accent-base')]
  })()`
  assert.deepEqual(await page.evaluate(look), ['dark', '19px', '#1d6fd1', '#1D6FD1'])
  await page.close()

  // Imported settings may lack what was never changed where they come from.
  await earlier.push('app-settings-updated', {})
  await earlier.until(`document.documentElement.className === ''`)
  const later = await firstFrame(await earlier.evaluate(`localStorage.getItem('qx.boot')`))
  for (const one of [earlier, later])
    assert.deepEqual(await one.evaluate(look), ['', '16px', '#5b4cdb', '#5b4cdb'])
  await later.close()
})

test('the outline of the inbox has the columns that the user left', async () => {
  const shares = (sidebar: unknown, threadList: unknown, content: unknown) => ({
    sidebar,
    threadList,
    content,
  })
  const cases: [width: number, layout: object, columns: Record<string, [x: number, width: number]>][] = [
    [1900, {}, { sidebar: [0, 285], list: [285, 399], detail: [684, 1216] }],
    [1200, { splitter: shares(20, 30, null) }, { list: [0, 305], detail: [305, 895] }],
    [1200, { splitter: shares(20, 50, 50) }, { list: [0, 600], detail: [600, 600] }],
    [900, {}, { list: [0, 320], detail: [320, 580] }],
    [1400, { sidebarCollapsed: true, splitter: shares(20, 50, 50) }, { list: [0, 700], detail: [700, 700] }],
    [1200, { detailPosition: 'bottom' }, { sidebar: [0, 248], list: [248, 952], detail: [248, 952] }],
    [1000, { detailPosition: 'hidden', threadListCollapsed: true }, { sidebar: [0, 248] }],
  ]
  for (const [width, layout, expected] of cases) {
    const page = await firstFrame(JSON.stringify({ v: 1, inboxSeen: true, layout }), { width })
    const columns = await page.evaluate(`Object.fromEntries(['sidebar', 'list', 'detail'].flatMap(name => {
      const { x, width } = document.querySelector('[data-qx-col=' + name + ']').getBoundingClientRect()
      return width ? [[name, [Math.round(x), Math.round(width)]]] : []
    }))`)
    assert.deepEqual(columns, expected, JSON.stringify(layout))
    await page.close()
  }
})

test('the outline stands in for the inbox only', async () => {
  const cases: [cache: string, route: string | undefined, isShown: boolean][] = [
    ['{"v":1,"inboxSeen":true}', undefined, true],
    ['{"v":1}', undefined, false],
    ['{"v":1,"inboxSeen":true,"masterPasswordLock":true}', undefined, false],
    ['{"v":2,"inboxSeen":true}', undefined, false],
    ['{"v":1,"inboxSeen"', undefined, false],
    ['{"v":1,"inboxSeen":true}', 'settings', false],
  ]
  for (const [cache, route, isShown] of cases) {
    const page = await firstFrame(cache, { route })
    assert.equal(await page.evaluate(isSkeletonShown), isShown, `${cache} ${route}`)
    const isPaintTold = () => page.calls.some(([channel]) => channel === 'main-window:first-paint')
    if (route === undefined) await eventually(isPaintTold, 'the first paint is told')
    else {
      await page.evaluate('new Promise(done => setTimeout(done, 100))')
      assert.ok(!isPaintTold())
    }
    await page.close()
  }
})
