import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { after, test } from 'node:test'
import { mailProviderEnv } from '#test/app/mailProvider.ts'
import { type AppWindow, startApp } from '#test/app.ts'
import { openMail } from '#test/appWithMail.ts'
import { TAKES_KEYS, takesClicks } from '#test/composeWindows.ts'
import { eventually } from '#test/pages/hands.ts'
import { readWithPython } from '#test/sending.ts'
import { startCable } from '#test/servers/cable.ts'
import { createAuthority } from '#test/servers/certificates.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { startSmtpServer } from '#test/servers/smtp.ts'
import { testMail } from '#test/syncedAccount.ts'

const WORK = 'mara@example.test'
const HOME = 'mara.home@example.test'
const MASTER_PASSWORD = 'correct horse battery'

const users = { [WORK]: 'secret', [HOME]: 'secret' }
const authority = createAuthority()
const certificate = authority.issue({ names: ['imap.example.test', 'smtp.example.test'] })
const imap = await startDovecot({ certificate, users })
const smtp = await startSmtpServer({ certificate, users })
const cables = [await startCable(imap.tlsPort), await startCable(smtp.port)] as const
const app = await startApp({
  settings: {},
  env: mailProviderEnv(authority, { tlsPort: cables[0].port }, cables[1]),
})
after(async () => {
  await app.close()
  for (const cable of cables) cable.pullOut()
  await Promise.all([imap.stop(), smtp.stop()])
})

const seen = new Set<AppWindow>()

async function windowOf(part?: string): Promise<AppWindow> {
  const window = await app.window(part)
  seen.add(window)
  return window
}

const shows = (window: AppWindow, text: string, isShown = true) =>
  window.until(`document.body?.innerText.includes(${JSON.stringify(text)}) === ${isShown}`)

const closed = (part: string) =>
  eventually(() => !app.windows().some(({ url }) => url.includes(part)), `${part} closes`)

const onServer = async (user: string, folder: string) =>
  (await imap.doveadm('fetch', '-u', user, 'hdr.subject', 'mailbox', folder)).match(/(?<=subject: ).*/g) ?? []

async function setUp(main: AppWindow, address: string): Promise<void> {
  const setup = await windowOf('#/setup-mailaccount')
  await setup.fill('Your name', 'Mara')
  await setup.fill('Email address', address)
  await setup.fill('Password', 'secret')
  await setup.press('Enter')
  await shows(main, `${address} is set up`)
  await closed('#/setup-mailaccount')
}

async function read(main: AppWindow, subject: string, text: string): Promise<void> {
  await openMail(main, subject)
  await eventually(async () => (await main.frameTexts()).join().includes(text), `"${subject}" opens`)
}

async function reply(main: AppWindow, text: string, file?: string): Promise<void> {
  await main.press('Control+r')
  const compose = await windowOf('compose-mail')
  await compose.until(TAKES_KEYS)
  await compose.type(text)
  if (file) {
    await compose.evaluate(`{
      const dataTransfer = new DataTransfer()
      dataTransfer.items.add(new File(['912 mm'], '${file}'))
      document.querySelector('main').dispatchEvent(new DragEvent('drop', { dataTransfer, cancelable: true }))
    }`)
    await compose.sees('button', `Remove ${file}`)
  }
  await takesClicks()
  await compose.click('button', 'Send')
  await closed('compose-mail')
}

test('a day with two accounts', async () => {
  await imap.deliver(WORK, testMail({ subject: 'Stairs', body: 'How wide are the treads?' }))
  await imap.deliver(WORK, testMail({ subject: 'Invoice', body: 'For the oak handrail' }))
  await imap.deliver(HOME, testMail({ subject: 'Choir', body: 'Are you coming tonight?' }))

  // The first start.
  let main = await windowOf()
  for (let step = 1; step < 7; step++) await main.click('button', 'Continue')
  await main.click('button', 'Finish')
  await setUp(main, WORK)
  await main.evaluate('windowAPI.openMailAccountSetupWindow()')
  await setUp(main, HOME)

  // Reading and answering.
  await read(main, 'Stairs', 'How wide')
  await reply(main, 'See the file', 'treads.txt')
  await eventually(() => smtp.received.length === 1, 'the reply is sent')
  const { headers, parts } = readWithPython(smtp.received[0]!.raw)
  assert.deepEqual([smtp.received[0]!.from, headers.subject], [WORK, 'Re: Stairs'])
  assert.equal(parts.find(({ filename }) => filename === 'treads.txt')?.text, '912 mm')

  // Searching.
  await main.press('Control+f')
  await main.type('handrail')
  await main.press('Enter')
  await shows(main, 'Choir', false)
  await read(main, 'Invoice', 'oak')
  await main.click('button', 'Clear the search')
  await main.press('Escape')
  await shows(main, 'Choir')

  // On the train.
  for (const cable of cables) cable.pullOut()
  await main.evaluate(`channelAPI.invoke('network:check-now')`)
  await shows(main, 'Offline')
  await read(main, 'Invoice', 'oak')
  await main.press('Control+e')
  await shows(main, 'Invoice', false)
  await read(main, 'Choir', 'tonight')
  await reply(main, 'A little late')
  await imap.deliver(HOME, testMail({ subject: 'Parcel', body: 'It is at the door' }))

  // Back in reach.
  for (const cable of cables) await cable.plugIn()
  await shows(main, 'Parcel')
  await eventually(
    async () => (await onServer(WORK, 'Archive')).length + (await onServer(HOME, 'Sent')).length === 2,
    'what waited reaches the server',
  )

  // Locking, and the next morning.
  await main.evaluate(`securityAPI.setMasterPassword({ password: '${MASTER_PASSWORD}' })`)
  await main.evaluate(`windowAPI.openSettingsWindow('security')`)
  await (await windowOf('#/settings')).click('button', 'Lock')
  await shows(main, 'Parcel', false)
  assert.equal(await app.kill(), 0)
  app.start()
  main = await windowOf()
  await main.until(`document.querySelector('[type=submit]:enabled')`)
  await main.fill('Master password', MASTER_PASSWORD)
  await main.press('Enter')
  await read(main, 'Parcel', 'at the door')
  execFileSync('xdotool', ['key', 'ctrl+q'], { env: { ...process.env, ...app.env } })
  assert.equal(await app.ended(), 0)

  assert.deepEqual(
    smtp.received.map(({ from }) => from),
    [WORK, HOME],
  )
  assert.deepEqual(await Promise.all(['INBOX', 'Archive', 'Sent'].map(folder => onServer(WORK, folder))), [
    ['Stairs'],
    ['Invoice'],
    ['Re: Stairs'],
  ])
  assert.deepEqual(
    [...seen].flatMap(window => window.errors),
    [],
  )
  assert.deepEqual(app.log().match(/.*\[error\].*/g), null)
})
