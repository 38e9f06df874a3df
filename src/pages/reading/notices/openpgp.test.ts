/*
 * Runs the app against keys made by a real GnuPG and follows them from arrival to use: signatures,
 * decryption with a passphrase, and the choice between rival keys. Bob's key is attached to a
 * signed mail, while Alice's private key is missing until a test imports it. The tests build on
 * each other and must keep their order: the second and the fourth need Bob's key confirmed by the
 * first. Confirmation belongs to a key together with an address, which the second and the last
 * test show from both sides.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { takesClicks } from '#test/composeWindows.ts'
import { filePart, mailFrom, mixed, textPart } from '#test/mail/cryptoMail.ts'
import { eventually } from '#test/pages/hands.ts'
import { findSecrets } from '#test/secrets.ts'
import { startGnuPG } from '#test/servers/gnupg.ts'

const BOB = 'bob@example.org'
const PASSPHRASE = 'a rare passphrase'
const gpg = startGnuPG()
after(gpg.stop)
// Only Alice's key gets a passphrase here, the one that the app has to ask for later.
gpg.createKey(ALICE, { passphrase: PASSPHRASE })
gpg.createKey(BOB)
const BOB_AT_WORK = 'bob@work.test'
gpg.run(['--quick-add-uid', BOB, `Bob <${BOB_AT_WORK}>`])
// One key now serves two addresses, with the example.org one as primary; the signer is later shown
// under that name.
gpg.run(['--quick-set-primary-uid', BOB, `Someone <${BOB}>`])
/**
 * Exported only after the second address was added, so the attached key carries both.
 */
const bobsKey = filePart('bob.asc', Buffer.from(gpg.publicKey(BOB)), 'application/pgp-keys')

/**
 * "Forged" is altered after signing, from 100 to 900, so its signature no longer fits the content.
 * "Sealed" is encrypted to Alice and signed by Bob in one step, and its signature shows only after
 * decryption.
 */
const { app, imap, main, shows, openMail, close } = await startAppWithMail({
  displaySize: '1500x1000',
  mails: [
    mailFrom(BOB, gpg.signed(mixed(textPart('Here it is'), bobsKey), BOB), 'My key'),
    mailFrom(BOB, gpg.signed(textPart('Pay 100'), BOB).replace('100', '900'), 'Forged'),
    mailFrom(
      BOB,
      gpg.encrypted(mixed(textPart('Meet at noon'), filePart('map.txt', Buffer.from('X'))), ALICE, [
        '-u',
        BOB,
        '--sign',
      ]),
      'Sealed',
    ),
  ],
})
after(close)

test('a signature turns green only once the user has confirmed its key, and a forged one warns', async () => {
  await openMail('My key')
  await main.sees('button', 'Signer not confirmed')
  await shows('This email brought an OpenPGP key')
  await main.click('button', 'Import key')
  // Having the key is not enough: it is already stored here, yet the signer stays unconfirmed
  // until the fingerprint dialog is accepted.
  await shows('You already have this key.')
  await main.click('button', 'Confirm key')
  await shows('Compare its fingerprint')
  await main.press('Enter')
  await main.sees('button', 'Signed')
  await openMail('Forged')
  await shows('The content is not what was signed.')
})

test('a confirmed key is confirmed apart for another address of its owner', async () => {
  const signed = gpg.signed(mixed(textPart('Same key'), bobsKey), BOB)
  // Delivered while the app runs, with the same key and signature as before; only the sender's
  // address is new.
  await imap.deliver(ALICE, mailFrom(BOB_AT_WORK, signed, 'From work'))
  await openMail('From work')
  await main.sees('button', 'Signer not confirmed')
  await main.click('button', 'Import key')
  await shows(`This email brought an OpenPGP key for ${BOB_AT_WORK}`)
  await main.click('button', 'Confirm key')
  await shows('Compare its fingerprint')
  await main.press('Enter')
  await main.sees('button', 'Signed')
})

