/*
 * Drives the real app on a desktop, with xdotool as the user's hands and mail servers behind it,
 * to see what the lock hides, refuses and lets finish. The tests share one desk and must run in
 * this order: the first leaves its draft and thread open for the second, and the last takes over
 * the draft that the one before it brought back. Each locks the app and unlocks it again, since
 * the next one starts unlocked.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { after, before, test } from 'node:test'
import type { AppWindow } from '#test/app.ts'
import { plainMail, startDesktopApp } from '#test/desktopApp.ts'
import { eventually } from '#test/pages/hands.ts'

const PASSWORD = 'correct horse battery'
const MAIL = {
  type: 'mailto',
  to: ['bob@example.org'],
  cc: [],
  bcc: [],
  subject: 'The vault',
  body: 'It opens at nine.',
}

let desk: Awaited<ReturnType<typeof startDesktopApp>>
before(async () => {
  desk = await startDesktopApp({ mails: [plainMail('Harvest')] })
  await desk.main.evaluate(`securityAPI.setMasterPassword({ password: '${PASSWORD}' })`)
})
after(() => desk.close())

async function lock(): Promise<void> {
  // The void keeps evaluate from waiting for the answer; the heading is the sign that the lock is
  // there.
  await desk.main.evaluate('void securityAPI.lockApp()')
  await desk.main.sees('heading', 'Pendravell is locked')
}

async function unlock(): Promise<void> {
  // Asks for the window afresh, because desk.main is gone after the browser was killed or the main
  // window closed.
  const main = await desk.app.window()
  await main.fill('Master password', PASSWORD)
  await main.press('Enter')
  await main.misses('heading', 'Pendravell is locked')
}

/** The titles of the windows that a taskbar lists, by their ids. A window may go while it is asked. */
function taskbar(): Map<string, string> {
  try {
    const ids = desk.xdotool('search', '--name', 'Pendravell').trim().split('\n')
    return new Map(ids.map(id => [id, desk.xdotool('getwindowname', id).trim()]))
  } catch {
    // A failed call gives an empty map, and callers that poll simply ask again.
    return new Map()
  }
}

const showsTitle = (part: string) =>
  eventually(() => [...taskbar().values()].some(title => title.includes(part)), `the title ${part}`)

/**
 * Compares the whole title, so a subject next to the name of the app already fails.
 */
const showsNoTitle = () =>
  eventually(() => [...taskbar().values()].every(title => title === 'Pendravell'), 'neutral titles')

async function subjectsIn(folder: string): Promise<string[]> {
  const found = await desk.imap.doveadm('fetch', '-u', 'alice@example.test', 'hdr.subject', 'mailbox', folder)
  // Keeps what follows "subject: ", so "hdr.subject: Harvest" gives "Harvest". A folder without
  // mails has no match, hence the empty list.
  return found.match(/(?<=subject: ).*/g) ?? []
}

async function openDraft(): Promise<AppWindow> {
  await desk.main.evaluate(`void windowAPI.openComposeMailWindow(${JSON.stringify(MAIL)})`)
  const draft = await desk.app.window('compose-mail')
  // An inert main takes neither clicks nor typing, so the draft is handed out only once it can be
  // used.
  await draft.until("document.querySelector('main:not([inert])')")
  return draft
}

async function openThread(): Promise<AppWindow> {
  await desk.openMail('Harvest')
  // The event has to bubble to reach a listener that sits on an ancestor of the row.
  await desk.main.evaluate(
    `document.querySelector('.mail-list .row').dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))`,
  )
  const thread = await desk.app.window('#/thread')
  await thread.until("document.body.innerText.includes('Harvest')")
  return thread
}

test('no key reaches a window behind the lock, however often the taskbar brings it back', async () => {
  const { smtp, xdotool } = desk
  const behind = [await openDraft(), await openThread()]
  // Seen before the lock, so that the neutral titles afterwards are a change.
  await showsTitle('Harvest')
  // Listens in the capture phase on window, ahead of the page's own handlers, so none of them can
  // hide a key from the count.
  for (const window of behind)
    await window.evaluate("window.keys = 0, addEventListener('keydown', () => window.keys++, true)")
  await lock()
  await showsNoTitle()
  // By this they know that nobody reads their notices.
  for (const window of behind) await window.until('document.hidden')
  // Becomes key ctrl+a key ctrl+c and so on, arguments that xdotool runs as one chain after
  // activating the window. Eight rounds of four keys make 32 presses for a window that stays
  // listed.
  const keys = ['ctrl+a', 'ctrl+c', 'ctrl+Return', 'Delete'].flatMap(key => ['key', key])
  for (let round = 0; round < 8; round++)
    for (const id of taskbar().keys()) xdotool('windowactivate', id, 'sleep', '0.1', ...keys)
  for (const window of behind) assert.equal(await window.evaluate('keys'), 0)
  await showsNoTitle()

  await unlock()
  await showsTitle('Harvest')
  await showsTitle('The vault')
  // Ctrl+Return could have sent the draft and Delete removed the mail; neither happened.
  assert.deepEqual([smtp.received.length, await subjectsIn('INBOX')], [0, ['Harvest']])
  // The counter-check: after the unlock a key does reach the thread, so the zeros above come from
  // the lock and not from a deaf listener.
  xdotool('search', '--name', 'Harvest', 'windowactivate', 'sleep', '0.5', 'key', 'shift')
  await behind[1]!.until('keys > 0')
})

