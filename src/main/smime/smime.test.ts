import assert from 'node:assert/strict'
import { X509Certificate } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync, statSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { dialogs } from '#platform/dialogs.ts'
import type { RequestEvent } from '#platform/types.ts'
import { openTestDatabase } from '#test/database.ts'
import { ENTITY, filePart, mixed, NOBODY, TEXT, textPart } from '#test/mail/cryptoMail.ts'
import { createPki, type Holder } from '#test/smimePki.ts'
import { contextChild, nodeBytes, octetsOf, parseAsn1 } from './asn1/Asn1Tlv.ts'
import { octetString, oid, sequence, smallInteger, tagged } from './asn1/derWriter.ts'
import { trustedAnchors, validateChain } from './certificates/chain.ts'
import {
  chooseRecipientCertificates,
  getByFingerprint,
  getEncryptionCertForIdentity,
  getSigningCertForIdentity,
  upsertRecipientCert,
} from './certificates/SMIMECertificateDAO.ts'
import { importKeyFile } from './certificates/SmimeKeyFile.ts'
import { analyzeCertificate } from './certificates/SmimeX509.ts'
import { listTrustedCAs } from './certificates/TrustedCADAO.ts'
import { OID } from './cms/algorithms.ts'
import { encryptEnveloped } from './cms/enveloped.ts'
import { checkCmsSignature } from './cms/SmimeCms.ts'
import { signDetached } from './cms/signing.ts'
import { checkCertificateAgainstCrl } from './revocation/SmimeCrl.ts'
import { refreshRevocation } from './revocation/SmimeRevocation.ts'
import { revocationOf } from './revocation/SmimeRevocationStatus.ts'
import { listSystemIdentities } from './roots/systemStores.ts'
import { removeAuthority, seedSystemRootCAs } from './roots/trustedRoots.ts'
import { processIncomingSMIME } from './SMIMEMailProcessor.ts'
import { smimeSignatureKindOf } from './SmimeSignerFacts.ts'
import { describeSmimeSignature } from './shared/SmimeSignatureVerdict.ts'
import { smimeSubsystem } from './subsystem.ts'

const ALICE = 'alice@example.test'
const BOB = 'bob@example.org'
const EC = 'ec -pkeyopt ec_paramgen_curve:P-256'
const { requests } = smimeSubsystem
const database = openTestDatabase()
const pki = createPki()
const lists = new Map<string, Buffer>()
const asked: string[] = []
const server = createServer(({ url = '' }, response) => {
  asked.push(url)
  response.writeHead(lists.has(url) ? 200 : 503).end(lists.get(url))
})
await once(server.listen(0, '127.0.0.1'), 'listening')
after(async () => {
  server.close()
  pki.remove()
  await database.close()
})

const root = pki.authority('Root')
const intermediate = pki.authority('Intermediate', { by: root, key: EC })
const alice = pki.person(ALICE, { by: root })
const bob = pki.person(BOB, { by: root })
const keyOf = ({ key }: Holder) => readFileSync(key, 'utf8')
const fingerprintOf = ({ pem }: Holder) => analyzeCertificate(pem).fingerprint
const certOf = ({ pem }: Holder) => new X509Certificate(pem)
const listAt = (path: string) => [
  `crlDistributionPoints = URI:http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`,
]
db.prepare(`INSERT INTO mail_accounts (id, name, email_address) VALUES (1, 'Alice', ?)`).run(ALICE)
const rootRow = await requests['smime:add-trusted-ca'](NOBODY, { pem: root.pem })
await requests['smime:import-pkcs12'](NOBODY, {
  fileData: pki.pkcs12(alice, 'secret'),
  password: 'secret',
  mail_account_id: 1,
})

/** Reads a message once; the function that it returns judges the stored findings again. */
async function receive(message: string, senderAddress = BOB) {
  const result = await processIncomingSMIME(Buffer.from(message), 1, { senderAddress })
  const signature = 'signatureValid' in result ? result : undefined
  const { signatureValid, signerFingerprint: signedBy } = signature ?? {}
  return () => smimeSignatureKindOf({ status: result.status, signatureValid, signedBy, senderAddress })
}

