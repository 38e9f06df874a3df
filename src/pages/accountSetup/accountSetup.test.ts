import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import type { AccountSetup, ConnectionTestResult, SubmittedCredentials } from '#main/accounts/channels.ts'
import { type Answers, openPages } from '#test/pages/openPages.ts'
import { accountRecord, calmAnswers } from '#test/pages/standIns.ts'

const pages = await openPages()
after(() => pages.close())

const refused = (failure: object): ConnectionTestResult => ({ ok: false, error: 'No', ...failure })
/** Only these servers take a connection, such as "mail.studio.example:993". */
const reaching =
  (...answering: string[]): Answers['autodiscover:reach'] =>
  servers =>
    servers.map(({ host, port }) =>
      answering.includes(`${host}:${port}`) ? { ok: true } : refused({ reason: 'host-not-found' }),
    )

const answers: Answers = {
  ...calmAnswers([]),
  'autodiscover:discover': () => ({ ok: false, error: 'Nothing found' }),
  'autodiscover:mail-exchangers': () => [],
  'autodiscover:reach': servers => servers.map(() => ({ ok: true })),
  'test-imap-connection-verbose': () => ({ ok: true }),
  'test-smtp-connection': () => ({ ok: true }),
  'mail-account:save-from-setup': () => ({ status: 'created', accountId: 1, otherServers: [] }),
  'show-toast-in-main': () => true,
}

const withoutRegistrations: Answers = {
  'app:get-build-offers': () => ({ google: false, microsoft: false, zoom: false, updates: false }),
}

async function openSetup(more: Answers, address = 'mara@studio.example') {
  const page = await pages.open({ route: 'setup-mailaccount', answers: { ...answers, ...more } })
  await page.fill('Email address', address)
  const sent = <T>(channel: string) =>
    page.calls.filter(([name]) => name === channel).map(([, argument]) => argument as T)
  return {
    ...page,
    sent,
    async finishes() {
      for (const end = Date.now() + 10_000; sent('show-toast-in-main').length === 0; await delay(20)) {
        assert.ok(Date.now() < end, `The setup does not end:\n${await page.text()}`)
      }
    },
    shows: (text: string) => page.until(`document.body.innerText.includes(${JSON.stringify(text)})`),
  }
}

test('address and password are enough, also where the usual names and ports do not exist', async () => {
  const page = await openSetup({
    'autodiscover:reach': reaching('mail.studio.example:993', 'mail.studio.example:465'),
  })
  await page.fill('Password', 'secret')
  await page.press('Enter')
  await page.finishes()
  const { account, credentials } = page.sent<AccountSetup>('mail-account:save-from-setup')[0]!
  assert.deepEqual(account, {
    name: '',
    email_address: 'mara@studio.example',
    internal_name: null,
    hide_from_compose: false,
  })
  const { incoming_server, incoming_password, outgoing_server, outgoing_port } = credentials
  assert.deepEqual(
    [incoming_server, incoming_password, outgoing_server, outgoing_port],
    ['mail.studio.example', 'secret', 'mail.studio.example', 465],
  )
  assert.equal(page.sent('test-imap-connection-verbose').length, 1)
  // A local bridge is asked for its certificate there, also for the outgoing server.
  const [tested] = page.sent<SubmittedCredentials>('test-smtp-connection')
  assert.equal(tested!.incoming_server, 'mail.studio.example')
  await page.close()
})

test('a server that offers STARTTLS alone is found', async () => {
  const page = await openSetup({
    'autodiscover:reach': reaching('mail.studio.example:143', 'mail.studio.example:587'),
  })
  await page.fill('Password', 'secret')
  await page.press('Enter')
  await page.finishes()
  const { credentials } = page.sent<AccountSetup>('mail-account:save-from-setup')[0]!
  assert.partialDeepStrictEqual(credentials, {
    incoming_server: 'mail.studio.example',
    incoming_port: 143,
    incoming_starttls: true,
  })
  await page.close()
})

test('a hoster that has certificates for its own names alone is reached under the one that they name, if the user knows it', async () => {
  const certified = 'server12.host.example'
  const certificateNames = ['*.host.example', certified]
  const page = await openSetup({
    // The port that is proposed for sending is closed.
    'autodiscover:reach': reaching('imap.studio.example:993', `${certified}:993`, `${certified}:465`),
    'test-imap-connection-verbose': ({ incoming_server }) =>
      incoming_server === certified
        ? { ok: true }
        : refused({ code: 'certificate-hostname', certificateNames }),
  })
  await page.fill('Password', 'secret')
  await page.press('Enter')
  await page.click('button', 'Change server name')
  await page.click('button', 'Continue')
  // In a stranger's network anybody may have answered.
  await page.sees('dialog', `Send your password to ${certified}?`)
  await page.press('Enter')
  await page.shows(`Without your password, ${certified} can’t be tried.`)
  assert.equal(page.sent('test-imap-connection-verbose').length, 1)
  await page.click('button', 'Continue')
  await page.click('button', 'Send')
  await page.finishes()
  const { credentials } = page.sent<AccountSetup>('mail-account:save-from-setup')[0]!
  assert.partialDeepStrictEqual(credentials, {
    incoming_server: certified,
    outgoing_server: certified,
    outgoing_port: 465,
  })
  await page.close()
})

