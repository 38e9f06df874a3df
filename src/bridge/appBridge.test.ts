/*
 * Starts the app once and runs scripts in its window to see what a page can reach through the
 * bridge, and what is refused. Both tests share that window, so the second has to leave it at the
 * address where it found it. Refusals that the page itself cannot see are read from the app's log.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { type AppWindow, startApp, type TestApp } from '#test/app.ts'
import { eventually } from '#test/pages/hands.ts'

let app: TestApp
let page: AppWindow

before(async () => {
  app = await startApp()
  page = await app.window()
  await page.until('document.readyState === "complete"')
})

after(() => app.close())

test('a page reaches the channels of its bridge and the settings of the user, nothing else', async () => {
  await assert.rejects(page.evaluate(`channelAPI.invoke('dbkey-prompt:submit', 'key')`), {
    message: /Unauthorized IPC channel: dbkey-prompt:submit/,
  })
  assert.equal(await page.evaluate(`store.set('appSettings.theme', 'dark')`), true)
  assert.equal(await page.evaluate(`store.get('appSettings.theme')`), 'dark')

  // Compared inside the page, since the value itself is what must not arrive there.
  assert.equal(await page.evaluate(`store.get('mailCredentials').then(value => value === undefined)`), true)
  assert.equal(await page.evaluate(`store.set('encryptedDbKey', 'secret')`), false)
  // The log may lag behind the answer, hence the polling. The line break in the pattern makes sure
  // that the line ends with the key and does not show the value.
  await eventually(
    () => /Blocked renderer store access on store-set: encryptedDbKey\n/.test(app.log()),
    'the line in the log',
  )
})

test('neither a frame nor another document gets a bridge', async () => {
  const inFrame = `new Promise(resolve => {
    const frame = document.createElement('iframe')
    frame.srcdoc = '<p>A mail</p>'
    frame.onload = () => resolve([typeof frame.contentWindow.channelAPI, typeof frame.contentWindow.shellPost])
    document.body.append(frame)
  })`
  assert.deepEqual(await page.evaluate(inFrame), ['undefined', 'undefined'])

  const { url } = page
  // The second target differs from the page's own address only in its path, so a matching host is
  // not enough to be let through.
  for (const target of ['https://example.com/', new URL('/other.html', url).href]) {
    await page.evaluate(`void (location.href = ${JSON.stringify(target)})`)
    // A page sets out for one address at a time: the next would take the place of one that is not refused yet.
    await eventually(
      () => app.log().includes(`[nav-guard] blocked navigation ${target}`),
      'the line in the log',
    )
  }
  assert.equal(await page.evaluate('typeof channelAPI'), 'object')
  assert.equal(page.url, url)
})