test('every kind of signature that openssl makes gets its own verdict', async () => {
  const signed = pki.sign(textPart('Pay 100'), bob)
  const boundary = /boundary="(.+?)"/.exec(signed)![1]
  const deep = pki.person(BOB, { by: intermediate, key: EC })
  type Case = [name: string, message: string, kind: string, sender?: string]
  const cases: Case[] = [
    ['RSA', signed, 'verified'],
    ['stored with LF', signed.replaceAll('\r\n', '\n'), 'verified'],
    ['opaque, in pieces', pki.sign(ENTITY, bob, '-nodetach -stream'), 'verified'],
    ['PSS by key id', pki.sign(ENTITY, bob, '-keyid -md sha384 -keyopt rsa_padding_mode:pss'), 'verified'],
    ...['sha1', 'sha224', 'sha512'].map(
      (hash): Case => [hash, pki.sign(ENTITY, bob, `-md ${hash}`), 'verified'],
    ),
    ['no attributes', pki.sign(ENTITY, bob, '-noattr'), 'verified'],
    ['intermediate missing', pki.sign(ENTITY, deep), 'unconfirmed'],
    ['ECDSA under an intermediate', pki.sign(ENTITY, deep, `-certfile ${intermediate.cert}`), 'verified'],
    ['self-signed', pki.sign(ENTITY, pki.person(BOB, { key: EC })), 'unconfirmed'],
    [
      'issued by a person',
      pki.sign(ENTITY, pki.person(BOB, { by: alice, key: EC }), `-certfile ${alice.cert}`),
      'unconfirmed',
    ],
    ['another sender', signed, 'mismatch', 'boss@example.org'],
    ['changed', signed.replace(/\r\n\r\n(Pay 1|UGF5IDE)/, '$&1'), 'invalid'],
    [
      'a third part',
      signed.replace(`--${boundary}--`, `--${boundary}\r\n${textPart('More')}\r\n$&`),
      'invalid',
    ],
    [
      'a signature that only its name tells',
      signed.replace(/application\/[\w-]*signature(?=; name)/, 'application/octet-stream'),
      'verified',
    ],
    ['inside an unsigned mail', mixed(textPart('More'), signed), 'none'],
    ['MD5', pki.sign(ENTITY, bob, '-md md5'), 'invalid'],
  ]
  for (const [name, message, kind, sender] of cases)
    assert.equal((await receive(message, sender))(), kind, name)
})

/** Read in a thread, which asks for the certificates. */
const LONG_ENTITY = mixed(textPart(TEXT), filePart('data.bin', Buffer.alloc(100_000)))
const UNLABELLED = 'Content-Type: application/octet-stream; name="smime.p7m"'

test('what openssl encrypts opens, with a signature inside, around it or without', async () => {
  const cases: [string, string][] = [
    [pki.encrypt(ENTITY, alice), 'encrypted'],
    [pki.encrypt(ENTITY, alice, '-des3 -keyid -stream'), 'encrypted'],
    [pki.encrypt(ENTITY, alice, '-aes-128-gcm'), 'encrypted'],
    [pki.encrypt(TEXT, alice), 'encrypted'],
    [pki.encrypt(pki.sign(ENTITY, bob), alice, '-aes-256-gcm -keyid -stream'), 'signed+encrypted'],
    [
      pki.encrypt(
        pki.sign(ENTITY, bob),
        alice,
        '-aes128 -keyopt rsa_padding_mode:oaep -keyopt rsa_oaep_md:sha256',
      ),
      'signed+encrypted',
    ],
    [pki.encrypt(pki.sign(ENTITY, bob, '-nodetach'), alice), 'signed+encrypted'],
    [pki.sign(pki.encrypt(ENTITY, alice), bob), 'encrypted'],
    [pki.sign(pki.encrypt(pki.sign(ENTITY, bob), alice), bob, '-nodetach'), 'signed+encrypted'],
    [pki.encrypt(pki.sign(LONG_ENTITY, bob), alice), 'signed+encrypted'],
    ...[UNLABELLED, 'Content-Type: application/octet-stream'].map((type): [string, string] => [
      pki.encrypt(ENTITY, alice).replace(/Content-Type: .*(?:\r?\n[ \t].*)*/i, type),
      'encrypted',
    ]),
  ]
  for (const [message, status] of cases) {
    const result = await processIncomingSMIME(Buffer.from(message), 1)
    assert.deepEqual([result.status, 'text' in result && result.text?.trim()], [status, TEXT])
  }
  // As "error" the mail would not be tried again when the right certificate is imported.
  const forBob = Buffer.from(pki.encrypt(ENTITY, bob))
  assert.equal((await processIncomingSMIME(forBob, 1)).status, 'encrypted-key-missing')
})

