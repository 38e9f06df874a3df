/*
 * Tries out questions and file dialogs on a running desktop: buttons in pages are pressed through
 * the hands of the shell, dialogs of the system by keys from xdotool. One shell serves every test,
 * and what is set in the dialogs module lives on between them. The first test asks while no window
 * of the app is open, so it comes before those that open some.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { createHands, eventually } from '#test/pages/hands.ts'
import { type Shell, startShell } from '#test/shell.ts'
import { windowBrowser } from './browser/browsers.ts'
import { dialogs } from './dialogs.ts'

let shell: Shell
before(async () => {
  shell = await startShell()
  shell.page('main', '<title>Main</title><input autofocus>')
})
after(() => shell.close())

/** Presses a key in the dialog of the system until it takes it. */
async function answerSystemDialog(title: string, ...keys: string[]): Promise<void> {
  // When no window matches, xdotool exits with an error, which execFileSync throws; the empty
  // string then stands for "no visible dialog" and lets the polling go on.
  const find = () => {
    try {
      return execFileSync('xdotool', ['search', '--onlyvisible', '--name', title], {
        encoding: 'utf8',
      }).trim()
    } catch {
      return ''
    }
  }
  await eventually(find, `the dialog "${title}"`)
  await delay(500)
  // Each attempt sends the whole sequence again, to whatever window has the focus, so a sequence
  // must bear repeating. With ctrl+a in front, a typed name replaces what an earlier attempt left.
  const isClosed = async () => {
    execFileSync('xdotool', ['key', ...keys])
    await delay(500)
    return !find()
  }
  await eventually(isClosed, `the end of the dialog "${title}"`)
}

test('a question that comes before any window is asked again when its page ends', async () => {
  const answer = dialogs.showMessage(null, {
    message: 'No keyring',
    buttons: ['Try again', 'Quit'],
    cancelId: 1,
  })
  await windowBrowser.start()
  const first = windowBrowser.untakenWindow!
  const { click, sees } = createHands((method, params) => first.call(method, params), [])
  await sees('button', 'Try again')
  // The crash rejects the pending question, and askFirstWindow puts it to the same target again.
  // This call may fail along with the page, which doesn't matter here.
  await first.call('Page.crash').catch(() => {})
  await click('button', 'Try again')
  assert.deepEqual(await answer, { response: 0 })
})

test('a question stands over its window until it is answered', async () => {
  const window = await shell.open('main')
  const { click, press, sees } = shell.hands(window)
  const ask = () =>
    dialogs.showMessage(window, {
      type: 'question',
      message: 'Delete 3 messages?',
      detail: 'They <b>cannot</b> come back.',
      buttons: ['Delete', 'Keep'],
      defaultId: 0,
      cancelId: 1,
    })
  const first = ask()
  await sees('button', 'Keep')
  await click('button', 'Delete')
  assert.deepEqual(await first, { response: 0 })

  const second = ask()
  await sees('button', 'Keep')
  await press('Escape')
  assert.deepEqual(await second, { response: 1 })

  const third = ask()
  await sees('button', 'Keep')
  // The pending call into the page fails with its window, and showMessage turns that into
  // cancelId, here 1.
  window.destroy()
  assert.equal((await third).response, 1)
})

test('a question stands over the window in front of the one that asked', async () => {
  const parent = await shell.open('main')
  const child = await shell.open('main', { parent, modal: true })
  const answer = dialogs.showMessage(parent, { message: 'Wrong key' })
  // A box without buttons gets a single OK, so even a cancel would give 0. That the button is
  // found in the child is what shows where the question stands.
  await shell.hands(child).click('button', 'OK')
  assert.deepEqual(await answer, { response: 0 })
  parent.destroy()
})

test('files and places to save are chosen in the dialogs of the system', async () => {
  const folder = join(shell.bus.folder, 'home', 'Bücher')
  mkdirSync(folder, { recursive: true })
  const file = join(folder, 'letter.txt')
  writeFileSync(file, 'x')
  // A language without data on this system: its programs fall back to ASCII.
  process.env.LC_ALL = 'xx_XX.UTF-8'

  // An open dialog is given only the folder of this path, not the name; Return then takes
  // letter.txt, the one file there.
  const opened = dialogs.showOpen({
    title: 'Attach',
    defaultPath: file,
    filters: [{ name: 'Texts', extensions: ['txt'] }],
  })
  await answerSystemDialog('Attach', 'Return')
  assert.deepEqual(await opened, [file])
  delete process.env.LC_ALL

  const saved = dialogs.showSave({ title: 'Keep it', defaultPath: join(folder, 'copy.eml') })
  await answerSystemDialog('Keep it', 'Return')
  assert.equal(await saved, join(folder, 'copy.eml'))

  const typed = dialogs.showSave({ title: 'Its own name', defaultPath: join(folder, 'copy.eml') })
  // The name "new" gets .eml from the proposed copy.eml. No new.eml exists, so no second dialog
  // asks about replacing it.
  await answerSystemDialog('Its own name', 'ctrl+a', 'n', 'e', 'w', 'Return')
  assert.equal(await typed, join(folder, 'new.eml'), 'a name without an ending')

  const next = dialogs.showSave({ title: 'The next one', defaultPath: 'next.eml' })
  await answerSystemDialog('The next one', 'Return')
  assert.equal(await next, join(folder, 'next.eml'), 'in the folder of the last one')

  const cancelled = dialogs.showOpen({ title: 'Not now', multiple: true })
  await answerSystemDialog('Not now', 'Escape')
  assert.equal(await cancelled, null)
  // The refusal is looked up only after the dialog has closed, so it still appears and must be
  // answered. Left on, it would turn the choices of later tests into null.
  dialogs.refuseFilesWhile(() => true)
  const refused = dialogs.showSave({ title: 'Too late', defaultPath: join(folder, 'late.eml') })
  await answerSystemDialog('Too late', 'Return')
  assert.equal(await refused, null)
  dialogs.refuseFilesWhile(() => false)

  const { PATH } = process.env
  // This folder holds no programs, so zenity can't be started, which counts as a missing dialog.
  // PATH must be back before xdotool is needed again.
  process.env.PATH = folder
  let told = 0
  dialogs.whenFileDialogIsMissing(() => told++)
  assert.equal(await dialogs.showOpen({ title: 'Nobody shows it' }), null)
  process.env.PATH = PATH
  assert.equal(told, 1)
})

test('a field for files opens the dialog of the system, and takes what was chosen there', async () => {
  writeFileSync(join(shell.bus.folder, 'home', 'x'), 'x')
  // Has to come before the window is opened, since only windows created later are served.
  dialogs.serveFileFields(() => 'For the field')
  // One outside the document, which nobody else holds.
  shell.page(
    'field',
    `<button onclick="const field = Object.assign(document.createElement('input'), { type: 'file' })
      field.onchange = () => { window.chosen = field.files[0].name }
      field.oncancel = () => { window.chosen = 'none' }
      field.click()">Choose</button>`,
  )
  const { click, until } = shell.hands(await shell.open('field'))
  await click('button', 'Choose')
  await answerSystemDialog('For the field', 'asciitilde', 'slash', 'x', 'Return')
  await until(`window.chosen === 'x'`)
  await click('button', 'Choose')
  await answerSystemDialog('For the field', 'Escape')
  await until(`window.chosen === 'none'`)
})
