/*
 * Sends OpenPGP mail through the real sending code to a test mail server and lets GnuPG, a
 * separate implementation, verify and decrypt what arrived. GnuPG's keyring holds the recipients'
 * secret keys, while the app's database gets their public ones, so a test can read a mail as its
 * recipient would. The tests cover the form on the wire, the choice of keys, Bcc, Sent copies and
 * drafts, the outbox after lost answers, refusals, and Autocrypt between two accounts. They share
 * one world, one keyring and the three recipients created at the top; each test adds accounts of
 * its own.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { after, test } from 'node:test'
import { exportMailAttachmentsToTemp } from '#main/attachments/handOver/saveAttachments.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { prepareEncryptedAttachments } from '#main/decryption/EncryptedAttachmentContent.ts'
import { provideUnfiledCopies } from '#main/localCopy/mails/unfiledCopies.ts'
import { setAccountAutocryptPreferEncrypt } from '#main/openpgp/autocrypt/AutocryptPeerDAO.ts'
import { getEncryptionRecommendation } from '#main/openpgp/autocrypt/recommendation.ts'
import type { KeyToGenerate } from '#main/openpgp/channels.ts'
import { generateKey, importKey } from '#main/openpgp/keys/keyImport.ts'
import { keyRequests } from '#main/openpgp/keys/keyRequests.ts'
import { clearDecryptedContent } from '#main/security/DecryptedContentCache.ts'
import type { RequestEvent } from '#platform/types.ts'
import { cryptoOptions, NOBODY, opened, receive, TEXT } from '#test/mail/cryptoMail.ts'
import { addSendingAccount, PICTURE, readWithPython, sourcesOnServer, userFile } from '#test/sending.ts'
import { startGnuPG } from '#test/servers/gnupg.ts'
import { startMailWorld, until } from '#test/syncedAccount.ts'
import { scheduleDelayedSend } from '../outbox/delayedSends.ts'
import { addToOutbox, getOutboxItems } from '../outbox/OutboxDAO.ts'
import { outboxRequests } from '../outbox/outboxRequests.ts'
import { processOutbox } from '../outbox/processOutbox.ts'
import { encryptDraftToSelf } from '../protection/protect.ts'
import { sendRequests } from '../sendRequests.ts'
import { sendSMTPMail } from '../sendSMTPMail.ts'
import { dropCopiesOfMails, reactivateFailedSentCopies } from '../sentCopies/SentCopyDAO.ts'
import { readUnfiledSource } from '../sentCopies/unfiledFiles.ts'

const world = await startMailWorld()
const gpg = startGnuPG()
after(world.close)
after(gpg.stop)

/**
 * Adds an account with a generated key for its address. GnuPG gets only the public half: it can
 * check the account's signatures, but what it decrypts it must open with a recipient's key.
 */
async function sender(t: Parameters<typeof addSendingAccount>[1], key: Partial<KeyToGenerate> = {}) {
  const account = await addSendingAccount(world, t)
  const { publicKey } = await generateKey({
    name: 'Me',
    email: account.user,
    mail_account_id: account.id,
    ...key,
  })
  gpg.run(['--import'], publicKey.armored_key!)
  // Returns the last message that the server received. A mail with Bcc recipients arrives as more
  // than one delivery when encrypted, so tests of those read account.smtp.received themselves.
  const send = async (fields: Parameters<typeof account.mail>[0]) => {
    const outcome = await sendSMTPMail(account.mail(fields))
    assert.ok(outcome.ok, JSON.stringify(outcome))
    return account.smtp.received.at(-1)!.raw
  }
  return { ...account, key: publicKey, send }
}

/**
 * The secret key stays with GnuPG and the app imports the public one. With 'pending' the key is
 * known but unconfirmed, and encrypting to it is refused as PGP_UNTRUSTED_KEYS.
 */
async function knownRecipient(
  address: string,
  options?: Parameters<typeof gpg.createKey>[1],
  trust?: 'pending',
) {
  const fingerprint = gpg.createKey(address, options)
  await importKey({ armored: gpg.publicKey(fingerprint), trust })
  return fingerprint
}

