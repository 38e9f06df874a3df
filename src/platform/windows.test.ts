/*
 * Drives real windows of a running browser on a real screen, with `xdotool` standing in for the
 * user outside the program. The shell started before the tests is shared by them, as are the
 * module-wide `windows`, `windowBrowser` and `displays`, so windows that one test leaves open are
 * still there in the next. Browser and window manager act in their own time, so a call is mostly
 * followed by polling with `eventually` or `until`. A plain assertion right after a call means
 * that the result must be there at once.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { after, before, test } from 'node:test'
import { APP_BASE_ARGUMENT } from '#main/foundation/startArguments.ts'
import { eventually } from '#test/pages/hands.ts'
import { type Shell, startShell, TEST_ORIGIN } from '#test/shell.ts'
import { windowBrowser } from './browser/browsers.ts'
import { displays } from './displays.ts'
import { windows } from './windows.ts'

let shell: Shell
// Later tests open these two pages by name; a page that only one test needs is registered in that
// test.
before(async () => {
  shell = await startShell()
  shell.page('main', '<title>First</title><p>Main page</p>')
  shell.page('other', '<title>Second</title><p>Other page</p>')
})
after(() => shell.close())

/** Clicks the window's button in a taskbar, as far as the window manager can tell. */
function restoreFromTaskbar(title: string): void {
  // The search fails when another window closes meanwhile.
  const [id] = spawnSync('xdotool', ['search', '--name', title]).stdout.toString().split('\n')
  // `spawnSync` doesn't throw when the search finds nothing. Splitting its empty output gives
  // `['']`, so `id` is then empty and nothing is mapped.
  if (id) execFileSync('xdotool', ['windowmap', id], { stdio: 'ignore' })
}

test('a window stands where it was put and follows each change of its state', async () => {
  // The smallest width matters only at the end of the test, where a width of 200 is asked for.
  const window = await shell.open('main', { x: 120, y: 80, width: 700, height: 500, minWidth: 400 })
  // The window manager adds its frame around it.
  await eventually(() => window.getBounds().width === 700 && window.getBounds().height === 500, 'the size')
  // A frame shifts the position by an amount that depends on the window manager, so up to 40
  // pixels either way are let through.
  assert.ok(Math.abs(window.getBounds().x - 120) < 40 && Math.abs(window.getBounds().y - 80) < 40)

  window.maximize()
  await eventually(() => window.isMaximized(), 'maximized')
  // The window grows before its state says that it is maximized. `WindowPlace` must then fall back
  // to its resting bounds, or the large size would stand here as the normal one.
  assert.equal(window.getNormalBounds().width, 700)
  window.unmaximize()
  await eventually(() => !window.isMaximized() && window.getBounds().width === 700, 'its old size')
  window.setBounds({ width: 650 })
  // Nothing waits between the two calls. The changes run one after the other, so the width of 650
  // has to be applied and kept as the normal one before the window grows.
  window.maximize()
  await eventually(() => window.isMaximized(), 'maximized again')
  assert.equal(window.getNormalBounds().width, 650)
  window.unmaximize()
  await eventually(() => !window.isMaximized() && window.getBounds().width === 650, 'its new size')
  window.setFullScreen(true)
  await eventually(() => window.isFullScreen(), 'full screen')
  window.setFullScreen(false)
  await eventually(() => !window.isFullScreen(), 'no full screen')
  // 200 lies below the smallest width. `WindowPlace` reads it back, takes the larger of 200 and
  // 400 and moves the window once more.
  window.setBounds({ width: 200 })
  await eventually(() => window.getBounds().width === 400, 'its smallest width')
  window.destroy()
})

test('a maximized window is so again after it has filled the screen', async () => {
  const window = await shell.open('main')
  window.maximize()
  await eventually(() => window.isMaximized(), 'maximized')
  window.setFullScreen(true)
  await eventually(() => window.isFullScreen(), 'full screen')
  // The browser leaves the full screen for a normal window. `WindowPlace` remembers that the
  // window was maximized before and asks for that state in a second change, so the wait spans
  // both.
  window.setFullScreen(false)
  await eventually(() => window.isMaximized(), 'maximized again')
  window.destroy()
})