test('of two signatures, the one next to the text counts', async () => {
  const list = pki.person('list@example.org', { by: root })
  const sealed = (author: Holder) => pki.sign(pki.encrypt(pki.sign(ENTITY, author), alice), list)
  assert.equal((await receive(sealed(bob)))(), 'verified')
  assert.equal((await receive(sealed(bob), 'list@example.org'))(), 'mismatch')
})

test('openssl verifies and opens what the app makes', () => {
  const mimeBody = Buffer.from(ENTITY)
  const deep = pki.person(ALICE, { by: intermediate })
  const { p7sDer } = signDetached({
    mimeBody,
    signingCertPem: deep.pem,
    privateKeyPem: keyOf(deep),
    intermediates: ['junk', intermediate.pem],
  })
  assert.deepEqual(
    pki.openssl(
      `cms -verify -binary -inform DER -CAfile ${root.cert} -content ${pki.file(mimeBody)}`,
      p7sDer,
    ),
    mimeBody,
  )
  const { p7mDer } = encryptEnveloped({ mimeBody, recipientCertPems: [alice.pem, bob.pem] })
  for (const { cert, key } of [alice, bob])
    assert.deepEqual(pki.openssl(`cms -decrypt -inform DER -recip ${cert} -inkey ${key}`, p7mDer), mimeBody)
})

test('key files of every format import, and bad ones say why', async () => {
  const read = (base64: string, password: string) => importKeyFile(Buffer.from(base64, 'base64'), password)
  for (const options of ['', '-legacy', '-keypbe PBE-SHA1-3DES -certpbe NONE -macalg sha512']) {
    const file = pki.pkcs12(bob, 'pässwört', `-certfile ${intermediate.cert} ${options}`)
    const own = await read(file, 'pässwört')
    assert.deepEqual(
      own.map(({ cert, intermediates }) => [cert.email, intermediates]),
      [[BOB, [intermediate.pem]]],
      options,
    )
    await assert.rejects(read(file, 'wrong'), /password of this file is wrong/)
    await assert.rejects(read(file.slice(0, 800), 'pässwört'), /cannot be used/)
  }
  await assert.rejects(read(pki.pkcs12(intermediate, 'x'), 'x'), /cannot be used/)
  assert.equal((await read(pki.pkcs12(bob, ''), '')).length, 1)
  const locked = Buffer.from(root.pem + bob.pem + pki.openssl(`pkcs8 -topk8 -in ${bob.key} -passout pass:x`))
  assert.equal((await importKeyFile(locked, 'x'))[0]!.cert.email, BOB)
  const two = Buffer.from(alice.pem + keyOf(bob) + bob.pem + keyOf(alice))
  assert.equal((await importKeyFile(two, '')).length, 2)
  await assert.rejects(importKeyFile(locked, ''), /password/)
  for (const rounds of ['-iter 3000000', '-scrypt -scrypt_N 16384 -scrypt_r 1 -scrypt_p 200']) {
    const slow = pki.openssl(`pkcs8 -topk8 -in ${bob.key} -passout pass:x ${rounds}`)
    await assert.rejects(importKeyFile(Buffer.from(bob.pem + slow), 'x'), /cannot be used/, rounds)
  }
  await assert.rejects(importKeyFile(Buffer.from(alice.pem + keyOf(bob)), ''), /cannot be used/)
  const neverEnding = bob.pem + '-----BEGIN PRIVATE KEY-----\n'.repeat(70_000)
  await assert.rejects(importKeyFile(Buffer.from(neverEnding), ''), /private key/)
})

