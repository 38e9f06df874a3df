/*
 * Drives a real browser window with X input from xdotool and checks that the browser's own
 * shortcuts change nothing. Keys and clicks enter through the window system, while results are
 * read back from the page or from the browser's target list. Both tests share one shell, started
 * before them and closed after them.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { after, before, test } from 'node:test'
import { session } from '#platform/session.ts'
import type { ServedFile } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { eventually } from '#test/pages/hands.ts'
import { type Shell, startShell } from '#test/shell.ts'
import { windowBrowser } from './browsers.ts'
import type { TargetInfo } from './protocol.ts'

const BROWSER_KEYS =
  'F12 ctrl+shift+i ctrl+shift+j ctrl+shift+c shift+Escape ctrl+u ctrl+p ctrl+n ctrl+t ctrl+h ctrl+shift+Delete ctrl+shift+n ctrl+plus alt+Left XF86Back F5 ctrl+w'

let shell: Shell
before(async () => {
  shell = await startShell()
})
after(() => shell.close())

const xdotool = (...args: string[]) => execFileSync('xdotool', args).toString().trim()
const visibleWindows = () => xdotool('search', '--onlyvisible', '--class', 'pendravell').split('\n').length

/**
 * Developer tools count too, whatever type their target has, because their address begins with
 * `devtools:`.
 */
async function browserPages(): Promise<string[]> {
  const { connection } = await windowBrowser.start()
  const { targetInfos } = await connection.call<{ targetInfos: TargetInfo[] }>('Target.getTargets')
  return targetInfos
    .filter(({ type, url }) => type === 'page' || url.startsWith('devtools:'))
    .map(({ url }) => url)
}

test('no real key or mouse button reaches the browser, in the page or in a frame without scripts', async () => {
  shell.page(
    'locked',
    `<body style="margin: 0"><div style="height: 50vh"></div>
    <iframe sandbox="allow-same-origin" srcdoc="A mail" style="width: 100%; height: 45vh"></iframe>
    <script>onload = () => { for (const view of [window, frames[0]]) view.addEventListener('keyup', e => { window.lastKey = e.key }) }</script>`,
  )
  const window = await shell.open('locked', { x: 0, y: 0, width: 600, height: 600 })
  const page = shell.hands(window)
  // A reload or another document would lose the mark `sameDocument`, and zooming would change the
  // ratio, so this pair shows both kinds of harm.
  const ratio = await page.evaluate('window.sameDocument = true, devicePixelRatio')

  // At a height of 600 the frame begins near 300, so 150 hits the empty half and 450 the frame.
  for (const [y, lastKey] of [
    ['150', 'a'],
    ['450', 'b'],
  ] as const) {
    xdotool('mousemove', '300', y, 'click', '1')
    await page.until('document.hasFocus()')
    // Button 8 is the mouse's back button, and button 4 with ctrl held is a wheel turn that would
    // zoom. The plain letter goes last: keys arrive in order, so once the page has seen it, those
    // before it have been dealt with.
    xdotool(
      'click',
      '8',
      'keydown',
      'ctrl',
      'click',
      '4',
      'keyup',
      'ctrl',
      'key',
      '--delay',
      '60',
      ...BROWSER_KEYS.split(' '),
      lastKey,
    )
    await page.until(`window.lastKey === '${lastKey}'`)
    assert.deepEqual(await page.evaluate('[window.sameDocument, devicePixelRatio]'), [true, ratio])
    // A new tab, window or set of tools would lengthen the list or raise the count of 1.
    assert.deepEqual([await browserPages(), visibleWindows()], [[window.page.getURL()], 1])
  }

  const [target] = windowBrowser.targets
  await target!.connection.call('Target.openDevTools', { targetId: target!.targetId })
  await eventually(async () => (await browserPages()).length === 1, 'the tools are closed')
})

test('Escape does not stop a page that is still loading', async () => {
  const asked = Promise.withResolvers<void>()
  const part = Promise.withResolvers<ServedFile>()
  session.serve('https://slow.invalid', () => {
    asked.resolve()
    return part.promise
  })
  shell.page(
    'slow',
    `<script>onkeyup = ({ key }) => { window.lastKey = key }</script>
    <script async src="https://slow.invalid/part.js"></script>`,
  )
  // Not awaited yet, because the script is held back until `part` resolves and the page has to be
  // loading when Escape comes.
  const opening = shell.open('slow')
  await asked.promise
  const page = shell.hands(windows.all().at(-1)!)
  await page.until('document.hasFocus()')
  xdotool('key', 'Escape')
  await page.until(`window.lastKey === 'Escape'`)
  part.resolve({ body: 'window.isWhole = true', type: 'text/javascript' })
  await opening
  // The script can set this only if its request outlived the key.
  assert.equal(await page.evaluate('window.isWhole'), true)
})
