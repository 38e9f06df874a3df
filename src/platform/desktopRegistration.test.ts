/*
 * Checks how the app registers with a Linux desktop, by reading the files that this leaves under
 * `XDG_CONFIG_HOME` and `XDG_DATA_HOME`, asking `xdg-mime`, and listening on a session bus that
 * runs for the whole file. The tests share these folders, so what one writes is there for the
 * next.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { eventually } from '#test/pages/hands.ts'
import { type SessionBus, startSessionBus } from '#test/servers/sessionBus.ts'
import { findAppFolder } from './browser/appFolder.ts'
import { sessionBus } from './dbus.ts'
import {
  getLaunchAtLogin,
  isDefaultProtocolClient,
  removeAsDefaultProtocolClient,
  renewLaunchAtLogin,
  setAsDefaultProtocolClient,
  setBadgeCount,
  setLaunchAtLogin,
} from './desktopRegistration.ts'

let bus: SessionBus
before(async () => {
  bus = await startSessionBus()
})
after(() => bus.stop())

test('the desktop opens mailto links with the app until it is taken back', () => {
  const config = process.env.XDG_CONFIG_HOME!
  mkdirSync(config, { recursive: true })
  const choices = join(config, 'mimeapps.list')
  // Another program's choice and a second section, which must both survive the changes below.
  writeFileSync(
    choices,
    '[Default Applications]\ntext/html=browser.desktop\n\n[Added Associations]\na/b=c.desktop\n',
  )
  // Asks the desktop's own tool, so that the file is also read by something other than the
  // functions under test.
  const systemsChoice = () =>
    execFileSync('xdg-mime', ['query', 'default', 'x-scheme-handler/mailto'], { encoding: 'utf8' }).trim()

  assert.equal(isDefaultProtocolClient('mailto'), false)
  assert.equal(setAsDefaultProtocolClient('pendravell'), true)
  assert.equal(setAsDefaultProtocolClient('mailto'), true)
  assert.equal(isDefaultProtocolClient('mailto'), true)
  assert.equal(systemsChoice(), 'pendravell.desktop')
  const entry = readFileSync(join(process.env.XDG_DATA_HOME!, 'applications/pendravell.desktop'), 'utf8')
  // The desktop puts the clicked link in the place of `%u`.
  assert.match(entry, /^Exec=[^"\s]*node .* %u$/m)
  // The second registration must add its scheme to the first one's, not replace it.
  assert.match(entry, /^MimeType=x-scheme-handler\/pendravell;x-scheme-handler\/mailto;$/m)

  const chosen = readFileSync(choices, 'utf8')
  // Every write to `/dev/full` fails for lack of space. With this link in the place of the `.new`
  // file, the removal has to return false and leave the choices as they were.
  symlinkSync('/dev/full', `${choices}.new`)
  assert.equal(removeAsDefaultProtocolClient('mailto'), false, 'a full disk')
  assert.equal(readFileSync(choices, 'utf8'), chosen)
  // Otherwise the next removal would meet the full disk again.
  rmSync(`${choices}.new`)
  assert.equal(removeAsDefaultProtocolClient('mailto'), true)
  assert.equal(isDefaultProtocolClient('mailto'), false)
  assert.equal(isDefaultProtocolClient('pendravell'), true)
  // The `s` flag lets the dot run across lines from one section to the next.
  assert.match(
    readFileSync(choices, 'utf8'),
    /text\/html=browser\.desktop\n.*\[Added Associations\]\na\/b=c\.desktop/s,
  )
})

test('the desktop finds the name and the icon of the windows, whatever their browser calls them', t => {
  // Unset variables are put back as empty texts, since `process.env` would turn undefined into the
  // word "undefined".
  const { WAYLAND_DISPLAY = '', PENDRAVELL_BROWSER = '' } = process.env
  t.after(() => Object.assign(process.env, { WAYLAND_DISPLAY, PENDRAVELL_BROWSER }))
  // Without a Wayland display the windows are expected under the app's own name. With one, the
  // class begins with a prefix that depends on the browser: the program `microsoft-edge` gives
  // `msedge-`.
  const cases: [browser: string, wayland: string, windowClass: string][] = [
    ['chromium', '', 'pendravell'],
    ['google-chrome-stable', 'wayland-0', 'chrome-_text_html;Pendravell-Default'],
    ['microsoft-edge', 'wayland-0', 'msedge-_text_html;Pendravell-Default'],
    ['brave-browser', 'wayland-0', 'brave-_text_html;Pendravell-Default'],
  ]
  for (const [browser, wayland, windowClass] of cases) {
    const program = join(bus.folder, browser)
    // An empty file that may be executed is enough, as the cases differ in the program's name and
    // not in what it does.
    writeFileSync(program, '')
    chmodSync(program, 0o755)
    Object.assign(process.env, { WAYLAND_DISPLAY: wayland, PENDRAVELL_BROWSER: program })
    setAsDefaultProtocolClient('pendravell')
    const entry = readFileSync(join(process.env.XDG_DATA_HOME!, 'applications/pendravell.desktop'), 'utf8')
    assert.equal(/^StartupWMClass=(.*)$/m.exec(entry)?.[1], windowClass)
    assert.ok(existsSync(/^Icon=(.*)$/m.exec(entry)![1]!))
  }
})

test('launch at login follows the app and the settings of the desktop', () => {
  assert.equal(getLaunchAtLogin(), false)
  setLaunchAtLogin(true)
  assert.equal(getLaunchAtLogin(), true)
  const entry = join(process.env.XDG_CONFIG_HOME!, 'autostart/pendravell.desktop')
  // `Hidden=true` is how a desktop switches an entry off without deleting it. It must count as
  // off, and setting the launch again must overrule it.
  writeFileSync(entry, `${readFileSync(entry, 'utf8')}Hidden=true\n`)
  assert.equal(getLaunchAtLogin(), false)
  setLaunchAtLogin(true)
  assert.equal(getLaunchAtLogin(), true)
  const written = readFileSync(entry, 'utf8')
  // Pairs of what is found and what renewing leaves. An entry that points to a folder the app has
  // left is brought back to the present one; a line that someone added to a working entry stays.
  for (const [found, renewed] of [
    [written.replaceAll(findAppFolder(), '/moved/away'), written],
    [`${written}X-GNOME-Autostart-Delay=30\n`, `${written}X-GNOME-Autostart-Delay=30\n`],
  ] as const) {
    writeFileSync(entry, found)
    renewLaunchAtLogin()
    assert.equal(readFileSync(entry, 'utf8'), renewed)
  }
  setLaunchAtLogin(false)
  // Renewing must not bring back an entry that was switched off.
  renewLaunchAtLogin()
  assert.equal(getLaunchAtLogin(), false)
})

test('the badge shows its number, and none at zero', async () => {
  const told: unknown[] = []
  // Subscribed before the first number is set, since a signal reaches only those who listen
  // already.
  await sessionBus.onSignal({ interface: 'com.canonical.Unity.LauncherEntry', member: 'Update' }, body => {
    const [app, { count, 'count-visible': isVisible }] = body as [string, Record<string, { value: unknown }>]
    told.push([app, count!.value, isVisible!.value])
  })
  assert.equal(setBadgeCount(12), true)
  assert.equal(setBadgeCount(0), true)
  // `setBadgeCount` returns before its signal has made its way over the bus.
  await eventually(() => told.length === 2, 'both numbers')
  // The bus library hands over 64-bit integers as BigInt, hence `12n`. Zero is still sent, but
  // marked as not visible.
  assert.deepEqual(told, [
    ['application://pendravell.desktop', 12n, true],
    ['application://pendravell.desktop', 0n, false],
  ])
})
