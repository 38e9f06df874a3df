/*
 * Checks the desktop's power signals and idle time against private servers instead of the real
 * desktop. The first test plays the login manager and the screen saver: signals sent over two
 * message buses have to come out of `power` as named events, gathered in one list whose order is
 * compared at the end. The second presses a key on a virtual display and compares the idle time
 * before and after.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { sessionBus as connectTo, Message } from '@jellybrick/dbus-next'
import { eventually } from '#test/pages/hands.ts'
import { startVirtualDisplay } from '#test/servers/display.ts'
import { startSessionBus } from '#test/servers/sessionBus.ts'
import { sessionBus, systemBus } from './dbus.ts'
import { power } from './power.ts'
import type { PowerEvents } from './types.ts'

test('sleep, shutdown and the lock screen are told as they come', async t => {
  // The login manager speaks on the system's bus.
  const system = await startSessionBus()
  const session = await startSessionBus()
  process.env.DBUS_SYSTEM_BUS_ADDRESS = system.address
  t.after(async () => {
    await session.stop()
    await system.stop()
    delete process.env.DBUS_SYSTEM_BUS_ADDRESS
  })
  const manager = connectTo({ busAddress: system.address })
  t.after(() => manager.disconnect())
  await manager.requestName('org.freedesktop.login1', 0)
  // Any other call gets false, which leaves it to the library's own handling.
  manager.addMethodHandler(message => {
    if (message.member !== 'GetSession' || message.body[0] !== 'auto') return false
    manager.send(Message.newMethodReturn(message, 'o', ['/own']))
    return true
  })

  // The mocks still call the real `onSignal`; they only record it, so they must be in place before
  // the first `power.on`.
  const subscribing = [systemBus, sessionBus].map(bus => t.mock.method(bus, 'onSignal').mock)
  const events: string[] = []
  for (const name of [
    'suspend',
    'resume',
    'lock-screen',
    'unlock-screen',
    'shutdown',
  ] as (keyof PowerEvents)[]) {
    power.on(name, () => events.push(name))
  }
  await eventually(() => subscribing.every((mock, i) => mock.callCount() === [4, 5][i]), 'all subscriptions')
  // The count rises when a call begins, so its result is awaited too; a signal sent earlier could
  // be missed.
  await Promise.all(subscribing.flatMap(mock => mock.calls.map(({ result }) => result)))
  const sleep = { path: '/org/freedesktop/login1', interface: 'org.freedesktop.login1.Manager' }
  const lock = { interface: 'org.freedesktop.login1.Session', member: 'Lock' }
  await systemBus.emit({ ...sleep, member: 'PrepareForSleep', signature: 'b', body: [true] })
  await systemBus.emit({ ...sleep, member: 'PrepareForSleep', signature: 'b', body: [false] })
  // Another session's lock must add nothing: suspend, resume and the two locks at `/own` make
  // four.
  await systemBus.emit({ ...lock, path: '/somebody/else' })
  await systemBus.emit({ ...lock, path: '/own' })
  await systemBus.emit({ ...lock, path: '/own' })
  await eventually(() => events.length === 4, 'four events')
  const screen = {
    path: '/org/gnome/ScreenSaver',
    interface: 'org.gnome.ScreenSaver',
    member: 'ActiveChanged',
  }
  await sessionBus.emit({ ...screen, signature: 'b', body: [true] })
  await sessionBus.emit({ ...screen, signature: 'b', body: [false] })
  await eventually(() => events.length === 6, 'six events')
  await systemBus.emit({ ...sleep, member: 'PrepareForShutdown', signature: 'b', body: [true] })
  await eventually(() => events.length === 7, 'seven events')
  // Two come from the login manager, since a repeated lock is told again, and one from the screen
  // saver.
  const locks = ['lock-screen', 'lock-screen', 'lock-screen']
  assert.deepEqual(events, ['suspend', 'resume', ...locks, 'unlock-screen', 'shutdown'])
})

test('the idle time starts again with every input', async t => {
  const display = await startVirtualDisplay()
  t.after(() => display.stop())
  await delay(2_100)
  assert.ok((await power.getIdleSeconds())! >= 2)
  // Taken before the key press, so the time since then can't be shorter than the true idle time.
  const pressedAt = Date.now()
  execFileSync('xdotool', ['key', 'a'])
  const idleSeconds = (await power.getIdleSeconds())!
  assert.ok(idleSeconds * 1000 <= Date.now() - pressedAt, `idle for ${idleSeconds} s`)
})
