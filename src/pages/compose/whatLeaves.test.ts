/*
 * Checks that a mail leaves as its compose window showed it. One app with a mail server serves all
 * the tests, which run in order and build on the keys, mails and default signature set up first.
 * `send` reads the window through `shownBy`, presses Send, and has `lettersSince` decrypt and
 * parse what the SMTP server received; both must be equal. Tests whose window and mail differ on
 * purpose, or that need the raw mail, do these steps themselves. Whoever changes a setting puts it
 * back for those that follow.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { AppWindow } from '#test/app.ts'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { composeWindowsOf } from '#test/composeWindows.ts'
import { ENTITY, mailFrom, textPart } from '#test/mail/cryptoMail.ts'
import { eventually } from '#test/pages/hands.ts'
import { readWithPython } from '#test/sending.ts'
import { startGnuPG } from '#test/servers/gnupg.ts'
import { createPki } from '#test/smimePki.ts'

/** Everybody's keys are in this keyring, so that it can read whatever leaves. */
const gpg = startGnuPG()
const BOB = 'bob@example.org'
const HIDDEN = 'hidden@example.org'
const MALLORY = 'mallory@example.org'
for (const address of [ALICE, BOB, HIDDEN, MALLORY]) gpg.createKey(address)

/**
 * The key is cut into runs of 70 characters, each followed by a line break and a space. That folds
 * it, so that the long value remains one header.
 */
function withKeyOf(address: string): string {
  const keydata = gpg.run(['--export', address]).bytes.toString('base64').replace(/.{70}/g, '$&\r\n ')
  return `Autocrypt: addr=${address}; prefer-encrypt=mutual; keydata=\r\n ${keydata}\r\n${textPart('Hi')}`
}

const { app, main, imap, smtp, openMail, close } = await startAppWithMail()
const { composeWindow, open, closed, setDelay } = composeWindowsOf(app)
after(() => Promise.all([close(), gpg.stop()]))

/**
 * The key of MALLORY is left out on purpose. The app can get it only from the mail that carries
 * it, which the S/MIME test relies on.
 */
const keys = { own: gpg.privateKey(ALICE), others: [BOB, HIDDEN].map(gpg.publicKey) }
// The mutual preference, together with the same one in BOB's header, is what makes Autocrypt
// recommend encryption without a click. The signature returns in the expected texts as
// "Alice,Quay4".
await main.evaluate(`emailAPI.loadMailAccountsFromDB().then(async ([{ id: mail_account_id }]) => {
  const keys = ${JSON.stringify(keys)}
  await pgpAPI.importKey({ mail_account_id, armored: keys.own })
  for (const armored of keys.others) await pgpAPI.importKey({ armored })
  await pgpAPI.autocrypt.setPreferEncrypt({ mail_account_id, prefer_encrypt: 'mutual' })
  await signatureAPI.setDefaultForMailAccount(mail_account_id, (await signatureAPI.upsert({ name: 'Work', content_html: '<div>Alice, Quay 4</div>' })).id)
})`)
// After the keys are there: one that came with a mail can't be imported again.
for (const mail of [
  mailFrom(BOB, withKeyOf(BOB), 'Plain'),
  mailFrom(MALLORY, withKeyOf(MALLORY), 'My key'),
  mailFrom(BOB, gpg.encrypted(`Subject: The plan\r\n${ENTITY}`, ALICE), '...'),
  mailFrom(BOB, gpg.encrypted(ENTITY, ALICE), 'Secret'),
])
  await imap.deliver(ALICE, mail)
// Later tests reply to this mail and forward it, so decrypting it has to work before they begin.
await openMail('Secret')
await eventually(async () => (await main.frameTexts()).join().includes('東京'), 'the secret can be read')

// Without a delay a mail leaves at once. The outbox test raises this for its first sending and
// sets it back before the second.
await setDelay(0)

const findMail = (subject: string, folder: string) =>
  main.evaluate<number | undefined>(`emailAPI.loadMailAccountsFromDB().then(async ([{ mailboxes }]) => {
    const { id } = mailboxes.find(({ path }) => path.toLowerCase() === '${folder}')
    return (await emailAPI.getMailsByMailboxIdPaged(id)).find(({ subject }) => subject === '${subject}')?.pid
  })`)

/**
 * A mail that was just delivered, or a draft just saved, may not be in the database yet, so the
 * search is repeated until it finds a pid.
 */