// The browser ended with the last window, so this one needs another.
test('a hidden window is shown again by `show` and by its user', async () => {
  // The title is found by name in `restoreFromTaskbar`, so it must not match another window.
  shell.page('hidden', '<title>Hidden now and then</title>')
  const window = await shell.open('hidden')
  await eventually(() => window.isFocused(), 'focus')
  let shown = 0
  window.on('show', () => shown++)
  window.hide()
  // This holds at once, without waiting for the window manager to put the window away.
  assert.equal(window.isVisible(), false)
  window.show()
  await eventually(() => window.isFocused() && !window.isMinimized(), 'shown')
  assert.equal(window.isVisible(), true)

  window.hide()
  // On the screen a hidden window is a minimized one, and only `isVisible` tells the two apart.
  await eventually(() => window.isMinimized(), 'hidden')
  await eventually(() => {
    // The window manager may still be hiding it.
    restoreFromTaskbar('Hidden now and then')
    return window.isVisible() && !window.isMinimized()
  }, 'restored')

  window.minimize()
  await eventually(() => window.isMinimized(), 'minimized')
  // Minimizing leaves the window visible in this sense, unlike `hide` above.
  assert.equal(window.isVisible(), true)
  window.show()
  await eventually(() => !window.isMinimized(), 'restored')
  // The first `show` after hiding counts one and the return from the taskbar a second. The last
  // `show` only restores a minimized window that was never hidden, so it adds nothing.
  assert.equal(shown, 2)
})

test('a maximized window is so again after it was hidden, and after its user had put it away', async () => {
  shell.page('large', '<title>Large</title>')
  const window = await shell.open('large')
  window.maximize()
  await eventually(() => window.isMaximized(), 'maximized')
  // The first way goes through the program, the second past it, so that the program learns of the
  // change only from the browser.
  const putAway = [
    () => window.hide(),
    () => execFileSync('xdotool', ['search', '--name', 'Large', 'windowminimize']),
  ]
  for (const away of putAway) {
    await eventually(() => {
      // The window may still be coming to the front.
      away()
      return window.isMinimized()
    }, 'out of sight')
    window.show()
    // `WindowPlace` keeps its note of being maximized while the window is minimized, and `restore`
    // goes by it. The wait also gives the second round a maximized window to start from.
    await eventually(() => window.isMaximized(), 'maximized again')
  }
  window.destroy()
})

test('a listener can hold a close by the user, and the page is asked too', async () => {
  const window = await shell.open('main')
  const hands = shell.hands(window)
  let held = 0
  // `on` returns the function that takes the listener off again, which is called below to let the
  // close through.
  const letGo = window.on('close', event => {
    held++
    event.preventDefault()
  })
  await eventually(() => hands.evaluate('true'), 'a live page')
  // The target is looked up by its page at the time of the call, and the close reaches the page
  // through the browser rather than through `window.close`.
  const closeByUser = () => windowBrowser.targets.find(({ page }) => page === window.page)!.tell('Page.close')
  closeByUser()
  await eventually(() => held === 1, 'the first close')
  window.close()
  // `window.close` asks its listeners before it returns, so the count goes from 1 to 2 without a
  // wait.
  assert.equal(held, 2)
  assert.equal(window.isDestroyed(), false)

  letGo()
  // The listener is in place before the close is asked for, so the event can't be missed.
  const closed = new Promise<void>(resolve => window.once('closed', resolve))
  closeByUser()
  await closed
  assert.equal(window.page.isDestroyed(), true)
})

