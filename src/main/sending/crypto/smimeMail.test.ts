import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { smimeSubsystem } from '#main/smime/subsystem.ts'
import {
  cryptoOptions,
  ENTITY,
  FILE,
  filesOf,
  mailFrom,
  NOBODY,
  opened,
  receive,
  TEXT,
  textPart,
} from '#test/mail/cryptoMail.ts'
import { addSendingAccount, sourcesOnServer, userFile } from '#test/sending.ts'
import { createPki } from '#test/smimePki.ts'
import { storeFolder } from '#test/storedFolder.ts'
import { startMailWorld } from '#test/syncedAccount.ts'
import { encryptDraftToSelf } from '../protection/protect.ts'
import { sendSMTPMail } from '../sendSMTPMail.ts'

const BOB = 'bob@example.org'
const { requests } = smimeSubsystem
const world = await startMailWorld()
const pki = createPki()
after(world.close)
after(pki.remove)
const root = pki.authority('Root')
const bob = pki.person(BOB, { by: root })
await requests['smime:add-trusted-ca'](NOBODY, { pem: root.pem })

test('mail goes both ways between the app and openssl', async t => {
  const account = await addSendingAccount(world, t)
  const me = pki.person(account.user, { by: root })
  await requests['smime:import-pkcs12'](NOBODY, {
    fileData: pki.pkcs12(me, 'x'),
    password: 'x',
    mail_account_id: account.id,
  })
  const send = (sign: boolean, encrypt: boolean) =>
    sendSMTPMail(
      account.mail({
        to: [BOB],
        mail_body: `<p>${TEXT} Noon!</p>`,
        attachments: [
          { filename: 'Übersicht.txt', path: userFile('a.txt', 'From the file \n'.repeat(8_000)) },
        ],
        pgpOptions: cryptoOptions({ method: 'smime', sign, encrypt }),
      }),
    )
  assert.match(JSON.stringify(await send(false, true)), /SMIME_MISSING_CERTS/)
  assert.equal(account.smtp.received.length, 0)

  const incoming: [string, string, number | null][] = [
    [pki.sign(ENTITY, bob), 'signed', 1],
    [pki.sign(ENTITY, bob, '-nodetach'), 'signed', 1],
    [pki.encrypt(ENTITY, me), 'encrypted', null],
    [pki.encrypt(pki.sign(ENTITY, bob), me), 'signed+encrypted', 1],
  ]
  for (const [message, status, isValid] of incoming) {
    const row = await receive(account, mailFrom(BOB, message.replace(/^MIME-Version.*\r?\n/, '')))
    assert.deepEqual(
      [row.smime_status, row.smime_signature_valid, row.mail_body.includes(TEXT)],
      [status, isValid, true],
    )
    assert.deepEqual(await filesOf(row.pid), { 'data.bin': FILE })
  }

  // Bob's signature has brought his certificate.
  for (const [sign, encrypt] of [
    [true, false],
    [false, true],
    [true, true],
  ] as const) {
    assert.ok((await send(sign, encrypt)).ok)
    let message = account.smtp.received.at(-1)!.raw
    assert.equal(message.includes('Noon!'), !encrypt)
    if (encrypt) message = pki.openssl(`cms -decrypt -recip ${bob.cert} -inkey ${bob.key}`, message)
    if (sign) message = pki.openssl(`cms -verify -CAfile ${root.cert}`, message)
    assert.ok(message.includes('Noon!'))
  }
  await account.settled()
  const copies = await sourcesOnServer(account, 'Sent')
  assert.deepEqual([copies.length, copies.filter(copy => copy.includes('Noon!')).length], [3, 1])
  const carol = pki.person('carol@example.org', { by: root })
  await receive(
    account,
    mailFrom('carol@example.org', pki.sign(ENTITY, carol).replace(/^MIME-Version.*\r?\n/, '')),
  )
  const pgpOptions = cryptoOptions({ method: 'smime', encrypt: true })
  assert.ok((await sendSMTPMail(account.mail({ to: [BOB], bcc: ['carol@example.org'], pgpOptions }))).ok)
  const readers = account.smtp.received.slice(-2).map(({ to, raw }) => {
    const structure = String(pki.openssl('cms -cmsout -print -noout', raw))
    return [to, structure.match(/serialNumber/g)?.length]
  })
  assert.deepEqual(readers, [
    [[BOB], 2],
    [['carol@example.org'], 2],
  ])
  await account.settled()
  const draft = await encryptDraftToSelf(
    account.id,
    Buffer.from(mailFrom(account.user, ENTITY)),
    'smime',
    account.user,
  )
  assert.ok(pki.openssl(`cms -decrypt -recip ${me.cert} -inkey ${me.key}`, draft).includes(TEXT))
})

test('a text never borrows the signature or the secret of another mail with its Message-ID', async () => {
  const account = await world.addAccount()
  const me = pki.person(account.user, { by: root })
  const ownKey = { fileData: pki.pkcs12(me, 'x'), password: 'x', mail_account_id: account.id }
  await requests['smime:import-pkcs12'](NOBODY, ownKey)
  /** The second one is stored as by a first sync, which takes the body of a copy in place of fetching it. */
  async function secondOf(first: string, second: string, path: string) {
    const header = mailFrom(BOB, '')
    await receive(account, header + first)
    await account.append(path, header + second)
    await storeFolder(account, path)
    return opened(account.rows(path)[0]!.pid)
  }
  const signed = await secondOf(textPart('Pay Mallory'), pki.sign(textPart('Pay Bob'), bob), 'Archive')
  assert.equal(signed.smime_signature_valid, 1)
  assert.match(signed.mail_body, /Pay Bob/)
  const plain = await secondOf(pki.encrypt(textPart('Secret'), me), textPart('Please answer'), 'Junk')
  assert.doesNotMatch(plain.mail_body, /Secret/)
})
