/*
 * Starts the app once with seven prepared mails and checks how the reading page judges their
 * senders. The mails differ in the headers put before them: server results that pass, results that
 * fail, results for another domain, or none at all. Helpers open a mail by its subject and wait
 * for texts, buttons or the content policy of the message frame. The tests share one profile and
 * run in order, and the third moves a mail to Junk. The last test leaves mail aside and imports a
 * key file through the settings window.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { mailFrom, textPart } from '#test/mail/cryptoMail.ts'
import { findSecrets } from '#test/secrets.ts'
import { createPki } from '#test/smimePki.ts'

const PASSED =
  'Authentication-Results: mx.example.test; spf=pass smtp.mailfrom=shop.example; dmarc=pass header.from=shop.example\r\n' +
  'Received: from mail.shop.example by mx.example.test with ESMTPS\r\n'
const LURE = '<a href="https://bank.example@evil.example/login">www.bank.com</a>'
/**
 * Replaces every mention, so that SPF, DMARC and the Received line all pass consistently, but for
 * evil.example.
 */
const OF_ANOTHER = PASSED.replaceAll('shop.example', 'evil.example')
/**
 * Ends up with spf=fail, dkim=none and dmarc=none: DMARC has no result here, rather than a failed
 * one.
 */
const FAILED = PASSED.replace('spf=pass', 'spf=fail').replace('dmarc=pass', 'dkim=none; dmarc=none')
const withPicture = (from: string, subject: string) =>
  mailFrom(from, textPart('<p>Hello</p><img src="https://shop.example/logo.png">', 'text/html'), subject)
const pki = createPki()
after(pki.remove)

const { app, main, shows, openMail, close } = await startAppWithMail({
  displaySize: '1500x1000',
  settings: {
    appSettings: {
      hasCompletedFirstRun: true,
      privacy: { trustedSenders: ['ann@shop.example'], trustedImageDomains: ['gmail.com'] },
    },
  },
  mails: [
    PASSED + mailFrom('news@shop.example', textPart('Hello'), 'Genuine'),
    mailFrom('help@evil.example', textPart(LURE, 'text/html'), 'Locked'),
    PASSED + withPicture('ann@shop.example', 'By Ann'),
    withPicture('ann@shop.example', 'By whoever'),
    FAILED + withPicture('ann@shop.example', 'By a forger'),
    withPicture('stranger@gmail.com', 'By anybody'),
    OF_ANOTHER + withPicture('ann@shop.example, x@evil.example', 'Of two senders'),
  ],
})
after(close)

test('the trust line tells what the server found', async () => {
  await openMail('Genuine')
  await main.click('button', 'Sender confirmed')
  await shows('DMARC at your mail server: passed (shop.example)')
})

test('a lying link raises the banner, shows its real host and asks before it opens', async () => {
  await openMail('Locked')
  await shows('This email may be a fraud.')
  // Source text, not an element: each evaluation looks the link up anew inside the frame.
  const link = `document.querySelector('iframe')?.contentDocument.querySelector('a')`
  await main.until(link)
  await main.evaluate(`${link}.dispatchEvent(new MouseEvent('mouseover', { bubbles: true }))`)
  await main.until(`document.querySelector('p.hovered-link b')?.textContent === 'evil.example'`)
  // Each piece opens the argument list that the next line closes. The second one makes a middle
  // click, which browsers report as auxclick and not as click.
  for (const event of [`'click', {`, `'auxclick', { button: 1,`]) {
    await main.evaluate(`${link}.dispatchEvent(new MouseEvent(${event} bubbles: true, cancelable: true }))`)
    await shows('Open this link to evil.example?')
    // Its buttons count no click that comes so soon.
    await main.press('Escape')
    await shows('Open this link', false)
  }
})

test('the pictures of a trusted sender load, but not those of a forger, in Junk or of anybody at a free mail service', async () => {
  const frameAllows = (sources: string) =>
    main.until(
      `document.querySelector('iframe')?.contentDocument?.head?.innerHTML.includes('img-src ${sources}')`,
    )
  // Opens Ann's mail first, so that the frame is known to allow remote pictures before the other
  // mail opens. Otherwise a policy left from an earlier mail could pass for the answer. The
  // semicolon in 'data:;' matters too, as 'data: https:' does not contain it.
  const keepsBack = async (subject: string, sign = 'Show images') => {
    await openMail('By Ann')
    await frameAllows('data: https:')
    await openMail(subject)
    await main.sees('button', sign)
    await frameAllows('data:;')
  }
  await keepsBack('By a forger')
  await keepsBack('By whoever')
  await shows('Nothing proves that this email comes from shop.example.')
  await keepsBack('Of two senders', 'Images blocked')
  await keepsBack('By anybody')
  await main.sees('button', 'Always from this sender')
  // The sender alone may be allowed for good; an offer for all of gmail.com would cover anybody
  // with an address there.
  assert.ok(!(await main.names('button')).includes('Always from gmail.com'))
  await openMail('By Ann')
  await frameAllows('data: https:')
  await main.press('Control+j')
  // Waits until the row has left the list, so that the next opening by the same subject finds the
  // mail in Junk.
  await main.until(`![...document.querySelectorAll('.row')].some(row => row.innerText.includes('By Ann'))`)
  await main.click('treeitem', 'Junk')
  await openMail('By Ann')
  await main.sees('button', 'Show images')
})

test('the S/MIME settings import a key file, and keep neither key nor password readable', async () => {
  const password = 'a-rare-password'
  const fileData = pki.pkcs12(pki.person(ALICE), password)
  await main.evaluate(`channelAPI.invoke('open-settings-window', 'smime')`)
  const settings = await app.window('#/settings')
  await settings.until(`document.body?.innerText.includes('Built in')`)
  // In place of the system's file dialog.
  await settings.evaluate(`void (HTMLInputElement.prototype.click = function () {
    const chosen = new DataTransfer()
    chosen.items.add(new File([Uint8Array.from(atob('${fileData}'), c => c.charCodeAt(0))], 'alice.p12'))
    this.files = chosen.files
    this.dispatchEvent(new Event('change'))
  })`)
  await settings.click('button', 'Import yours…')
  await settings.fill('Password of the file', password)
  await settings.click('button', 'Import')
  await settings.until(`document.body.innerText.includes('Encrypts your copies')`)
  // Searches the profile for the password and for the words of a PEM header, which would stand in
  // a key written out unencrypted.
  assert.deepEqual(
    findSecrets(app.profile, { password: Buffer.from(password), key: Buffer.from('RSA PRIVATE KEY') }),
    [],
  )
})
