/*
 * Runs the calendar, task service and meeting features of one app against local servers, from the
 * settings page to the stored calendar entry. The tests share that app and build on each other in
 * order: the first sets up the calendar account, the second signs in to Asana for the rule in the
 * third, and the ticket test ends by opening the mail that the last one answers. The calendar
 * traffic passes through a relay that can be made to hang, which lets the last test kill the app
 * while its update is still waiting.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, connect, createServer } from 'node:net'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { ALICE, openMail as openMailIn, startAppWithMail } from '#test/appWithMail.ts'
import { invitationMail, invitationText, makeCalendar } from '#test/invitations.ts'
import { eventually } from '#test/pages/hands.ts'
import { findSecrets } from '#test/secrets.ts'
import { privateFolder } from '#test/servers/process.ts'
import { startRadicale } from '#test/servers/radicale.ts'
import { startWebService } from '#test/servers/webService.ts'
import { testMail } from '#test/syncedAccount.ts'

const radicale = await startRadicale({ alice: 'calendar-secret' })
const entry = await makeCalendar(radicale.url)
/** Before the calendar server; while it is stuck, it takes connections and answers nothing. */
let isStuck = false
/**
 * The flag is read once for each connection: one taken while stuck stays unanswered even after the
 * flag is cleared, so the app has to connect again. Errors on both sockets are swallowed, because
 * an unhandled one, as when the app is killed, would end the test process.
 */
const line = createServer(socket => {
  socket.on('error', () => {})
  if (!isStuck)
    socket.pipe(connect(Number(new URL(radicale.url).port), '127.0.0.1').on('error', () => {})).pipe(socket)
})
// Port 0 lets the system choose a free one, which the settings test reads back from the address.
await once(line.listen(0, '127.0.0.1').unref(), 'listening')

/**
 * Ids in one answer return in the path of a later request: workspace `w` leads to its projects,
 * task `t` to its attachments.
 */
const service = await startWebService({
  'POST /-/oauth_token': () => ({ access_token: 'asana-secret-token' }),
  'POST /common/oauth2/v2.0/token': () => ({ access_token: 'teams', refresh_token: 'r', expires_in: 3600 }),
  'GET /v1.0/me': () => ({ id: 'alice', displayName: 'Alice' }),
  'POST /v1.0/me/onlineMeetings': () => ({ joinUrl: 'https://meet.example/1' }),
  'GET /api/1.0/users/me': () => ({ data: { name: 'Alice A.' } }),
  'GET /api/1.0/workspaces': () => ({ data: [{ gid: 'w', name: 'Company' }] }),
  'GET /api/1.0/workspaces/w/projects': () => ({ data: [{ gid: 'p', name: 'Launch' }] }),
  'POST /api/1.0/tasks': () => ({ data: { gid: 't' } }),
  'POST /api/1.0/tasks/t/attachments': () => 200,
})

/** Stands in for the user's own browser. */
const folder = privateFolder()
const opened = join(folder, 'opened')
// The address is written under another name and then moved, so that whoever waits for the file
// never reads it half written.
writeFileSync(
  join(folder, 'xdg-open'),
  `#!/bin/sh\necho "$1" > ${opened}.new && mv ${opened}.new ${opened}\n`,
  { mode: 0o755 },
)

/**
 * The request is not awaited at first, since it needs the redirect that is made here in the
 * browser's place. The state goes back as it came.
 */
async function signIn(request: string): Promise<void> {
  const answer = main.evaluate(request)
  await eventually(() => existsSync(opened), 'the browser')
  const query = new URL(readFileSync(opened, 'utf8')).searchParams
  // Otherwise the next sign-in would find this address at once and not wait for its own.
  rmSync(opened)
  await fetch(`${query.get('redirect_uri')}?code=c&state=${query.get('state')}`)
  assert.partialDeepStrictEqual(await answer, { ok: true })
}

/**
 * The folder comes first in PATH, so its `xdg-open` is found before the system's. TZ fixes the
 * zone of the times that the last test expects.
 */
const { app, main, imap, smtp, shows, openMail, close } = await startAppWithMail({
  // A built app takes no stand-in for the sign-in servers.
  built: false,
  env: {
    PATH: `${folder}:${process.env.PATH}`,
    ZV_SIGN_IN_SERVER: service.url,
    MICROSOFT_OAUTH_CLIENT_ID: 'id',
    TZ: 'America/New_York',
    ASANA_CLIENT_ID: 'id',
    ASANA_CLIENT_SECRET: 'secret',
  },
  settings: { appSettings: { hasCompletedFirstRun: true }, integrationServers: { asana: service.url } },
  mails: [invitationMail('Come along', invitationText({ uid: 'weekly', attendee: ALICE }))],
})
after(() => Promise.all([close(), radicale.stop(), service.stop()]))

test('a calendar is set up in the settings', async () => {
  await main.evaluate(`windowAPI.openSettingsWindow('integrations')`)
  const settings = await app.window('#/settings')
  await settings.sees('button', 'Connect Asana')
  await settings.misses('button', 'Connect Trello')
  await settings.click('switch', 'Use calendars')
  await settings.click('button', 'Add calendar account…')
  await settings.fill('Name', 'Office')
  // The account points at the relay and not at radicale itself; otherwise the last test could not
  // hold up its traffic.
  await settings.fill('Server address', `http://127.0.0.1:${(line.address() as AddressInfo).port}`)
  await settings.fill('User name', 'alice')
  await settings.fill('Password', 'mistyped')
  await settings.click('button', 'Save')
  // The refused dialog stays open with its entries, so only the password is filled in again.
  await settings.until(
    `document.querySelector('dialog')?.innerText.includes('The server refused the sign-in')`,
  )
  await settings.fill('Password', 'calendar-secret')
  await settings.click('button', 'Test')
  await settings.until(`document.body.innerText.includes('The connection works')`)
  await settings.click('button', 'Save')
  await settings.until(`document.body.innerText.includes('alice · Work')`)
  await settings.close()
})

