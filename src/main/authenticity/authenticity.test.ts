/*
 * Runs the authenticity checks against hand-made headers, local DNS and TCP servers, freshly
 * issued certificates and a test database. Several tests are tables of input and expected outcome.
 * The tests run one after another and share the database as well as the resolver list, which
 * dns.setServers changes for the whole process. So the test of the system's resolvers has to stand
 * before those that point the list at a local server.
 */
import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { createSocket } from 'node:dgram'
import dns from 'node:dns'
import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { after, test } from 'node:test'
import { gzipSync } from 'node:zlib'
import packet from 'dns-packet'
import { db } from '#main/database/sqliteDatabase.ts'
import { parseHeadersBuffer } from '#main/mime/content/headerValues.ts'
import { parseWithSimpleParser } from '#main/mime/parser/parsedMessage.ts'
import { element, octetString, oid, sequence, tagged } from '#main/smime/asn1/derWriter.ts'
import { analyzeCertificate } from '#main/smime/certificates/SmimeX509.ts'
import { OID } from '#main/smime/cms/algorithms.ts'
import { openTestDatabase } from '#test/database.ts'
import { startDnsServer } from '#test/servers/dns.ts'
import { createPki, type Holder } from '#test/smimePki.ts'
import { parseAuthenticationResults } from './AuthenticationResultsParser.ts'
import { lookupBimi } from './bimi/BimiService.ts'
import { verifyMarkCertificate } from './bimi/BimiVmcChain.ts'
import { ensureBimiCacheTable } from './bimi/bimiCache.ts'
import { followSystemResolvers, resolveTxt } from './DnsRecordLookup.ts'
import type { FieldWriter } from './ownServers.ts'
import { analyzeMail } from './phishing/analyzeMail.ts'
import { checkSingleLink } from './phishing/linkChecks.ts'
import { type CheckId, phishingChecks } from './settings.ts'

const database = openTestDatabase()
after(() => database.close())

test('only what the own provider clearly states is a verdict', () => {
  // Expected are the columns that are not null, joined by spaces. In the first case the upper
  // field's SPF pass outlasts the fail below it, while DMARC, which the upper one lacks, is filled
  // in from the lower. In the second, the field of another server in between ends this, so the
  // pass in the third field is not taken. Text in comments and quotes is no result, and a DMARC
  // pass and fail in one field count as fail.
  const cases: [fields: string[], expected: string][] = [
    [
      [
        'mx; spf=pass smtp.mailfrom=a@b.example',
        'mx; spf=fail; dmarc=fail (p=REJECT sp=NONE) header.from=b.example',
      ],
      'pass a@b.example 0 fail b.example reject',
    ],
    [['mx; spf=none', 'forged; dmarc=pass header.from=bank.example', 'mx; dmarc=pass'], 'none 0'],
    [['stranger.example; dmarc=pass header.from=bank.example', 'mx; spf=pass'], '0'],
    [
      [
        'dmarc.mx.example; dmarc=pass header.from=b.example',
        'spf.mx.example; spf=pass smtp.mailfrom=b.example',
      ],
      'pass b.example 0 pass b.example',
    ],
    [['mx; spf=fail (x; dmarc=pass) smtp.mailfrom="; dkim=pass "@b.example'], 'fail b.example 0'],
    [['mx; dkim=pass header.d=b.example (open; dmarc=fail'], '0 fail'],
    [['mx; dmarc=pass header.from=a.example; dmarc=fail header.from=b.example'], '0 fail'],
    [
      [
        'dkim=fail; dkim/1=pass header.d=esp.example; dkim=pass header.i=@m.b.example header.s=k; dmarc=fail action=oreject header.from=b.example',
      ],
      'pass m.b.example k 3 fail b.example reject',
    ],
  ]
  for (const [fields, expected] of cases) {
    const { auth_checked: _, ...columns } = parseAuthenticationResults(
      fields.map(value => ({ key: 'Authentication-Results', value })),
      ({ authServId }) => (/stranger/.test(authServId) ? 'none' : 'full'),
    )
    assert.equal(
      Object.values(columns)
        .filter(value => value !== null)
        .join(' '),
      expected,
    )
  }
})