test('what went wrong stands beside the field, and what was typed stays', async () => {
  const page = await openSetup({})
  const cases: [failure: object, shown: string][] = [
    [{ reason: 'auth-failed' }, 'The server refused this password'],
    [{ reason: 'host-not-found' }, 'No mail server answers for studio.example'],
    [{ reason: 'security-mismatch' }, 'the network may want you to sign in first'],
    [{ error: 'Too many connections' }, 'imap.studio.example answered: Too many connections'],
  ]
  await page.fill('Password', 'secret')
  await page.sees('radio', 'Microsoft')
  for (const [failure, shown] of cases) {
    page.answers['test-imap-connection-verbose'] = () => refused(failure)
    await page.click('button', 'Continue')
    await page.shows(shown)
    assert.equal(await page.evaluate('document.querySelector("[type=password]").value'), 'secret')
    assert.deepEqual(await page.accessibilityFaults(), [])
  }
  assert.equal(page.sent('mail-account:save-from-setup').length, 0)
  await page.close()
})

test('for a user name of its own the form names the servers that were found', async () => {
  const page = await openSetup({
    'autodiscover:reach': reaching('mail.studio.example:993', 'mail.studio.example:465'),
    'test-imap-connection-verbose': ({ incoming_username }) =>
      incoming_username === 'mara' ? { ok: true } : refused({ reason: 'auth-failed' }),
  })
  await page.fill('Password', 'secret')
  await page.press('Enter')
  await page.shows('user name')
  await page.click('button', 'Enter servers by hand')
  await page.fill('User name', 'mara')
  await page.press('Enter')
  await page.finishes()
  const { credentials } = page.sent<AccountSetup>('mail-account:save-from-setup')[0]!
  assert.partialDeepStrictEqual(credentials, {
    incoming_server: 'mail.studio.example',
    outgoing_server: 'mail.studio.example',
  })
  await page.close()
})

test('a mailbox that may not send can be added all the same, and only one server hears its password', async () => {
  const error = 'Invalid login: 535 5.7.139 SmtpClientAuthentication is disabled'
  const page = await openSetup({
    'test-smtp-connection': () => refused({ reason: 'auth-failed', error }),
  })
  await page.fill('Password', 'secret')
  await page.press('Enter')
  await page.sees('dialog', 'Continue without sending?')
  await page.shows('sending through smtp.studio.example does not: Invalid login: 535 5.7.139')
  await page.click('button', 'Continue without sending')
  await page.finishes()
  assert.equal(page.sent('test-smtp-connection').length, 1)
  const { credentials } = page.sent<AccountSetup>('mail-account:save-from-setup')[0]!
  assert.deepEqual(
    [credentials.incoming_server, credentials.outgoing_server],
    ['imap.studio.example', 'smtp.studio.example'],
  )
  await page.close()
})

test('a foreign server gets the password only when the user agrees', async () => {
  const server = (host: string, port: number) => ({ host, port, secure: true, starttls: false })
  const page = await openSetup({
    'autodiscover:mail-exchangers': () => ['in.host.example'],
    'autodiscover:reach': reaching('in.host.example:993', 'mail.other.example:993', 'mail.other.example:465'),
    'autodiscover:discover': ({ approvedHosts, declinedHosts }) => {
      if (declinedHosts?.length) return { ok: false, error: 'Nothing found' }
      return approvedHosts?.includes('mail.other.example')
        ? {
            ok: true,
            source: 'pox',
            incoming: server('mail.other.example', 993),
            outgoing: server('mail.other.example', 465),
          }
        : { ok: false, needsConsent: { host: 'mail.other.example', reason: 'credentials' } }
    },
  })
  await page.fill('Password', 'secret')
  const refuseFirst = async () => {
    await page.press('Enter')
    await page.sees('dialog', 'Send your password to in.host.example?')
    await page.press('Enter')
    await page.sees('dialog', 'Send your password to mail.other.example?')
  }
  await refuseFirst()
  await page.press('Enter')
  await page.shows('Without your password, mail.other.example can’t be tried.')
  await refuseFirst()
  await page.click('button', 'Send')
  await page.finishes()
  const tested = page.sent<SubmittedCredentials>('test-imap-connection-verbose')
  assert.deepEqual(
    tested.map(({ incoming_server }) => incoming_server),
    ['mail.other.example'],
  )
  await page.close()
})