test('no private key stands readable in a row or goes to a page', async () => {
  const [own] = await importKeyFile(Buffer.from(alice.pem + keyOf(alice)), '')
  const line = own!.privateKeyPem.split('\n')[8]!
  const { key } = db
    .prepare<[], { key: Buffer }>(
      'SELECT encrypted_private_key AS key FROM smime_certificates WHERE is_private',
    )
    .get()!
  assert.ok(!key.includes(line))
  assert.doesNotMatch(JSON.stringify(await requests['smime:list-certificates'](NOBODY)), /BEGIN|encrypted_/)
})

test('damaged structures are refused without a crash', () => {
  const mimeBody = Buffer.from('Hello')
  const { p7sDer } = signDetached({ mimeBody, signingCertPem: bob.pem, privateKeyPem: keyOf(bob) })
  for (let at = 0; at < p7sDer.length; at += 3) {
    assert.equal(checkCmsSignature(p7sDer.subarray(0, at), mimeBody).valid, false)
    const changed = Buffer.from(p7sDer).fill(p7sDer[at]! ^ 0x81, at, at + 1)
    assert.equal(checkCmsSignature(changed, Buffer.from('Other')).valid, false)
  }
  assert.throws(() => parseAsn1(Buffer.from('3080'.repeat(1000), 'hex')), /nesting too deep/)
  assert.throws(() => parseAsn1(Buffer.from(`3080${'0500'.repeat(1e6)}0000`, 'hex')), /too many elements/)
})

test('a revocation reaches mail that was read before, and outlasts a list that cannot be reached', async () => {
  const carol = pki.person(BOB, { by: root, key: EC, extensions: listAt('/root') })
  const check = async () => {
    db.exec('UPDATE smime_cert_revocation SET checked_at = 1; DELETE FROM smime_crl_cache')
    return refreshRevocation([fingerprintOf(carol)], 60_000)
  }
  lists.set('/root', pki.crl(root))
  const verdict = await receive(pki.sign(ENTITY, carol))
  await refreshRevocation([fingerprintOf(carol)], 60_000)
  assert.deepEqual([verdict(), revocationOf(fingerprintOf(carol))?.status], ['verified', 'good'])

  lists.set('/root', pki.crl(pki.authority('Root'), [carol]))
  assert.equal(await check(), false)
  assert.match(revocationOf(fingerprintOf(carol))!.problem!, /signature does not verify/)
  lists.set('/root', pki.crl(root, [carol]))
  assert.deepEqual([await check(), verdict()], [true, 'revoked'])
  lists.clear()
  assert.deepEqual([await check(), verdict()], [true, 'revoked'])

  const stranger = pki.person(BOB, { key: EC, extensions: listAt('/spy') })
  await receive(pki.sign(ENTITY, stranger))
  await refreshRevocation([fingerprintOf(stranger)], 60_000)
  assert.ok(!asked.includes('/spy'))
})

