import { execFileSync } from 'node:child_process'
import { mailProviderEnv } from './app/mailProvider.ts'
import { type AppOptions, startApp } from './app.ts'
import { createAuthority } from './servers/certificates.ts'
import { startDovecot } from './servers/dovecot.ts'
import { startSmtpServer } from './servers/smtp.ts'

export const ALICE = 'alice@example.test'

const ARRIVAL_MS = 40_000

export interface AppWithMailOptions extends AppOptions {
  /** What lies in Alice's inbox before the app first looks. */
  mails?: (string | Uint8Array)[]
  /** In place of Alice's, for a second person. */
  address?: string
  /** Of her mailbox, such as "10G". */
  quota?: string
}

/** The built app with Alice's account set up as a user would, on an IMAP and an SMTP server of its own. */
export async function startAppWithMail({
  mails = [],
  quota,
  address = ALICE,
  ...options
}: AppWithMailOptions = {}) {
  const authority = createAuthority()
  const certificate = authority.issue({ names: ['imap.example.test', 'smtp.example.test'] })
  const users = { [address]: 'secret' }
  const [imap, smtp] = await Promise.all([
    startDovecot({ users, certificate, quota }),
    startSmtpServer({ users, certificate }),
  ])
  const env = { ...mailProviderEnv(authority, imap, smtp), ...options.env }
  const app = await startApp({ built: true, ...options, env })
  for (const mail of mails) await imap.deliver(address, mail)

  const setup = await app.window('#/setup-mailaccount')
  await setup.fill('Your name', 'Alice')
  await setup.fill('Email address', address)
  await setup.fill('Password', 'secret')
  await setup.click('button', 'Continue')

  /** Waits until the main window shows the text, or no longer does. */
  async function shows(text: string, isShown = true): Promise<void> {
    const main = await app.window()
    await main.until(`document.body?.innerText.includes(${JSON.stringify(text)}) === ${isShown}`, ARRIVAL_MS)
  }
  await shows(`${address} is set up`)

  return {
    app,
    imap,
    smtp,
    main: await app.window(),
    shows,
    /** Real keys and mouse buttons on the app's display, such as `xdotool('key', 'ctrl+n')`. */
    xdotool: (...args: string[]) =>
      execFileSync('xdotool', args, { env: { ...process.env, ...app.env }, encoding: 'utf8' }),
    close: () => Promise.all([app.close(), imap.stop(), smtp.stop()]),
  }
}