test('behind the lock no page moves or sends mail, and what was on its way goes on', async () => {
  const { app, main, smtp, imap } = desk
  const draft = await app.window('compose-mail')
  const thread = await app.window('#/thread')
  // Send is pressed before the lock, so this mail has to leave although the app is locked by then.
  await draft.click('button', 'Send')
  await lock()
  await eventually(() => !app.windows().includes(draft), 'the window closes')
  for (const call of ['emailAPI.moveMessagesToTrashMailbox([1])', 'smtpAPI.scheduleDelayedSend({})'])
    assert.equal(await thread.evaluate(`${call}.catch(String)`), 'Error: Pendravell is locked')
  // An open invitation that can be read only now must be complete after the unlock.
  const invitation = '{ mail_account_id: 0, ics: {} }'
  for (const call of [
    `calendarAPI.resolveReplyIdentity(${invitation})`,
    `integrationsAPI.caldavPendingForEvent('weekly')`,
    'integrationsAPI.caldavInvitationTarget()',
  ])
    assert.equal(await thread.evaluate(`${call}.then(() => 'answered', String)`), 'answered')
  await eventually(() => smtp.received.length === 1, 'the mail of the outbox')
  // Arrives during the lock and must be in the list after it.
  await imap.deliver('alice@example.test', plainMail('Meanwhile'))
  await unlock()
  await main.until("document.body.innerText.includes('Meanwhile')")
  // Harvest is still there, so the refused move to the trash changed nothing. Sorting makes the
  // order of the server irrelevant.
  assert.deepEqual((await subjectsIn('INBOX')).sort(), ['Harvest', 'Meanwhile'])
})

test('what was being typed into a setting as the app locked is saved, and can be typed on', async () => {
  const { app, main } = desk
  await main.evaluate(`void windowAPI.openSettingsWindow('accounts')`)
  const settings = await app.window('#/settings')
  // Polled until the remove button exists. click() returns undefined, so each round clicks the
  // account, if there is one, and then looks for the button.
  await settings.until(
    `document.querySelector('[data-account]')?.click() || document.querySelector('.remove')`,
  )
  await settings.fill('Your name', 'Alice Archer')
  await lock()
  const names = () => main.evaluate<string>('emailAPI.loadMailAccountsFromDB().then(JSON.stringify)')
  await eventually(async () => (await names()).includes('Alice Archer'), 'the new name')
  await unlock()
  // The field must still have the focus, not just the text, for typing to go on.
  await settings.until(`document.activeElement.value === 'Alice Archer'`)
  // The next test expects exactly two windows in the taskbar.
  await settings.close()
})

test('a print dialog closes with the lock, and a crash brings no subject into the taskbar', async () => {
  const { app, main } = desk
  const isPrinting = () => app.windows().some(({ url }) => url.startsWith('https://document.'))
  await main.evaluate("void windowAPI.printMail({ subject: 'Harvest', html: 'The harvest was good.' })")
  await eventually(isPrinting, 'the dialog')
  await lock()
  await eventually(() => !isPrinting(), 'no dialog')

  app.killBrowser()
  // Waits until the old window is gone, so that the count below is not met by windows from before
  // the crash.
  await eventually(() => !app.windows().includes(main), 'the end of the windows')
  const titles = new Set<string>()
  // Gathers the titles of every poll, since a subject might show only briefly while the windows
  // come back.
  await eventually(() => {
    for (const title of taskbar().values()) titles.add(title)
    return taskbar().size === 2
  }, 'both windows')
  await showsNoTitle()
  assert.doesNotMatch([...titles].join(), /Harvest/)
  await unlock()
  await showsTitle('Harvest')
})

test('a mail that was being written when the browser ended behind the lock opens again after it', async () => {
  const { app } = desk
  // The browser was killed in the test before, and openDraft works through desk.main.
  desk.main = await app.window()
  const draft = await openDraft()
  await draft.fill('Subject', 'Half written')
  // The draft must have reached the server before the browser is killed.
  await eventually(async () => (await subjectsIn('Drafts')).includes('Half written'), 'the draft')
  await lock()
  app.killBrowser()
  await eventually(() => !app.windows().includes(draft), 'the end of the windows')
  await unlock()
  // Nothing here asks for the draft; the unlock alone has to bring it back.
  await app.window('compose-mail')
  await (await app.window()).until("document.body.innerText.includes('Your draft is open again')")
})

test('a window that outlives the main one brings the lock screen back', async () => {
  const { app, xdotool } = desk
  const draft = await app.window('compose-mail')
  // Without automatic saving the new subject stays unsaved, so the draft asks about it and stays
  // open when the main window closes.
  await draft.evaluate(`channelAPI.invoke('store-set', 'appSettings.compose', { autoSaveDrafts: false })`)
  await draft.evaluate('securityAPI.setAutoLockSettings({ enabled: true, timeout: 60 })')
  await draft.fill('Subject', 'Not saved')
  await (await app.window()).close()
  await draft.sees('button', 'Don’t save')
  await eventually(() => app.windows().length === 1, 'the end of the main window')
  const screen = ['/org/gnome/ScreenSaver', 'org.gnome.ScreenSaver.ActiveChanged', 'boolean:true']
  // Imitates the desktop's screen saver starting, a lock that no window asked for.
  execFileSync('dbus-send', ['--session', '--type=signal', ...screen], { env: app.env })
  await draft.until('!document.body.checkVisibility()')
  // Only the draft is left, so a second window can only be the one that activating it brought up.
  await eventually(() => {
    for (const id of taskbar().keys()) xdotool('windowactivate', id, 'sleep', '0.5')
    return app.windows().length === 2
  }, 'the lock screen')
  await unlock()
  await draft.until('document.body.checkVisibility()')
})
