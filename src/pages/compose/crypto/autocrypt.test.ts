import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { eventually } from '#test/pages/hands.ts'

/** A profile of its own, with servers of its own, a new key and the wish to encrypt. */
async function person(address: string) {
  const world = await startAppWithMail({ address, displaySize: '1500x1000' })
  after(world.close)
  await world.main.evaluate(`emailAPI.loadMailAccountsFromDB().then(([{ id: mail_account_id }]) => Promise.all([
    pgpAPI.generateKey({ mail_account_id, name: 'Me', email: '${address}' }),
    pgpAPI.autocrypt.setPreferEncrypt({ mail_account_id, prefer_encrypt: 'mutual' }),
    channelAPI.invoke('store-set', 'appSettings.compose.undoSendDelay', 0),
  ]))`)
  return { ...world, address }
}

type Person = Awaited<ReturnType<typeof person>>

/** Touches no switch, and has the recipient open the mail. Returns what went over the wire. */
async function write(from: Person, to: Person, subject: string): Promise<string> {
  const payload = { type: 'new', to: [to.address], subject }
  await from.main.evaluate(`windowAPI.openComposeMailWindow(${JSON.stringify(payload)})`)
  const window = await from.app.window('compose-mail')
  await window.until(
    `document.querySelector('main:not([inert])') && document.activeElement.tagName === 'IFRAME'`,
  )
  await window.type('Noon')
  await window.click('button', 'Send')
  await eventually(() => from.smtp.received.length > 0, 'the mail leaves')
  const { raw } = from.smtp.received[0]!
  await to.imap.deliver(to.address, raw)
  await to.openMail(subject)
  await eventually(async () => (await to.main.frameTexts()).join().includes('Noon'), 'the text is shown')
  return String(raw)
}

const alice = await person(ALICE)
const bob = await person('bob@example.test')

test('two profiles find to each other by Autocrypt alone', async () => {
  assert.match(await write(alice, bob, 'First word'), /Noon/)
  assert.match(await write(bob, alice, 'Answer'), /multipart\/encrypted/)
  await alice.main.sees('button', 'Encrypted')
  await alice.main.sees('button', 'Signer not confirmed')
})

test('a mail to somebody whose key is confirmed is encrypted also by who has no key yet', async () => {
  const carol = await startAppWithMail({ address: 'carol@example.test' })
  after(carol.close)
  const armored = await bob.main.evaluate<string>(
    `pgpAPI.listKeys({ scope: 'private' }).then(([key]) => key.armored_key)`,
  )
  await carol.main.evaluate(`pgpAPI.importKey({ armored: ${JSON.stringify(armored)} })`)
  await carol.main.evaluate(`channelAPI.invoke('store-set', 'appSettings.compose.undoSendDelay', 0)`)
  const payload = { type: 'new', to: [bob.address], subject: 'To a new partner' }
  await carol.main.evaluate(`windowAPI.openComposeMailWindow(${JSON.stringify(payload)})`)
  const window = await carol.app.window('compose-mail')
  await window.until(`document.querySelector('.insights').innerText.includes('Not encrypted')`)
  await window.click('button', 'Encrypt')
  await window.click('button', 'Create')
  await window.sees('button', 'Encrypted')
  await window.click('button', 'Send')
  await eventually(() => carol.smtp.received.length > 0, 'the mail leaves')
  assert.match(String(carol.smtp.received[0]!.raw), /multipart\/encrypted/)
})