await knownRecipient('bob@example.org')
await knownRecipient('carol@example.org', { algorithms: ['rsa2048', 'rsa2048'] })
await knownRecipient('hidden@example.org')

/** A mail that is signed and encrypted in a thread. */
const LONG_FILE = 'From the file \n'.repeat(8_000)

/**
 * Made of what a signature survives badly: lines that start with "From ", trailing spaces and a
 * file name beyond ASCII. Of the two forwarded messages, safe.eml passes the scan in maySend7bit
 * and may stay readable, while wide.eml fails it by its trailing space and its "From here" line
 * and goes as base64.
 */
const content = () => ({
  mail_body: `<p>${TEXT}</p><p>From here on </p><img src="${PICTURE}">`,
  attachments: [
    { filename: 'Übersicht.txt', path: userFile('a.txt', LONG_FILE) },
    { filename: 'safe.eml', path: userFile('a.eml', 'Subject: Safe\n\nText\n') },
    { filename: 'wide.eml', path: userFile('b.eml', `Subject: Wide\n\n${TEXT} \nFrom here`) },
  ],
})

for (const key of [{}, { keyType: 'rsa', rsaBits: 2048 }] satisfies Partial<KeyToGenerate>[]) {
  test(`GnuPG verifies and decrypts what a generated ${key.keyType ?? 'ecc'} key sends`, async t => {
    const account = await sender(t, { ...key, passphrase: 'secret' })
    // The text between VALIDSIG and the fingerprint is left open because GnuPG names the key that
    // signed first and the primary key last, and the signature may come from a subkey.
    const good = new RegExp(`VALIDSIG .*${account.key.fingerprint}`)
    // Three shapes of mail, since each gives the signed part another structure: a body with
    // picture and files, HTML alone, and an empty body.
    for (const fields of [content(), { mail_body: 'Just <b>text</b>' }, { mail_body: '' }]) {
      const signed = await account.send({
        ...fields,
        pgpOptions: cryptoOptions({ sign: true, passphrase: 'secret' }),
      })
      assert.match(gpg.verify(signed), good)
      assert.match(signed.toString(), /micalg=pgp-sha\d+;/)
    }
    // Without signing, the decrypted status must not show a valid signature either, which is why
    // the match is compared with the flag instead of merely being expected.
    for (const sign of [false, true]) {
      const wire = await account.send({
        ...content(),
        pgpOptions: cryptoOptions({ encrypt: true, sign, passphrase: 'secret' }),
      })
      const { bytes, status } = gpg.run(['--decrypt'], wire)
      assert.equal(good.test(status), sign)
      const { parts } = readWithPython(bytes)
      assert.ok(parts.some(part => part.text.includes(TEXT)))
      assert.ok(
        parts.some(part => part.filename === 'Übersicht.txt' && part.text.startsWith('From the file')),
      )
      // The outside may show nothing but the three parts of PGP/MIME; names and types of the
      // attachments appear only after decryption.
      assert.deepEqual(
        readWithPython(wire).parts.map(part => part.type),
        ['multipart/encrypted', 'application/pgp-encrypted', 'application/octet-stream'],
      )
    }
  })
}

test('keys of kinds that nobody makes any more still sign and encrypt', async t => {
  const account = await addSendingAccount(world, t)
  const own = gpg.createKey(account.user, { algorithms: ['dsa2048', 'elg2048'] })
  await importKey({ armored: gpg.privateKey(own), mail_account_id: account.id })
  await knownRecipient('old@example.org', { algorithms: ['rsa1024', 'rsa1024'] })
  const pgpOptions = cryptoOptions({ encrypt: true, sign: true })
  assert.ok((await sendSMTPMail(account.mail({ to: ['old@example.org'], pgpOptions }))).ok)
  const { status } = gpg.run(['--decrypt'], account.smtp.received.at(-1)!.raw)
  // Two ENC_TO lines stand for two keys that can open the mail: the recipient's and the sender's
  // own.
  assert.deepEqual([status.match(/ENC_TO/g)!.length, status.includes(`VALIDSIG ${own}`)], [2, true])
})

