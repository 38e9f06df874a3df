import { setTimeout as delay } from 'node:timers/promises'
import { Entry } from '@napi-rs/keyring'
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
  while (!isReady()) {
    if (Date.now() > deadline) {
      const output = daemon.output()
      await bus.stop()
      throw new Error(`The secret service does not answer:\n${output}`)
    }
    await delay(10)
  }
  return bus
}

function isReady(): boolean {
  try {
    const probe = new Entry('test', 'ready', { linux: { store: 'secret-service' } })
    probe.setPassword('yes')
    return probe.deleteCredential()
  } catch {
    return false
  }
}
