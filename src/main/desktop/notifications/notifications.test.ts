/*
 * Drives the desktop app against a real notification service, dunst, and reads what the app sends
 * from the log of dbus-monitor. deliver sends mails and returns the one Notify call they cause,
 * while showsBadge waits for the unread badge; clicks and keys come from xdotool. The tests share
 * one app and one mailbox, so they must run in this order: the badge numbers build on the mails
 * that earlier tests left behind.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { ALICE } from '#test/appWithMail.ts'
import { plainMail, showing, startDesktopApp } from '#test/desktopApp.ts'
import { eventually } from '#test/pages/hands.ts'

let desk: Awaited<ReturnType<typeof startDesktopApp>>
let heard: () => string

before(async () => {
  desk = await startDesktopApp({ mails: ['Old one', 'Old two'].map(plainMail) })
  const { bus, env } = desk.app
  const config = join(bus.folder, 'dunstrc')
  // The left button clicks a notification, the middle one presses its button "Archive".
  const mouse = 'mouse_left_click=do_action,close_current\nmouse_middle_click=context\ndmenu=grep Archive'
  writeFileSync(config, `[global]\nwidth=300\norigin=top-left\noffset=0x0\n${mouse}\n`)
  bus.start('dunst', ['-config', config], { env: { DISPLAY: env.DISPLAY } })
  heard = bus.start('dbus-monitor', ['member=Notify', 'interface=com.canonical.Unity.LauncherEntry']).output
  // dbus-monitor prints NameLost once it listens, and dunstctl answers only when dunst is up.
  // Starting earlier could lose the first notifications from the log.
  await eventually(
    () => heard().includes('NameLost') && dunst('count').includes('Waiting'),
    'the notification service',
  )
  await desk.shows('Old two')
  await desk.main.evaluate(
    `channelAPI.invoke('store-set', 'appSettings.notifications', { showActionButtons: true, actions: { archive: true } })`,
  )
})
after(() => desk.close())

/**
 * A failed call gives an empty string instead of a throw, so eventually can go on asking until the
 * service answers.
 */
function dunst(...args: string[]): string {
  try {
    return execFileSync('dunstctl', args, {
      env: { ...process.env, ...desk.app.env },
      encoding: 'utf8',
      stdio: 'pipe',
    })
  } catch {
    return ''
  }
}

/**
 * Each message in the log starts with an unindented "method" or "signal" line, so splitting there
 * keeps a call together with its arguments.
 */
const notified = () =>
  heard()
    .split(/^(?=\w)(?=method|signal)/m)
    .filter(call => call.includes('member=Notify') && !call.includes('Account ready'))
/**
 * The log keeps older badges as well, so only the last int64 counts.
 */
const showsBadge = (count: number) =>
  eventually(() => [...heard().matchAll(/int64 (\d+)/g)].at(-1)?.[1] === String(count), `the badge ${count}`)
const threadWindows = () => desk.app.windows().filter(({ url }) => url.includes('thread-window'))

/** Returns the one notification that the mails give. */
async function deliver(...subjects: string[]): Promise<string> {
  // With older notifications closed, a displayed count of 1 can only mean the new one.
  dunst('close-all')
  const earlier = notified().length
  await Promise.all(subjects.map(subject => desk.imap.deliver(ALICE, plainMail(subject))))
  await eventually(
    () => notified().length > earlier && dunst('count', 'displayed').trim() === '1',
    'a notification',
  )
  // The wait is content with one or more new calls; this demands exactly one, also for several
  // subjects.
  assert.equal(notified().length, earlier + 1)
  return notified().at(-1)!
}

test('a new mail gives one notification, whose click opens it; the first sync gave none', async () => {
  const shown = await deliver('Lunch')
  assert.match(shown, /"Bob Builder"\s+string "Lunch\nThe text of Lunch\."/)
  // The log reaches back to the start of the app, so a total of 1 shows that "Old one" and "Old
  // two" gave none. That holds only while this test comes first.
  assert.equal(notified().length, 1)
  // Two old mails and "Lunch" are unread; opening "Lunch" then brings the badge down to 2.
  await showsBadge(3)
  desk.xdotool('mousemove', '100', '20', 'click', '1')
  const thread = await desk.app.window('#/thread-window')
  await thread.sees('heading', 'Lunch')
  await showsBadge(2)
  await thread.close()
})

test('its button archives the mail', async () => {
  await deliver('Offer')
  await showsBadge(3)
  desk.xdotool('mousemove', '100', '20', 'click', '2')
  await showsBadge(2)
  await desk.main.until(`!${showing('[role=option]', 'Offer')}`)
})

test('a burst gives one summary, also right after do not disturb, and the badge follows its settings', async () => {
  // Still enabled, but its end passed a millisecond ago, so it must no longer hold anything back.
  const over = { enabled: true, endTime: Date.now() - 1 }
  await desk.main.evaluate(`channelAPI.invoke('store-set', 'appSettings.dnd', ${JSON.stringify(over)})`)
  assert.match(await deliver('A', 'B', 'C', 'D', 'E'), /"5 new emails"/)
  await showsBadge(7)
  await desk.main.evaluate(`channelAPI.invoke('store-set', 'appSettings.dock.badgeCountType', 'total')`)
  // The total also counts "Lunch", which has been read: two old mails, "Lunch" and A to E make 8.
  // "Offer" is archived and left out.
  await showsBadge(8)
  await desk.main.evaluate(`channelAPI.invoke('store-set', 'appSettings.dock.showBadge', false)`)
  await showsBadge(0)
})

test('locked, a notification tells nothing, and no notification, key or open menu gets past the lock', async () => {
  const { main, xdotool, click, app } = desk
  await main.evaluate(`channelAPI.invoke('security:master-password-set', { password: 'a long password' })`)
  await deliver('Before')
  await click(showing('[role=option]', 'Before'), { button: 3 })
  await main.sees('menuitem', 'Open')
  await main.evaluate(`channelAPI.invoke('security:lock')`)
  await main.misses('menuitem', 'Open')
  // The notification of "Before" was made before the lock and still has its button. Had the press
  // worked, "Before" would be missing from the list after unlocking.
  xdotool('mousemove', '100', '20', 'click', '2')

  const shown = await deliver('Secret')
  assert.match(shown, /"New email"/)
  assert.doesNotMatch(shown, /Secret|Bob|Archive/)
  xdotool('mousemove', '100', '20', 'click', '1')
  xdotool('key', 'ctrl+comma', 'ctrl+p', 'ctrl+n', 'ctrl+o', 'F10')
  await desk.choose(['Pendravell', 'Add email account…'])

  await main.evaluate(`channelAPI.invoke('security:master-password-verify', 'a long password')`)
  await desk.shows('Secret')
  await desk.shows('Before')
  // Any click or key that got through would have left a window behind; only the main one may be
  // open.
  assert.deepEqual([threadWindows().length, app.windows().length], [0, 1])
  assert.doesNotMatch(app.log(), /\[AppLock\] refused/, 'the page stays up to date behind the lock')
})