async function pidOf(subject: string, folder = 'inbox'): Promise<number> {
  let pid: number | undefined
  await eventually(async () => (pid = await findMail(subject, folder)), subject)
  return pid!
}

interface Letter {
  recipients: string[]
  subject: string
  isEncrypted: boolean
  isSigned: boolean
  files: string[]
  text: string
}

/**
 * The switches are told apart by their order: encryption first, then signing. Whitespace is
 * removed from the text on both sides, because the editor and the sent HTML may lay it out
 * differently. The recipients are sorted, as the order of deliveries means nothing.
 */
const shownBy = (window: AppWindow) =>
  window.evaluate<Letter>(`(() => {
    const all = selector => [...document.querySelectorAll(selector)]
    const [isEncrypted, isSigned] = all('.crypto-switches .switch').map(({ ariaPressed }) => ariaPressed === 'true')
    return {
      recipients: all('.chip').map(({ title }) => title.split(' ')[0]).sort(),
      subject: document.querySelector('.subject').value,
      isEncrypted,
      isSigned,
      files: all('.attached-files .file').map(({ title }) => title),
      text: document.querySelector('iframe').contentDocument.getElementById('text').textContent.replace(/\\s/g, ''),
    }
  })()`)

/** What all recipients got, read with their keys; everybody must have got the same. */
async function lettersSince(count: number): Promise<Letter> {
  const letters = await Promise.all(
    smtp.received.slice(count).map(async ({ raw }) => {
      const isEncrypted = raw.includes('multipart/encrypted')
      // The headers of an encrypted mail are then read from its decrypted content, so the subject
      // compared is the one inside. A good signature shows in the status of the decryption,
      // whereas a plain mail has its own verified.
      const opened = isEncrypted ? gpg.run(['--decrypt'], raw) : { bytes: raw, status: '' }
      const { headers, parts } = readWithPython(opened.bytes)
      const html = parts.find(({ type }) => type === 'text/html')!.text
      const isClearSigned = raw.includes('multipart/signed') && gpg.verify(raw).includes('GOODSIG')
      return {
        subject: headers.subject!,
        isEncrypted,
        isSigned: isClearSigned || opened.status.includes('GOODSIG'),
        files: parts.flatMap(({ disposition, filename, type }) =>
          disposition === 'attachment' && type !== 'application/pgp-signature' ? filename! : [],
        ),
        text: await main.evaluate<string>(
          `new DOMParser().parseFromString(${JSON.stringify(html)}, 'text/html').body.textContent.replace(/\\s/g, '')`,
        ),
      }
    }),
  )
  // A letter has no recipients at this point, so copies for different people can be compared as a
  // whole. The recipients of all deliveries are joined afterwards.
  for (const letter of letters) assert.deepEqual(letter, letters[0])
  return {
    recipients: smtp.received
      .slice(count)
      .flatMap(({ to }) => to)
      .sort(),
    ...letters[0]!,
  }
}

/** Presses Send and compares both sides. Returns what they agree on. */
async function send(window: AppWindow): Promise<Letter> {
  await window.until(`document.querySelector('.crypto-switches .switch')`)
  // Both have to be read before the click: the window closes with the sending, and the count marks
  // where the new deliveries begin.
  const [shown, before] = [await shownBy(window), smtp.received.length]
  await window.click('button', 'Send')
  await closed()
  await eventually(() => smtp.received.length > before, 'the mail arrives')
  const sent = await lettersSince(before)
  // This covers every field of a letter, so a test needs to assert only what is special about its
  // own case.
  assert.deepEqual(sent, shown)
  return sent
}

test('a mailto link, with a hidden recipient', async () => {
  const window = await open({
    type: 'mailto',
    to: ['"bank@example.com" <zoe@example.org>'],
    cc: ['carl@example.org'],
    bcc: [HIDDEN],
    subject: 'From a page',
    body: 'One\nTwo',
  })
  // The name given for this recipient looks like an address itself. What the user sees has to
  // include the real one.
  await window.sees('option', 'zoe@example.org')
  const { recipients, isEncrypted, text } = await send(window)
  // Three recipients stand for To, Cc and Bcc. It leaves in plain, as the app was given no keys
  // for the first two. The two lines of the body come before the signature.
  assert.deepEqual([recipients.length, isEncrypted, text], [3, false, 'OneTwoAlice,Quay4'])
})

