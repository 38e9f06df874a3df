/*
 * Opens real windows, works their menus with key presses and pointer clicks, and checks which
 * items appear and which click handlers have run. All tests share one shell, and with it the
 * application menu and the zoom level that the menu code keeps for every window. So a test that
 * needs the application menu sets its own, and a test that zooms returns to level 0 before it
 * ends. Each test waits for its window to have the focus before it sends any input.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { after, before, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { eventually } from '#test/pages/hands.ts'
import { type Shell, startShell } from '#test/shell.ts'
import { appEvents } from './browser/appState.ts'
import { windowBrowser } from './browser/browsers.ts'
import type { ShellPage } from './browser/shellPage.ts'
import { attachApplicationMenu, menus } from './menus.ts'
import type { AppWindow } from './types.ts'

let shell: Shell
before(async () => {
  shell = await startShell()
  // The menu code listens for new windows, so this has to run before the first `shell.open`; a
  // window opened earlier would get neither the menu nor its keys.
  attachApplicationMenu()
  shell.page(
    'main',
    '<title>Main</title><p data-application-menu>Menu</p><input aria-label="Field" value="text"><iframe srcdoc="<b data-application-menu>Mail</b>"></iframe>',
  )
})
after(() => shell.close())

/** With the display's own mouse; returns once the page has told where that was, as the app waits for it too. */
async function rightClick(window: AppWindow, left: number, top: number): Promise<void> {
  const { x, y } = window.getBounds()
  const told = Promise.withResolvers<unknown>()
  window.page.once('context-menu', told.resolve)
  execFileSync('xdotool', ['mousemove', `${x + left}`, `${y + top}`, 'click', '3'])
  // `menus.popup` reads the page's `pointer` at the moment of the call, so a caller that went on
  // sooner could open its menu at an older place.
  await told.promise
}

test('a context menu answers to the pointer and to the keyboard', async () => {
  const window = await shell.open('main')
  // A window that gets the focus only now would take the menu away.
  await eventually(() => window.isFocused(), 'focus')
  await delay(500)
  const { click, press, misses, names, sees } = shell.hands(window)
  const chosen: string[] = []
  // The first separator, the second of the pair and Hidden are left out. The rest are numbered
  // across levels: 0 Reply, 1 Archive, 2 the separator, 3 Move to, 4 Work, 5 Unread. The promise
  // resolves after the chosen item's click has run, so `chosen` is complete by then.
  const show = () =>
    menus.popup(window, [
      { type: 'separator' },
      { label: 'Reply', click: () => chosen.push('reply') },
      { label: 'Archive', enabled: false, click: () => chosen.push('archive') },
      { type: 'separator' },
      { type: 'separator' },
      { label: 'Move to', submenu: [{ label: 'Work', click: () => chosen.push('work') }] },
      { label: 'Hidden', visible: false },
      { label: 'Unread', type: 'checkbox', checked: true, click: () => chosen.push('unread') },
    ])

  const first = show()
  await sees('menuitem', 'Reply')
  assert.deepEqual(
    [await names('menuitem'), await names('menuitemcheckbox')],
    [['Reply', 'Archive', 'Move to'], ['Unread']],
  )
  await click('menuitem', 'Reply')
  await first
  const second = show()
  await click('menuitem', 'Move to')
  await click('menuitem', 'Work')
  await second
  const third = show()
  await sees('menuitem', 'Reply')
  await press('End')
  await press('Enter')
  await third
  const fourth = show()
  await sees('menuitem', 'Reply')
  await press('Escape')
  await fourth
  await misses('menuitem', 'Reply')
  assert.deepEqual(chosen, ['reply', 'work', 'unread'])
})