test('what a provider wants is said at once, also for a domain whose mail it takes', async () => {
  const cases: [address: string, exchanger: string, shown: string, canContinue: boolean][] = [
    ['mara@gmail.com', '', 'myaccount.google.com/apppasswords', true],
    ['mara@studio.example', 'aspmx.l.google.com', 'myaccount.google.com/apppasswords', true],
    ['mara@studio.example', 'mx01.mail.icloud.com', 'your main address at iCloud', true],
    ['mara@web.de', '', 'allowed IMAP', true],
    ['mara@yahoo.co.jp', '', 'Yahoo! JAPAN lets', true],
    ['mara@hotmail.fr', '', 'which this version of Pendravell lacks', false],
    ['mara@studio.example', 'a.mail.protection.outlook.com', 'which this version of Pendravell lacks', false],
  ]
  for (const [address, exchanger, shown, canContinue] of cases) {
    const more: Answers = {
      'autodiscover:mail-exchangers': () => [exchanger],
      ...withoutRegistrations,
    }
    const page = await openSetup(more, address)
    await page.press('Tab')
    await page.shows(shown)
    await page.misses('radio', 'Google')
    assert.equal(await page.evaluate('document.querySelector("[type=submit]").disabled'), !canContinue)
    assert.equal(
      await page.evaluate('document.querySelectorAll("[type=password]").length'),
      Number(canContinue),
    )
    assert.deepEqual(await page.accessibilityFaults(), [])
    await page.close()
  }
})

test('a password that is being typed while its field goes ends in no other, and presses nothing', async () => {
  const found = Promise.withResolvers<string[]>()
  const page = await openSetup({
    'autodiscover:mail-exchangers': () => found.promise,
    'oauth:microsoft:start': () => ({ ok: false, error: 'No' }),
  })
  const type = async (letters: string[]) => {
    for (const letter of letters) await page.press(letter)
  }
  const focused = () => page.evaluate('document.activeElement.type')
  await page.press('Tab')
  await type(['a', 'b'])
  found.resolve(['a.mail.protection.outlook.com'])
  await page.sees('button', 'Sign in at Microsoft')
  await type(['c', 'Space', 'd', 'Enter'])
  const fields = '[...document.querySelectorAll("input")].map(field => field.value)'
  assert.deepEqual(await page.evaluate(fields), ['', 'mara@studio.example'])
  assert.deepEqual([await focused(), page.sent('oauth:microsoft:start')], ['submit', []])
  await page.press('Enter')
  await page.shows('No')
  assert.equal(page.sent('oauth:microsoft:start').length, 1)

  await page.evaluate(`(field => { field.focus(); field.remove() })(document.querySelector('[type=email]'))`)
  assert.equal(await focused(), 'button')
  await page.close()
})

test('a sign-in that comes where the password field was is not chosen by the second click there, but later', async () => {
  for (const [msAgo, way, password] of [
    // However long the way to the second click takes here.
    [-60_000, 'password', 'secret'],
    [1_000, 'microsoft', undefined],
  ] as const) {
    const page = await openSetup({})
    await page.evaluate(`(now => { performance.now = () => now - ${msAgo} })(performance.now())`)
    await page.click('textbox', 'Password')
    await page.click('radio', 'Microsoft')
    await page.type('secret')
    const value = (field: string) => page.evaluate(`document.querySelector('${field}')?.value`)
    assert.deepEqual([await value(':checked'), await value('[type=password]')], [way, password])
    await page.close()
  }
})

test('a pasted app password goes without its blanks', async () => {
  const page = await openSetup(withoutRegistrations, 'mara@gmail.com')
  await page.fill('Password', 'abcd efgh ijkl mnop')
  await page.press('Enter')
  await page.finishes()
  const { credentials } = page.sent<AccountSetup>('mail-account:save-from-setup')[0]!
  assert.equal(credentials.incoming_password, 'abcdefghijklmnop')
  assert.equal(credentials.outgoing_password, 'abcdefghijklmnop')
  await page.close()
})