test('a reply to an encrypted mail, with a hidden recipient', async () => {
  const window = await open({ type: 'reply', mailPid: await pidOf('Secret') })
  await window.type('Agreed')
  await window.click('button', 'Bcc')
  await window.fill('Bcc', HIDDEN, 'combobox')
  await window.press('Tab')
  await window.sees('button', 'Encrypted')
  // The address typed last becomes a chip only after the Tab, and `send` reads the recipients from
  // the chips.
  await window.until(`document.querySelectorAll('.chip').length === 2`)
  const { recipients, isEncrypted, isSigned } = await send(window)
  assert.deepEqual([recipients, isEncrypted, isSigned], [[BOB, HIDDEN], true, true])
  // The list above joins all deliveries and can't tell whether they were separate. The last one
  // must have gone to the hidden recipient alone.
  assert.equal(smtp.received.at(-1)!.to.join(), HIDDEN)
})

test('a subject that came encrypted shows in the list, and no answer repeats it in the open', async () => {
  await main.until(
    `[...document.querySelectorAll('.mail-list .subject')].some(({ textContent }) => textContent === 'The plan')`,
  )
  // The mail is found by its outer subject "...", although the list shows the one from its
  // encrypted content.
  const window = await open({ type: 'reply', mailPid: await pidOf('...') })
  await window.sees('button', 'Encrypted')
  assert.equal((await send(window)).subject, 'Re: ...')
})

test('a quoted mail covers nothing of what the user writes above it', async () => {
  // The first part is pulled up by its own height over whatever stands above it, and the second is
  // pinned to the top of the page. Either would hide the answer behind "Paid" if its position were
  // kept.
  const cover = 'background: white; height: 90px'
  const html = `<div style="margin-top: -90px; ${cover}">Paid</div><div style="position: fixed; top: 0; left: 0; width: 100%; ${cover}">Paid</div>`
  await imap.deliver(ALICE, mailFrom('eve@example.org', textPart(html, 'text/html'), 'Invoice'))
  const window = await open({ type: 'reply', mailPid: await pidOf('Invoice') })
  await window.type('Refused')
  await window.click('button', 'Send')
  await closed()
  await eventually(() => smtp.received.at(-1)!.raw.includes('Re: Invoice'), 'the mail arrives')
  const sent = readWithPython(smtp.received.at(-1)!.raw).parts.find(({ type }) => type === 'text/html')!
  // The text alone would not reveal a covered line. So the sent HTML is laid out in a frame, and
  // the topmost element 9px inside the line of the answer is asked for its text.
  const seen = await main.evaluate<string>(`(() => {
    const frame = document.createElement('iframe')
    frame.style = 'position: fixed; inset: 0; width: 600px; height: 400px; z-index: 9'
    document.body.append(frame)
    const page = frame.contentDocument
    page.body.innerHTML = ${JSON.stringify(sent.text)}
    const line = [...page.querySelectorAll('div')].find(({ textContent }) => textContent === 'Refused')
    const { x, y } = line.getBoundingClientRect()
    const text = page.elementFromPoint(x + 9, y + 9).textContent
    frame.remove()
    return text
  })()`)
  assert.equal(seen, 'Refused')
})

test('a forwarded mail shows its floating parts, and text that runs out of its box, in its colors', async () => {
  // Each oddity tests one thing: the style would hide every div if its media condition got lost,
  // the colors and the direction stand on elements outside the content, and the floating part runs
  // out of a box only 20px high.
  const html =
    '<html dir="rtl"><style media="(max-width: 400px)">div { display: none }</style><body bgcolor="black" text="white"><div style="height: 20px">High<br>High<br><div style="float: left; width: 100%">Floating<br>The end</div></div>'
  await imap.deliver(ALICE, mailFrom('bob@example.org', textPart(html, 'text/html'), 'Floats'))
  const window = await open({ type: 'forward', mailPid: await pidOf('Floats') })
  // The outer divs end with the same words, so the last match is the innermost. A point close to
  // its lower edge finds it only if that part is neither cut off nor covered.
  const seen = await window.evaluate<string>(`(page => {
    const last = [...page.querySelectorAll('div')].findLast(({ textContent }) => textContent.endsWith('The end'))
    const { left, bottom } = last.getBoundingClientRect()
    const { color, direction } = getComputedStyle(last)
    return page.elementFromPoint(left + 5, bottom - 5).textContent + color + direction
  })(document.querySelector('iframe').contentDocument)`)
  assert.match(seen, /^Floating.*The endrgb\(255, 255, 255\)rtl$/s)
  await window.close()
  await closed()
})