test('an authority that is added late has its lists read at once, and a revoked intermediate counts', async () => {
  const company = pki.authority('Company', { key: 'ed25519' })
  const branch = pki.authority('Branch', { by: company, key: EC, extensions: listAt('/company') })
  const clerk = pki.person(BOB, { by: branch, key: EC })
  lists.set('/company', pki.openssl('crl -outform DER', pki.crl(company, [branch])))
  const verdict = await receive(pki.sign(ENTITY, clerk, `-certfile ${branch.cert}`))
  const check = () => refreshRevocation([fingerprintOf(clerk)], 60_000)
  assert.deepEqual([await check(), verdict()], [false, 'unconfirmed'])
  await requests['smime:add-trusted-ca'](NOBODY, { pem: company.pem })
  assert.deepEqual([await check(), verdict()], [true, 'revoked'])
  assert.equal(revocationOf(fingerprintOf(clerk))!.revokedCert, 'issuer')
  await requests['smime:set-revocation-check'](NOBODY, { enabled: false })
  assert.equal(verdict(), 'verified')
  await requests['smime:set-revocation-check'](NOBODY, { enabled: true })
})

test('a list counts only while it is current and its whole scope is understood', async () => {
  const point = (field: string) => `issuingDistributionPoint = critical, @point\n[point]\n${field}`
  const cases: [Parameters<typeof pki.crl>[2], string][] = [
    [{ extension: point('onlyuser = TRUE') }, 'revoked'],
    [{ extension: point('onlyCA = TRUE') }, 'CRL for CA certificates only'],
    [{ extension: point('indirectCRL = TRUE') }, 'indirect CRL'],
    [{ extension: point('onlysomereasons = superseded') }, 'CRL for some reasons only'],
    [{ extension: '2.5.29.27 = critical, ASN1:INTEGER:1' }, 'delta CRL'],
    [{ extension: '1.2.3.4 = critical, ASN1:NULL' }, 'critical CRL extension 1.2.3.4'],
    [{ args: '-crl_lastupdate 20200101000000Z -crl_nextupdate 20200102000000Z' }, 'CRL expired'],
    [{ args: '-crl_lastupdate 20900101000000Z -crl_nextupdate 20900102000000Z' }, 'CRL issued in the future'],
  ]
  for (const [options, expected] of cases) {
    const list = pki.openssl('crl -outform DER', pki.crl(root, [bob], options))
    const answer = await checkCertificateAgainstCrl(list, certOf(bob).raw, certOf(root).raw)
    assert.equal(answer.status === 'unknown' ? answer.problem : answer.status, expected)
  }
})

test('a routine revocation spares earlier mail; a stolen key spares none', () => {
  const unstated = { invalidSince: null, revokedCert: null, problem: null }
  const kindAt = (receivedAt: number, reason: string) => {
    const revocation = { ...unstated, status: 'revoked', reason, revokedAt: 100, checkedAt: 1 } as const
    const signer = {
      found: true as const,
      trust_status: 'trusted' as const,
      emails: [BOB],
      is_private: false,
      revocation,
    }
    return describeSmimeSignature({
      status: 'signed',
      signatureValid: 1,
      signedBy: 'AB',
      signer,
      senderAddress: BOB,
      receivedAt,
    }).kind
  }
  assert.deepEqual(
    [kindAt(99_000, 'superseded'), kindAt(100_000, 'superseded'), kindAt(99_000, 'keyCompromise')],
    ['verified', 'revoked', 'revoked'],
  )
})

test('a chain says why it does not vouch', () => {
  const forServers = pki.authority('Web', {
    by: root,
    key: EC,
    extensions: ['extendedKeyUsage = serverAuth'],
  })
  const anchors = trustedAnchors()
  const retired = anchors.map(({ cert, authority }) => ({
    cert,
    authority: { ...authority, distrust_after: 1 },
  }))
  const results = {
    expired: validateChain(certOf(bob), [], anchors, Date.now() + 40 * 86_400_000),
    'not-yet-valid': validateChain(certOf(bob), [], anchors, 1),
    distrusted: validateChain(certOf(bob), [], retired),
    'not-for-email': validateChain(
      certOf(pki.person(BOB, { by: forServers, key: EC })),
      [certOf(forServers)],
      anchors,
    ),
    'incomplete-chain': validateChain(
      certOf(pki.person(BOB, { by: pki.authority('Root'), key: EC })),
      [],
      anchors,
    ),
  }
  for (const [expected, { valid, reason }] of Object.entries(results))
    assert.deepEqual([valid, reason], [false, expected])
})