test('a refused password is tried once without the blanks around it, and stored as it was taken', async () => {
  for (const [typed, right, tried] of [
    ['secret ', 'secret', ['secret ', 'secret']],
    ['secret ', 'secret ', ['secret ']],
    ['secret ', '', ['secret ', 'secret']],
    ['secret', '', ['secret']],
  ] as const) {
    const page = await openSetup({
      'test-imap-connection-verbose': ({ incoming_password }) =>
        incoming_password === right ? { ok: true } : refused({ reason: 'auth-failed' }),
    })
    await page.fill('Password', typed)
    await page.press('Enter')
    await (right ? page.finishes() : page.shows('The server refused this password'))
    const tests = page.sent<SubmittedCredentials>('test-imap-connection-verbose')
    assert.deepEqual(
      tests.map(({ incoming_password }) => incoming_password),
      tried,
    )
    const [saved] = page.sent<AccountSetup>('mail-account:save-from-setup')
    const { incoming_password = '', outgoing_password = '' } = saved?.credentials ?? {}
    assert.deepEqual([incoming_password, outgoing_password], [right, right])
    await page.close()
  }
})

test('at a provider with a sign-in of its own nobody is asked for a password', async () => {
  const tokens = { access_token: 'a', refresh_token: 'r' }
  const more: Answers = {
    'oauth:google:start': () => ({ ok: true, ...tokens, expires_at: 5, client_id: 'c' }),
    'oauth:microsoft:start': ({ tenant }) =>
      tenant === 'common' ? { ok: true, tokens } : { ok: false, error: `Wrong tenant ${tenant}` },
  }
  for (const [address, name, provider] of [
    ['mara@gmail.com', 'Google', 'gmail'],
    ['mara@hotmail.co.uk', 'Microsoft', 'outlook'],
  ] as const) {
    const page = await openSetup(more, address)
    await page.misses('textbox', 'Password')
    await page.click('button', `Sign in at ${name}`)
    await page.finishes()
    const { credentials } = page.sent<AccountSetup>('mail-account:save-from-setup')[0]!
    assert.equal(credentials.provider, provider)
    assert.equal(credentials.oauth_refresh_token, 'r')
    assert.equal(credentials.incoming_password, '')
    await page.close()
  }
})

test('who signs in in the browser as somebody else is told so', async () => {
  const page = await openSetup(
    {
      'oauth:google:start': () => ({ ok: true, access_token: 'a', expires_at: 5, client_id: 'c' }),
      'test-imap-connection-verbose': () => refused({ reason: 'auth-failed' }),
    },
    'mara@gmail.com',
  )
  await page.click('button', 'Sign in at Google')
  await page.shows('does not open the mailbox of mara@gmail.com. Choose that account in the browser.')
  await page.close()
})

test('the servers of a corrected address take the place of the first ones', async () => {
  const page = await openSetup({}, 'mara@proton.me')
  const servers = () =>
    page.evaluate<string>(
      '[...document.querySelectorAll("fieldset fieldset input")].map(one => one.value).join(" ")',
    )
  await page.click('button', 'Enter servers by hand')
  assert.match(await servers(), /^127.0.0.1 1143 .*127.0.0.1 1025/)
  await page.click('button', 'Back')
  await page.fill('Email address', 'mara@studio.example')
  await page.click('button', 'Enter servers by hand')
  assert.match(await servers(), /^imap.studio.example 993 .*smtp.studio.example 587/)
  await page.close()
})

test('a long search can be cancelled, and its result changes nothing any more', async () => {
  const slow = Promise.withResolvers<ConnectionTestResult>()
  const page = await openSetup({ 'test-imap-connection-verbose': () => slow.promise })
  await page.fill('Password', 'secret')
  await page.press('Enter')
  await page.shows('Signing in to your mailbox…')
  await page.click('button', 'Cancel')
  await page.sees('button', 'Enter servers by hand')
  slow.resolve({ ok: true })
  await page.press('Tab')
  assert.equal(page.sent('test-smtp-connection').length, 0)
  await page.close()
})

test('a mailbox that is set up already gets the new sign-in only when the user wants it', async () => {
  const match = { id: 4, name: 'Mara', internal_name: null, incoming_server: 'imap.studio.example' }
  const page = await openSetup({
    ...calmAnswers([accountRecord(4, 'Studio')]),
    'mail-account:save-from-setup': ({ updateAccountId }) =>
      updateAccountId ? { status: 'updated', accountId: 4 } : { status: 'needs-confirmation', match },
  })
  await page.fill('Password', 'secret')
  await page.press('Enter')
  await page.click('button', 'Update')
  await page.finishes()
  const saves = page.sent<AccountSetup>('mail-account:save-from-setup')
  assert.deepEqual(
    saves.map(({ updateAccountId }) => updateAccountId),
    [undefined, 4],
  )
  await page.close()
})

test('without a keyring the page says how the password will be stored', async () => {
  const page = await openSetup({ 'security:is-secure-storage-available': () => ({ available: false }) })
  await page.shows('your password is stored readable')
})
