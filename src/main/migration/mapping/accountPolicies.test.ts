/*
 * Pins down how scanned accounts are made ready for signing in. Each case starts from one plain
 * IMAP account and changes only what it is about: the hosts, the sign-in, or the pair of port and
 * encryption. The last test feeds in servers as typed by hand and expects either a cleaned copy or
 * the very same account back.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ParsedAccount } from '../importModel.ts'
import { providerOf } from './AccountMapper.ts'
import { applyEnteredServerSettings, withSignInPolicies } from './accountPolicies.ts'

/**
 * Port 993 with "ssl" on both servers is a pair that the encryption step leaves alone, so the
 * sign-in cases see no change from it. `more` is spread last and can replace any field.
 */
function account(
  incomingHost: string,
  outgoingHost: string,
  more: Partial<ParsedAccount> = {},
): ParsedAccount {
  const server = { port: 993, security: 'ssl', username: 'ada' } as const
  return {
    sourceClient: 'geary',
    id: 'a',
    email: 'ada@example.org',
    displayName: 'Ada',
    incomingServer: { type: 'imap', hostname: incomingHost, ...server },
    outgoingServer: { hostname: outgoingHost, ...server },
    ...more,
  }
}

test('a scanned account is offered only a sign-in that the app can do', () => {
  const password = { isOAuth: false, requiresPassword: true }
  // Each second entry lists only what the policies add or change; the hosts are taken from the
  // scanned account, so "IMAP.Gmail.com." must come back spelled as it was.
  const cases: [ParsedAccount, Partial<ParsedAccount>][] = [
    [account('in', 'out'), {}],
    [account('in', ''), { requiresServerConfig: true }],
    [account('IMAP.Gmail.com.', 'out'), { ...password, gmailAppPassword: true }],
    [
      account('in', 'out', { isOAuth: true, oauthProvider: 'google' }),
      { ...password, gmailAppPassword: true, oauthProvider: 'google' },
    ],
    [
      account('in', '', { isOAuth: true, oauthProvider: 'microsoft' }),
      { isOAuth: true, oauthProvider: 'microsoft' },
    ],
    [account('outlook.office365.com', 'out'), { isOAuth: true, oauthProvider: 'microsoft' }],
    [
      account('in', '', { isOAuth: true, oauthProvider: 'icloud' }),
      { ...password, appPassword: true, requiresServerConfig: true },
    ],
  ]
  for (const [scanned, expected] of cases) {
    const { incomingServer, outgoingServer } = scanned
    // Strict comparison tells a missing key from an undefined one, so the iCloud case also proves
    // that `oauthProvider` is removed.
    assert.deepEqual(
      withSignInPolicies(scanned),
      account(incomingServer.hostname, outgoingServer.hostname, expected),
    )
  }
})

test("a server's encryption is one that its port knows", () => {
  // Port, encryption as scanned, encryption expected. Port 143 without encryption stays so, and a
  // port with no rule, 1143, keeps what it had.
  const cases = [
    [993, 'starttls', 'ssl'],
    [465, 'none', 'ssl'],
    [143, 'ssl', 'starttls'],
    [143, 'none', 'none'],
    [1143, 'ssl', 'ssl'],
  ] as const
  for (const [port, security, expected] of cases) {
    const { incomingServer, ...rest } = account('in', 'out')
    const scanned = { ...rest, incomingServer: { ...incomingServer, port, security } }
    assert.equal(withSignInPolicies(scanned).incomingServer.security, expected, `${port} ${security}`)
  }
})

test("only a provider's own servers make an account the provider's", () => {
  const cases = [
    ['outlook.firm.example', 'custom'],
    ['google-sync.firm.example', 'custom'],
    ['Outlook.Office365.com', 'microsoft365'],
    ['imap.googlemail.com', 'gmail'],
    ['imap.mail.me.com', 'icloud'],
  ] as const
  for (const [host, provider] of cases) assert.equal(providerOf(account(host, '')), provider, host)
})

test('entered servers count only when both hold up', () => {
  const scanned = account('in', '', { requiresServerConfig: true })
  // Wrong in form but usable: the spaces, the final dot and the port given as text must all be put
  // right.
  const server = { hostname: ' Büro.Example. ', port: '465', security: 'ssl', username: ' out ' }
  const enter = (changes: object) =>
    applyEnteredServerSettings(scanned, { incoming: server, outgoing: { ...server, ...changes } })
  assert.deepEqual(enter({}).outgoingServer, {
    hostname: 'xn--bro-hoa.example',
    port: 465,
    security: 'ssl',
    username: 'out',
  })
  assert.equal(enter({}).requiresServerConfig, false)
  // Each fault spoils the outgoing server alone, while the incoming one stays good.
  const faults = [
    ...['', 'host:25', 'ada@host', '[::1]', 'host/path'].map(hostname => ({ hostname })),
    ...[0, 65_536, 993.5].map(port => ({ port })),
    { security: 'tls' },
  ]
  // `equal` compares identity here: a refused entry returns the account itself, not a copy.
  for (const fault of faults) assert.equal(enter(fault), scanned, JSON.stringify(fault))

  const { username, port } = enter({ username: ' ' }).outgoingServer
  assert.deepEqual([username, port], ['', 465], 'mail can go out without a sign-in')
  const withoutLogin = { incoming: { ...server, username: ' ' }, outgoing: server }
  assert.equal(applyEnteredServerSettings(scanned, withoutLogin), scanned)
})