test('a crowd of certificates that all seem to have issued the signer’s is not worked through', () => {
  const extensions = ['authorityKeyIdentifier = none']
  const [issuer, ...namesakes] = Array.from({ length: 21 }, () =>
    pki.authority('Crowd', { by: root, key: EC }),
  ).map(holder => ({ ...holder, x509: certOf(holder) }))
  const signer = certOf(pki.person(BOB, { by: issuer, key: EC, extensions }))
  const reasonWith = (others: typeof namesakes) =>
    validateChain(
      signer,
      others.map(({ x509 }) => x509),
      trustedAnchors(),
    ).reason
  assert.deepEqual(
    [reasonWith([issuer!]), reasonWith([...namesakes, issuer!])],
    [undefined, 'incomplete-chain'],
  )
})

test('an authority vouches only within its limits', () => {
  const anchors = trustedAnchors()
  const reasonOf = (limit: string, address: string, extensions: string[] = []) => {
    const authority = pki.authority('Corp', { by: root, key: EC, extensions: [limit] })
    const below = pki.authority('Below', { by: authority, key: EC })
    const person = pki.person(address, { by: below, key: EC, extensions })
    const { valid, reason } = validateChain(certOf(person), [certOf(below), certOf(authority)], anchors)
    return valid ? 'valid' : reason
  }
  const corp = 'nameConstraints = critical, permitted;email:corp.example, permitted;email:.corp.example'
  for (const [limit, address, expected] of [
    [corp, 'ann@corp.example', 'valid'],
    [corp, 'ann@eu.corp.example', 'valid'],
    [corp, 'boss@bank.example', 'outside-limits'],
    [corp, 'boss@notcorp.example', 'outside-limits'],
    ['nameConstraints = excluded;email:.bank.example', 'boss@eu.bank.example', 'outside-limits'],
    ['nameConstraints = excluded;email:@bank.example.', 'boss@bank.example', 'outside-limits'],
    ['nameConstraints = permitted;email:@corp.example', 'ann@corp.example', 'valid'],
    ['1.2.3.4 = critical, ASN1:NULL', 'ann@corp.example', 'unknown-extension'],
  ] as const)
    assert.equal(reasonOf(limit, address), expected, `${limit} ${address}`)
  assert.equal(reasonOf(corp, 'ann@corp.example', ['1.2.3.4 = critical, ASN1:NULL']), 'unknown-extension')

  const last = pki.authority('Last', { by: root, key: EC }, 0)
  const below = pki.authority('Below', { by: last, key: EC })
  const person = pki.person(BOB, { by: below, key: EC })
  assert.equal(validateChain(certOf(person), [certOf(below), certOf(last)], anchors).reason, 'outside-limits')
  assert.ok(validateChain(certOf(pki.person(BOB, { by: last, key: EC })), [certOf(last)], anchors).valid)
})

test('nothing is encrypted to a certificate that is for signing only', async () => {
  const erin = 'erin@example.org'
  const recommendation = async (keyUsage: string) => {
    await receive(
      pki.sign(ENTITY, pki.person(erin, { by: root, extensions: [`keyUsage = ${keyUsage}`] })),
      erin,
    )
    return (await requests['smime:get-encryption-recommendation'](NOBODY, { recipient_emails: [erin] }))
      .recommendation
  }
  assert.equal(await recommendation('digitalSignature'), 'cannot-encrypt')
  assert.equal(await recommendation('digitalSignature, keyEncipherment'), 'encrypt')
})

test('a mail is encrypted to the certificate that was issued last, also after an older mail was read', async () => {
  const finn = 'finn@example.org'
  const [replaced, current] = [1, 2].map(() => pki.person(finn, { by: root }))
  for (const signer of [current!, replaced!]) await receive(pki.sign(ENTITY, signer), finn)
  db.prepare('UPDATE smime_certificates SET not_before = not_before - 86400 WHERE fingerprint = ?').run(
    fingerprintOf(replaced!),
  )
  const advice = await requests['smime:get-encryption-recommendation'](NOBODY, { recipient_emails: [finn] })
  assert.equal(advice.recipients[0]!.fingerprint, fingerprintOf(current!))
})

