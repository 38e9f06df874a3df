/*
 * Checks from inside real pages what they may reach: navigation, new windows, network, devices,
 * clipboard and requests. Each test runs page code through the shell's hands and compares what the
 * page experienced with what the app's handlers were asked. The tests share one shell and one
 * session, and handlers set on the session are not taken back here, so both request filters let
 * through whatever is not their own address.
 */
import assert from 'node:assert/strict'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, before, test } from 'node:test'
import { eventually } from '#test/pages/hands.ts'
import { type Shell, startShell, TEST_ORIGIN } from '#test/shell.ts'
import { session } from '../session.ts'
import type { ResourceRequest } from '../types.ts'
import { windows } from '../windows.ts'

let shell: Shell
before(async () => {
  shell = await startShell()
  shell.page('main', '<title>Main</title><p>Main page</p>')
  shell.page('other', '<title>Other</title>')
})
after(() => shell.close())

test('a page goes nowhere unless the app lets it', async () => {
  const window = await shell.open('main')
  const { evaluate } = shell.hands(window)
  const asked: [url: string, isMainFrame: boolean][] = []
  // Cancels every attempt while it is registered; the returned function takes it away again, which
  // the end of the test relies on.
  const stopGuarding = window.page.on('will-frame-navigate', (event, url, isMainFrame) => {
    asked.push([url, isMainFrame])
    event.preventDefault()
  })
  // Each entry holds the code to run, the start of the address the app should hear of, and whether
  // the main frame is the one to move. Only the last entry moves a frame inside the page.
  const ways = [
    [`location = '${TEST_ORIGIN}/other'`, `${TEST_ORIGIN}/other`, true],
    [`location = URL.createObjectURL(new Blob(['x'], { type: 'text/html' }))`, 'blob:', true],
    [
      `{ const form = document.body.appendChild(document.createElement('form'))
         form.action = 'https://elsewhere.invalid/form'; form.method = 'post'; form.submit() }`,
      'https://elsewhere.invalid/form',
      true,
    ],
    [
      `{ const frame = document.createElement('iframe'); frame.src = '${TEST_ORIGIN}/other'
         document.body.append(frame) }`,
      `${TEST_ORIGIN}/other`,
      false,
    ],
  ] as const
  for (const [way, url, isMainFrame] of ways) {
    // Empties the very array that the listener fills, so `asked[0]` belongs to this way alone.
    asked.length = 0
    await evaluate(way)
    await eventually(() => asked.length, way)
    // Only the start is compared, since a blob address ends in an id that is made anew for each
    // blob.
    assert.ok(asked[0]![0].startsWith(url), way)
    assert.equal(asked[0]![1], isMainFrame, way)
    assert.equal(await evaluate('document.title'), 'Main', way)
  }

  // The first way is tried again without the guard. That it now succeeds shows that the listener,
  // and nothing else, had stopped it.
  stopGuarding()
  await evaluate(`location = '${TEST_ORIGIN}/other'`)
  await eventually(() => window.page.getURL() === `${TEST_ORIGIN}/other`, 'the allowed way')
})

test('no page opens a window, but the app hears where it wanted to go', async () => {
  const window = await shell.open('main')
  const { evaluate, click } = shell.hands(window)
  const asked: string[] = []
  window.page.setWindowOpenHandler(url => void asked.push(url))
  const count = windows.all().length
  // The page gets null instead of a window, turned into text here so that it can be compared.
  assert.equal(await evaluate(`String(window.open('https://elsewhere.invalid/1'))`), 'null')
  await evaluate(`document.body.innerHTML = '<a target="_blank" href="https://elsewhere.invalid/2">Away</a>'`)
  await click('link', 'Away')
  await click('link', 'Away', { button: 'middle' })
  // One try comes from the script, one from the plain click and one from the middle click. The
  // last two characters of their addresses give '/1', '/2', '/2'.
  await eventually(() => asked.length === 3, 'three tries')
  assert.deepEqual(
    asked.map(url => url.slice(-2)),
    ['/1', '/2', '/2'],
  )
  assert.equal(windows.all().length, count)
  assert.equal(await evaluate('document.title'), 'Main')
})