test('the application menu opens from its button, but from no mail, and its keys work without it', async () => {
  const window = await shell.open('main')
  // A window that gets the focus only now would take the menu away.
  await eventually(() => window.isFocused(), 'focus')
  await delay(500)
  const { click, press, evaluate, sees, misses, until } = shell.hands(window)
  const chosen: string[] = []
  menus.setApplicationMenu(() => [
    {
      label: 'File',
      submenu: [
        { label: 'New message', accelerator: 'CmdOrCtrl+N', click: () => chosen.push('new') },
        { label: 'Print', accelerator: 'CmdOrCtrl+Shift+P', click: () => chosen.push('print') },
      ],
    },
    { label: 'View', submenu: [{ role: 'zoomIn' }, { role: 'resetZoom' }] },
  ])
  await press('Control+n')
  await press('Control+Shift+P')
  // A Hebrew keyboard on Windows has signs on some letter keys.
  const modifiers = { control: true, meta: false, shift: false, alt: false }
  const sign = { type: 'keyDown', key: "'", code: 'KeyN', keyCode: 78, text: '', ...modifiers } as const
  await (window.page as ShellPage).press([sign])
  await eventually(() => chosen.length === 3, 'all keys')
  // A page that handles the key itself keeps it from the menu, so the next press must add nothing
  // to `chosen`.
  await evaluate(`addEventListener('keydown', event => event.key === 'n' && event.preventDefault())`)
  await press('Control+n')

  // The mail in the iframe carries the same attribute as the real button, yet a click there must
  // do nothing. The pause gives a wrongly opened menu time to appear.
  await evaluate(`document.querySelector('iframe').contentDocument.querySelector('b').click()`)
  await delay(300)
  await misses('menuitem', 'File')
  await evaluate(`document.querySelector('p').click()`)
  await click('menuitem', 'File')
  await sees('menuitem', 'New message Ctrl+N')
  await click('menuitem', 'New message Ctrl+N')
  await eventually(() => chosen.length === 4, 'the click')
  assert.deepEqual(chosen, ['new', 'print', 'new', 'new'])

  // The equals sign counts for the accelerator with Plus. One step makes the factor 1.2, and level
  // 0 makes it exactly 1.
  await press('Control+=')
  await until('document.documentElement.style.zoom > 1')
  await press('Control+0')
  await until('document.documentElement.style.zoom == 1')

  // A modal window has no menu, and the size that its parent has.
  await press('Control+=')
  const dialog = await shell.open('main', { parent: window, modal: true })
  const inDialog = shell.hands(dialog)
  await inDialog.until('document.documentElement.style.zoom > 1')
  // The level belongs to all windows, so a reset in the dialog also brings its parent back to 1.
  await inDialog.press('Control+0')
  await inDialog.until('document.documentElement.style.zoom == 1')
  await until('document.documentElement.style.zoom == 1')
  let quits = 0
  appEvents.once('before-quit', event => {
    event.preventDefault()
    quits++
  })
  await inDialog.press('Control+q')
  await eventually(() => quits === 1, 'the quit')
})

test('Alt alone opens the application menu, but not while writing or after it has moved the window', async () => {
  const window = await shell.open('main')
  await eventually(() => window.isFocused(), 'focus')
  await delay(500)
  const { evaluate, misses, sees, until } = shell.hands(window)
  const xdotool = (...args: string[]) => execFileSync('xdotool', args)
  // An empty list would open no menu at all, so one item is needed for the checks below to mean
  // anything.
  menus.setApplicationMenu(() => [{ label: 'File', click() {} }])
  const { x, y } = window.getBounds()
  xdotool('mousemove', `${x + 200}`, `${y + 200}`, 'keydown', 'alt', 'mousedown', '1')
  for (const at of [230, 260, 290]) xdotool('mousemove', `${x + at}`, `${y + at}`, 'sleep', '0.1')
  xdotool('mouseup', '1')
  // Makes sure that the drag has moved the window before Alt is let go; otherwise the check below
  // would say nothing about moving.
  await until(`screenX > ${x}`)
  xdotool('keyup', 'alt')
  await delay(300)
  await misses('menuitem', 'File')
  await evaluate(`document.querySelector('input').focus()`)
  xdotool('key', 'alt')
  await delay(300)
  await misses('menuitem', 'File')
  // With no field in focus the same key opens the menu, so the check before did not pass merely
  // because the key never arrives.
  await evaluate(`document.activeElement.blur()`)
  xdotool('key', 'alt')
  await sees('menuitem', 'File')
})

