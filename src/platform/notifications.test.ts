/*
 * Shows notifications on private session buses and checks what comes back, first with dunst as the
 * service, then with one made here. The first two tests share a bus on which nobody answers until
 * the second starts dunst, so their order matters. The later ones each start their own desktop,
 * which records the `Notify` calls and sends signals under the ids it gave out. Where
 * `notifications` itself is to meet that desktop, it runs in a child process, and its printed
 * events are compared.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, type TestContext, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { sessionBus as connectTo, Message } from '@jellybrick/dbus-next'
import { eventually } from '#test/pages/hands.ts'
import { startVirtualDisplay, type VirtualDisplay } from '#test/servers/display.ts'
import { type SessionBus, startSessionBus } from '#test/servers/sessionBus.ts'
import { app } from './app.ts'
import { windowBrowser } from './browser/browsers.ts'
import { notifyThroughBrowser } from './browserNotification.ts'
import { notifications } from './notifications.ts'
import type { NotificationEvents } from './types.ts'

const SERVICE = 'org.freedesktop.Notifications'

let bus: SessionBus
let display: VirtualDisplay
before(async () => {
  bus = await startSessionBus()
  display = await startVirtualDisplay()
})
after(async () => {
  await display.stop()
  await bus.stop()
})

function show(options: Parameters<typeof notifications.create>[0]) {
  const events: unknown[][] = []
  const notification = notifications.create(options)
  // The listeners are in place before `show`, so no early event is lost. `told` waits for the
  // total so far, not for new events: 1 and then 3 means two more.
  for (const name of ['show', 'click', 'action', 'close', 'failed'] as (keyof NotificationEvents)[]) {
    notification.on(name, (...detail) => events.push([name, ...detail]))
  }
  notification.show()
  return {
    notification,
    events,
    told: (count: number) => eventually(() => events.length === count, `${count} events`),
  }
}

test('a notification that nobody can show fails, and the next one may not', async () => {
  const { events, told } = show({ title: 'Lost' })
  await told(1)
  assert.equal(events[0]?.[0], 'failed')
})

test('clicks, buttons and closing are told', async () => {
  // The mouse buttons stand for what the user may do with it.
  const config = join(bus.folder, 'dunstrc')
  // One left click does both the action and the closing, hence two further events. The
  // notification sits in the top left corner, 300 wide, so that the pointer at 100, 20 is on it.
  writeFileSync(
    config,
    '[global]\nwidth=300\norigin=top-left\noffset=0x0\nmarkup=full\nmouse_left_click=do_action,close_current\n',
  )
  bus.start('dunst', ['-config', config], { env: { DISPLAY: display.name } })
  await eventually(() => {
    execFileSync('xdotool', ['mousemove', '100', '20'])
    return execFileSync('dbus-send', [
      '--session',
      '--print-reply',
      '--dest=org.freedesktop.DBus',
      '/',
      'org.freedesktop.DBus.ListNames',
    ]).includes('org.freedesktop.Notifications')
  }, 'the notification service')

  const mail = show({ title: 'New mail', body: 'Anna <anna@example.test> & "Bob"' })
  await mail.told(1)
  // The service may accept a notification before it has drawn it, and a click too early would
  // miss. Until a window is found the search ends with a status other than 0, on which
  // `execFileSync` would throw.
  const isDrawn = () => spawnSync('xdotool', ['search', '--onlyvisible', '--class', 'dunst']).status === 0
  await eventually(isDrawn, 'the notification on the screen')
  execFileSync('xdotool', ['click', '1'])
  await mail.told(3)
  assert.deepEqual(mail.events, [['show'], ['click'], ['close']])

  const withdrawn = show({ title: 'Gone soon' })
  await withdrawn.told(1)
  withdrawn.notification.close()
  await withdrawn.told(2)
  assert.deepEqual(withdrawn.events, [['show'], ['close']])
})

/** Stands in for a desktop's notifications, and keeps what it was asked to show. */
async function startService(t: TestContext, capabilities: string[]) {
  const desktop = await startSessionBus()
  t.after(() => desktop.stop())
  const service = connectTo({ busAddress: desktop.address })
  t.after(() => service.disconnect())
  await service.requestName(SERVICE, 0)
  const shown: unknown[][] = []
  service.addMethodHandler(call => {
    const answer = (signature: string, body: unknown[]) =>
      service.send(Message.newMethodReturn(call, signature, body))
    if (call.member === 'GetCapabilities') answer('as', [capabilities])
    else if (call.member === 'GetServerInformation') answer('ssss', ['desktop', 'test', '1', '1.2'])
    else if (call.member === 'Notify') {
      // Many services start for the very call that they answer.
      service.send(
        Message.newSignal('/org/freedesktop/DBus', 'org.freedesktop.DBus', 'NameOwnerChanged', 'sss', [
          SERVICE,
          '',
          ':1.99',
        ]),
      )
      // `push` returns the new length, which serves as the id: the first notification gets 1, the
      // second 2. The signals in the tests rely on that.
      answer('u', [shown.push(call.body)])
    } else return false
    return true
  })
  // Names no receiver, so the bus passes it to every program that listens for such signals, and
  // only the id tells whose notification is meant.
  const signal = (member: string, signature: string, body: unknown[]) =>
    service.send(Message.newSignal('/org/freedesktop/Notifications', SERVICE, member, signature, body))
  /** As after a crash of the desktop. */
  const restart = async () => {
    // Only the name is given up and taken again, which the bus announces as a change of owner. The
    // connection stays, so `signal` goes on working.
    await service.releaseName(SERVICE)
    await service.requestName(SERVICE, 0)
  }
  return { desktop, shown, signal, restart }
}