test('pages reach no network, no files and no device', async t => {
  const hits: string[] = []
  // A real server on a free port of this machine, so a request that slipped through would be
  // recorded in `hits` and not merely fail for want of a host.
  const server = createServer((request, response) => {
    hits.push(String(request.url))
    response.end()
  }).listen(0, '127.0.0.1')
  t.after(() => server.close())
  // Listening is announced only after the current code has run, so this listener still comes in
  // time.
  await new Promise(resolve => server.once('listening', resolve))
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`
  const window = await shell.open('main')
  const { evaluate } = shell.hands(window)
  // Every use is brought down to 'done' or 'refused'. The notification request resolves even when
  // the answer is no, so anything but 'granted' is made a rejection first.
  const outcomes = await evaluate<string[]>(`Promise.all([
    fetch('http://${host}/fetch'),
    new Promise((resolve, reject) => { const picture = new Image(); picture.onload = resolve
      picture.onerror = () => reject(); picture.src = 'http://${host}/picture' }),
    new Promise((resolve, reject) => { const socket = new WebSocket('ws://${host}/socket')
      socket.onopen = resolve; socket.onerror = () => reject() }),
    new Promise((resolve, reject) => navigator.geolocation.getCurrentPosition(resolve, reject)),
    navigator.mediaDevices.getUserMedia({ audio: true }),
    Notification.requestPermission().then(answer => answer === 'granted' || Promise.reject()),
    navigator.clipboard.readText(),
  ].map(use => Promise.resolve(use).then(() => 'done', () => 'refused')))`)
  // As a set the seven outcomes shrink to one value; a single 'done' would add a second and fail
  // the test.
  assert.deepEqual(new Set(outcomes), new Set(['refused']))
  await evaluate(`{ const link = document.createElement('link'); link.rel = 'preconnect'
    link.href = 'http://${host}'; document.head.append(link); navigator.sendBeacon('http://${host}/beacon') }`)

  // A download would leave the page behind and a file on the disk.
  await evaluate(`{ const link = document.createElement('a'); link.download = 'file.txt'
    link.href = 'data:text/plain,x'; link.click() }`)
  assert.equal(await evaluate('document.title'), 'Main')
  assert.deepEqual(hits, [])
})

test('the filters see who asks for what, and the loader fetches the rest', async () => {
  const window = await shell.open('main')
  const { evaluate } = shell.hands(window)
  const seen: ResourceRequest[] = []
  // The request is noted before it is judged, so the refused tracker shows up in `seen` as well.
  session.onBeforeRequest(request => {
    if (!request.url.startsWith('https://mail.invalid/')) return true
    seen.push(request)
    return !request.url.endsWith('/tracker')
  })
  session.setRemoteLoader(async ({ url }) => ({
    body: `<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5"/>`,
    type: 'image/svg+xml',
    headers: { 'X-Url': url },
  }))
  const widthOf = (url: string) => `new Promise(resolve => { const picture = new Image()
    picture.onload = () => resolve(picture.width); picture.onerror = () => resolve('refused')
    picture.src = '${url}' })`
  // 7 is the width of the SVG that the loader returns, so the picture must have come from there.
  assert.equal(await evaluate(widthOf('https://mail.invalid/picture')), 7)
  assert.equal(await evaluate(widthOf('https://mail.invalid/tracker')), 'refused')
  assert.deepEqual(
    seen.map(({ resourceType, page }) => [resourceType, page === window.page]),
    [
      ['image', true],
      ['image', true],
    ],
  )
})

test('only pages that may write to the clipboard', async () => {
  const write = `navigator.clipboard.writeText('copied').then(() => 'written', () => 'refused')`
  const window = await shell.open('main')
  // Browsers refuse clipboard writes from a document without focus, which would look like a
  // missing permission.
  await eventually(() => window.isFocused(), 'focus')
  const asked: string[] = []
  // The answer depends on the asking page's address alone: '/other' may write and '/main' may not.
  session.setPermissionHandler((permission, _, url) => {
    asked.push(permission, url)
    return url.endsWith('/other')
  })
  await window.loadURL(`${TEST_ORIGIN}/other`)
  assert.equal(await shell.hands(window).evaluate(write), 'written')
  await window.loadURL(`${TEST_ORIGIN}/main`)
  assert.equal(await shell.hands(window).evaluate(write), 'refused')
  // Two entries for each write, in order, so the handler was asked exactly once by each page.
  assert.deepEqual(asked, [
    'clipboard-sanitized-write',
    `${TEST_ORIGIN}/other`,
    'clipboard-sanitized-write',
    `${TEST_ORIGIN}/main`,
  ])
})

test('a document that may not load fails its window', async () => {
  // Here the filter turns down the window's own document, not a part of it, and opening has to
  // reject instead of leaving an empty window.
  session.onBeforeRequest(({ url }) => !url.endsWith('/forbidden'))
  await assert.rejects(shell.open('forbidden'), /refused/)
})
