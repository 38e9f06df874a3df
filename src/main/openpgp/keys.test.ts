/*
 * Exercises OpenPGP key handling end to end: GnuPG makes the keys, and mails delivered to a synced
 * account or requests from the interface bring them in. What was stored or chosen is then read
 * back through the key table, the recipient lookup and the request handlers. The tests share one
 * database, one GnuPG home and one account, so most of them use addresses of their own to stay out
 * of each other's way. Order matters for the first test, which counts exported files and so needs
 * a key table that nothing has filled yet.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { extractInnerAttachment, listInnerAttachments } from '#main/mime/EncryptedInnerParts.ts'
import { app } from '#platform/app.ts'
import { dialogs } from '#platform/dialogs.ts'
import { FILE, filePart, mailFrom, mixed, NOBODY, receive, textPart } from '#test/mail/cryptoMail.ts'
import { winmail } from '#test/mail/rawMail.ts'
import { findSecrets } from '#test/secrets.ts'
import { startGnuPG, WHILE_EXPIRED_KEYS_LASTED } from '#test/servers/gnupg.ts'
import { startMailWorld } from '#test/syncedAccount.ts'
import { buildAutocryptField, parseAutocryptHeader, readAutocryptKey } from './autocrypt/AutocryptParser.ts'
import { listPeersByEmails } from './autocrypt/AutocryptPeerDAO.ts'
import type { KeyHint } from './channels.ts'
import { storePublicKeysFromMail } from './keys/arrivingKeys.ts'
import { importKeysFromAttachment } from './keys/attachedKeys.ts'
import { exportAllKeys } from './keys/keyExport.ts'
import { importKey } from './keys/keyImport.ts'
import { keyRequests } from './keys/keyRequests.ts'
import { getByFingerprint, getById } from './keys/PGPKeyDAO.ts'
import { describeRecipientKeys } from './keys/PgpRecipientKeyLookup.ts'
import { loadOpenPgp } from './library.ts'

const world = await startMailWorld()
const gpg = startGnuPG()
after(world.close)
after(gpg.stop)
const account = await world.addAccount()

/**
 * Delivers a mail that announces the key of `address`. The defaults make a mail that counts, and
 * each option spoils or changes one aspect of it. `fields` goes in before the Date field, so it
 * has to bring its own line end.
 */
async function announce(
  address: string,
  fingerprint: string,
  { date = '1 Jan 2026', from = address, path = 'INBOX', times = 1, fields = '' } = {},
) {
  // The field is made out to `address` and not to `from`, so a different `from` yields a header
  // that speaks for somebody other than the sender.
  const field = await buildAutocryptField('Autocrypt', address, gpg.publicKey(fingerprint))
  await receive(
    account,
    mailFrom(from, `${fields}Date: ${date} 00:00 +0000\r\n${`${field}\r\n`.repeat(times)}${textPart('Hi')}`),
    path,
  )
}