test('an exported key is the owner’s alone, and brings back a row that was sealed on another device', async t => {
  const [own] = await requests['smime:list-certificates'](NOBODY, { scope: 'private' })
  const filePath = pki.file('')
  t.mock.method(dialogs, 'showSave', async () => filePath)
  await requests['smime:export-to-file']({ page: {} } as RequestEvent, { id: own!.id, includePrivate: true })
  assert.equal(statSync(filePath).mode & 0o777, 0o600)
  const importAgain = async () => requests['smime:import-pkcs12'](NOBODY, { filePath })
  await assert.rejects(importAgain, /already have this key/)
  db.exec(`UPDATE smime_certificates SET encrypted_private_key = x'0102' WHERE is_private`)
  const { restored, cert } = await importAgain()
  assert.deepEqual([restored, cert.id, cert.private_key_unreadable], [true, own!.id, false])
})

test('trust follows the authorities and the user, and a rejection stays', async () => {
  const dave = 'dave@example.org'
  const message = pki.sign(ENTITY, pki.person(dave, { by: root }))
  const verdict = await receive(message, dave)
  const state = async () => [
    verdict(),
    (
      await requests['smime:get-encryption-recommendation'](NOBODY, {
        recipient_emails: [dave],
        mail_account_id: 1,
        from: ALICE,
      })
    ).recommendation,
  ]
  await requests['smime:set-trusted-ca-enabled'](NOBODY, { id: rootRow.id, enabled: false })
  assert.deepEqual(await state(), ['unconfirmed', 'cannot-encrypt'])
  await requests['smime:set-trusted-ca-enabled'](NOBODY, { id: rootRow.id, enabled: true })
  assert.deepEqual(await state(), ['verified', 'encrypt'])
  const { id } = (await requests['smime:list-certificates'](NOBODY)).find(({ email }) => email === dave)!
  await requests['smime:set-trust-status'](NOBODY, { id, status: 'rejected' })
  await receive(message, dave)
  assert.deepEqual(await state(), ['mismatch', 'cannot-encrypt'])
})

test('the built-in roots are seeded once, and a removed one returns only on demand', async () => {
  assert.ok((await seedSystemRootCAs()).seeded > 100)
  removeAuthority(listTrustedCAs().find(({ source }) => source !== 'manual')!.id)
  assert.equal((await seedSystemRootCAs()).seeded, 0)
  assert.equal((await seedSystemRootCAs({ force: true })).seeded, 1)
})

test('a system store lists each certificate for e-mail once', async () => {
  const store = {
    source: 'macos-keychain' as const,
    name: 'Store',
    program: 'cat',
    args: [root.cert, bob.cert, bob.cert],
    maxBuffer: 1e6,
  }
  assert.deepEqual(
    (await listSystemIdentities(store)).map(({ email }) => email),
    [BOB],
  )
  assert.deepEqual(await listSystemIdentities({ ...store, program: 'no-such-tool' }), [])
  await assert.rejects(listSystemIdentities({ ...store, program: 'false' }), /Store access failed/)
})

/** One file with the certificates and keys of all, which `openssl` cannot write. */
function backupOf(holders: Holder[], password: string, options = ''): string {
  const containers = holders.flatMap(holder => {
    const [, safe] = parseAsn1(
      Buffer.from(pki.pkcs12(holder, password, `-nomac ${options}`), 'base64'),
    ).children
    return parseAsn1(octetsOf(contextChild(safe, 0)!.children[0])!).children.map(nodeBytes)
  })
  const safe = sequence(oid(OID.data), tagged(0, octetString(sequence(...containers))))
  return sequence(smallInteger(3), safe).toString('base64')
}