test('an own key serves the senders of all accounts that it names', async t => {
  const [first, second] = [await addSendingAccount(world, t), await addSendingAccount(world, t)]
  const own = gpg.createKey(first.user)
  const pgpOptions = cryptoOptions({ encrypt: true, sign: true })
  const armored = gpg.privateKey(own)
  await importKey({ armored, mail_account_id: first.id })
  // The key belongs to the first account and names only its address, so the second account cannot
  // use it yet. Which PGP error comes is left open.
  assert.match(JSON.stringify(await sendSMTPMail(second.mail({ pgpOptions }))), /PGP_/)

  gpg.run(['--quick-add-uid', own, `Me <${second.user}>`])
  // Imported again without an account: now the address in the added user ID alone must make the
  // key serve the second sender.
  await importKey({ armored: gpg.privateKey(own) })
  assert.ok((await sendSMTPMail(second.mail({ pgpOptions }))).ok)
  const { raw } = second.smtp.received.at(-1)!
  assert.match(gpg.run(['--decrypt'], raw).status, new RegExp(`VALIDSIG ${own}`))
  assert.match(raw.toString(), new RegExp(`Autocrypt: addr=${second.user}`))
  // Exactly one entry is expected, so the second import must not show up as another key beside the
  // first.
  const offered = keyRequests['pgp:list-keys'](NOBODY, { mail_account_id: second.id, from: second.user })
  assert.deepEqual(
    offered.map(({ fingerprint, is_private }) => [fingerprint, is_private]),
    [[own, true]],
  )
})

test('the user’s latest key signs, although an old one is the default or is used for reading', async t => {
  const account = await addSendingAccount(world, t)
  const bring = (fingerprint: string, more = {}) =>
    importKey({ armored: gpg.privateKey(fingerprint, 'old'), mail_account_id: account.id, ...more })
  const signer = async () => {
    const outcome = await sendSMTPMail(account.mail({ pgpOptions: cryptoOptions({ sign: true }) }))
    assert.ok(outcome.ok, JSON.stringify(outcome))
    return /VALIDSIG (\w+)/.exec(gpg.verify(account.smtp.received.at(-1)!.raw))?.[1]
  }
  // Created before the key called old but imported after it, so it is the import that makes it the
  // latest here.
  const latest = gpg.createKey(account.user)
  await bring(gpg.createKey(account.user, { expired: true }), { makePrimary: true })
  const { key: old } = await bring(gpg.createKey(account.user, { passphrase: 'old' }))
  // Both imports can fall into the same second, which would leave the order of the two keys open.
  // Sixty seconds put them clearly apart.
  db.prepare('UPDATE pgp_keys SET updated_at = updated_at - 60 WHERE id = ?').run(old.id)
  await bring(latest)
  assert.equal(await signer(), latest)
  // Storing a passphrase and validating again both work on the old key's row. Neither may make it
  // count as newer than the key imported last.
  await keyRequests['pgp:store-passphrase'](NOBODY, { id: old.id, passphrase: 'old' })
  await keyRequests['pgp:revalidate-key'](NOBODY, old)
  assert.equal(await signer(), latest)
})

