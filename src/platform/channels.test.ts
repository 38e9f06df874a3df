/*
 * Exercises the bridge between the pages and the main process from both ends: scripts run in a
 * page through `evaluate`, while handlers and listeners are registered here on `channels`. One
 * shell, started before the first test, serves them all. The handlers and the guard are module
 * state and outlive the test that set them, so each test that handles a channel takes a name of
 * its own; `handle` throws on a second handler.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { eventually } from '#test/pages/hands.ts'
import { type Shell, startShell, TEST_ORIGIN } from '#test/shell.ts'
import { windowBrowser } from './browser/browsers.ts'
import { channels } from './channels.ts'
import { dataUrlForPage, textForPage } from './longAnswers.ts'
import type { RequestEvent } from './types.ts'

let shell: Shell
before(async () => {
  shell = await startShell()
  shell.page('main', '<title>Main</title>')
})
after(() => shell.close())

test('a request carries every kind of value both ways, and who asked', async () => {
  const events: RequestEvent[] = []
  channels.handle('store-get', (event, value) => {
    events.push(event)
    return value
  })
  const window = await shell.open('main')
  const { evaluate } = shell.hands(window)
  // The doubled backslashes leave the escapes for the page to read. The text mixes characters of
  // two, three and four UTF-8 bytes with a line separator and a null character, and a set sits
  // inside a map, so that marking has to work at depth.
  const value = `[{ text: 'ä€𝄞\\u2028\\0', none: null, list: [1, undefined, [true]] }, new Date(5),
    new Map([[1, new Set(['x'])]]), new Uint8Array([0, 128, 255])]`
  // Compares in depth, because JSON would show maps and sets as `{}` and hide a difference. Dates
  // are compared as numbers, maps and sets as lists in their order, and everything else that is an
  // object, bytes included, key by key.
  const alike = `(a, b) => a instanceof Date ? +a === +b : a instanceof Map || a instanceof Set
    ? alike([...a], [...b]) : a && typeof a === 'object'
    ? Object.keys(a).length === Object.keys(b).length && Object.keys(a).every(key => alike(a[key], b[key]))
    : a === b`
  const call = `channelAPI.invoke('store-get', value)`
  // The comparison runs in the page, so only a boolean has to come back through `evaluate`,
  // whatever that can carry.
  assert.equal(
    await evaluate(
      `{ const alike = ${alike}; const value = ${value}; ${call}.then(answer => alike(value, answer)) }`,
    ),
    true,
  )
  const [event] = events
  assert.equal(event?.page, window.page)
  assert.equal(event.pageUrl, `${TEST_ORIGIN}/main`)
  assert.deepEqual(event.frame, { url: `${TEST_ORIGIN}/main`, hasParent: false })
})

test('a long text arrives whole and in its turn, also from a page that goes at once', async () => {
  const heard: unknown[] = []
  channels.handle('store-set', (_, key, value) => void heard.push(key, value))
  const { evaluate } = shell.hands(await shell.open('main'))
  // One character of two UTF-16 units and three of one, 100,000 times, plus the `x`: 500,001
  // units, far more than a single piece of 60,000.
  const text = `'x' + '𝄞=+"'.repeat(1e5)`
  const set = (key: string, value: string) => `void channelAPI.invoke('store-set', '${key}', ${value});`
  // All three requests and the closing are one evaluation, and `void` drops the promises, so the
  // page waits for no answer before it goes.
  await evaluate(set('long', text) + set('short', `'+'`) + set('last', text) + 'window.close()')
  // Each request adds a key and a value, so three requests make six entries.
  await eventually(() => heard.length === 6, 'all three')
  const sent = `x${'𝄞=+"'.repeat(1e5)}`
  // The short text must stay between the long ones, although it would be ready to travel sooner.
  assert.deepEqual(heard, ['long', sent, 'short', '+', 'last', sent])
})

test('long answers arrive whole, short ones overtake them, and events do not', async () => {
  const answer = async (event: RequestEvent, value: unknown) => {
    await nextTurn()
    // The event leaves before the answer to the same request. Its text has 300,000 UTF-16 units,
    // so an answer as short as `0` would have every chance to pass it.
    if (value === 0) event.page.send('show-toast', { text: 'ä𝄞'.repeat(1e5) })
    return value
  }
  channels.handle('get-mail-text', answer as never)
  const { evaluate } = shell.hands(await shell.open('main'))
  const order = await evaluate(`(async () => {
    const long = [\`\\'"\\\n\r\u2028\0ä€𝄞\`.repeat(1e5), Array(1e5).fill('x'), new Uint8Array(1e5).fill(128)]
    const order = []
    const ask = async (name, value) => {
      const answer = await channelAPI.invoke('get-mail-text', value)
      order.push(JSON.stringify(answer) === JSON.stringify(value) ? name : name + ' is damaged')
    }
    const event = new Promise(done => channelAPI.on('show-toast', ({ text }) => {
      order.push(text === 'ä𝄞'.repeat(1e5) ? 'event' : 'event is damaged')
      done()
    }))
    await Promise.all([ask('long', long), ask('short', 1), ask('after the event', 0), event])
    return order.join()
  })()`)
  // `short` was asked after `long` and still arrives first. The answer to `0` is just as short,
  // but may not pass the event that was sent before it.
  assert.equal(order, 'short,long,event,after the event')
})

test('what waits in a page gets in between two events', async () => {
  const window = await shell.open('main')
  const { evaluate } = shell.hands(window)
  // Each event keeps the page busy for 50 ms, so the next ones pile up behind it. The timeout set
  // by the first stands for other work that waits, and it runs second only if the bridge lets go
  // of the page between events. `var` makes `heard` a global, which the later evaluation can wait
  // for.
  await evaluate(`{
    const order = []
    var heard = new Promise(done => channelAPI.on('show-toast', last => {
      if (order.length === 0) setTimeout(() => order.push('key'))
      order.push('event')
      if (last) setTimeout(() => done(order.join()), 50)
      for (const started = performance.now(); performance.now() - started < 50; );
    }))
  }`)
  for (const last of [false, false, true]) window.page.send('show-toast', last)
  assert.equal(await evaluate('heard'), 'event,key,event,event')
})

test('events that were sent arrive also while the main process is busy', async () => {
  const window = await shell.open('main')
  const { evaluate } = shell.hands(window)
  await evaluate(`{ var times = []; channelAPI.on('show-toast', () => times.push(performance.now())) }`)
  for (let i = 0; i < 20; i++) window.page.send('show-toast', i)
  const busyMs = 1_000
  // Blocks this thread for the full second: the cell holds the expected 0 and nobody wakes it. No
  // callback of the main process runs meanwhile, so events that still needed one would be held up
  // until the end.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, busyMs)
  // The time between the first and the last event is measured by the page's own clock. It would
  // reach the length of the pause if some events had come before it and the rest after.
  assert.ok((await evaluate<number>('times[19] - times[0]')) < busyMs)
})

test('what is made of long bytes on its way to the page arrives as if made at once', async () => {
  // 200,001 bytes make 266,668 characters of base64, which is more than one piece holds.
  const bytes = randomBytes(200_001)
  // Starts with a byte order mark and ends in random bytes, most likely broken UTF-8. `toString`
  // keeps the mark and puts replacement characters where bytes do not fit, and the page must get
  // the same text wherever the pieces were cut.
  const text = Buffer.concat([Buffer.from(`\ufeffa${'ä€𝄞'.repeat(2e4)}`), bytes])
  channels.handle('get-raw-eml', () => [dataUrlForPage('image/png', bytes), textForPage(text)])
  const { evaluate } = shell.hands(await shell.open('main'))
  assert.deepEqual(await evaluate(`channelAPI.invoke('get-raw-eml')`), [
    `data:image/png;base64,${bytes.toString('base64')}`,
    text.toString(),
  ])
})

test('failures reach the page as errors, refusals too', async () => {
  channels.handle('network:status', () => {
    throw new Error('No network')
  })
  channels.handle('quota:get-all-statuses', async () => 'open')
  const { evaluate } = shell.hands(await shell.open('main'))
  const ask = (channel: string) => evaluate(`channelAPI.invoke('${channel}').catch(error => error.message)`)
  assert.equal(await ask('network:status'), 'No network')
  // Nothing has registered this channel, so the refusal comes from `answerRequest` itself.
  assert.equal(await ask('network:check-now'), 'No handler for "network:check-now"')

  const told: string[] = []
  channels.on('main-window:first-paint', () => told.push('first paint'))
  // Refuses every message, but only those requests whose channel starts with `quota:`. The text it
  // returns is what the page sees as the error; null lets the call through.
  channels.setGuard((_, channel, kind) =>
    channel.startsWith('quota:') || kind === 'message' ? 'Locked' : null,
  )
  assert.equal(await ask('quota:get-all-statuses'), 'Locked')
  await evaluate(`channelAPI.send('main-window:first-paint')`)
  // This open guard stays in force for the tests that follow.
  channels.setGuard(() => null)
  // Asked after the refused message was sent, so the round trip also gives that message time to
  // come in before `told` is expected to be empty.
  assert.equal(await ask('quota:get-all-statuses'), 'open')
  assert.deepEqual(told, [])
  await evaluate(`channelAPI.send('main-window:first-paint')`)
  await eventually(() => told.length === 1, 'the message')
})

test('events reach the main document of their page only, and frames have no bridge', async () => {
  const [window, other] = [await shell.open('main'), await shell.open('main')]
  const { evaluate, until } = shell.hands(window)
  const listen = `globalThis.heard = []; channelAPI.on('show-toast', (...payload) => heard.push(payload))`
  // The rest parameter gathers all arguments of one event, so `{ text: 'Hello' }, 2` is heard as
  // one entry with two items.
  for (const one of [window, other]) await shell.hands(one).evaluate(listen)
  window.page.send('show-toast', { text: 'Hello' }, 2)
  await until(`JSON.stringify(heard) === '[[{"text":"Hello"},2]]'`)
  assert.equal(await shell.hands(other).evaluate('heard.length'), 0)

  // The first two types are read from the frame's window, the last two from the main document,
  // where the raw functions beneath the bridge must be out of reach as well.
  const bridgeInside = `new Promise(resolve => { const frame = document.createElement('iframe')
    frame.srcdoc = 'x'; frame.onload = () => resolve(String([typeof frame.contentWindow.channelAPI,
      typeof frame.contentWindow.shellPost, typeof shellPost, typeof shellReport]))
    document.body.append(frame) })`
  assert.equal(await evaluate(bridgeInside), 'undefined,undefined,undefined,undefined')
})

test('the bridge knows where a picked file lies', async () => {
  shell.page('file', '<input type="file">')
  const window = await shell.open('file')
  const file = join(shell.bus.folder, 'ä picture.png')
  writeFileSync(file, 'x')
  const target = windowBrowser.targets.find(({ page }) => page === window.page)!
  const { root } = await target.call<{ root: { nodeId: number } }>('DOM.getDocument')
  const { nodeId } = await target.call<{ nodeId: number }>('DOM.querySelector', {
    nodeId: root.nodeId,
    selector: 'input',
  })
  // The protocol fills the input, as no file dialog can be answered here.
  await target.call('DOM.setFileInputFiles', { nodeId, files: [file] })
  const { evaluate } = shell.hands(window)
  const pathOf = (what: string) => evaluate(`windowAPI.getPathForFile(${what})`)
  assert.equal(await pathOf(`document.querySelector('input').files[0]`), file)
  // A file that a script has made lies nowhere on the disk, so its path is empty.
  assert.equal(await pathOf(`new File(['x'], 'made.txt')`), '')
})