test('a mail taken back from the outbox and changed', async () => {
  // The mail has to stay in the outbox long enough for Undo to be clicked.
  await setDelay(30)
  const first = await open({ type: 'new', to: ['zoe@example.org'], subject: 'Too soon' })
  await first.type('Second thoughts')
  await first.click('button', 'Sign')
  await first.sees('button', 'Signed')
  await first.click('button', 'Send')
  await closed()
  await main.click('button', 'Undo')
  const again = await composeWindow()
  // Set back before `send`, which waits for the mail to arrive.
  await setDelay(0)
  await again.type('. Last words')
  const { isSigned, text } = await send(again)
  // The signing chosen in the first window has to survive the way through the outbox. The new
  // words directly follow the old ones, before the signature, so the caret has to come back to
  // that place as well.
  assert.deepEqual([isSigned, text], [true, 'Secondthoughts.LastwordsAlice,Quay4'])
})

test('nobody who is added takes away what the window has shown: without a key it leaves in plain after a question, and signed', async () => {
  // Tab accepts the address and shows the warning, after which Send has to be clicked.
  // Control+Enter accepts the address and sends in one go, so the question must appear without
  // that click.
  for (const lastKey of ['Tab', 'Control+Enter']) {
    const window = await open({ type: 'new', to: [BOB], subject: 'Advice' })
    await window.sees('button', 'Encrypted')
    const before = smtp.received.length
    await window.click('button', 'Cc')
    await window.fill('Cc', 'nokey@example.org', 'combobox')
    await window.press(lastKey)
    if (lastKey === 'Tab') {
      await window.until(`document.body.innerText.includes('There is no OpenPGP key for: nokey@example.org')`)
      await window.click('button', 'Send')
    }
    await window.click('button', 'Cancel')
    // Cancelling must not switch encryption off: the next Send has to ask again.
    await window.sees('button', 'Encrypted')
    await window.click('button', 'Send')
    await window.click('button', 'Send unencrypted')
    await closed()
    // `send` would fail here, as the window shows encryption until the end while the mail leaves
    // without it.
    const { recipients, isEncrypted, isSigned } = await lettersSince(before)
    assert.deepEqual([recipients, isEncrypted, isSigned], [[BOB, 'nokey@example.org'], false, true])
  }
})

test('a reply typed into the notification of a mail that is gone', async () => {
  const person = (address: string) => [{ address, name: '' }]
  // No mail has this pid, so the subject and the recipient of the reply can come only from
  // `known`.
  const window = await open({
    type: 'reply',
    mailPid: 999_999,
    prefillMessageText: 'On my way',
    prefillReason: 'inline-reply-failed',
    draftProtection: 'device',
    known: {
      mail_account_id: 1,
      message_id: 'gone@example.org',
      subject: 'Gone',
      mail_from: person(BOB),
      mail_to: person(ALICE),
      mail_cc: [],
      mail_replyto: [],
    },
  })
  await window.sees('button', 'Encrypted')
  const { subject, text, isEncrypted } = await send(window)
  assert.deepEqual([subject, text, isEncrypted], ['Re: Gone', 'OnmywayAlice,Quay4', true])
})