test('no private key or passphrase is readable in the profile or in an answer; an export is the owner’s alone', async t => {
  const fingerprint = gpg.createKey(account.user, { passphrase: 'a rare passphrase' })
  const armored = gpg.privateKey(fingerprint, 'a rare passphrase')
  // Comes before the good import on purpose: had the refused attempt left a row behind, the next
  // import would fail as a duplicate.
  await assert.rejects(importKey({ armored, passphrase: 'wrong' }), /passphrase is wrong/)
  const request = {
    armored,
    passphrase: 'a rare passphrase',
    rememberPassphrase: true,
    mail_account_id: account.id,
  }
  const { key } = await importKey(request)
  await assert.rejects(importKey(request), /already have this key/)
  // The armor title stands in every armored private key, so searching for it finds a key written
  // as text whatever its bytes are.
  const secrets = { passphrase: Buffer.from('a rare passphrase'), key: Buffer.from('PRIVATE KEY BLOCK') }
  assert.deepEqual(findSecrets(app.getPath('userData'), secrets), [])
  // The whole answer is searched as JSON, so a column such as `encrypted_private_key` fails the
  // test by its name alone, even if its value is unreadable.
  assert.doesNotMatch(
    JSON.stringify(keyRequests['pgp:list-keys'](NOBODY, {})),
    /a rare|PRIVATE KEY|encrypted_/,
  )

  // Two bytes take the place of the stored private key, so it can no longer be decrypted. The
  // request that was refused as a duplicate a moment ago must now repair the row and keep its id,
  // since other data may refer to it.
  db.prepare("UPDATE pgp_keys SET encrypted_private_key = x'0102' WHERE id = ?").run(key.id)
  const { restored, key: again } = await importKey(request)
  assert.deepEqual([restored, again.id, again.private_key_unreadable], [true, key.id, false])

  // This key gets the label of the first one, so file names built from labels alone would collide
  // and leave fewer files. Three are expected: the table holds the private row, its public twin
  // and this public key.
  await importKey({ armored: gpg.publicKey(gpg.createKey(account.user.toUpperCase())), label: key.label! })
  const folder = mkdtempSync(join(app.getPath('userData'), 'export-'))
  t.mock.method(dialogs, 'showOpen', async () => [folder])
  await exportAllKeys()
  // The mask drops the file type bits from the mode and leaves the permissions: read and write for
  // the owner, nothing for others.
  assert.deepEqual(
    readdirSync(folder).map(name => statSync(join(folder, name)).mode & 0o777),
    [0o600, 0o600, 0o600],
  )

  // The twin is the public row with the same fingerprint. It can't be deleted while the private
  // row exists, but deleting the private row removes both, because the deletion goes by
  // fingerprint.
  const twin = getByFingerprint(fingerprint, false)!
  assert.throws(() => keyRequests['pgp:delete-key'](NOBODY, twin), /deleted with its private key/)
  keyRequests['pgp:delete-key'](NOBODY, key)
  assert.equal(getById(twin.id), undefined)
})

test('an own key that was renewed or revoked in another program is so here, once it is imported again', async () => {
  const address = 'renewed@example.org'
  const fingerprint = gpg.createKey(address, { expired: true, passphrase: 'pass' })
  const expire = (how: string[], options: string[] = []) =>
    gpg.run(['--passphrase', 'pass', ...options, '--quick-set-expire', fingerprint, ...how])
  // GnuPG's asterisk stands for the subkeys that are neither revoked nor expired, so this has to
  // run with the options for the time in which they were still valid. Afterwards the encryption
  // subkey has a date of its own.
  expire(['1d', '*'], WHILE_EXPIRED_KEYS_LASTED)
  // Imports the key as GnuPG has it now and returns four things: whether it was merged into a
  // known row, the state of the own encryption key, whether it is revoked, and whether the public
  // twin has no expiry.
  const bring = async () => {
    const armored = gpg.privateKey(fingerprint, 'pass')
    const { merged, key } = await importKey({ armored, mail_account_id: account.id })
    const own = keyRequests['pgp:own-encryption-key'](NOBODY, {
      mail_account_id: account.id,
      from: address,
    })
    const twin = getByFingerprint(fingerprint, false)!
    return [merged, own.status, key.is_revoked, twin.expiration_time === null]
  }
  assert.deepEqual(await bring(), [undefined, 'expired', false, false])
  // Nothing changed in GnuPG since the last import, so this is a plain duplicate. The later calls
  // succeed because each follows a change to the key.
  await assert.rejects(bring(), /already have this key/)
  // Extended without the part that takes encryption.
  expire(['0'])
  // Without a subkey argument only the primary key was extended. The merge happens, yet the key
  // stays expired for encryption and the twin keeps an expiry time.
  assert.deepEqual(await bring(), [true, 'expired', false, false])
  // In the colon listing each `fpr` record holds a fingerprint after a run of colons, which the
  // lookbehind skips. The primary key comes first, so `parts[1]` is the subkey.
  const parts = gpg.run(['--with-colons', '--list-keys', fingerprint]).text.match(/(?<=^fpr:+)\w+/gm)!
  expire(['0', parts[1]!])
  assert.deepEqual(await bring(), [true, 'ok', false, true])
  // The revoked copy is imported without a passphrase, and this makes it meet a row that has one
  // stored.
  const stored = { id: getByFingerprint(fingerprint, true)!.id, passphrase: 'pass' }
  assert.ok((await keyRequests['pgp:store-passphrase'](NOBODY, stored)).ok)
  gpg.revoke(fingerprint)
  assert.deepEqual(await bring(), [true, 'revoked', true, true])
})