test('what the sender wrote below the results of the own server adds nothing to them', async () => {
  const own = ({ authServId }: FieldWriter) => (authServId.endsWith('own.example') ? 'full' : 'none')
  const results = 'Authentication-Results: mx.own.example; dkim=none\r\n'
  const came = 'Received: from a.example (b.example [192.0.2.1]) by mx.own.example\r\n'
  // A server handing the mail on to itself. Such a hop does not end the own server's part of the
  // header, unlike the one above, which names an outside host.
  const handedOver = 'Received: from mx.own.example (localhost [127.0.0.1]) by mx.own.example\r\n'
  const dmarc = 'dmarc=pass header.from=bank.example\r\n'
  // The newest lines are on top. What stands below the hop from outside was there before the own
  // server got the mail, so its DMARC pass yields nothing, though it bears the own server's name.
  // A line that starts with a vertical tab must not continue the field above it, because only a
  // space or a horizontal tab folds a header line. In the last case the address inside the quoted
  // comment is skipped.
  const cases: [header: string, expected: string][] = [
    [`${results}${came}Authentication-Results: mx.own.example; ${dmarc}`, ''],
    [`${results}Authentication-Results: x.own.example; ${dmarc}`, ''],
    [`${results}\v; ${dmarc}`, ''],
    [`${results}${handedOver}Authentication-Results: mx.own.example; ${dmarc}`, 'bank.example'],
    [`${results}${came}Received-SPF: pass receiver=mx.own.example; envelope-from=a@bank.example\r\n`, ''],
    [
      `Received-SPF: pass (mx.own.example: "envelope-from=a@bank.example "@b.example is allowed) receiver=mx.own.example; envelope-from=b.example\r\n`,
      'b.example',
    ],
  ]
  for (const [header, expected] of cases) {
    const source = Buffer.from(`${header}From: a@bank.example\r\n\r\nx`)
    // Two readers turn the same bytes into headers, and the result must not depend on which one
    // did.
    for (const headers of [parseHeadersBuffer(source), (await parseWithSimpleParser(source)).headers]) {
      const { auth_spf_domain, auth_dmarc_domain } = parseAuthenticationResults(headers, own)
      assert.equal(auth_spf_domain ?? auth_dmarc_domain ?? '', expected, header)
    }
  }
})

test('after a change of network, its own resolvers are asked', () => {
  const present = dns.getServers()
  dns.setServers(['192.0.2.1'])
  followSystemResolvers()
  assert.deepEqual(dns.getServers(), present)
})

test('a DNS answer with another id or question is ignored', async t => {
  const socket = createSocket('udp4', (query, { port, address }) => {
    const { id = 0 } = packet.decode(query)
    // All three replies go out for one query, the forged ones first, so taking the first packet
    // would fail. id ^ 1 flips the lowest bit: 6 becomes 7. The third name differs from the
    // question in letter case alone and has to be accepted, since DNS ignores case.
    for (const [replyId, name, data] of [
      [id ^ 1, 'a.example', 'forged'],
      [id, 'b.example', 'forged'],
      [id, 'A.example', 'true'],
    ] as const) {
      const answers = [{ type: 'TXT' as const, name, data }]
      socket.send(
        packet.encode({ type: 'response', id: replyId, questions: [{ type: 'TXT', name }], answers }),
        port,
        address,
      )
    }
  })
  t.after(() => socket.close())
  await once(socket.bind(0, '127.0.0.1'), 'listening')
  dns.setServers([`127.0.0.1:${socket.address().port}`])
  assert.deepEqual(await resolveTxt('a.example.'), [['true']])
})