test('a backup of many certificates imports, each of which stretches the password anew', async () => {
  const backup = backupOf([alice, bob, alice, bob, alice], 'x', '-iter 600000')
  assert.equal((await importKeyFile(Buffer.from(backup, 'base64'), 'x')).length, 5)
})

test('every certificate of a backup opens its mail, in the account that it names, and one for signing signs until it is revoked', async () => {
  const erin = 'erin@example.test'
  db.prepare(`INSERT INTO mail_accounts (id, name, email_address) VALUES (2, 'Erin', ?)`).run(erin)
  const other = pki.person(ALICE, { by: root })
  const signer = pki.person(erin, { by: root, extensions: ['keyUsage = digitalSignature'] })
  const reader = pki.person(erin, { by: root, extensions: ['keyUsage = keyEncipherment'] })
  const backup = {
    fileData: backupOf([reader, signer, other], 'x'),
    password: 'x',
    mail_account_id: 2,
    makePrimarySigning: true,
  }
  await requests['smime:import-pkcs12'](NOBODY, backup)
  await assert.rejects(async () => requests['smime:import-pkcs12'](NOBODY, backup), /already have this key/)
  for (const holder of [other, reader])
    assert.equal(
      (await processIncomingSMIME(Buffer.from(pki.encrypt(ENTITY, holder)), 2)).status,
      'encrypted',
    )
  assert.equal(getByFingerprint(fingerprintOf(other), true)!.mail_account_id, 1)
  const signs = () => getSigningCertForIdentity(2, erin)!.fingerprint
  assert.equal(signs(), fingerprintOf(signer))

  const next = pki.person(erin, { by: root })
  await requests['smime:import-pkcs12'](NOBODY, { fileData: pki.pkcs12(next, 'x'), password: 'x' })
  assert.equal(signs(), fingerprintOf(signer))
  db.prepare('UPDATE smime_certificates SET is_revoked = 1 WHERE fingerprint = ?').run(fingerprintOf(signer))
  assert.equal(signs(), fingerprintOf(next))

  const later = pki.person(erin, { by: root })
  await requests['smime:import-pkcs12'](NOBODY, { fileData: pki.pkcs12(later, 'x'), password: 'x' })
  db.prepare('UPDATE smime_certificates SET updated_at = id').run()
  requests['smime:revalidate-certificate'](NOBODY, getByFingerprint(fingerprintOf(next), true)!)
  assert.equal(signs(), fingerprintOf(later))
})

test('an own certificate serves the senders of all accounts that it names', async () => {
  const [one, two] = ['one@both.test', 'two@both.test']
  const addAccount = db.prepare('INSERT INTO mail_accounts (id, name, email_address) VALUES (?, ?, ?)')
  addAccount.run(3, 'One', one)
  addAccount.run(4, 'Two', two)
  const both = pki.person(one, { by: root, extensions: [`subjectAltName = email:${one}, email:${two}`] })
  // As a mail does that the user has signed on another device.
  upsertRecipientCert({ ...analyzeCertificate(both.pem), trust_status: 'auto-collected' })
  const file = { fileData: pki.pkcs12(both, 'x'), password: 'x', mail_account_id: 3 }
  await requests['smime:import-pkcs12'](NOBODY, file)
  const servingIn = (accountId: number, from: string) => [
    getSigningCertForIdentity(accountId, from)?.fingerprint,
    getEncryptionCertForIdentity(accountId, from)?.fingerprint,
  ]
  assert.deepEqual(servingIn(4, two), [fingerprintOf(both), fingerprintOf(both)])
  assert.deepEqual(servingIn(4, 'other@both.test'), [undefined, undefined])

  const readBy = () => chooseRecipientCertificates([two])[0]!.chosen?.fingerprint
  assert.equal(readBy(), fingerprintOf(both))
  // Others read it from now on.
  db.prepare('DELETE FROM mail_accounts WHERE id = 4').run()
  assert.equal(readBy(), undefined)
})