test('a flood of names that somebody adds to copies of a key keeps no revocation out', async () => {
  const carol = gpg.createKey('carol@example.org')
  await importKey({ armored: gpg.publicKey(carol) })
  const { readKey } = await loadOpenPgp()
  // Appends names to the exported key, each as a header byte, a length byte and its text, with no
  // signature behind them. Nobody needs the private key for that. The length has one byte, so a
  // name must stay below 256 bytes.
  const arrive = async (...names: Buffer[]) => {
    const added = names.flatMap(name => [Buffer.of(0xb4, name.length), name])
    const binaryKey = Buffer.concat([gpg.run(['--export', carol]).bytes, ...added])
    await storePublicKeysFromMail([(await readKey({ binaryKey })).armor()], {})
  }
  // Each copy adds 4,900 names of 190 bytes, with 2 bytes before each: 940,800 bytes. The padding
  // letter differs per copy, so keeping the names of all copies would pile up 14,700 different
  // ones.
  for (const copy of ['a', 'b', 'c'])
    await arrive(...Array.from({ length: 4_900 }, (_, index) => Buffer.from(`${index}`.padEnd(190, copy))))
  gpg.revoke(carol)
  // The revoked key arrives without added names. It must still be merged into the stored row after
  // the three swollen copies.
  await arrive()
  assert.equal(getByFingerprint(carol, false)!.is_revoked, 1)
})

test('every key of a file is taken, and of an own key its private part, whatever stands first', async () => {
  const [own, ...others] = ['own', 'one', 'two'].map(name => gpg.createKey(`${name}@file.test`))
  // The public part of the own key stands first and its private block last, so an import that
  // stopped at the first key would store it as a mere public one.
  const ring = gpg.run(['--armor', '--export', own!, ...others]).text
  const armored = `${ring}\n${gpg.privateKey(own!)}`
  const { key } = await importKey({ armored, mail_account_id: account.id })
  assert.deepEqual([key.is_private, key.email], [true, 'own@file.test'])
  const stored = () =>
    [own!, ...others].map(fingerprint => getByFingerprint(fingerprint, false)?.trust_status)
  assert.deepEqual(stored(), ['trusted', 'trusted', 'trusted'])
  await assert.rejects(importKey({ armored }), /already have this key/)

  const enclosed = ['a', 'b'].map(name => gpg.createKey(`${name}@ring.test`))
  const file = filePart('keys.asc', Buffer.from(gpg.run(['--armor', '--export', ...enclosed]).text))
  await receive(account, mailFrom('a@ring.test', mixed(textPart('Our keys'), file)))
  for (const fingerprint of enclosed) assert.ok(getByFingerprint(fingerprint, false))
})

test('a key that names its address alone, without a name and brackets, serves that address', async () => {
  const armored = (address: string) => {
    // The user ID is the bare address. The empty passphrase is given explicitly so that GnuPG has
    // no reason to ask for one.
    gpg.run(['--passphrase', '', '--quick-gen-key', address, 'default', 'default', 'never'])
    return gpg.publicKey(address)
  }
  const { key } = await importKey({ armored: armored('bare@example.org') })
  const file = filePart('key.asc', Buffer.from(armored('friend@bare.test')))
  await receive(account, mailFrom('sender@example.org', mixed(textPart('The key of my friend'), file)))
  // The imported key is confirmed, the one that came by mail waits for confirmation, and the
  // sender who merely passed on a friend's key gets none from it.
  const reports = await describeRecipientKeys(null, [key.email, 'friend@bare.test', 'sender@example.org'])
  assert.deepEqual(
    reports.map(({ status }) => status),
    ['ok', 'unconfirmed', 'missing'],
  )
})

test('damaged keys are refused with an error', async () => {
  const armored = gpg.publicKey(gpg.createKey('damaged@example.org'))
  // The three-byte pattern is repeated over 30,000 bytes, which makes 10,000 names of one letter.
  const names = Buffer.alloc(30_000, Buffer.of(0xb4, 1, 0x61))
  const block = (bytes: Buffer) =>
    `-----BEGIN PGP PUBLIC KEY BLOCK-----\n\n${bytes.toString('base64')}\n-----END PGP PUBLIC KEY BLOCK-----`
  const hugeLength = Buffer.from([0xc6, 0xff, 0xff, 0xff, 0xff, 0xff, 4])
  // The cases run from no armor at all, over armor that is cut off, to whole armor around bad
  // contents. The one with `names` begins with an intact key, so it is the mass of names behind it
  // that must be refused.
  for (const text of [
    '',
    'hello',
    armored.slice(0, 200),
    block(hugeLength),
    `${block(hugeLength)}\n${block(hugeLength)}`,
    block(Buffer.concat([gpg.run(['--export', 'damaged@example.org']).bytes, names])),
    block(Buffer.alloc(100_000, 0x99)),
  ])
    await assert.rejects(importKey({ armored: text }), Error)
})