test('an encrypted mail has its files while a full mailbox keeps its copy out', async t => {
  // Connects the reading of mails to the copies that are not on the server yet; the files of the
  // sent mail have to come from there while the APPEND is refused.
  provideUnfiledCopies({ read: readUnfiledSource, drop: dropCopiesOfMails })
  const account = await sender(t, { passphrase: 'secret' })
  // Refuses a single APPEND. The retry after reactivateFailedSentCopies gets through, so the last
  // check sees the mail once it is filed.
  account.proxy.onCommand(/ APPEND /, { refuse: 'NO [OVERQUOTA] Full' }, 1)
  const attachments = [{ filename: 'plan.txt', path: userFile('plan.txt', 'the plan') }]
  await account.send({ attachments, pgpOptions: cryptoOptions({ encrypt: true, passphrase: 'secret' }) })
  await until(() => account.jobs()[0]?.status === 'failed')
  // Looks the Sent row up on each call, so that it follows the mail even if filing gives it
  // another row.
  const forwarded = async () => {
    const { files } = await exportMailAttachmentsToTemp(account.rows('Sent')[0]!.pid)
    return files.map(({ filename, filePath }) => [filename, readFileSync(filePath, 'utf8')])
  }
  assert.deepEqual(await forwarded(), [['plan.txt', 'the plan']])
  // As after a restart.
  clearDecryptedContent('restart')
  // With the decrypted content gone, the files can be had again only by decrypting the copy, which
  // needs the passphrase because it was given for the send alone and not stored.
  assert.ok((await prepareEncryptedAttachments(account.rows('Sent')[0]!.pid, 'secret')).ok)
  assert.deepEqual(await forwarded(), [['plan.txt', 'the plan']])
  reactivateFailedSentCopies()
  await account.settled()
  assert.deepEqual(await forwarded(), [['plan.txt', 'the plan']])
})

test('a sent mail stays readable and is found, though its copy opens only with a passphrase that is not stored', async t => {
  const account = await sender(t, { passphrase: 'secret' })
  await account.send({ pgpOptions: cryptoOptions({ encrypt: true, passphrase: 'secret' }) })
  await account.settled()
  // Fetches the copy that was filed on the server. It cannot be opened without the passphrase,
  // hence 'locked', yet body and search text must still be those known from sending.
  await account.sync()
  const row = await opened(account.rows('Sent')[0]!.pid)
  assert.partialDeepStrictEqual(row, {
    mail_body: '<p>Hello</p>',
    body_search_text: 'Hello',
    crypto_content_status: 'locked',
  })
})

test('the Sent copy and a draft are encrypted and can be read again; Bcc is neither named nor gossiped, nor its key', async t => {
  const account = await sender(t)
  const fields = { cc: ['carol@example.org'], bcc: ['hidden@example.org'], mail_body: '<p>Plain words</p>' }
  await account.send({ ...fields, pgpOptions: cryptoOptions({ encrypt: true, sign: true }) })
  // Bcc recipients get a delivery of their own. The visible one is encrypted to Bob, Carol and the
  // sender, which makes three ENC_TO lines; the hidden one to its recipient and the sender, which
  // makes two. A third line there, or a fourth in the first, would give the Bcc away by its key.
  const deliveries = account.smtp.received.map(({ to, raw }) => ({ to, raw, ...gpg.run(['--decrypt'], raw) }))
  assert.deepEqual(
    deliveries.map(({ to, status, text }) => [
      to,
      status.match(/ENC_TO/g)!.length,
      text.includes('Plain words'),
    ]),
    [
      [['bob@example.org', 'carol@example.org'], 3, true],
      [['hidden@example.org'], 2, true],
    ],
  )
  const { raw: wire, text: inner } = deliveries[0]!
  // Bob and Carol are two visible recipients besides the sender, the least for which gossipFields
  // writes anything. The fields belong inside the encrypted part, so the wire is checked for their
  // absence below.
  assert.deepEqual(inner.match(/(?<=^Autocrypt-Gossip: addr=)[^;]+/gm), [
    'bob@example.org',
    'carol@example.org',
  ])
  assert.doesNotMatch(wire + inner, /hidden@/)
  assert.doesNotMatch(wire.toString(), /Gossip|Plain words/)

  await account.settled()
  assert.doesNotMatch(String(await sourcesOnServer(account, 'Sent')), /Plain words/)
  await account.sync()
  // Reads the copy back from the server with the account's own key, which works only because the
  // sender is always among the recipient keys.
  const copy = await opened(account.rows('Sent')[0]!.pid)
  assert.deepEqual([copy.mail_body.includes('Plain words'), copy.pgp_signature_state], [true, 'valid'])

  // A draft is the opposite case: it has to keep its Bcc, or the recipient would be lost when
  // writing goes on. The field goes into the content before encryption and must come back when the
  // draft is opened from the server.
  const text = Buffer.from(`Bcc: hidden@example.org\r\n${inner}`)
  const draft = await encryptDraftToSelf(account.id, text, 'pgp', account.user)
  assert.doesNotMatch(draft.toString(), /Plain words/)
  const elsewhere = await receive(account, draft, 'Drafts')
  assert.match(elsewhere.mail_body, /Plain words/)
  assert.match(JSON.stringify(elsewhere.mail_bcc), /hidden@example.org/)
})