test('the browser shows a notification where the system would do it in the name of another program', async t => {
  const { desktop, shown, signal } = await startService(t, ['actions', 'body'])
  app.setPath('userData', join(desktop.folder, 'profile'))
  t.after(() => windowBrowser.stop())
  const options = { body: 'Anna "A." <b>', silent: true }
  const clicked = notifyThroughBrowser("It's new", options)
  // Waiting here before the second call settles which notification has which id.
  await eventually(() => shown.length === 1, 'the first')
  const closed = notifyThroughBrowser('Another', options)
  await eventually(() => shown.length === 2, 'the second')
  signal('ActionInvoked', 'us', [1, 'default'])
  signal('NotificationClosed', 'uu', [2, 2])
  // Field 3 of a `Notify` call is the title. A click resolves to true, closing without one to
  // false.
  assert.deepEqual(
    [shown.map(call => call[3]), await clicked, await closed],
    [["It's new", 'Another'], true, false],
  )
})

test('buttons and a reply come back from a service that offers them', async t => {
  const { desktop, shown, signal } = await startService(t, ['actions', 'body-markup', 'inline-reply'])

  // A process of its own, since this one knows another desktop.
  const app = desktop.start(process.execPath, [
    '--input-type=module-typescript',
    '-e',
    `import { notifications } from '${import.meta.dirname}/notifications.ts'
    const mail = notifications.create({ title: 'Mail', body: 'a < b', actions: ['Archive', 'Delete'], replyPlaceholder: 'Answer' })
    for (const name of ['click', 'action', 'reply', 'close']) mail.on(name, (...detail) => console.log(name, ...detail))
    mail.show()
    setInterval(() => {}, 1000)`,
  ])
  await eventually(() => shown.length === 1, `the notification\n${app.output()}`)
  const [, , , title, body, actions] = shown[0]!
  // Actions come as pairs of key and label: first the one for a click on the notification itself,
  // then the buttons with their index as key. The body is escaped because this service reads
  // markup.
  assert.deepEqual(
    [title, body, actions],
    ['Mail', 'a &lt; b', ['default', '', '0', 'Archive', '1', 'Delete', 'inline-reply', 'Answer']],
  )
  signal('ActionInvoked', 'us', [1, '1'])
  // Id 7 belongs to no notification of this program; if it were taken for one, `action 0` would be
  // printed.
  signal('ActionInvoked', 'us', [7, '0'])
  signal('NotificationReplied', 'us', [1, 'Yes, gladly'])
  signal('NotificationClosed', 'uu', [1, 2])
  await eventually(() => app.output().includes('close'), 'the end')
  assert.equal(app.output(), 'action 1\nreply Yes, gladly\nclose\n')
})

test('after a restart of the service, a reply to another program is not taken for one to a mail', async t => {
  const { desktop, shown, signal, restart } = await startService(t, ['actions', 'inline-reply'])
  const app = desktop.start(process.execPath, [
    '--input-type=module-typescript',
    '-e',
    `import { notifications } from '${import.meta.dirname}/notifications.ts'
    const mail = notifications.create({ title: 'Mail', replyPlaceholder: 'Answer' })
    for (const name of ['click', 'reply', 'close']) mail.on(name, (...detail) => console.log(name, ...detail))
    mail.show()
    setInterval(() => {}, 1000)`,
  ])
  await eventually(() => shown.length === 1, `the notification\n${app.output()}`)
  // It listens for replies before it shows anything.
  await restart()
  // The restarted service could have given id 1 to another program's notification, so the old one
  // counts as closed and this text must not be printed.
  signal('NotificationReplied', 'us', [1, 'Only for you'])
  await eventually(() => app.output() !== '', 'the end')
  // Any first output ends the wait above, so a reply taken by mistake gets time to follow.
  await delay(300)
  assert.equal(app.output(), 'close\n')
})