test('an Autocrypt header is read strictly', () => {
  const read = (value: string) => parseAutocryptHeader(value)
  // The address loses its brackets and capitals, `_x` and the bare word are skipped, and the
  // folded key data is joined: `QU` and `JD` become `QUJD`.
  assert.deepEqual(read('addr=<A@B.test>; _x=1; word; prefer-encrypt=MUTUAL;\r\n keydata=QU\r\n JD'), {
    addr: 'a@b.test',
    preferEncrypt: 'mutual',
    keydata: 'QUJD',
  })
  // An unknown attribute without a leading underscore makes the header invalid, unlike `_x` above.
  // The others lack an address or key data, have data that is not base64, or are too long.
  for (const value of [
    'addr=a@b.test; type=1; keydata=QUJD',
    'keydata=QUJD',
    'addr=a@b.test',
    'addr=a@b.test; keydata=***',
    `addr=a@b.test; keydata=${'A'.repeat(10_240)}`,
  ])
    assert.equal(read(value), null, value.slice(0, 40))
})

test('a key with many names and signatures is announced in a field that readers take', async () => {
  const address = 'popular@example.org'
  const key = gpg.createKey(address, { algorithms: ['rsa3072', 'rsa3072'] })
  for (let name = 0; name < 12; name++) gpg.run(['--quick-add-uid', key, `Me <name${name}@example.org>`])
  const field = await buildAutocryptField('Autocrypt', address, gpg.publicKey(key))
  // The parser takes the value without the field name. It refuses key data of 10,240 characters,
  // so the builder has to keep a key with 13 names below that limit.
  const header = parseAutocryptHeader(field.replace('Autocrypt: ', ''))
  assert.equal((await readAutocryptKey(header!))?.fingerprint, key)
})

test('a key with two addresses is announced to the readers of one without the other', async () => {
  const key = gpg.createKey('tips@example.org')
  gpg.run(['--quick-add-uid', key, 'Me <private@example.org>'])
  const field = await buildAutocryptField('Autocrypt', 'tips@example.org', gpg.publicKey(key))
  const header = parseAutocryptHeader(field.replace('Autocrypt: ', ''))!
  assert.equal((await readAutocryptKey(header))?.fingerprint, key)
  // Names stand as plain text between the binary parts of a key, and latin1 turns each byte into
  // one character, so a text search over the decoded bytes finds them.
  const names = Buffer.from(header.keydata, 'base64').toString('latin1')
  assert.deepEqual([names.includes('tips@'), names.includes('private@')], [true, false])
})

test('only the sender’s own single header outside junk teaches a key, and an older one never replaces a newer', async () => {
  const address = 'peer@example.org'
  const [older, newer] = [gpg.createKey(address), gpg.createKey(address)]
  // Five mails that must teach nothing: another sender, two senders, the junk folder, a doubled
  // header and a failed DMARC check. None may leave a peer, so one look after the loop covers them
  // all.
  for (const doubt of [
    { from: 'other@example.org' },
    { from: `${address}, other@example.org` },
    { path: 'Junk' },
    { times: 2 },
    { fields: 'Authentication-Results: mx; dmarc=fail (p=reject) header.from=example.org\r\n' },
  ])
    await announce(address, newer, doubt)
  assert.deepEqual(listPeersByEmails([address]), [])
  const look = async () => {
    const [report] = await describeRecipientKeys(account.id, [address.toUpperCase()])
    return [report!.status, report!.chosen?.fingerprint, report!.chosen?.source, report!.hasChanged]
  }
  await announce(address, newer, { date: '2 Jan 2026' })
  assert.deepEqual(await look(), ['ok', newer, 'direct', false])
  // This mail arrives later but is dated 1 January, a day before the one already taken. The choice
  // stays with `newer`, while `hasChanged` records that a different key was seen.
  await announce(address, older)
  assert.deepEqual(await look(), ['ok', newer, 'direct', true])
  assert.equal(getByFingerprint(newer, false)?.label, `Someone <${address}>`)
})

