import { setTimeout as delay } from 'node:timers/promises'
import { hasSessionBus, sessionBus, Typed } from './dbus.ts'

/** What keeps secrets on a Linux desktop. GNOME's keyring and KDE's wallet both offer it. */
const SERVICE = 'org.freedesktop.secrets'
const SERVICE_PATH = '/org/freedesktop/secrets'
/** The bus starts KDE's only under its own name. */
const WALLETS = ['org.kde.kwalletd6', 'org.kde.kwalletd5']
const ALREADY_RUNS = 2
const SERVES_WITHIN_MS = 2_000
const CHECK_MS = 50
const NOTHING = '/'

/** For a desktop on which nothing has needed the wallet since the login. True when it runs only now. */
export async function startWallet(): Promise<boolean> {
  if (!hasSessionBus() || (await isServed())) return false
  for (const wallet of WALLETS) {
    const reply = await askBus('StartServiceByName', 'su', [wallet, 0]).catch(() => null)
    if (!reply) continue
    // Older versions serve no other programs, however long the wait.
    if (reply[0] === ALREADY_RUNS) return false
    for (let waited = 0; waited < SERVES_WITHIN_MS && !(await isServed()); waited += CHECK_MS)
      await delay(CHECK_MS)
    return true
  }
  return false
}

/**
 * After a login without a password there may be no keyring yet. The service then makes the first one, in a dialog of its
 * own. Returns once the user has answered that; false when there was nothing to ask.
 */
export async function createFirstKeyring(): Promise<boolean> {
  if (!hasSessionBus() || !(await isServed())) return false
  const [existing] = await askService('ReadAlias', 's', ['default'])
  if (existing !== NOTHING) return false
  const properties = { 'org.freedesktop.Secret.Collection.Label': new Typed('s', 'Default keyring') }
  const [, dialog] = await askService('CreateCollection', 'a{sv}s', [properties, 'default'])
  if (dialog !== NOTHING) await showDialog(dialog as string)
  return true
}

async function showDialog(dialog: string): Promise<void> {
  const answered = Promise.withResolvers<void>()
  const prompt = { interface: 'org.freedesktop.Secret.Prompt', path: dialog }
  const stops = [
    await sessionBus.onSignal({ interface: prompt.interface, member: 'Completed' }, (_, path) => {
      if (path === dialog) answered.resolve()
    }),
    await sessionBus.onServiceLost(SERVICE, answered.resolve),
  ]
  try {
    const noWindow = ''
    await sessionBus.call({
      ...prompt,
      destination: SERVICE,
      member: 'Prompt',
      signature: 's',
      body: [noWindow],
    })
    await answered.promise
  } finally {
    for (const stop of stops) stop()
  }
}

async function isServed(): Promise<boolean> {
  return (await askBus('NameHasOwner', 's', [SERVICE]))[0] === true
}

function askBus(member: string, signature: string, body: unknown[]): Promise<unknown[]> {
  const bus = 'org.freedesktop.DBus'
  return sessionBus.call({ destination: bus, path: '/', interface: bus, member, signature, body })
}

function askService(member: string, signature: string, body: unknown[]): Promise<unknown[]> {
  const service = 'org.freedesktop.Secret.Service'
  return sessionBus.call({
    destination: SERVICE,
    path: SERVICE_PATH,
    interface: service,
    member,
    signature,
    body,
  })
}
