import assert from 'node:assert/strict'
import { test } from 'node:test'
import { MailAccountCredentials } from '../records/MailAccountCredentials.ts'
import { maskName, redactLogArgs } from './logRedaction.ts'

const write = (...args: unknown[]) => redactLogArgs(args).map(String).join(' ')

test('no secret gets through, whatever it travels in', () => {
  const secret = 'S3cretValue.0123456789abcdef'
  const jwt = 'eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxMjM0In0.c2lnbmF0dXJl'
  const credentials = new MailAccountCredentials(
    1,
    1,
    'ann@example.org',
    'gmail',
    'imap.example.org',
    993,
    true,
    'ann',
    secret,
    'smtp.example.org',
    465,
    true,
    'ann',
    secret,
  )
  Object.assign(credentials, {
    oauth_access_token: secret,
    oauth_refresh_token: secret,
    oauth_client_id: secret,
    oauth_client_secret: secret,
  })
  const body = JSON.stringify({ grant: 'x', refresh_token: secret, quoted: `say "${'hi'}"` })
  const cases: Record<string, unknown[]> = {
    'credentials record': ['saving', credentials],
    'credentials as text': [JSON.stringify(credentials)],
    'bearer header': [`Authorization: Bearer ${secret}`],
    'short basic credential': ['Authorization: Basic YTpi'],
    'digest header': [`Authorization: Digest username="ann", response="${secret}"`],
    'OAuth 1 header': [`OAuth oauth_consumer_key="k", oauth_token="${secret}"`],
    'cookies in a header dump': [`Host: example.org\nCookie: theme=dark; session=${secret}\nAccept: */*`],
    'raw headers': [{ rawHeaders: ['Set-Cookie', `sid=${secret}`, 'X-Api-Key', secret] }],
    'header map': [{ headers: new Map([['X-API-Key', secret]]) }],
    'query string': [`GET https://api.example.org/1/members/me?key=k&token=${secret}&fields=all`],
    'address fragment': [`http://127.0.0.1:48372/#token=${secret}`],
    'escaped address': [`https://a.example/?next=https%3A%2F%2Fb.example%2F%3Faccess_token%3D${secret}`],
    'authorization code': [`/oauth/callback?code=${secret}&state=1`],
    'form body in quotes': [`sent 'client_secret=${secret}&grant_type=refresh_token'`],
    'dumped object': [`{ user: 'ann', password: '${secret}' }`],
    'JSON inside JSON': [JSON.stringify({ body: JSON.stringify({ body }) })],
    'password in an address': [`imaps://ann@example.org:${secret}@imap.example.org/INBOX`],
    'IMAP login': [`A1 LOGIN "ann" "${secret} \\" ${secret}"`],
    'SMTP sign-in': [`AUTH XOAUTH2 ${secret}`],
    'password of odd characters': [`password=${secret}\\${secret}\`${secret} next`],
    'cut-off JSON': [`{"access_token":"${secret}`],
    'private key without its end': [`-----BEGIN PGP PRIVATE KEY BLOCK-----\n\n${secret}\n${secret}`],
    'nested errors': [
      new Error(`refresh failed: refresh_token=${secret}`, {
        cause: Object.assign(new Error('400'), {
          response: { data: body },
          config: { auth: { pass: secret } },
        }),
      }),
    ],
    'error in a list': [[new AggregateError([], `token: ${secret}`)]],
  }
  for (const [name, args] of Object.entries(cases)) {
    const line = write(...args)
    assert.ok(!line.includes('S3cret') && !line.includes('YTpi'), `${name}: ${line}`)
    assert.match(line, /\[REDACTED\]/, name)
  }
  const bare = [jwt, `1//${'a0'.repeat(20)}`, `ya29.${'a0'.repeat(20)}`, 'c0ffee00'.repeat(8)]
  for (const token of bare) assert.equal(write(`got ${token} back`), 'got [REDACTED] back')
})

test('mail addresses are masked wherever they stand', () => {
  const error = Object.assign(new Error('PGP_MISSING_KEYS:bob@example.org'), {
    rejected: ['bob@example.org'],
    response: '550 5.1.1 <bob@example.org>: no such user',
  })
  const [shown] = redactLogArgs([error])
  assert.doesNotMatch(String(shown), /bob@|example\.org/)
  assert.deepEqual(redactLogArgs(['imapflow@2.0.1 at file:///a/b.ts']), ['imapflow@2.0.1 at file:///a/b.ts'])
})

