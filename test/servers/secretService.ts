import { setTimeout as delay } from 'node:timers/promises'
import { Message, sessionBus } from '@jellybrick/dbus-next'
import { type SessionBus, startSessionBus } from './sessionBus.ts'

/**
 * A session bus of its own with a real, unlocked and empty secret service.
 * While it runs, secure storage of this process is real and private to the test.
 */
export async function startSecretService(): Promise<SessionBus> {
  const bus = await startSessionBus()
  const args = ['--foreground', '--components=secrets', '--unlock']
  const daemon = bus.start('gnome-keyring-daemon', args, { input: 'password of the login keyring' })
  const deadline = Date.now() + 10_000
  while (!(await isUnlocked(bus.address))) {
    if (Date.now() > deadline) {
      const output = daemon.output()
      await bus.stop()
      throw new Error(`The secret service does not answer:\n${output}`)
    }
    await delay(10)
  }
  return bus
}

/** Whether secrets stored without a choice of their own have a place. */
async function isUnlocked(busAddress: string): Promise<boolean> {
  const connection = sessionBus({ busAddress })
  try {
    const answer = await connection.call(
      new Message({
        destination: 'org.freedesktop.secrets',
        path: '/org/freedesktop/secrets',
        interface: 'org.freedesktop.Secret.Service',
        member: 'ReadAlias',
        signature: 's',
        body: ['default'],
      }),
    )
    return answer?.body[0] !== '/'
  } catch {
    return false
  } finally {
    connection.disconnect()
  }
}