test('after a kill, an encrypted mail that the provider has filed leaves for its Bcc recipients alone', async t => {
  const account = await sender(t)
  // The server has accepted the mail, but the connection is cut before its 250 arrives, so the app
  // cannot know whether the first delivery went through.
  account.line.onAnswer(/^250 .*queued/i, { cut: 'before' }, 1)
  const bcc = ['hidden@example.org']
  addToOutbox(account.mail({ bcc, pgpOptions: cryptoOptions({ encrypt: true }) }))
  await processOutbox()
  // Plays a provider that files sent mail by itself. This copy is the evidence that the visible
  // recipients have been served.
  await account.append('Sent', account.smtp.received[0]!.raw)
  await account.sync()
  // As the kill would leave it.
  db.prepare("UPDATE outbox SET status = 'sending', refused_json = NULL").run()
  // Clears the waiting time that a broken connection can leave behind, so that the next run does
  // not skip the account.
  BackoffManager.clearBackoff(account.id)
  await processOutbox()
  outboxRequests['outbox:retry']({} as RequestEvent, getOutboxItems()[0]!.id)
  await until(() => getOutboxItems().length === 0)
  // Bob appears once although his answer was lost; a repeated first delivery would put him here
  // twice.
  assert.deepEqual(
    account.smtp.received.map(({ to }) => to),
    [['bob@example.org'], bcc],
  )
  await account.settled()
})

test('whom the server refuses an encrypted mail is known, also when its answer was lost and Bcc recipients are to get it yet', async t => {
  const account = await sender(t)
  account.line.onAnswer(/^250 .*queued/i, { cut: 'before' }, 1)
  // Carol is refused during the first delivery and Bob is accepted. Losing the final answer must
  // not lose this knowledge.
  account.smtp.refuse('recipient', 550, 'No such user', 'carol@example.org')
  const [cc, bcc] = [['carol@example.org'], ['hidden@example.org']]
  addToOutbox(account.mail({ cc, bcc, pgpOptions: cryptoOptions({ encrypt: true }) }))
  await processOutbox()
  await account.append('Sent', account.smtp.received[0]!.raw)
  BackoffManager.clearBackoff(account.id)
  await processOutbox()
  outboxRequests['outbox:retry']({} as RequestEvent, getOutboxItems()[0]!.id)
  await until(() => account.smtp.received.length === 2)
  assert.deepEqual(account.smtp.received[1]!.to, bcc)
  await until(() => getOutboxItems()[0]?.status === 'failed')
  // Only Carol remains in the failed item. Bob and the Bcc recipient have been served, and a
  // further retry must not reach them again.
  assert.partialDeepStrictEqual(getOutboxItems(), [{ to_addresses: [], cc_addresses: cc, bcc_addresses: [] }])
  await account.settled()
})