test('a mail is sent to a task service, with its text and as a PDF', async () => {
  await signIn('integrationsAPI.asanaAuthorize()')
  await main.evaluate(`integrationsAPI.asanaWorkspaces().then(() =>
    integrationsAPI.save('asana', true, { defaultWorkspaceId: 'w', includeBody: true, attachPdf: true }))`)

  await openMail('Come along')
  await main.click('button', 'More')
  await main.click('menuitem', 'Send to a task service…')
  // The text arrives after the dialog does; sending sooner could leave it out.
  await main.until(`document.querySelector('dialog textarea')?.value.includes('Please come.')`)
  await main.click('button', 'Send')
  await shows('Sent to Asana')
  // This is the first task of the run; the rule's task is looked up at index 1 below.
  const { data } = JSON.parse(service.to('POST /api/1.0/tasks')[0]!.body)
  assert.equal(data.name, 'Come along')
  assert.match(data.notes, /Bob <bob@example.org>.*Please come\./s)
  // The `s` flag lets the dot cross line breaks, and `%PDF` is how a PDF file begins.
  assert.match(service.to('POST /api/1.0/tasks/t/attachments')[0]!.body, /filename="come-along.pdf".*%PDF/s)
})

test('a rule sends an arriving mail there', async () => {
  const rule = {
    name: 'To do',
    enabled: true,
    conditions: [{ field: 'subject', operator: 'contains', value: 'Chore' }],
    actions: [{ id: 'a', type: 'send_to_asana', value: 'p' }],
  }
  // Relies on the Asana sign-in of the test before. The action's value `p` must come back as the
  // project of the task.
  await main.evaluate(`channelAPI.invoke('automation-rules:create', ${JSON.stringify(rule)})`)
  await imap.deliver(ALICE, testMail({ subject: 'Chore', body: 'Water the plants' }))
  await eventually(() => service.to('POST /api/1.0/tasks')[1], 'the task')
  assert.match(service.to('POST /api/1.0/tasks')[1]!.body, /"Chore".*Water the plants.*"projects":\["p"\]/)
})

test('a meeting is created for the mail that is being written', async () => {
  await signIn(`channelAPI.invoke('conferencing:connect', { provider: 'teams' })`)
  await main.evaluate(`windowAPI.openComposeMailWindow({ type: 'new' })`)
  const compose = await app.window('#/compose')
  await compose.click('button', 'Add online meeting')
  await compose.fill('Title', 'Kick-off')
  await compose.click('button', 'Create meeting')
  // The link may stand in the page or in a frame, so the texts of both are joined, and read anew
  // at each try.
  const pages = async () => [await compose.text(), ...(await compose.frameTexts())].join()
  await eventually(async () => /Kick-off.*https:\/\/meet.example\/1/s.test(await pages()), 'the link')
})

test('a ticket, to which nobody invites, asks for no answer', async () => {
  // The organizer and attendee lines are cut out with their line breaks, as a leftover blank line
  // would not be valid in the calendar text.
  const ticket = invitationText({ uid: 'ticket', attendee: ALICE, summary: 'Train', method: 'PUBLISH' })
  await imap.deliver(
    ALICE,
    invitationMail('Your ticket', ticket.replace(/^(ORGANIZER|ATTENDEE).*\r\n/gm, '')),
  )
  await openMail('Your ticket')
  await main.until(`document.querySelector('.invitation .actions')?.innerText.startsWith('Add to calendar')`)
  // The next test starts from this mail without opening it.
  await openMail('Come along')
})

test('an invitation shows the local time, and its answer reaches the calendar although the app is killed', async () => {
  await main.until(`/Aug 14, 2026.*10:00.*11:00/.test(document.querySelector('.invitation')?.innerText)`)
  await shows('Every week · Friday · 6 times')
  // Set before the answer is given, so that the mail goes out while the calendar update cannot get
  // through.
  isStuck = true
  await main.click('button', 'Accept')
  await shows(`You answered as ${ALICE}. Your calendar is updated as soon as`)
  assert.equal(smtp.received.length, 1)

  // SIGKILL leaves the app no time to save anything, so the waiting update must be on disk
  // already.
  await app.kill('SIGKILL')
  // The entry is read from radicale directly, which works while the relay is stuck.
  assert.equal(await entry('weekly'), '')
  // Cleared before the start, so that the new connections are passed on.
  isStuck = false
  await app.start()
  await eventually(async () => (await entry('weekly')).includes('PARTSTAT=ACCEPTED'), 'the entry')
  const window = await app.window()
  await shows('Come along')
  // Moved on the server behind the app's back: the answer must still be found when the mail is
  // opened in another folder.
  await imap.doveadm('move', '-u', ALICE, 'Archive', 'mailbox', 'INBOX', 'subject', 'Come along')
  await shows('Come along', false)
  await window.click('treeitem', 'Archive')
  await openMailIn(window, 'Come along')
  await shows(`You answered as ${ALICE}`)
  // The app is ended before its profile is searched, so that no file changes meanwhile.
  await app.kill()
  const secrets = { password: Buffer.from('calendar-secret'), token: Buffer.from('asana-secret-token') }
  assert.deepEqual(findSecrets(app.profile, secrets), [])
})