test('a key that arrives never displaces a confirmed one: it is a conflict until the user decides', async () => {
  const address = 'friend@example.org'
  const [confirmed, rival] = [gpg.createKey(address), gpg.createKey(address)]
  const { key } = await importKey({ armored: gpg.publicKey(confirmed) })
  // Times are whole seconds, and a rival competes only if it came after the confirmation. Moving
  // that back by a minute keeps both from falling into the same second.
  db.prepare('UPDATE pgp_keys SET trusted_at = trusted_at - 60 WHERE id = ?').run(key.id)
  await announce(address, rival)
  const look = async () => {
    const [report] = await describeRecipientKeys(account.id, [address])
    return [
      report!.chosen?.fingerprint,
      report!.conflicts.map(({ fingerprint, way, from }) => [fingerprint, way, from]),
    ]
  }
  assert.deepEqual(await look(), [confirmed, [[rival, 'autocrypt', address]]])
  // Confirms the key anew as of now, so the rival no longer counts as having come later and the
  // conflict goes away.
  keyRequests['pgp:keep-confirmed-key'](NOBODY, key)
  assert.deepEqual(await look(), [confirmed, []])
})

test('an expired confirmed key stops the mail, and a revoked one gives way only with a warning', async () => {
  // `spoil` runs after the import, so the confirmed copy is stored unrevoked and the revocation
  // reaches it only through the text of a mail. The announcement of a second key follows, to offer
  // an alternative.
  const choiceBeside = async (address: string, spoil: (fingerprint: string) => string, expired = false) => {
    const confirmed = gpg.createKey(address, { expired })
    await importKey({ armored: gpg.publicKey(confirmed) })
    await receive(account, mailFrom(address, textPart(spoil(confirmed))))
    await announce(address, gpg.createKey(address))
    const [report] = await describeRecipientKeys(account.id, [address])
    return [report!.status, report!.chosen?.source, report!.confirmedKeyRevoked]
  }
  const revocation = (fingerprint: string) => {
    gpg.revoke(fingerprint)
    return gpg.publicKey(fingerprint)
  }
  // The expired key stays the chosen one although a valid one was announced. With the revoked key
  // the announced one is used, and `confirmedKeyRevoked` carries the warning.
  assert.deepEqual(await choiceBeside('late@example.org', () => 'Hi', true), ['expired', 'trusted', false])
  assert.deepEqual(await choiceBeside('robbed@example.org', revocation), ['ok', 'direct', true])
})

test('the files and pictures of a decrypted mail are listed, and a row opens its own or none', async () => {
  const picture = `Content-ID: <logo>\r\n${filePart('logo.png', FILE, 'image/png')}`
  const [html, bill] = [textPart('<img src="cid:logo">', 'text/html'), filePart('bill.pdf', FILE)]
  const notes = 'Content-Type: text/plain\r\nContent-Disposition: inline; filename="notes.txt"\r\n\r\nHi'
  // The number in a part id is the position within the mail, counted from 1. The HTML text takes
  // 1, so the files begin at `ENC:2`, and the inline text counts as a file because it has a name.
  const files = await listInnerAttachments(Buffer.from(mixed(html, picture, bill, notes)))
  assert.deepEqual(
    files.map(({ partId, filename, mimeType }) => [partId, filename, mimeType]),
    [
      ['ENC:2', 'logo.png', 'image/png'],
      ['ENC:3', 'bill.pdf', 'application/pdf'],
      ['ENC:4', 'notes.txt', 'text/plain'],
    ],
  )
  const row = {
    part_id: 'ENC:3',
    filename: 'bill.pdf',
    mime_type: 'application/pdf',
    size: FILE.length,
    cid: null,
  }
  const other = filePart('other.zip', Buffer.from('PK'), 'application/zip')
  const readFrom = async (...parts: string[]) =>
    (await extractInnerAttachment(Buffer.from(mixed(...parts)), row))?.buf
  // The bill is now the second part and `ENC:3` is the zip file, so the position alone would open
  // the wrong one. The rest of the row has to lead to the bill.
  assert.deepEqual(await readFrom(html, bill, other), FILE)
  // Without the bill nothing may open, not even the picture, which has the same bytes and size but
  // another name and type.
  assert.equal(await readFrom(html, picture, other), undefined)
})