test('nothing leaves when a key is missing or may not be used', async t => {
  const account = await sender(t, { passphrase: 'secret' })
  await knownRecipient('pending@example.org', {}, 'pending')
  await knownRecipient('expired@example.org', { expired: true })
  const revoked = await knownRecipient('revoked@example.org')
  // Revoked only after the first import, so the second import must bring the revocation to a key
  // that the app already holds.
  gpg.revoke(revoked)
  await importKey({ armored: gpg.publicKey(revoked) })
  const encrypt = cryptoOptions({ encrypt: true })
  // Each error is the code, a colon and the address or fingerprint concerned. Nobody@ comes back
  // in lower case because addresses are normalized first. With a pending and a revoked recipient
  // in one mail only the revoked one is named, since revocation is checked before trust.
  const cases: [Parameters<typeof account.mail>[0], string][] = [
    [{ bcc: ['Nobody@example.org'], pgpOptions: encrypt }, 'PGP_MISSING_KEYS:nobody@example.org'],
    [{ to: ['pending@example.org'], pgpOptions: encrypt }, 'PGP_UNTRUSTED_KEYS:pending@example.org'],
    [{ to: ['expired@example.org'], pgpOptions: encrypt }, 'EXPIRED_KEYS:expired@example.org'],
    [
      { to: ['pending@example.org', 'revoked@example.org'], pgpOptions: encrypt },
      'PGP_REVOKED_KEYS:revoked@example.org',
    ],
    [{ pgpOptions: cryptoOptions({ sign: true }) }, `PGP_PASSPHRASE_REQUIRED:${account.key.fingerprint}`],
    [
      { pgpOptions: cryptoOptions({ sign: true, passphrase: 'wrong' }) },
      `PGP_PASSPHRASE_INVALID:${account.key.fingerprint}`,
    ],
  ]
  for (const [fields, error] of cases)
    assert.deepEqual(await sendSMTPMail(account.mail(fields)), { ok: false, error })
  // Takes the sender's own key away. Bob's is still there, but the mail could not be read in Sent,
  // so the sender is reported as missing a key.
  db.prepare('DELETE FROM pgp_keys WHERE fingerprint = ? AND is_private = 1').run(account.key.fingerprint)
  assert.deepEqual(await sendSMTPMail(account.mail({ pgpOptions: encrypt })), {
    ok: false,
    error: `PGP_MISSING_KEYS:${account.user}`,
  })
  assert.equal(account.smtp.received.length, 0)
})

test('what stands in the way of a protected mail is known before it is sent', async t => {
  const account = await sender(t)
  // Asks through the same request as the window does, with recipients and options as JSON strings.
  // Nothing is sent.
  const check = (to: string, options: Parameters<typeof cryptoOptions>[0], from = account.user) =>
    sendRequests['smtp:preflight-crypto'](NOBODY, {
      mail_account_id: account.id,
      from,
      to: JSON.stringify([to]),
      pgpOptionsJson: JSON.stringify(cryptoOptions(options)),
    })
  // A key with a signing primary key and no encryption subkey. It is neither expired nor revoked,
  // so the fault shows only when getEncryptionKey is asked, which gives 'unfit'.
  gpg.run(['--passphrase', '', '--quick-gen-key', 'Signs <signs@example.org>', 'ed25519', 'sign', 'never'])
  await importKey({ armored: gpg.publicKey('signs@example.org') })
  assert.deepEqual(await check('signs@example.org', { encrypt: true }), {
    ok: false,
    error: 'PGP_UNFIT_KEYS:signs@example.org',
  })

  const fingerprint = gpg.createKey('home@example.org')
  gpg.run(['--quick-add-uid', fingerprint, 'Someone <work@example.org>'])
  const { key } = await importKey({ armored: gpg.publicKey(fingerprint) })
  // Importing confirms the key for one of its two addresses. Whichever was taken, the test goes on
  // with the other, for which the user still has to confirm the key.
  const email = key.email === 'home@example.org' ? 'work@example.org' : 'home@example.org'
  const error = `PGP_UNTRUSTED_KEYS:${email}`
  assert.deepEqual(await check(email, { encrypt: true }), { ok: false, error })
  const [report] = await keyRequests['pgp:recipient-keys'](NOBODY, { mail_account_id: null, emails: [email] })
  await keyRequests['pgp:set-trust-status'](NOBODY, { id: report!.unconfirmed!.id, status: 'trusted', email })
  assert.deepEqual(await check(email, { encrypt: true }), { ok: true })

  // The account has a key, but not for the alias. Choosing it silently is refused; with
  // allowFromMismatch the same key signs.
  const asAlias = (allowFromMismatch: boolean) =>
    check('bob@example.org', { sign: true, allowFromMismatch }, 'alias@example.org')
  assert.deepEqual(await asAlias(false), { ok: false, error: 'PGP_SIGN_FROM_MISMATCH:alias@example.org' })
  assert.deepEqual(await asAlias(true), { ok: true })
})