test('errors name neither the folders nor the servers that they are about', () => {
  const refused = Object.assign(new Error('Command failed'), {
    response: "C NO Mailbox doesn't exist: Our family (0.001 secs).",
    executedCommand: 'C RENAME "Our family" Therapy',
    responseText: 'Therapy is taken',
  })
  const errors = [
    refused,
    Object.assign(new Error("Mailbox doesn't exist: Therapy"), { response: refused }),
    new Error("Mailbox doesn't exist: Therapy"),
    Object.assign(new Error('getaddrinfo ENOTFOUND imap.family.example'), {
      hostname: 'imap.family.example',
    }),
    new Error("Host: imap.family.example. is not in the cert's altnames: DNS:*.family.example"),
  ]
  for (const error of errors) assert.doesNotMatch(write(error), /family|Therapy/)
  assert.match(write(refused), /C RENAME "Ou\*+ly"/)
})

test('what is no secret stays readable', () => {
  for (const text of [
    '[sync] 3 folders: INBOX, Sent; 12 new',
    'connect ECONNREFUSED 127.0.0.1:993 (code=5)',
    'https://example.org:8443/path?page=2#top',
    'Bearer missing',
    'getStoredCredentialsForMailAccount: no credentials found for account 1',
  ]) {
    assert.equal(write(text), text)
  }
  assert.equal(write('Authorization: Bearer abcdefghij'), 'Authorization: Bearer [REDACTED]')
  assert.equal(write('?access_token=abc&page=2'), '?access_token=[REDACTED]&page=2')
  assert.equal(
    write({ password: '', tokenCount: 3, passwordLength: 8, secret: null, credential: false, port: 993 }),
    "{ password: '', tokenCount: 3, passwordLength: '[REDACTED]', secret: null, credential: false, port: 993 }",
  )
})

test('objects are bounded in depth, width and length, on one line', () => {
  const self: Record<string, unknown> = { text: 'a\nb'.padEnd(600, 'x') }
  self.self = self
  assert.match(write(self), /^\{ text: 'a\\nb[x]+\.\.\. \[truncated 100 chars\]', self: '\[Circular\]' \}$/)

  const shared = { a: 1 }
  assert.equal(write({ one: shared, two: shared }), '{ one: { a: 1 }, two: { a: 1 } }')
  assert.equal(
    write({ a: { b: { c: { d: { e: 1 }, f: [1] } } } }),
    "{ a: { b: { c: { d: '[Object]', f: '[Array]' } } } }",
  )
  assert.match(write(Array.from({ length: 25 }, (_, i) => i)), /19, '… 5 more' \]$/)
  const wide = Object.fromEntries(Array.from({ length: 31 }, (_, i) => [`f${i}`, i]))
  assert.match(write(wide), /f29: 29, '…': '1 more' \}$/)
  assert.equal(write('x'.repeat(5000)), `${'x'.repeat(4000)}... [truncated 1000 chars]`)
  assert.equal(write('x'.repeat(50_000)), `${'x'.repeat(4000)}... [truncated 46000 chars]`)
})

test('an argument that cannot be read costs neither the line nor the other arguments', () => {
  const trap = new Proxy({}, { ownKeys: () => assert.fail() })
  const throwing = Object.defineProperty({ a: 1 }, 'b', { enumerable: true, get: () => assert.fail() })
  assert.equal(write('before', trap, throwing, 'after'), "before [unloggable] { a: 1, b: '[Threw]' } after")
  assert.equal(
    write(Buffer.alloc(3), new Date(0), 5n, undefined),
    '[Buffer 3 bytes] 1970-01-01T00:00:00.000Z 5 undefined',
  )
})

test('errors keep their fields and cause; packaged builds cut the stack', () => {
  const error = Object.assign(new Error('refused', { cause: new Error('inner') }), { code: 'ECONNREFUSED' })
  error.stack = ['Error: refused', ...Array.from({ length: 20 }, (_, i) => `    at frame${i}`)].join('\n')
  const [packaged] = redactLogArgs([error], { truncateStacks: true })
  assert.match(
    String(packaged),
    /^Error: refused\n(?: {4}at frame\d\n){3} {4}at frame3 \{ code: 'ECONNREFUSED', cause: /,
  )
  assert.match(write(error), /at frame19 \{ code/)
})

test('maskName', () => {
  const masked = ['', 'Sent', 'INBOX', 'Archive', 'MyMailbox', 'ann.smith@example.org'].map(maskName)
  assert.deepEqual(masked, ['***', 'Sent', 'IN*OX', 'Ar***ve', 'My*****ox', 'an*****rg'])
})