test('a context menu is as large as the page has been made', async () => {
  const window = await shell.open('main')
  await eventually(() => window.isFocused(), 'focus')
  await delay(500)
  const { click, press, misses, until, sees } = shell.hands(window)
  const target = windowBrowser.targets.find(({ page }) => page === window.page)!
  const chosen: string[] = []
  const items = Array.from({ length: 40 }, (_, at) => ({
    label: `Folder ${at}`,
    click: () => chosen.push(`${at}`),
  }))
  // Finds the item by its accessible name and measures it. The border comes as four corners, x
  // before y, clockwise from the top left: 10, 20, 110, 20, 110, 50, 10, 50 gives left 10 and
  // height 50 - 20 = 30.
  const boxOf = async (name: string) => {
    await sees('menuitem', name)
    const { root } = await target.call<{ root: { backendNodeId: number } }>('DOM.getDocument', { depth: 0 })
    const { nodes } = await target.call<{ nodes: { backendDOMNodeId: number }[] }>(
      'Accessibility.queryAXTree',
      { backendNodeId: root.backendNodeId, role: 'menuitem', accessibleName: name },
    )
    const { model } = await target.call<{ model: { border: number[] } }>('DOM.getBoxModel', {
      backendNodeId: nodes[0]!.backendDOMNodeId,
    })
    const [left = 0, top = 0, , , , bottom = 0] = model.border
    return { left, height: bottom - top }
  }
  // The zoom keys are looked up in the application menu, so they work only while it has these
  // roles.
  menus.setApplicationMenu(() => [{ role: 'zoomIn' }, { role: 'resetZoom' }])
  const open = async () => {
    await rightClick(window, 300, 200)
    // Not awaited, because the promise resolves only once the menu has gone.
    void menus.popup(window, items)
  }
  await open()
  const before = await boxOf('Folder 0')
  await press('Escape')
  await misses('menuitem', 'Folder 0')
  await press('Control+=')
  await press('Control+=')
  // Two steps make 1.2 × 1.2 = 1.44.
  await until('document.documentElement.style.zoom > 1.4')
  await open()
  const after = await boxOf('Folder 0')
  assert.ok(after.height > before.height * 1.4, `${after.height} after ${before.height}`)
  // Both menus were asked for at the same spot, so the larger one must start there too, not at a
  // place multiplied by the zoom.
  assert.ok(Math.abs(after.left - before.left) < 10, `at ${after.left}, not ${before.left}`)
  await click('menuitem', 'Folder 39')
  await eventually(() => chosen.length > 0, 'the last item')
  await press('Control+0')
  assert.deepEqual(chosen, ['39'])
})

test('a submenu without room beside its menu opens by a click alone', async () => {
  const window = await shell.open('main')
  await eventually(() => window.isFocused(), 'focus')
  await delay(500)
  const { misses, press, until, sees } = shell.hands(window)
  const chosen: string[] = []
  const item = (label: string) => ({ label, click: () => chosen.push(label) })
  const folders = Array.from({ length: 8 }, (_, at) => item(`A folder with a name ${at}`))
  menus.setApplicationMenu(() => [{ role: 'zoomIn' }, { role: 'resetZoom' }])
  const { x, y } = window.getBounds()
  const pointer = (left: number, top: number, ...then: string[]) =>
    execFileSync('xdotool', ['mousemove', `${x + left}`, `${y + top}`, ...then])
  // Opens the menu and lets the pointer rest on its first item, long enough for a submenu that
  // opens by hovering.
  const open = async (itemTop: number) => {
    await rightClick(window, 280, 100)
    void menus.popup(window, [{ label: 'Move to another folder', submenu: folders }, item('Archive')])
    await sees('menuitem', 'Archive')
    pointer(310, itemTop, 'sleep', '0.5')
  }
  await open(120)
  await sees('menuitem', 'A folder with a name 0')
  await press('Escape')
  await misses('menuitem', 'Archive')
  // Four steps make about 2.07, which leaves no room for the submenu beside its menu.
  for (let times = 0; times < 4; times++) await press('Control+=')
  await until('document.documentElement.style.zoom > 2')
  await open(140)
  // The submenu must not have opened over the menu, so this point still belongs to Archive. Once a
  // click has opened the submenu further down, the same point chooses folder 1.
  pointer(310, 195, 'sleep', '0.1', 'click', '1')
  await eventually(() => chosen.length === 1, 'the next item')
  await open(140)
  pointer(310, 141, 'click', '1')
  await sees('menuitem', 'A folder with a name 0')
  pointer(310, 195, 'sleep', '0.5', 'click', '1')
  await eventually(() => chosen.length === 2, 'a folder')
  await press('Control+0')
  assert.deepEqual(chosen, ['Archive', 'A folder with a name 1'])
})