test('a mail that waited in the outbox leaves encrypted, or not at all when its key has gone', async t => {
  const account = await sender(t)
  const gone = await knownRecipient('gone@example.org')
  const pgpOptions = cryptoOptions({ encrypt: true })
  // Both mails are accepted while both keys exist, so the loss falls into the waiting time and has
  // to be noticed when the mail leaves.
  for (const to of ['bob@example.org', 'gone@example.org'])
    await scheduleDelayedSend(account.mail({ to: [to], mail_body: 'Plain words', pgpOptions }), 1)
  db.prepare('DELETE FROM pgp_keys WHERE fingerprint = ?').run(gone)
  await until(async () => {
    await processOutbox()
    // The text equals 'failed' only when a single row is left: Bob's mail has been sent and
    // removed, and the other has failed. Two rows would give two states joined by a comma.
    return db.prepare('SELECT group_concat(status) FROM outbox').pluck().get() === 'failed'
  })
  assert.deepEqual(
    account.smtp.received.map(({ to, raw }) => [to, raw.includes('Plain words')]),
    [[['bob@example.org'], false]],
  )
})

test('two people find to each other by Autocrypt alone, and learn of a third by gossip', async t => {
  const [ann, ben] = [await sender(t), await sender(t)]
  // Addresses that no other test uses, each with a key of its own, so that keys can be deleted by
  // address without touching the rest.
  const people = [ann, ben].map(account => ({ ...account, address: `p${account.id}@far.test` }))
  for (const { id, address } of people) {
    await generateKey({ name: 'Far', email: address, mail_account_id: id })
    setAccountAutocryptPreferEncrypt(id, 'mutual')
  }
  const [a, b] = people as [(typeof people)[0], (typeof people)[0]]
  // Each one's computer knows nothing of the other's key.
  const keysOf = (address: string) =>
    db
      .prepare<[string], Record<string, unknown>>('DELETE FROM pgp_keys WHERE email = ? RETURNING *')
      .all(address)
  // Sent in plain, but with the Autocrypt field that carries the sender's key. Both accounts share
  // one database, so A's keys are then taken out and kept, leaving B with only what the mail
  // brings.
  const hello = await a.send({ from: a.address, to: [b.address] })
  const keysOfA = keysOf(a.address)
  assert.equal(getEncryptionRecommendation(b.id, [a.address], false).recommendation, 'disable')
  await receive(b, hello)
  assert.equal(getEncryptionRecommendation(b.id, [a.address], false).recommendation, 'encrypt')
  const reply = await b.send({
    from: b.address,
    to: [a.address, 'carol@example.org'],
    pgpOptions: cryptoOptions({ encrypt: true, sign: true }),
  })

  // Now the reply is read on A's side: everything B knew is removed and only A's own rows are put
  // back. Keys for B and Carol can then come only from the reply, B's from its Autocrypt field and
  // Carol's from the gossip inside.
  for (const address of [a.address, b.address, 'carol@example.org']) keysOf(address)
  for (const row of keysOfA) {
    const values = { ...row, validation_warnings: null, more_emails_json: null }
    db.prepare(
      `INSERT INTO pgp_keys (${Object.keys(values)}) VALUES (${Object.keys(values).map(name => `@${name}`)})`,
    ).run(values)
  }
  const row = await receive(a, reply)
  assert.deepEqual([row.mail_body.includes('Hello'), row.pgp_signature_state], [true, 'valid-unconfirmed'])
  const recommendation = (...to: string[]) => getEncryptionRecommendation(a.id, to, false).recommendation
  // B's key came from B directly, with the wish for encryption, so it is recommended. Carol's is
  // known by hearsay only, and one such recipient lowers the advice for the whole mail to
  // 'discourage'.
  assert.deepEqual(
    [recommendation(b.address), recommendation(b.address, 'carol@example.org')],
    ['encrypt', 'discourage'],
  )
  // Who has never written, but whose key the user has confirmed.
  assert.equal(recommendation(b.address, 'hidden@example.org'), 'encrypt')
})