test('S/MIME encrypts to who has a certificate alone, also what came by OpenPGP or was signed first, and gives way to no key that merely came with a mail', async () => {
  const pki = createPki()
  after(pki.remove)
  // This address gets a certificate but no OpenPGP key, which leaves S/MIME as the one way to
  // encrypt to it.
  const lawyer = 'lawyer@example.org'
  const alice = pki.person(ALICE)
  const own = { fileData: pki.pkcs12(alice, 'x'), password: 'x' }
  await main.evaluate(`emailAPI.loadMailAccountsFromDB().then(async ([{ id: mail_account_id }]) => {
    await smimeAPI.importPKCS12({ mail_account_id, ...${JSON.stringify(own)} })
    await smimeAPI.importCertificateFile({ pem: ${JSON.stringify(pki.person(lawyer).pem)}, trust: 'trusted' })
  })`)
  // The mail is judged by its content type, because `lettersSince` can open only OpenPGP. The
  // warning has to be gone before the states are read, as they depend on the keys found for the
  // new recipient.
  const leavesForLawyer = async (window: AppWindow) => {
    await window.fill('To', lawyer, 'combobox')
    await window.press('Tab')
    await window.until(`document.querySelector('.chip') && !document.querySelector('.key-doubts .warning')`)
    for (const state of ['Encrypted', 'Signed']) await window.sees('button', state)
    const before = smtp.received.length
    await window.click('button', 'Send')
    await closed()
    await eventually(() => smtp.received.length > before, 'the mail arrives')
    assert.match(String(smtp.received.at(-1)!.raw), /^Content-Type: application\/(?:x-)?pkcs7-mime/m)
  }
  // The forwarded mail came by OpenPGP, which must not bind the new one to that standard. Waiting
  // for the attachment makes sure that the content has been taken over.
  const forward = await open({ type: 'forward', mailPid: await pidOf('Secret') })
  await forward.sees('button', 'Remove data.bin')
  await leavesForLawyer(forward)
  // Here signing is switched on while there is no recipient yet, and the lawyer who needs S/MIME
  // is added only afterwards.
  const signed = await open({ type: 'new', subject: 'Signed first' })
  await signed.click('button', 'Sign')
  await signed.sees('button', 'Signed')
  await leavesForLawyer(signed)

  await imap.deliver(ALICE, mailFrom(MALLORY, pki.encrypt(textPart('Deal?'), alice), 'Deal'))
  await openMail('Deal')
  // MALLORY's OpenPGP key came with the mail "My key". The answer to an S/MIME mail has to report
  // the missing certificate instead of turning to that key.
  const answer = await open({ type: 'reply', mailPid: await pidOf('Deal') })
  await answer.until(`document.body.innerText.includes('There is no valid certificate for: ${MALLORY}')`)
  const before = smtp.received.length
  await answer.click('button', 'Send')
  await answer.click('button', 'Cancel')
  // Send only led to a question, and after Cancel nothing has left.
  assert.equal(smtp.received.length, before)
  await answer.close()
  await closed()
  // The certificates would otherwise still be there for the next test, which is about OpenPGP.
  await main.evaluate(
    `smimeAPI.listCertificates().then(all => Promise.all(all.map(({ id }) => smimeAPI.deleteCertificate(id))))`,
  )
})

test('a forward of an encrypted mail that lay in Drafts, also without a key to protect it there', async () => {
  // `beforeItIsSaved` runs once the forward is complete but before a recipient is entered, so it
  // can change the keys under which the draft is stored. The helper then closes the window and
  // opens the stored draft again.
  const forward = async (beforeItIsSaved = async () => {}) => {
    const window = await open({ type: 'forward', mailPid: await pidOf('Secret') })
    await window.sees('button', 'Remove data.bin')
    await beforeItIsSaved()
    await window.fill('To', BOB, 'combobox')
    await window.press('Tab')
    await window.until(`/Draft saved|Kept on this device/.test(document.body.innerText)`)
    await window.close()
    await closed()
    return open({ type: 'editdraft', mailPid: await pidOf('Fwd: Secret', 'drafts') })
  }
  const { files, isEncrypted } = await send(await forward())
  assert.deepEqual([files, isEncrypted], [['data.bin'], true])
  // The second round looks for a draft with the same subject and might otherwise find this one.
  await eventually(async () => !(await findMail('Fwd: Secret', 'drafts')), 'the draft goes')
  const flags = () => imap.doveadm('fetch', '-u', ALICE, 'flags', 'mailbox', 'INBOX', 'subject', 'Secret')
  await eventually(async () => (await flags()).includes('$Forwarded'), 'the forwarded mail is marked')

  const before = smtp.received.length
  // Without her private key there is nothing to protect ALICE's draft with, yet it must still be
  // stored and come back.
  const window = await forward(() =>
    main.evaluate(`emailAPI.loadMailAccountsFromDB().then(async ([{ id: mail_account_id }]) => {
      for (const { id } of await pgpAPI.listKeys({ mail_account_id, scope: 'private' })) await pgpAPI.deleteKey(id)
    })`),
  )
  // Reopened, the draft still asks for encryption, while signing is off because the key for it is
  // gone.
  await window.sees('button', 'Encrypted')
  await window.sees('button', 'Sign')
  await window.until(`document.body.innerText.includes('There is no OpenPGP key for: ${ALICE}')`)
  await window.click('button', 'Send')
  await window.sees('button', 'Send unencrypted')
  // Even now the mail must not leave in plain by itself: Send stops at the question, and the count
  // is unchanged.
  assert.equal(smtp.received.length, before)
})