test('a logo is asked for by organization, and never at a private address', async t => {
  let connections = 0
  // The server really listens, so a count of zero at the end means that no connection was made,
  // not that nobody could have answered.
  const server = createServer(socket => socket.destroy(void connections++))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const names = await startDnsServer([
    {
      type: 'TXT',
      name: 'default._bimi.shop.com',
      data: `v=BIMI1; l=https://localhost:${port}/l.svg; a=https://127.0.0.1:${port}/c.pem`,
    },
  ])
  t.after(() => Promise.all([names.stop(), server.close()]))
  dns.setServers([names.address])
  ensureBimiCacheTable()
  assert.equal((await lookupBimi('shop.com', 'fail', 'reject')).status, 'ineligible')
  for (const shared of ['me.github.io', 'gmail.com'])
    assert.equal((await lookupBimi(shared, 'pass', 'reject')).status, 'ineligible')
  // Both labels come down to shop.com. The first lookup asks DNS and gets neither file; its error
  // is stored, and the second lookup is answered from the cache.
  for (const label of ['one', 'two'])
    assert.equal((await lookupBimi(`${label}.shop.com`, 'pass', 'reject')).status, 'error')
  // The single query also shows that the stated “reject” spared a question for _dmarc.shop.com,
  // and that no subdomain was named to the DNS.
  assert.deepEqual([connections, names.queries], [0, ['TXT default._bimi.shop.com']])
})

test('a mark certificate counts only for its domain, under a pinned root', t => {
  const pki = createPki()
  t.after(pki.remove)
  const key = 'ec -pkeyopt ec_paramgen_curve:P-256'
  const svg = Buffer.from('<svg/>')
  const text = (value: string) => element(22, Buffer.from(value))
  // The digest in the certificate is made over “hashed”, which is the logo itself unless a case
  // passes something else to make the two disagree.
  function mark(by: Holder, logo = svg, hashed = logo): Holder {
    const hashes = sequence(
      sequence(sequence(oid(OID.sha256)), octetString(createHash('sha256').update(hashed).digest())),
    )
    const details = sequence(
      text('image/svg+xml'),
      hashes,
      sequence(text(`data:image/svg+xml;base64,${gzipSync(logo).toString('base64')}`)),
    )
    // Tag [2] marks the subject logo. Tag [0] takes the place of the sequence it labels, so the
    // two sequences inside are the list of images and its one entry, the nesting that readMarkLogo
    // walks down.
    const logotype = sequence(tagged(2, tagged(0, sequence(sequence(details))))).toString('hex')
    return pki.issue('Mark', {
      by,
      key,
      extensions: [
        'subjectAltName = DNS:shop.com',
        'extendedKeyUsage = 1.3.6.1.5.5.7.3.31',
        `1.3.6.1.5.5.7.1.12 = DER:${logotype}`,
      ],
    })
  }
  const root = pki.authority('Root', { key })
  const issuer = pki.authority('Issuer', { by: root, key })
  // It has the name of the pinned root but another key, so the name alone must not be enough.
  const stranger = pki.authority('Root', { key })
  const genuine = mark(issuer)
  const roots = [
    { name: 'Root', sha256: analyzeCertificate(root.pem).fingerprint.toLowerCase(), pem: root.pem },
  ]
  // The first bundle lacks the root; its path still ends there because the pinned entry brings its
  // own PEM. A mark certificate signed by another one fails, as that is no authority. The last
  // logo has 32,769 zero bytes, one more than allowed. Packed it is tiny, so the limit must apply
  // to the unpacked size.
  const cases: [Holder[], string, string?][] = [
    [[genuine, issuer], '<svg/>'],
    [[genuine, issuer], 'domain-not-named', 'bank.com'],
    [[mark(stranger), stranger], 'issuer-missing'],
    [[mark(genuine), genuine, issuer], 'issuer-not-ca'],
    [[mark(root, svg, Buffer.from('other'))], 'logo-hash-mismatch'],
    [[mark(root, Buffer.alloc(32_769))], 'logo-too-large'],
  ]
  for (const [bundle, expected, domain = 'shop.com'] of cases) {
    const verdict = verifyMarkCertificate(bundle.map(({ pem }) => pem).join(''), domain, roots)
    assert.equal(verdict.verified ? String(verdict.logoSvg) : verdict.reason, expected)
  }
})