test('what an encrypted winmail.dat does not give away stays within reach', async () => {
  const namesIn = async (...files: { name?: string; content: string }[]) => {
    const entity = mixed(textPart('Hi'), filePart('winmail.dat', winmail({}, files), 'application/ms-tnef'))
    return (await listInnerAttachments(Buffer.from(entity))).map(({ filename }) => filename)
  }
  const bill = { name: 'bill.pdf', content: 'A bill' }
  assert.deepEqual(await namesIn(bill), ['bill.pdf'])
  // The second file has neither name nor content and can't be listed on its own, so the container
  // itself is offered beside the bill.
  assert.deepEqual(await namesIn(bill, { content: '' }), ['bill.pdf', 'winmail.dat'])
})

test('a key server is believed in nothing', async t => {
  const [wanted, other] = [gpg.createKey('wanted@example.org'), gpg.createKey('else@example.org')]
  let answer: string | null = null
  // The reply is built from `answer` at the time of the call, so a test sets that variable first.
  // Null gives status 404.
  const fetch = t.mock.method(
    globalThis,
    'fetch',
    async () => new Response(answer, { status: answer ? 200 : 404 }),
  )
  const server = 'https://keys.example.test/'
  const refresh = (given: string | null) => {
    answer = given
    return keyRequests['pgp:refresh-key-from-keyserver'](NOBODY, {
      fingerprint: wanted.toLowerCase(),
      server,
    })
  }
  const refusals = [
    [null, /does not know/],
    [gpg.publicKey(other), /different key/],
    [gpg.privateKey(wanted), /private key/],
    ['x'.repeat(6e6), /byte limit/],
  ] as const
  for (const [given, error] of refusals) assert.match(JSON.stringify(await refresh(given)), error)
  // The fallback makes one check of two: the result is undefined only if neither key was stored by
  // the refused answers.
  assert.equal(getByFingerprint(wanted, false) ?? getByFingerprint(other, false), undefined)
  assert.deepEqual(await refresh(gpg.publicKey(wanted)), { ok: true })
  assert.equal(getByFingerprint(wanted, false)!.trust_status, 'pending')

  // The server puts the foreign key first. The results must put the key that names the searched
  // address before it, and mark the other as no match.
  answer = gpg.publicKey(other) + gpg.publicKey(wanted)
  const found = await keyRequests['pgp:search-keyserver'](NOBODY, { query: 'wanted@example.org', server })
  assert.deepEqual(found.ok && found.results.map(key => [key.fingerprint, key.query_email_match]), [
    [wanted, true],
    [other, false],
  ])
  const asked = () => String(fetch.mock.calls.at(-1)!.arguments[0])
  assert.equal(asked(), `${server}vks/v1/by-email/wanted%40example.org`)
  await keyRequests['pgp:search-keyserver'](NOBODY, { query: `0x${wanted}`, server })
  assert.equal(asked(), `${server}vks/v1/by-fingerprint/${wanted}`)
})