test('a modal window keeps its parent from taking input, gives it the focus back and closes with it', async () => {
  shell.page('form', '<button onclick="document.title = \'pressed\'">Press</button>')
  const parent = await shell.open('form')
  const hands = shell.hands(parent)
  const isFocused = "document.activeElement === document.querySelector('button')"
  await hands.evaluate("document.querySelector('button').focus()")
  const child = await shell.open('other', { parent, modal: true })
  // Two things must hold for the button to take input: a hit test at that point finds it, with
  // nothing lying over it, and it isn't marked `inert` itself.
  const press = `document.elementFromPoint(20, 15) instanceof HTMLButtonElement &&
    document.querySelector('button').matches(':not([inert])')`
  await hands.until(`!(${isFocused})`)
  child.close()
  await eventually(() => child.isDestroyed(), 'the child closed')
  await hands.until(`${isFocused} && ${press}`)
  await hands.click('button', 'Press')
  await hands.until("document.title === 'pressed'")

  // This child isn't modal, so closing with the parent doesn't depend on that.
  const next = await shell.open('other', { parent })
  parent.destroy()
  await eventually(() => next.isDestroyed(), 'the other child closed')
})

test('a prepared window is nowhere to be seen before it is shown, and then has the page as it is by now', async () => {
  // The assertions below compare whole lists of windows, so whatever earlier tests left open has
  // to go first.
  for (const window of windows.all()) window.destroy()
  const main = await shell.open('main')
  shell.page('ahead', '<title>Ahead</title><p>Ahead</p>')
  // The number tells the prepared pages apart; the busy loop below holds only for number 1.
  const url = (number: number) => `${TEST_ORIGIN}/ahead?${number}`
  const prepare = async (number: number) => {
    const { window, isLoaded } = windows.prepare(
      { page: { bridge: 'app', bridgeArguments: [`${APP_BASE_ARGUMENT}${url(number)}`] } },
      url(number),
    )
    return { window, isLoaded: await isLoaded }
  }
  // The trailing line break makes the result one higher than the number of windows: two ids give
  // 3. It is only compared with another count taken the same way.
  const titles = () =>
    execFileSync('xdotool', ['search', '--onlyvisible', '--name', '.']).toString().split('\n').length
  const before = titles()

  // While this process is busy, all that the browser says of a page gathers, and is then read at once.
  const { connection } = await windowBrowser.start()
  const stopHolding = connection.on('Target.targetInfoChanged', ({ targetInfo }) => {
    // The empty loop blocks the event loop for 500 ms at each such message. For other addresses
    // the condition fails at once.
    for (const start = performance.now(); targetInfo.url === url(1) && performance.now() < start + 500; );
  })
  const { window } = await prepare(1)
  stopHolding()
  // Leaves a mark in the page, made of the type that `channelAPI` has before the window is shown.
  // A page loaded afresh later would lack it.
  await window.page.evaluate(`void (document.body.textContent = typeof channelAPI + ' and changed')`)
  // A prepared window is listed apart from the open ones, and the screen shows no more windows
  // than before.
  assert.deepEqual([windows.all(), windows.prepared(), titles()], [[main], [window], before])
  window.setBounds({ x: 90, y: 70, width: 510, height: 420 })
  window.show()
  await eventually(() => window.isFocused() && window.getBounds().width === 510, 'the window')
  assert.deepEqual([windows.all(), windows.prepared()], [[main, window], []])
  // The mark proves that the same page is shown, and its `undefined` that the bridge wasn't there
  // yet. The next line waits for it to appear.
  assert.equal(await window.page.evaluate('document.body.textContent'), 'undefined and changed')
  await shell.hands(window).until('window.channelAPI')
  assert.ok(titles() > before)

  // One that nobody needs any more leaves nothing behind, and one is lost with the window that it would open from.
  const { window: unused } = await prepare(2)
  unused.destroy()
  const { window: lost } = await prepare(3)
  main.destroy()
  await eventually(() => lost.isDestroyed(), 'the loss')
  assert.deepEqual(windows.all(), [window])
  // With `main` gone the page isn't loaded, and `isLoaded` resolves to false instead of rejecting,
  // which would throw here.
  assert.equal((await prepare(4)).isLoaded, false)
})