test('links that lie are found, and honest ones left alone', () => {
  // The zero-width space in shop.com is ignored, and the doubly encoded target (%253A, then %3A,
  // then a colon) is recognized, so both links are honest. The text after U+202E runs from right
  // to left and shows as bank.com. A backslash counts as a slash in web addresses, so evil.com is
  // the host there. In the next one bank.com is merely the user name before 0x7f.1, which is
  // 127.0.0.1.
  const cases: [href: string, text: string, ids: string][] = [
    ['https://www.shop.com/a', '«shop\u200b.com».', ''],
    ['https://t.esp.com/?u=https%253A%252F%252Fshop.com', 'shop.com', ''],
    ['https://smile.amazon.co.uk/', 'Write to a@b.com', ''],
    ['https://aol.com/', '', ''],
    ['mailto:a@b.com', 'bank.com', ''],
    ['https://evil.com/', '\u202emoc.knab', 'display_mismatch'],
    ['https://evil.com\\@bank.com/', 'ｂａｎｋ。com', 'display_mismatch'],
    ['https://bank.com@0x7f.1/', '', 'userinfo ip_address'],
    ['https://pаypal.com/', '', 'lookalike_domain'],
    ['https://esp.com/?to=http://login-paypa1.xyz', '', 'suspicious_tld brand_impersonation'],
    ['https://paypal-login.github.io/', '', 'brand_impersonation'],
    ['https://shop.github.io/', '', ''],
    ['https://bit.ly/x', '', 'shortener'],
    ['https://x.r2.dev/login.html', '', 'cloud_hosted_phishing'],
    ['https://calm-otter-12ab3f.netlify.app/', '', 'throwaway_hosting'],
  ]
  for (const [href, text, ids] of cases)
    assert.equal(
      checkSingleLink(href, text)
        .map(({ id }) => id.replace('link_', ''))
        .join(' '),
      ids,
      href,
    )
})

test('phishing is warned of, letters and newsletters are not, and a late body is analysed', () => {
  db.exec(`INSERT INTO mail_accounts (id, name, email_address) VALUES (1, 'Me', 'me@home.com')`)
  const { lastInsertRowid } = db
    .prepare('INSERT INTO mails (mail_account_id, uid, date) VALUES (1, 1, 1)')
    .run()
  const task = {
    mailPid: Number(lastInsertRowid),
    enabledChecks: Object.keys(phishingChecks) as CheckId[],
    settingsHash: '',
    userAccountEmails: ['me@home.com'],
  }
  // The link text names another host than the link, one link is shortened, and the image is a
  // single pixel. With passing results this must not warn, with “none” it must.
  const newsletter =
    '<a href="https://t.esp.com/1">shop.com</a><a href="https://bit.ly/x">More</a><img src="https://t.esp.com/o" width="1" height="1">'
  const cases: [name: string, address: string, body: string, dmarc: string, warns: boolean][] = [
    ['Ann Apple', 'ann@gmail.com', 'It is urgent, call me', 'none', false],
    ['Shop', 'news@shop.com', newsletter, 'pass', false],
    ['Amazon.de', 'order@amazon.de', '', 'pass', false],
    ['Shop', 'news@shop.com', newsletter, 'none', true],
    ['PayPal Support', 'help@evil.com', '', 'pass', true],
    ['PayPal', 'help@paypal-secure.com', '', 'pass', true],
    ['boss@home.com', 'x@evil.com', '', 'none', true],
    ['Bаnk of Anywhere', 'x@evil.com', '', 'none', true],
    ['Bank', 'x@bank.com', '', 'fail', true],
    [
      'IT',
      'x@evil.com',
      'Urgent: verify your account <a href="https://evil.com/#me@home.com">here</a>',
      'none',
      true,
    ],
  ]
  for (const [name, address, body, dmarc, warns] of cases) {
    // There is no WHERE, as the table holds the single mail inserted above. Its pid stays the same
    // from case to case, so a result kept for the pid alone would fail here. The DMARC value also
    // serves as the SPF result.
    db.prepare(
      `UPDATE mails SET mail_from = @from, mail_body = @body, auth_dmarc_result = @dmarc, auth_spf_result = @dmarc, auth_spf_domain = @address`,
    ).run({
      from: JSON.stringify([{ name, address }]),
      body,
      dmarc,
      address,
    })
    assert.equal(['warning', 'danger'].includes(analyzeMail(db, task).riskLevel), warns, `${name} ${address}`)
  }
})
