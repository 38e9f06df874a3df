import { execFileSync } from 'node:child_process'
import { mailProviderEnv } from './app/mailProvider.ts'
import { type AppOptions, type AppWindow, startApp } from './app.ts'
import { createAuthority } from './servers/certificates.ts'
import { startDovecot } from './servers/dovecot.ts'
import { startSmtpServer } from './servers/smtp.ts'

export const ALICE = 'alice@example.test'

export interface AppWithMailOptions extends AppOptions {
  /** What lies in Alice's inbox before the app first looks. */
  mails?: (string | Uint8Array)[]
  /** In place of Alice's, for a second person. */
  address?: string
  /** The quota of her mailbox, such as "10G". */
  quota?: string
}

/**
 * Chooses a mail in the list, as soon as it is there. Its row is found and clicked in one step,
 * since arriving mail moves the rows.
 */
export function openMail(window: AppWindow, subject: string): Promise<void> {
  return window.until(`(row => {
    row?.closest('.mail-list').focus()
    row?.click()
    return row
  })([...document.querySelectorAll('.mail-list .row')].find(row =>
    row.innerText.includes(${JSON.stringify(subject)})))`)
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
  const app = await startApp({ ...options, env })
  for (const mail of mails) await imap.deliver(address, mail)

  const setup = await app.window('#/setup-mailaccount')
  await setup.fill('Your name', 'Alice')
  await setup.fill('Email address', address)
  await setup.fill('Password', 'secret')
  await setup.click('button', 'Continue')

  /** Waits until the main window shows the text, or no longer does. */
  async function shows(text: string, isShown = true): Promise<void> {
    const main = await app.window()
    await main.until(`document.body?.innerText.includes(${JSON.stringify(text)}) === ${isShown}`)
  }
  await shows(`${address} is set up`)
  const main = await app.window()

  return {
    app,
    imap,
    smtp,
    main,
    shows,
    openMail: (subject: string) => openMail(main, subject),
    /** Real keys and mouse buttons on the app's display, such as `xdotool('key', 'ctrl+n')`. */
    xdotool: (...args: string[]) =>
      execFileSync('xdotool', args, { env: { ...process.env, ...app.env }, encoding: 'utf8' }),
    close: () => Promise.all([app.close(), imap.stop(), smtp.stop()]),
  }
}
