import { execFileSync } from 'node:child_process'
import { mailProviderEnv } from './app/mailProvider.ts'
import { type AppOptions, type AppWindow, startApp, type TestApp } from './app.ts'
import { createAuthority } from './servers/certificates.ts'
import { startDovecot } from './servers/dovecot.ts'
import { startSmtpServer } from './servers/smtp.ts'

export const ALICE = 'alice@example.test'

interface AppWithServersOptions extends AppOptions {
  /** With their passwords. */
  users?: Record<string, string>
  /** Where the SMTP server wants other passwords. */
  smtpUsers?: Record<string, string>
  /** Of each mailbox, such as "10G". */
  quota?: string
}

export interface AppWithMailOptions extends Omit<AppWithServersOptions, 'users' | 'smtpUsers'> {
  /** What lies in Alice's inbox before the app first looks. */
  mails?: (string | Uint8Array)[]
  /** In place of Alice's, for a second person. */
  address?: string
}

/**
 * Opens a mail of the list, as soon as it is there, and returns once it has taken the place of the one before. Its row
 * is found and clicked in one step, since arriving mail moves the rows.
 */
export async function openMail(window: AppWindow, subject: string): Promise<void> {
  const wanted = JSON.stringify(subject)
  await window.until(`(row => {
    row?.closest('.mail-list').focus()
    row?.click()
    return row
  })([...document.querySelectorAll('.mail-list .row')].find(row => row.innerText.includes(${wanted})))`)
  await window.until(`document.querySelector('.conversation-view .subject')?.innerText.includes(${wanted})`)
}

/** The built app without an account, and an IMAP and an SMTP server that it takes for those of any provider. */
export async function startAppWithServers({
  users = { [ALICE]: 'secret' },
  smtpUsers = users,
  quota,
  ...options
}: AppWithServersOptions = {}) {
  const authority = createAuthority()
  const certificate = authority.issue({ names: ['imap.example.test', 'smtp.example.test'] })
  const [imap, smtp] = await Promise.all([
    startDovecot({ users, certificate, quota }),
    startSmtpServer({ users: smtpUsers, certificate }),
  ])
  const env = { ...mailProviderEnv(authority, imap, smtp), ...options.env }
  const app = await startApp({ ...options, env })
  return { app, imap, smtp, close: () => Promise.all([app.close(), imap.stop(), smtp.stop()]) }
}

/** Fills in the window that the app opens when it has no account. */
export async function setUpAccount(app: TestApp, address = ALICE, password = 'secret'): Promise<void> {
  const setup = await app.window('#/setup-mailaccount')
  await setup.fill('Your name', 'Alice')
  await setup.fill('Email address', address)
  await setup.fill('Password', password)
  await setup.click('button', 'Continue')
}

/** The built app with Alice's account set up as a user would, on an IMAP and an SMTP server of its own. */
export async function startAppWithMail({ mails = [], address = ALICE, ...options }: AppWithMailOptions = {}) {
  const started = await startAppWithServers({ ...options, users: { [address]: 'secret' } })
  const { app, imap } = started
  for (const mail of mails) await imap.deliver(address, mail)
  await setUpAccount(app, address)

  /** Waits until the main window shows the text, or no longer does. */
  async function shows(text: string, isShown = true): Promise<void> {
    const main = await app.window()
    await main.until(`document.body?.innerText.includes(${JSON.stringify(text)}) === ${isShown}`)
  }
  await shows(`${address} is set up`)
  const main = await app.window()

  return {
    ...started,
    main,
    shows,
    openMail: (subject: string) => openMail(main, subject),
    /** Real keys and mouse buttons on the app's display, such as `xdotool('key', 'ctrl+n')`. */
    xdotool: (...args: string[]) =>
      execFileSync('xdotool', args, { env: { ...process.env, ...app.env }, encoding: 'utf8' }),
  }
}
