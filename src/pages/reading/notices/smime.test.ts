import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, test } from 'node:test'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { mailFrom, textPart } from '#test/mail/cryptoMail.ts'
import { eventually } from '#test/pages/hands.ts'
import { createPki } from '#test/smimePki.ts'

const BOB = 'bob@example.org'
const pki = createPki()
after(pki.remove)
const lists = createServer((_request, response) => response.end(pki.crl(root, [robbed])))
await once(lists.listen(0, '127.0.0.1'), 'listening')
after(() => lists.close())

const root = pki.authority('Company')
const alice = pki.person(ALICE, { by: root })
const listAddress = `crlDistributionPoints = URI:http://127.0.0.1:${(lists.address() as AddressInfo).port}/list`
const robbed = pki.person(BOB, { by: root, extensions: [listAddress] })
const leaking = textPart('<p>Sealed words</p><img src="https://evil.example/Sealed-words">', 'text/html')

const PROVEN =
  'Authentication-Results: mx.example.test; spf=pass smtp.mailfrom=example.org\r\n' +
  'Received: from mail.example.org by mx.example.test with ESMTPS\r\n'

const { main, shows, openMail, close } = await startAppWithMail({
  displaySize: '1500x1000',
  mails: [
    mailFrom(BOB, pki.sign(textPart('Hello'), pki.person(BOB)), 'Homemade'),
    mailFrom(BOB, pki.sign(textPart('Hello'), robbed), 'Stolen'),
    PROVEN +
      mailFrom(BOB, textPart('<p>Hello</p><img src="https://shop.example/logo.png">', 'text/html'), 'Plain'),
    PROVEN + mailFrom(BOB, pki.encrypt(leaking, alice), 'Leaking'),
    PROVEN + mailFrom(BOB, pki.sign(pki.encrypt(leaking, alice), pki.person(BOB)), 'Signed by a stranger'),
  ],
})
after(close)

test('a signer’s certificate is looked at and trusted from the trust line', async () => {
  await openMail('Homemade')
  await main.click('button', 'Signer not confirmed')
  await main.click('button', 'Show certificate')
  await shows('No trusted authority vouches for it')
  await main.press('Escape')
  await main.click('button', 'Trust')
  await shows('First compare its fingerprint')
  await main.press('Enter')
  await main.sees('button', 'Signed')
})

test('a revocation list reaches the stored mail that is open', async () => {
  await openMail('Stolen')
  await main.sees('button', 'Signer not confirmed')
  await main.evaluate(`smimeAPI.trustedCAs.add({ pem: ${JSON.stringify(root.pem)} })`)
  await shows('signed with a key that has been revoked')
})

const frameAllows = (rule: string) =>
  main.until(`document.querySelector('iframe')?.contentDocument?.head?.innerHTML.includes('${rule}')`)

test('no picture carries decrypted text out, not even of a sender whose pictures are always shown', async () => {
  await openMail('Plain')
  await main.click('button', 'Always from this sender')
  await frameAllows('img-src data: https:')
  await main.evaluate(`emailAPI.loadMailAccountsFromDB().then(([{ id }]) =>
    smimeAPI.importPKCS12({ mail_account_id: id, fileData: '${pki.pkcs12(alice, 'x')}', password: 'x' }))`)
  for (const subject of ['Leaking', 'Signed by a stranger']) {
    await openMail('Plain')
    await frameAllows('img-src data: https:')
    await openMail(subject)
    await shows('Remote images stay blocked in an encrypt')
    await eventually(
      async () => (await main.frameTexts()).join().includes('Sealed words'),
      'the decrypted text',
    )
    assert.ok(!(await main.names('button')).includes('Show images'))
    await frameAllows('img-src data:;')
  }
})