test('after the death of their browser all windows come back with their pages', async () => {
  for (const window of windows.all()) window.destroy()
  const first = await shell.open('main', { width: 640, height: 480 })
  const second = await shell.open('other', { width: 500, height: 400 })
  const { process: browser } = await windowBrowser.start()
  // Listening starts before the kill, so that a quick reload can't slip by unheard.
  const back = Promise.all(
    [first, second].map(({ page }) => new Promise<void>(resolve => page.once('did-finish-load', resolve))),
  )
  browser.kill('SIGKILL')
  // One that is asked for at the very moment comes too.
  const third = await shell.open('other')
  await back
  // These are the same window objects in the same order, so references held elsewhere stay good.
  assert.deepEqual(windows.all(), [first, second, third])
  for (const [window, text] of [
    [first, 'Main page'],
    [second, 'Other page'],
  ] as const) {
    await shell.hands(window).until(`document.body.innerText === '${text}' && window.channelAPI`)
  }
  await eventually(() => second.getBounds().width === 500, 'its old size')

  // A page that crashes alone is loaded again in its window.
  const reloaded = new Promise<void>(resolve => first.page.once('did-finish-load', resolve))
  windowBrowser.targets.find(({ page }) => page === first.page)!.tell('Page.crash')
  await reloaded
  await shell.hands(first).until("document.body.innerText === 'Main page'")

  // A frame that dies alone leaves its page standing, which hears of it.
  const hands = shell.hands(first)
  // The frame goes into its endless loop only after 100 ms, which leaves time for its `load` event
  // to resolve the promise first.
  await hands.evaluate(`new Promise(resolve => {
    addEventListener('frame-ended', () => { window.hasEnded = true })
    const frame = Object.assign(document.createElement('iframe'), { sandbox: 'allow-scripts', srcdoc: '<script>setTimeout(() => { while (true); }, 100)</script>', onload: resolve })
    document.body.append(frame)
  })`)
  await hands.evaluate(`dispatchEvent(new Event('end-frames'))`)
  await hands.until('window.hasEnded')
  await hands.evaluate(`document.querySelector('iframe').remove()`)

  // One that is busy for good is loaded again too.
  for (const window of [second, third]) window.destroy()
  const freed = new Promise<void>(resolve => first.page.once('did-finish-load', resolve))
  windowBrowser.targets
    .find(({ page }) => page === first.page)!
    .tell('Runtime.evaluate', { expression: 'while (true);' })
  // The next window opens from it.
  await Promise.all([freed, shell.open('other')])
  await shell.hands(first).until("document.body.innerText === 'Main page'")
})

test('every window takes a new time zone, also one that opens later', async () => {
  const first = await shell.open('main')
  windows.setTimeZone('Asia/Tokyo')
  const second = await shell.open('other')
  // Time 0 is midnight UTC, and Tokyo is nine hours ahead, so the hour reads 9 there.
  for (const { page } of [first, second])
    await eventually(async () => (await page.evaluate('new Date(0).getHours()')) === 9, 'the hour in Tokyo')
  for (const window of [first, second]) window.destroy()
})

test('a window that is larger than the screen opens smaller, with its title bar in reach', async () => {
  const { workArea } = displays.primary()
  // The width is 300 too large and the height just fills the work area, which still leaves no room
  // for a title bar. No position is given, because `placeOf` shrinks a window only without one.
  const window = await shell.open('main', { width: workArea.width + 300, height: workArea.height })
  await eventually(() => window.getBounds().height < workArea.height, 'a smaller window')
  const { x, y, width, height } = window.getBounds()
  const titleBar = 20
  // The bounds leave out the title bar, so 20 pixels are kept for it above `y`. In a work area
  // from 0 to 1000, `y` must be at least 20 and the lower edge at most 1000.
  assert.ok(
    y - titleBar >= workArea.y && y + height <= workArea.y + workArea.height,
    `from ${y}, ${height} high`,
  )
  assert.ok(x >= workArea.x && x + width <= workArea.x + workArea.width, `from ${x}, ${width} wide`)
  window.destroy()
})