test('a key imported in the settings opens a mail with its passphrase', async () => {
  await openMail('Sealed')
  await shows('None of your keys opens this email.')
  await main.evaluate(`channelAPI.invoke('open-settings-window', 'openpgp')`)
  const settings = await app.window('#/settings')
  await settings.click('button', 'Import…')
  // The exported key is still protected by its passphrase, so the import alone opens nothing.
  await settings.fill('Key', gpg.privateKey(ALICE, PASSPHRASE))
  await settings.click('button', 'Import')
  await settings.until(`document.body.innerText.includes('Asks for its passphrase')`)
  await settings.close()

  await main.click('button', 'Enter passphrase')
  // The second round types into the same prompt without clicking again: a wrong passphrase must
  // leave it open.
  for (const typed of ['wrong', PASSPHRASE]) {
    await main.fill('Passphrase of your key', typed)
    await main.press('Enter')
    if (typed === 'wrong') await shows('That passphrase is wrong.')
  }
  await shows('map.txt')
  await main.sees('button', 'Encrypted')
  await main.click('button', 'Signed')
  await shows(`Signer: Someone <${BOB}>`)
  // The text stands in a frame of its own, which the page's innerText does not cover, and it may
  // arrive after the buttons.
  await eventually(
    async () => (await main.frameTexts()).join().includes('Meet at noon'),
    'the decrypted text',
  )
  // Covers the decrypted text as well as the secrets: none of the three may be found readable in
  // the profile.
  assert.deepEqual(
    findSecrets(app.profile, {
      passphrase: Buffer.from(PASSPHRASE),
      key: Buffer.from('PRIVATE KEY BLOCK'),
      text: Buffer.from('Meet at noon'),
    }),
    [],
  )
})

test('whoever encrypts to a confirmed key is told that another one has arrived', async () => {
  await main.evaluate(
    `pgpAPI.importKey({ armored: ${JSON.stringify(gpg.publicKey(gpg.createKey(BOB.toUpperCase())))}, trust: 'pending' })`,
  )
  await openMail('Sealed')
  await main.click('button', 'Reply')
  const compose = await app.window('#/compose')
  const isWarned = `document.body.innerText.includes('Another key has arrived for ${BOB}')`
  await compose.until(isWarned)
  await takesClicks()
  await compose.click('button', 'Keep confirmed key')
  // The warning has to go once the choice is made, not merely when the window closes.
  await compose.until(`!${isWarned}`)
})

test('what is decided about a key that comes from a second address of somebody concerns that address alone', async () => {
  const [work, home] = ['carol@work.test', 'carol@home.test']
  const known = gpg.createKey(home)
  gpg.run(['--quick-add-uid', known, `Carol <${work}>`])
  gpg.run(['--quick-set-primary-uid', known, `Carol <${work}>`])
  const rival = gpg.createKey(home)
  // Every mail comes from the home address, whichever key it brings, so only the key varies
  // between the calls.
  const arrives = async (subject: string, fingerprint: string) => {
    const file = filePart('carol.asc', Buffer.from(gpg.publicKey(fingerprint)), 'application/pgp-keys')
    await imap.deliver(ALICE, mailFrom(home, mixed(textPart('My key'), file), subject))
    await openMail(subject)
  }
  // Asks for a single address and takes the first entry, without tying the question to an account.
  const stateOf = (address: string) =>
    main.evaluate(
      `pgpAPI.recipientKeys({ mail_account_id: null, emails: ['${address}'] }).then(([key]) => key.status)`,
    )
  // Imported without trust 'pending', the key counts as 'ok' for the work address, its primary
  // one.
  await main.evaluate(`pgpAPI.importKey({ armored: ${JSON.stringify(gpg.publicKey(known))} })`)
  await arrives('From home', known)
  await main.click('button', 'Import key')
  await shows(`This email brought an OpenPGP key for ${home}`)
  await main.click('button', 'Reject key')
  await shows(`This email brought an OpenPGP key for ${home}`, false)
  // Rejecting the key for home leaves work untouched. Home is 'unconfirmed' and not lost, so the
  // same mail can still confirm it below.
  assert.deepEqual([await stateOf(work), await stateOf(home)], ['ok', 'unconfirmed'])

  await main.click('button', 'Import key')
  await main.click('button', 'Confirm key')
  await shows('Compare its fingerprint')
  await main.press('Enter')
  await eventually(async () => (await stateOf(home)) === 'ok', 'the key to serve both addresses')
  // The rival is a different key for the same home address, so the notice must compare it with the
  // confirmed one.
  await arrives('New key', rival)
  await shows(`another key for ${home} than the one you confirmed`)
  await main.click('button', 'Keep confirmed key')
  await shows('This email brought', false)
  // Carol's address sends a key that belongs to Dave: the notice names the owner found in the key,
  // not the sender.
  await arrives('A friend', gpg.createKey('dave@example.org'))
  await main.click('button', 'Import key')
  await shows('This email brought an OpenPGP key for dave@example.org')
})