test('a key serves each address of its owner that the user has confirmed it for, and no other', async () => {
  const [main, second, third] = ['main@two.test', 'second@two.test', 'third@two.test']
  const fingerprint = gpg.createKey(second)
  // The key is made for `second`, gets the other two names later, and has `main` as its primary
  // one. So neither the primary name nor the order of names tells which address it may serve.
  for (const address of [third, main]) gpg.run(['--quick-add-uid', fingerprint, `Main <${address}>`])
  gpg.run(['--quick-set-primary-uid', fingerprint, `Main <${main}>`])
  const armored = gpg.publicKey(fingerprint)
  const confirm = async (email: string) => {
    const { id } = getByFingerprint(fingerprint, false)!
    return (await keyRequests['pgp:set-trust-status'](NOBODY, { id, status: 'trusted', email })).ok
  }
  const states = async () =>
    (await describeRecipientKeys(null, [main, second, third])).map(({ status }) => status)

  const file = filePart('key.asc', Buffer.from(armored))
  await receive(account, mailFrom(second, mixed(textPart('My key'), file)))
  // The key names all three addresses, but it came from `second` and is a candidate for that one
  // alone. Once confirmed there, it is offered for the other two as well, still unconfirmed.
  assert.deepEqual(await states(), ['missing', 'unconfirmed', 'missing'])
  assert.ok(await confirm(second))
  assert.deepEqual(await states(), ['unconfirmed', 'ok', 'unconfirmed'])

  // Importing a trusted key as pending for a further address reports that address as open, and
  // neither confirms it nor takes away the trust for `second`.
  const found = await importKey({ armored, trust: 'pending', address: main })
  assert.equal(found.unconfirmedFor, main)
  assert.deepEqual(await states(), ['unconfirmed', 'ok', 'unconfirmed'])
  assert.ok(await confirm(main))
  assert.deepEqual(await states(), ['ok', 'ok', 'unconfirmed'])
  assert.equal(await confirm('boss@two.test'), false)
  await assert.rejects(importKey({ armored, address: main }), /already have this key/)

  const { pid } = await receive(account, mailFrom(third, mixed(textPart('Again'), file)))
  const attachmentId = db
    .prepare<[number], number>('SELECT id FROM attachments WHERE mail_pid = ?')
    .pluck()
    .get(pid)!
  // The row is already trusted for two addresses, yet the hint must ask about the sender's
  // address, as pending and with the mail it came from.
  const hints: KeyHint[] = []
  await importKeysFromAttachment(attachmentId, hint => hints.push(hint))
  assert.deepEqual(
    hints.map(({ email, trust_status, source_mail_pid }) => [email, trust_status, source_mail_pid]),
    [[third, 'pending', pid]],
  )
  assert.ok(await confirm(third))
  assert.deepEqual(await states(), ['ok', 'ok', 'ok'])
})

test('of two keys for an address, the one that the user confirmed for it last is taken', async () => {
  const [old, current] = ['old@moved.test', 'current@moved.test']
  const [renewed, former] = [gpg.createKey(old), gpg.createKey(current)]
  gpg.run(['--quick-add-uid', renewed, `Me <${current}>`])
  const { key } = await importKey({ armored: gpg.publicKey(renewed), address: old })
  await importKey({ armored: gpg.publicKey(former) })
  // Spreads the confirmations apart, since both imports may fall into one second. If both were
  // confirmed at 1000, `renewed` gets 980 and `former` 990, and the later one wins.
  db.prepare('UPDATE pgp_keys SET trusted_at = trusted_at - iif(id = ?, 20, 10)').run(key.id)
  const chosen = async () => (await describeRecipientKeys(null, [current]))[0]!.chosen?.fingerprint
  assert.equal(await chosen(), former)
  // Confirming it for a further address also sets its `trusted_at` to now, which puts it ahead of
  // `former`.
  await keyRequests['pgp:set-trust-status'](NOBODY, { id: key.id, status: 'trusted', email: current })
  assert.equal(await chosen(), renewed)
})

test('an own key that also names the address of others gives way to theirs, and stands in for none', async () => {
  const [office, former] = ['office@firm.test', 'me@former.test']
  const own = gpg.createKey('me@firm.test')
  for (const address of [office, former]) gpg.run(['--quick-add-uid', own, `Me <${address}>`])
  gpg.run(['--quick-set-primary-uid', own, `Me <${former}>`])
  await importKey({ armored: gpg.privateKey(own), mail_account_id: account.id })
  const chosen = async () =>
    (await describeRecipientKeys(account.id, [office, former])).map(report => report.chosen?.fingerprint)
  // The own key is offered for its primary address but not for `office`, which it merely names as
  // well. Sealing mail to a colleague with it would leave them unable to read it.
  assert.deepEqual(await chosen(), [undefined, own])
  const theirs = [office, former].map(address => gpg.createKey(address))
  for (const fingerprint of theirs) await importKey({ armored: gpg.publicKey(fingerprint) })
  assert.deepEqual(await chosen(), theirs)

  const addAlias = 'INSERT INTO mail_account_aliases (mail_account_id, email_address) VALUES (?, ?)'
  // As an alias, `office` becomes an address of the account itself, so the own key now wins there.
  // `former` is still treated as somebody else's.
  db.prepare(addAlias).run(account.id, office)
  assert.deepEqual(await chosen(), [own, theirs[1]])
})
