/*
 * Drives the compose window through a test page, as a user would, and checks what it shows and
 * which calls it makes. A test opens the window with prepared answers to its calls, pushes
 * `init-compose-mail-data` to say what is written, and then types, presses and clicks. The calls
 * collect in `page.calls` as arrays with the channel first, so a test finds there what was saved
 * or sent. As the window works asynchronously, a test waits for a visible state or a call before
 * its next step; a check made too early would prove nothing. The pages come from one shared
 * `pages`, while the answers and the state behind them belong to the single test.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { AccountRecord, ConferencingSummary } from '#main/accounts/channels.ts'
import type { ComposePayload, DraftSavePayload, EditOutboxPayload } from '#main/compose/channels.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { Template } from '#main/foundation/records/Template.ts'
import type { PgpKey } from '#main/openpgp/channels.ts'
import type { SubmittedMail } from '#main/sending/channels.ts'
import { TAKES_KEYS } from '#test/composeWindows.ts'
import { eventually } from '#test/pages/hands.ts'
import { type Answers, openPages, type TestPage } from '#test/pages/openPages.ts'
import { accountRecord, calmAnswers } from '#test/pages/standIns.ts'

/**
 * Opened once for the whole file, before the first test is registered, and closed behind the last
 * one.
 */
const pages = await openPages()
after(() => pages.close())

test('whoever writes while the account of the sender is removed is asked for another sender', async () => {
  // The answer below reads this variable when it is called, so a new value assigned later is what
  // the window gets at its next reading.
  let accounts: AccountRecord[] = [accountRecord(1, 'Studio'), accountRecord(2, 'Home')]
  const page = await pages.open({
    route: 'compose-mail',
    answers: { ...calmAnswers([]), 'load-mailaccounts-from-db': () => accounts },
  })
  await page.push('init-compose-mail-data', { type: 'new', to: ['bob@example.org'], mailAccountId: 1 })
  await page.until(TAKES_KEYS)
  // Drops Studio, the sender of the open mail. The window learns of it through the focus event
  // that follows, which makes it read the accounts again.
  accounts = accounts.slice(1)
  await page.evaluate(`window.dispatchEvent(new Event('focus'))`)
  // The old sender has to be gone before "Send" is clicked. Otherwise the mail could still leave
  // from the removed account, and the request for another sender would not come.
  await page.misses('button', 'From Mara Lindqvist mara@studio.example')
  await page.click('button', 'Send')
  await page.until(`document.body.innerText.includes('Choose another sender.')`)
  await page.type('Last words')
  // Looks for the newest save at each call. Before the first one there is nothing to find, and
  // `JSON.stringify(undefined)` gives undefined, hence the `?.` below.
  const saved = () => JSON.stringify(page.calls.findLast(([channel]) => channel === 'save-draft-mail'))
  await eventually(() => saved()?.includes('Last words'), 'the draft is saved all the same')
  await page.close()
})

test('a mail that is sent right behind its last recipient leaves from the address that this one knows, though its window is closed at once; so does its draft', async () => {
  // The first round sends with Control+Enter, straight from the typed address. The second just
  // completes the address with Enter, and then the draft is what has to carry the right sender.
  for (const isSent of [true, false]) {
    // The test itself decides when the sender is known. Until `known` is resolved, the lookup
    // hangs, so that the closing of the window falls right into that gap.
    const known = Promise.withResolvers<string>()
    const page = await pages.open({
      route: 'compose-mail',
      settings: { compose: { senderMode: 'by-recipient' } },
      answers: {
        ...calmAnswers([accountRecord(1, 'Studio'), accountRecord(2, 'Home')]),
        'compose:sender-for-recipient': () => known.promise,
        'smtp:preflight-crypto': () => ({ ok: true }),
        'save-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
        'update-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
      },
    })
    await page.push('init-compose-mail-data', { type: 'new', subject: 'Hello', mailAccountId: 1 })
    await page.until(TAKES_KEYS)
    await page.type('bob@example.org')
    await page.press(isSent ? 'Control+Enter' : 'Enter')
    const last = (name: RegExp) => page.calls.findLast(([channel]) => name.test(channel))
    await eventually(() => last(/^compose:sender-for/), 'the sender is looked up')
    // A dispatched event runs the handlers of the page but does not unload it, so the window can
    // still be observed. `cancelable` lets a handler hold the closing up, and `void` keeps the
    // result of the dispatch from being returned.
    await page.evaluate(`void dispatchEvent(new Event('beforeunload', { cancelable: true }))`)
    await eventually(() => last(/^save-draft/), 'the window is closed meanwhile')
    known.resolve('acct:2')
    // A draft was already saved before the sender was known, so another save is no sign of the
    // end. The cleared snapshot is, and by then the last save has to be the one with the new
    // sender.
    const end = isSent ? /^schedule-delayed-send/ : /^compose:session-end-snapshot:clear/
    await eventually(() => last(end), 'the mail leaves, or the window closes')
    // Takes the last save of either kind: the first one creates the draft, and a later one may
    // update it under another channel.
    const kept = last(isSent ? end : /^(save|update)-draft/)
    assert.match(JSON.stringify(kept), /mara@home\.example/)
    await page.close()
  }
})

test('the sender whom a recipient knows makes no draft, and goes with that recipient', async () => {
  const signature = (id: number, name: string) => ({ id, name, content_html: `<div>${name}</div>` })
  // Account and default signature share their number, so the signature in the text tells which
  // sender is in force: 1 is "Mara, Quay 4", 2 is "M.".
  const [studio, home] = [1, 2].map(id =>
    accountRecord(id, ['Studio', 'Home'][id - 1]!, {}, { default_signature_id: id }),
  )
  // Opens a mail that starts with account 1 but goes to a recipient who knows account 2. It
  // returns once the button shows Home, so both parts of the test begin after the sender has
  // changed.
  const open = async () => {
    const page = await pages.open({
      route: 'compose-mail',
      settings: { compose: { senderMode: 'by-recipient' } },
      answers: {
        ...calmAnswers([studio!, home!]),
        'list-signatures': () => [signature(1, 'Mara, Quay 4'), signature(2, 'M.')],
        'compose:sender-for-recipient': address => (address === 'bob@example.org' ? 'acct:2' : null),
        'save-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
      },
    })
    await page.push('init-compose-mail-data', { type: 'new', to: ['bob@example.org'], mailAccountId: 1 })
    await page.sees('button', 'From Mara Lindqvist mara@home.example')
    return page
  }
  // An expression for the page, not a value: it is evaluated anew at each use. The text being
  // written lives in the document of an iframe, which has to be passed through first.
  const text = `document.querySelector('iframe').contentDocument.getElementById('text').innerText.trim()`
  const page = await open()
  assert.equal(await page.evaluate(text), 'M.')
  await page.fill('To', '', 'combobox')
  // ArrowLeft goes from the empty input to the chip before it, and Delete removes that recipient.
  for (const key of ['ArrowLeft', 'Delete']) await page.press(key)
  await page.type('kim@example.org')
  await page.press('Enter')
  // Nothing is known for the new recipient, as the answer is null. So the mail falls back to
  // Studio, with which it began, and the signature has to go back as well.
  await page.sees('button', 'From Mara Lindqvist mara@studio.example')
  assert.equal(await page.evaluate(text), 'Mara, Quay 4')
  await page.close()

  // A second window in which the user does nothing. Its sender and signature have changed by
  // themselves, and that alone must not count as something written.
  const unwritten = await open()
  await unwritten.evaluate(`void dispatchEvent(new Event('beforeunload', { cancelable: true }))`)
  const called = (name: string) => unwritten.calls.some(([channel]) => channel === name)
  // Waiting for the end of the closing comes first: right after the event, a missing save could
  // also mean that it is still to come.
  await eventually(() => called('compose:session-end-snapshot:clear'), 'it closes')
  assert.ok(!called('save-draft-mail'))
})

test('a new mail leaves from the account in view, and elsewhere from the one that the user has named or set up first', async () => {
  // The order of the list is not the order of the numbers. Where no account is given or the named
  // one does not exist, Studio is expected, which has the lowest number but stands second.
  const accounts = [accountRecord(3, 'Club'), accountRecord(1, 'Studio'), accountRecord(2, 'Home')]
  // The account in view wins over the named one: 'acct:2' with `mailAccountId` 3 gives Club.
  // Without an account in view, as with a mailto link, the named one counts and gives Home.
  // 'acct:9' names no account of the list, so Studio is left.
  for (const [senderMode, payload, expected] of [
    ['in-view', { type: 'new', mailAccountId: 3 }, 'club'],
    ['in-view', { type: 'new', mailAccountId: 0 }, 'studio'],
    ['acct:2', { type: 'new', mailAccountId: 3 }, 'club'],
    ['acct:2', { type: 'mailto', to: [], cc: [], bcc: [], subject: '', body: '' }, 'home'],
    ['acct:9', { type: 'new' }, 'studio'],
  ] as const) {
    const settings = { compose: { senderMode } }
    const page = await pages.open({ route: 'compose-mail', settings, answers: calmAnswers(accounts) })
    // `as const` makes the lists in the rows read-only, which the payload type does not take,
    // hence the way through `unknown`.
    await page.push('init-compose-mail-data', payload as unknown as ComposePayload)
    await page.sees('button', `From Mara Lindqvist mara@${expected}.example`)
    await page.close()
  }
})

test('a reply leaves from an account that is offered as sender, also where the mail went to another one', async () => {
  // Studio is hidden from writing, and Home is offered. The mail was sent to the hidden address,
  // with the offered one among the copies.
  const [old, current] = ['mara@studio.example', 'mara@home.example']
  const to = [{ name: '', address: old }]
  const page = await pages.open({
    route: 'compose-mail',
    answers: {
      ...calmAnswers([accountRecord(1, 'Studio', {}, { hide_from_compose: 1 }), accountRecord(2, 'Home')]),
      'get-mail-for-mailpid': pid =>
        new Mail({
          ...{ pid, mail_account_id: pid, date: 1, subject: 'Offer', mail_body: 'Hello', mail_to: to },
          ...{ mail_from: [{ address: 'bob@example.org' }], mail_cc: [{ address: current }] },
        }),
    },
  })
  await page.push('init-compose-mail-data', { type: 'replyall', mailPid: 2, mailAccountId: 2 })
  await page.sees('button', `From Mara Lindqvist ${current}`)
  // Colleagues may read there, too.
  const recipients = `document.querySelector('.address-rows').innerText.match(/\\S+@\\S+/g).slice(1).join()`
  // `slice(1)` leaves out the first address in the rows. The rest has to be the author and the old
  // address: the latter stays a recipient, while the address that now sends is dropped from the
  // copies.
  assert.equal(await page.evaluate(recipients), `bob@example.org,${old}`)
  await page.close()
})

test('a mail that is taken up again keeps its sender, all who get the answers, and where the answered mail lies', async () => {
  // The first is the sender, whose address is also that of an alias with another display name. The
  // second has no account here and stands just among those who get the answers.
  const [mara, owner] = [
    { name: 'Mara Lindqvist', address: 'mara@studio.example' },
    { name: '', address: 'owner@studio.example' },
  ]
  const to = [{ name: '', address: 'bob@example.org' }]
  const people = { mail_from: [mara], mail_to: to, mail_replyto: [mara, owner] }
  // `original_account_id` is 2, though account 1 alone is offered and the draft lies there. It
  // says where the answered mail lies and must not be replaced by the account of the sender.
  const draft = new Mail({
    pid: 2,
    mail_account_id: 1,
    date: 1,
    subject: 'Offer',
    mail_body: 'Hello',
    in_reply_to: 'question@example.org',
    original_account_id: 2,
    ...people,
  })
  const page = await pages.open({
    route: 'compose-mail',
    answers: {
      ...calmAnswers([accountRecord(1, 'Studio')]),
      'list-aliases': () => [
        {
          ...{ id: 1, mail_account_id: 1, order_number: 0, default_signature_id: null },
          ...{ email_address: mara.address, display_name: 'Office of Mara' },
        },
      ],
      'get-mail-for-mailpid': () => draft,
      'get-draft-attachments-for-prefill': () => [],
      'smtp:preflight-crypto': () => ({ ok: true }),
      'update-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
    },
  })
  await page.push('init-compose-mail-data', { type: 'editdraft', mailPid: 2, mailAccountId: 1 })
  await page.until(TAKES_KEYS)
  await page.press('Control+Enter')
  const sent = () => page.calls.find(([channel]) => channel === 'schedule-delayed-send')
  await eventually(sent, 'the mail leaves')
  // The addresses for answers travel as the JSON text of a list, so the expected value has to be a
  // string, too.
  const replyTo = JSON.stringify([mara.address, owner.address])
  const from = `${mara.name} <${mara.address}>`
  // Compares the named fields alone. The name has to be the one from the draft, not "Office of
  // Mara" from the alias.
  assert.partialDeepStrictEqual(sent()![1], { from, replyTo, originalAccountId: 2 })
  const saved = page.calls.find(([channel]) => channel === 'update-draft-mail')
  // The saved draft spells the field with underscores, the mail being sent does not; both have to
  // hold the same 2.
  assert.partialDeepStrictEqual(saved![1], { original_account_id: 2 })
  await page.close()
})

test('whoever sends or discards a draft that a conversation shows means that conversation again', async () => {
  const mail_to = [{ name: '', address: 'bob@example.org' }]
  // A second window on the same origin plays the one that shows the conversation. It has to listen
  // before the draft is sent or discarded, as a broadcast reaches only channels that are open at
  // that time.
  const reader = await pages.open({
    route: 'compose-mail',
    answers: calmAnswers([accountRecord(1, 'Studio')]),
  })
  await reader.evaluate(`
    window.heard = []
    window.channel = new BroadcastChannel('answered')
    channel.onmessage = ({ data }) => heard.push(data)`)
  for (const isSent of [true, false]) {
    const page = await pages.open({
      route: 'compose-mail',
      answers: {
        ...calmAnswers([accountRecord(1, 'Studio')]),
        'get-mail-for-mailpid': () =>
          new Mail({ pid: 2, mail_account_id: 1, date: 1, mail_body: 'Hello', subject: 'Plan', mail_to }),
        'get-draft-attachments-for-prefill': () => [],
        'smtp:preflight-crypto': () => ({ ok: true }),
        'schedule-delayed-send': () => ({ ok: true, sendId: '7' }),
        'update-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
      },
    })
    await page.push('init-compose-mail-data', { type: 'editdraft', mailPid: 2, mailAccountId: 1 })
    await page.until(TAKES_KEYS)
    // Sending takes one key press, whereas discarding takes a click on "Discard" twice.
    if (isSent) await page.press('Control+Enter')
    else for (let clicks = 0; clicks < 2; clicks++) await page.click('button', 'Discard')
    // The message is the `pid` of the draft, 2. `splice(0)` empties the list while it is read, so
    // that a message heard in the first round cannot satisfy the second.
    await reader.until('heard.splice(0).includes(2)')
    await page.close()
  }
  await reader.close()
})

test('a draft from an address that only another computer knows says that its sender has changed', async () => {
  // The address has the same domain as the Studio account but is not the address of that account,
  // so the window has to say what the draft was written as.
  const mail_from = [{ name: '', address: 'tips@studio.example' }]
  const page = await pages.open({
    route: 'compose-mail',
    answers: {
      ...calmAnswers([accountRecord(1, 'Studio')]),
      'get-mail-for-mailpid': () =>
        new Mail({ pid: 2, mail_account_id: 1, date: 1, mail_body: 'Hello', mail_from }),
      'get-draft-attachments-for-prefill': () => [],
    },
  })
  await page.push('init-compose-mail-data', { type: 'editdraft', mailPid: 2, mailAccountId: 1 })
  await page.until(`document.body.innerText.includes('written as tips@studio.example')`)
  await page.close()
})

test('a text that names its sender, and a meeting in his name, hold on to him', async () => {
  // The alias belongs to account 2, so the sender can change between alias and account while the
  // account stays the same.
  const alias = { id: 7, mail_account_id: 2, email_address: 'office@home.example', display_name: null }
  const meetings = { provider: 'zoom', is_provider_default: 0, linked_mail_account_id: null } as const
  const page = await pages.open({
    route: 'compose-mail',
    settings: { compose: { senderMode: 'by-recipient' } },
    answers: {
      ...calmAnswers([accountRecord(2, 'Home')]),
      'list-aliases': () => [{ ...alias, order_number: 0, default_signature_id: null }],
      'list-templates': () => [new Template('Offer', 'Yours, {{my_email}}')],
      'conferencing:list': () =>
        [
          { ...meetings, id: 1, display_name: 'Studio', is_provider_default: 1 },
          { ...meetings, id: 2, display_name: 'Home', linked_mail_account_id: 2 },
        ] as ConferencingSummary[],
      'compose:sender-for-recipient': address => (address === 'bob@example.org' ? 'alias:7' : 'acct:2'),
      'save-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
      'update-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
    },
  })
  // No account is given here. The lookup for this recipient gives 'alias:7', and for any other
  // address 'acct:2', which is what the later change of recipients tries to bring in.
  await page.push('init-compose-mail-data', { type: 'new', to: ['bob@example.org'], subject: 'Offer' })
  await page.until(TAKES_KEYS)
  const told = `[...document.querySelectorAll('[role=status]')].map(one => one.innerText).join()`
  // The template must not be inserted before the window has announced the alias, since it writes
  // the address of the current sender into the text.
  await page.until(`${told}.includes('From Mara Lindqvist <${alias.email_address}>')`)
  await page.click('button', 'Templates and snippets')
  await page.click('menuitem', 'Offer')
  const text = `document.querySelector('iframe').contentDocument.getElementById('text')`
  await page.until(`${text}.innerText.includes('Yours, ${alias.email_address}')`)

  // The recipient who brought the alias goes, and another one comes who knows the account itself.
  // Without a text that names the sender, this would change the address.
  await page.fill('To', '', 'combobox')
  for (const key of ['ArrowLeft', 'Delete']) await page.press(key)
  await page.type('kim@example.org')
  await page.press('Enter')
  await page.click('button', 'Add online meeting')
  // Studio is the default of the provider, but Home is linked to account 2, to which the alias
  // belongs. The link has to win over the default.
  await page.until(`document.querySelector('dialog select')?.selectedOptions[0].text === 'Zoom · Home'`)
  await page.press('Escape')
  // The text still says the address of the alias, so the mail has to leave from it, whatever the
  // new recipient knows.
  await page.sees('button', `From Mara Lindqvist ${alias.email_address}`)
  await page.close()
})

test('a key that was chosen for one sender does not sign for the next', async () => {
  // Both keys are for the same address and differ in the fingerprint: "b2" repeated 20 times gives
  // 40 characters, and the menu shows eight of them in capitals, B2B2B2B2.
  const keys = ['a1', 'b2'].map((end, i) => ({
    id: i + 1,
    email: 'mara@studio.example',
    fingerprint: end.repeat(20),
  }))
  const page = await pages.open({
    route: 'compose-mail',
    answers: {
      ...calmAnswers([accountRecord(1, 'Studio'), accountRecord(2, 'Home')]),
      'pgp:list-keys': () => keys as PgpKey[],
      'pgp:own-encryption-key': () => ({ status: 'ok', keyId: 1 }),
      'pgp:recipient-keys': () => [],
      'autocrypt:get-encryption-recommendation': () => ({ ok: true, recommendation: 'disable', peers: [] }),
      'smime:list-certificates': () => [],
      'save-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
    },
  })
  await page.push('init-compose-mail-data', { type: 'new', to: ['bob@example.org'], mailAccountId: 1 })
  await page.until(TAKES_KEYS)
  // Opens the menu, waits until the checked item contains the name, and closes the menu again.
  // Without the Escape, the next click on the same button would meet an open menu.
  const isChosen = async (name: string) => {
    await page.click('button', 'Encryption options')
    await page.until(`[...document.querySelectorAll('[role=menuitemradio][aria-checked=true]')]
      .some(({ innerText }) => innerText.includes('${name}'))`)
    await page.press('Escape')
  }
  await page.click('button', 'Encryption options')
  await page.click('menuitemradio', 'mara@studio.example · B2B2B2B2')
  // First makes sure that the choice has taken hold. Otherwise the check after the change of
  // sender would pass even if no key had ever been chosen.
  await isChosen('B2B2B2B2')
  await page.click('button', 'From Mara Lindqvist mara@studio.example')
  await page.click('menuitemradio', 'Mara Lindqvist <mara@home.example>')
  // The chosen key was for the Studio address. With Home as sender, the menu has to be back at its
  // default item.
  await isChosen('usual key')
  await page.close()
})

test('a template greets nobody by the name of the sender, who is alone in "To" when many are written to', async () => {
  const own = 'Mara Lindqvist <mara@studio.example>'
  const page = await pages.open({
    route: 'compose-mail',
    answers: {
      ...calmAnswers([accountRecord(1, 'Studio')]),
      'list-templates': () => [new Template('Greeting', 'Dear {{first_name}}!')],
      'save-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
    },
  })
  // The actual readers are hidden copies, two of them, and the sender is the one name in "To". So
  // there is no single first name that the greeting could take.
  const members = ['Bob <bob@example.org>', 'Kim <kim@example.org>']
  await page.push('init-compose-mail-data', {
    type: 'mailto',
    to: [own],
    cc: [],
    bcc: members,
    subject: '',
    body: '',
  })
  await page.until(TAKES_KEYS)
  await page.click('button', 'Templates and snippets')
  await page.click('menuitem', 'Greeting')
  // The field has to appear, since the window asks for the name instead of filling in the
  // sender's. What is typed here then stands in the greeting.
  await page.fill('Recipient’s first name', 'members')
  await page.click('button', 'Insert')
  const text = `document.querySelector('iframe').contentDocument.getElementById('text')`
  await page.until(`${text}.innerText.includes('Dear members!')`)
  await page.close()
})

/**
 * A window with a single account and the answers needed for sending and saving. Tests that need
 * more put it into `page.answers` after opening, before the step that calls for it.
 */
const openToSend = () =>
  pages.open({
    route: 'compose-mail',
    answers: {
      ...calmAnswers([accountRecord(1, 'Studio')]),
      'smtp:preflight-crypto': () => ({ ok: true }),
      'save-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
    },
  })

/**
 * Builds what the window gets when a mail comes back from the outbox. `fields` is spread last, so
 * whatever a test passes replaces the default of the same name.
 */
const takenBack = (fields: Partial<EditOutboxPayload>): EditOutboxPayload => ({
  type: 'editoutbox',
  ...{ outboxId: 1, mailAccountId: 1, from: 'mara@studio.example', subject: 'Re: Offer' },
  ...{ to: ['bob@example.org'], cc: [], bcc: [], replyTo: [], recipientNames: {}, attachments: [], body: '' },
  ...{ originalAccountId: 1, pgpOptions: null, draftCryptoChoice: null, requestReadReceipt: false },
  ...{ draftPid: null, postSendAction: null, ...fields },
})

test('after an undo, the button says that the conversation is still to be archived, and the mail can leave without that', async () => {
  const page = await openToSend()
  const answer = { body: 'Yes', inReplyTo: 'offer@example.org', postSendAction: 'archive' } as const
  await page.push('init-compose-mail-data', takenBack(answer))
  // The label shows that the action travelled back with the mail: `postSendAction` was 'archive'
  // in the payload, and nobody has chosen it in this window.
  await page.sees('button', 'Send and archive the conversation')
  await page.click('button', 'More')
  await page.click('menuitem', 'Send')
  const sent = () => page.calls.find(([channel]) => channel === 'schedule-delayed-send')
  await eventually(sent, 'the mail leaves')
  // The plain "Send" from the menu takes away the archiving and nothing else: the mail still has
  // to be an answer to the same message.
  assert.partialDeepStrictEqual(sent()![1], { inReplyTo: 'offer@example.org', postSendAction: null })
  await page.close()
})

test('an undo right behind "Send" takes the mail back, though the window still has the keys', async () => {
  const page = await openToSend()
  // Scheduling stays unanswered until the test resolves it. So the undo is pressed while the
  // window does not yet know the number under which the mail waits.
  const scheduled = Promise.withResolvers<{ ok: true; sendId: string }>()
  page.answers['schedule-delayed-send'] = () => scheduled.promise
  page.answers['cancel-delayed-send'] = () => ({ ok: true })
  const to = ['tom@example.org']
  await page.push('init-compose-mail-data', { type: 'new', to, subject: 'Hello', mailAccountId: 1 })
  // Control+Enter needs a recipient, so the chip has to be there before the keys are pressed.
  await page.until(`document.querySelector('.chip')`)
  for (const key of ['Control+Enter', 'Control+z']) await page.press(key)
  // The number arrives after Control+z. The window has to remember the undo and cancel as soon as
  // it knows what to cancel.
  scheduled.resolve({ ok: true, sendId: '7' })
  const undone = () => page.calls.find(([channel]) => channel === 'cancel-delayed-send')
  await eventually(undone, 'the mail is taken back')
  // Compares the whole call: the cancelled number has to be the '7' that the scheduling gave.
  assert.deepEqual(undone(), ['cancel-delayed-send', '7'])
  await page.close()
})

test('who takes a mail back writes on where the caret was', async () => {
  const text = `document.querySelector('iframe').contentDocument.getElementById('text')`
  const page = await openToSend()
  await page.push('init-compose-mail-data', takenBack({ body: '<div>One</div><div>Two <b>three</b></div>' }))
  await page.until(TAKES_KEYS)
  // From the first line the caret goes down to "Two three", to its end, and one letter back,
  // between the last two letters. An X typed there gives "threXe".
  for (const key of ['ArrowDown', 'End', 'ArrowLeft', 'Control+Enter']) await page.press(key)
  const sent = () => page.calls.find(([channel]) => channel === 'schedule-delayed-send')?.[1] as SubmittedMail
  await eventually(sent, 'the mail leaves')
  // The place of the caret is marked in the text for the case of an undo. The recipient must not
  // get this mark, so the sent body has to be without it.
  assert.doesNotMatch(sent().mail_body, /data-caret/)
  const again = await openToSend()
  // `composeBody` is the text as the window needs it to go on writing, in contrast to `mail_body`,
  // which goes out. From this one the new window finds the place again.
  await again.push('init-compose-mail-data', takenBack({ body: sent().composeBody! }))
  await again.until(TAKES_KEYS)
  await again.type('X')
  await again.until(`${text}.innerText.includes('Two threXe')`)
  for (const window of [page, again]) await window.close()
})

test('whoever closes a mail that waited in the outbox hears that it will not be sent', async () => {
  const page = await openToSend()
  await page.push('init-compose-mail-data', takenBack({ body: 'Yes' }))
  await page.until(TAKES_KEYS)
  // The mail was taken out of the outbox for this window. Closing it now leaves the mail unsent,
  // which the user might not expect.
  await page.evaluate(`void dispatchEvent(new Event('beforeunload', { cancelable: true }))`)
  const told = () => page.calls.find(([channel]) => channel === 'offer-undo-in-main')
  await eventually(told, 'the main window says so')
  // The subject has to come before the statement, so that the user knows which mail is meant.
  assert.match(JSON.stringify(told()), /Re: Offer.*will not be sent/)
  await page.close()
})

test('a mail that is sent again asks for a read receipt as before, and answers the same mail', async () => {
  const page = await openToSend()
  // Gives two lists of one address each, as the fields of a mail hold lists.
  const [mail_from, mail_to] = ['mara@studio.example', 'bob@example.org'].map(address => [{ address }])
  const mail = {
    pid: 1,
    mail_account_id: 1,
    date: 1,
    subject: 'Offer',
    mail_body: 'Hello',
    mail_from,
    mail_to,
    in_reply_to: 'question@example.org',
  }
  // Set after opening but before the payload is pushed, because the window asks for the mail when
  // it gets the payload. `mdn_requested` is the trace of the read receipt in the old mail.
  page.answers['get-mail-for-mailpid'] = () => new Mail({ ...mail, mdn_requested: 'mara@studio.example' })
  page.answers['export-mail-attachments-to-temp'] = () => ({
    status: 'none',
    files: [],
    expected: 0,
    saved: 0,
  })
  await page.push('init-compose-mail-data', { type: 'resend', mailPid: 1, mailAccountId: 1 })
  // Nothing is sent while its files are looked for.
  await page.until(`${TAKES_KEYS} && !document.querySelector('.attached-files')`)
  await page.press('Control+Enter')
  const sent = () => page.calls.find(([channel]) => channel === 'schedule-delayed-send')
  await eventually(sent, 'the mail leaves')
  const inReplyTo = 'question@example.org'
  // The subject stays without a prefix, the receipt is asked for again, and the mail still answers
  // the question that the first one answered.
  assert.partialDeepStrictEqual(sent()![1], { subject: 'Offer', requestReadReceipt: true, inReplyTo })
  await page.close()
})

test('a faulty address is corrected where it was typed', async () => {
  const page = await openToSend()
  await page.push('init-compose-mail-data', { type: 'new', subject: 'Hello', mailAccountId: 1 })
  await page.until(TAKES_KEYS)
  // No "@" in it, so sending has to stop with a message, and the typed text has to stay as a chip.
  await page.type('anna')
  await page.press('Control+Enter')
  await page.until(`document.body.innerText.includes('not a valid email address')`)
  // To the chip, and into its text.
  for (const key of ['ArrowLeft', 'Enter', 'End']) await page.press(key)
  await page.type('@example.org')
  await page.press('Control+Enter')
  const sent = () => page.calls.find(([channel]) => channel === 'schedule-delayed-send')
  await eventually(sent, 'the mail leaves')
  assert.match(JSON.stringify(sent()), /anna@example\.org/)
  await page.close()
})

test('recipients are cut out of one field and pasted into another', async () => {
  // The first name contains a comma, which also separates recipients. It would fall into two
  // people if it lost its quotes on the way through the clipboard.
  const to = ['"Doe, Jane" <jane@example.org>', 'tom@example.org']
  const page = await openToSend()
  await page.push('init-compose-mail-data', { type: 'new', to, subject: 'Hello', mailAccountId: 1 })
  await page.until(`document.querySelectorAll('.chip').length === 2`)
  // `??=` creates the clipboard at the first event and keeps it in the window. So the paste finds
  // what the handler of the cut has put there, without touching the clipboard of the system.
  const clipboardEvent = (type: string) =>
    page.evaluate(`document.activeElement.dispatchEvent(
      new ClipboardEvent('${type}', { clipboardData: window.held ??= new DataTransfer(), bubbles: true, cancelable: true }))`)
  await page.evaluate(`document.querySelector('.recipient-field input').focus()`)
  // Marks the recipients of the field; the cut then has to take both of them, which the count of
  // zero shows.
  await page.press('Control+a')
  await clipboardEvent('cut')
  await page.until(`document.querySelectorAll('.chip').length === 0`)
  await page.click('button', 'Bcc')
  // The paste goes to whatever has the focus, so it has to wait until the new field has taken it.
  await page.until(`document.activeElement.id.endsWith('-bcc')`)
  await clipboardEvent('paste')
  await page.until(`document.querySelectorAll('.chip').length === 2`)
  // Two chips alone would not tell that the right two came back. The first has to show its whole
  // name, comma included.
  assert.equal(await page.evaluate(`document.querySelector('.chip').innerText.trim()`), 'Doe, Jane')
  await page.close()
})

test('whoever is marked among the suggestions gets the mail, though the contacts are read again meanwhile', async () => {
  const [paper, choir] = ['paper', 'choir'].map(of => ({ name: 'Anna', address: `anna@${of}.example` }))
  const page = await openToSend()
  await page.push('init-compose-mail-data', { type: 'new', subject: 'Hello', mailAccountId: 1 })
  await page.until(TAKES_KEYS)
  // Finds the option that the input names as active, which is also the one that a screen reader
  // speaks. The expression gives null while nothing is marked.
  const spoken = `document.getElementById(document.activeElement.getAttribute('aria-activedescendant'))`
  const otherOrder = [choir!, paper!]
  // A promise that is never settled, for a second reading whose answer does not arrive while the
  // user chooses.
  const never = Promise.withResolvers<never>().promise
  // In the first row the answer is still missing, in the second the marked person moves from
  // second to first place, and in the third nobody has pressed an arrow and the first person moves
  // to second. The mark has to stay with the person, not with the position.
  for (const [keys, answer, expected] of [
    [['ArrowDown'], never, choir],
    [['ArrowDown'], otherOrder, choir],
    [[], otherOrder, paper],
  ] as const) {
    page.answers['contacts:suggest-recipients'] = () => [paper!, choir!]
    await page.type('anna')
    await page.until(`${spoken}?.innerText.includes('${paper!.address}')`)
    for (const key of keys) await page.press(key)
    // From here on a reading gets the new answer. The refresh below makes the window ask again
    // while the list is open.
    page.answers['contacts:suggest-recipients'] = () => answer
    await page.push('contact:list-refresh')
    // Waits until the new order is on the screen. Where the answer never comes, there is no change
    // to wait for.
    if (answer === otherOrder)
      await page.until(`document.querySelector('[role=option]').innerText.includes('${choir!.address}')`)
    await page.until(`${spoken}.innerText.includes('${expected!.address}')`)
    await page.press('Enter')
    await page.until(`document.querySelector('.chip')?.title.includes('${expected!.address}')`)
    // Removes the chip, so that the next round starts from an empty field.
    for (const key of ['ArrowLeft', 'Delete']) await page.press(key)
  }

  // Somebody who wrote a moment ago.
  page.answers['contacts:suggest-recipients'] = () => []
  // Nobody is suggested, so Tab turns the bare text into a chip.
  await page.type('anna')
  await page.press('Tab')
  await page.until(`document.querySelector('.chip')?.innerText === 'anna'`)
  page.answers['contacts:suggest-recipients'] = () => [choir!]
  // The refresh is pushed anew with each try until the chip has found its person. Its title shows
  // the address, while its text may show just the name.
  await eventually(async () => {
    await page.push('contact:list-refresh')
    return page.evaluate(`document.querySelector('.chip').title.includes('${choir!.address}')`)
  }, 'the name becomes its person')
  await page.close()
})

test('another signature replaces the one before, also on another computer and after an undo, and nothing that was written above or below it', async () => {
  const signature = (id: number, name: string) => ({ id, name, content_html: `<div>${name}</div>` })
  const answers: Answers = {
    ...calmAnswers([accountRecord(1, 'Studio', {}, { default_signature_id: 1 })]),
    'list-signatures': () => [signature(1, 'Mara, Quay 4'), signature(2, 'M.')],
    'save-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
    'update-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
  }
  const page = await pages.open({ route: 'compose-mail', answers })
  await page.push('init-compose-mail-data', { type: 'new', to: ['bob@example.org'], subject: 'Hello' })
  await page.until(TAKES_KEYS)
  const text = `document.querySelector('iframe').contentDocument.getElementById('text')`
  await page.evaluate(`${text}.focus()`)
  // A row is a key and what is typed after it; an empty text just moves the caret. "Above" is
  // typed before the signature, and "Below" on a new line after it.
  for (const [key, line] of [
    ['ArrowDown', 'Above'],
    ['ArrowDown', ''],
    ['End', ''],
    ['Enter', 'Below'],
  ] as const) {
    await page.press(key)
    await page.type(line)
  }
  assert.match(await page.evaluate(`${text}.innerText`), /Above\s+Mara, Quay 4\s+Below/)
  // Not every call carries a draft, so calls without a body give undefined and are skipped. What
  // remains is the newest saved text.
  const saved = () =>
    page.calls.map(([, draft]) => (draft as Partial<DraftSavePayload>)?.mail_body).findLast(Boolean)
  await eventually(() => saved()?.includes('Below'), 'it is saved')

  // Plays another computer, on which the numbers mean something else: 1 is "Office" there, and
  // "M." has number 3 instead of 2. So the old signature can be found neither by its number nor by
  // its content in the settings, just by what the text itself tells.
  const openElsewhere = async (payload: ComposePayload) => {
    const people = {
      mail_from: [{ address: 'mara@studio.example' }],
      mail_to: [{ address: 'bob@example.org' }],
    }
    const mail = { pid: 2, mail_account_id: 1, date: 1, subject: 'Hello', ...people }
    const window = await pages.open({
      route: 'compose-mail',
      answers: {
        ...answers,
        'list-signatures': () => [signature(1, 'Office'), signature(3, 'M.')],
        'get-mail-for-mailpid': () => new Mail({ ...mail, mail_body: saved() }),
        'get-draft-attachments-for-prefill': () => [],
        'smtp:preflight-crypto': () => ({ ok: true }),
      },
    })
    await window.push('init-compose-mail-data', payload)
    await window.until(TAKES_KEYS)
    return window
  }
  const ofDraft = { type: 'editdraft', mailPid: 2, mailAccountId: 1 } as const
  const sending = await openElsewhere(ofDraft)
  await sending.press('Control+Enter')
  const sent = () =>
    sending.calls.find(([channel]) => channel === 'schedule-delayed-send')?.[1] as SubmittedMail
  await eventually(sent, 'the mail leaves')
  // The marks by which the window finds its signature again stay out of the mail that is sent.
  assert.doesNotMatch(sent().mail_body, /data-lines/)
  // The text for an undo comes first, if there is one; otherwise the sent text is also the one to
  // go on with.
  const body = sent().composeBody || sent().mail_body
  await sending.close()

  // The same change is made in the first window, in the draft opened elsewhere, and in the mail
  // taken back from the outbox.
  for (const window of [page, await openElsewhere(ofDraft), await openElsewhere(takenBack({ body }))]) {
    await window.click('button', 'Signature')
    await window.click('menuitemradio', 'M.')
    // The expression covers the text from start to end, so a leftover of the old signature would
    // fail it as much as a missing "Above" or "Below".
    assert.match(await window.evaluate(`${text}.innerText`), /^\s*Above\s+M\.\s+Below\s*$/)
    await window.close()
  }
})

test('another sender replaces the signature of the one before, whatever became of it in the settings, but no copied one', async () => {
  const signature = (id: number, content_html: string) => ({ id, name: '', content_html })
  // Replaced further down to play a change in the settings while the window is open.
  let signatures = [signature(1, 'Mara, Quay 4'), signature(2, 'M.')]
  // Quotes stand both above and below the user's "Today". A signature belongs behind what he wrote
  // and before the last quote, not at the first quote it meets.
  const body =
    '<div data-text=""><div data-quote=""><blockquote>When?</blockquote></div><div>Today</div><div data-quote="">Kim wrote:</div></div>'
  const studio = accountRecord(1, 'Studio', {}, { default_signature_id: 1 })
  const home = accountRecord(2, 'Home', {}, { default_signature_id: 2 })
  const page = await pages.open({
    route: 'compose-mail',
    answers: {
      ...calmAnswers([studio, home, accountRecord(3, 'Club')]),
      'list-signatures': () => signatures,
      'get-mail-for-mailpid': () =>
        new Mail({
          pid: 2,
          mail_account_id: 3,
          date: 1,
          mail_body: body,
          mail_from: [{ address: 'mara@club.example' }],
        }),
      'get-draft-attachments-for-prefill': () => [],
      'update-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
    },
  })
  await page.push('init-compose-mail-data', { type: 'editdraft', mailPid: 2, mailAccountId: 3 })
  await page.until(TAKES_KEYS)
  const text = `document.querySelector('iframe').contentDocument.getElementById('text')`
  // Changes the sender and returns the text as a list of lines, with blank lines and the blanks
  // around them removed.
  const changeSender = async (before: string, after: string) => {
    await page.click('button', `From Mara Lindqvist mara@${before}.example`)
    await page.click('menuitemradio', `Mara Lindqvist <mara@${after}.example>`)
    return (await page.evaluate<string>(`${text}.innerText`)).split(/\s*\n\s*/)
  }
  // Club has no signature of its own in this test, so there is nothing to replace, and the new one
  // is inserted.
  assert.deepEqual(await changeSender('club', 'studio'), ['When?', 'Today', 'Mara, Quay 4', 'Kim wrote:'])

  // Signature 1 now reads "Mara", and Studio uses number 4. The "Mara, Quay 4" that stands in the
  // text is thus no longer found anywhere in the settings, and still has to go.
  signatures = [signature(1, 'Mara'), signature(2, 'M.'), signature(4, 'Mara, Quay 5')]
  studio.default_signature_id = 4
  const reads = () => page.calls.filter(([channel]) => channel === 'list-signatures').length
  // The count is taken before the focus event, so that the wait ends with a reading that the event
  // has caused.
  const readBefore = reads()
  await page.evaluate(`window.dispatchEvent(new Event('focus'))`)
  await eventually(() => reads() > readBefore, 'the signatures are read again')
  assert.deepEqual(await changeSender('studio', 'home'), ['When?', 'Today', 'M.', 'Kim wrote:'])

  await page.evaluate(`document.querySelector('iframe').contentWindow.focus()`)
  // Copies the whole text, signature included, and pastes it in front of itself. The last pasted
  // line joins the first old one, which gives "Kim wrote:When?".
  for (const key of ['Control+a', 'Control+c', 'Control+Home', 'Control+v']) await page.press(key)
  const copied = ['When?', 'Today', 'M.', 'Kim wrote:When?']
  // Of the two "M." just the lower one is replaced. The upper one came through the clipboard and
  // counts as text of the user.
  assert.deepEqual(await changeSender('home', 'studio'), [...copied, 'Today', 'Mara, Quay 5', 'Kim wrote:'])

  // One that the user has edited stays until he says so.
  await page.evaluate(`{
    const text = ${text}
    text.ownerDocument.defaultView.focus()
    text.ownerDocument.getSelection().collapse(text.querySelector('.mail-signature').lastChild.lastChild, 4)
  }`)
  // The caret was set behind the fourth character of the signature, so "Mara, Quay 5" becomes
  // "Mara Lind, Quay 5".
  await page.type(' Lind')
  const edited = await changeSender('studio', 'home')
  // The change of sender alone must not remove the edited signature, as the user's words would be
  // lost with it. The button below is how he agrees.
  assert.ok(edited.includes('Mara Lind, Quay 5'), edited.join())
  await page.click('button', 'Replace signature')
  const replaced = await page.evaluate<string>(`${text}.innerText`)
  assert.deepEqual(replaced.split(/\s*\n\s*/), [...copied, 'Today', 'M.', 'Kim wrote:'])
  await page.close()
})

test('a draft changes its signature with its sender, also when that has got another since, unless the user has chosen it', async () => {
  const [studio, home] = [1, 2].map(id =>
    accountRecord(id, ['Studio', 'Home'][id - 1]!, {}, { default_signature_id: id }),
  )
  const signature = (id: number, name: string) => ({ id, name, content_html: `<div>${name}</div>` })
  const text = `document.querySelector('iframe').contentDocument.getElementById('text').innerText.trim()`
  // In the first round the signature came with the sender, in the second the user has picked it
  // himself.
  for (const isChosen of [false, true]) {
    // Holds the last saved text. Saving writes it and opening a draft reads it, so the second
    // window of a round goes on with what the first has left.
    let mail_body = ''
    const open = async (payload: ComposePayload) => {
      const save = ({ mail_body: saved = '' }: DraftSavePayload) => {
        mail_body = saved
        return { ok: true, pid: 2, adopted: [] }
      }
      const page = await pages.open({
        route: 'compose-mail',
        answers: {
          ...calmAnswers([studio!, home!]),
          'list-signatures': () =>
            ['Mara, Quay 4', 'M.', 'Mara', 'Mara, Quay 5'].map((name, i) => signature(i + 1, name)),
          'get-mail-for-mailpid': () =>
            new Mail({
              pid: 2,
              mail_account_id: 1,
              mail_body,
              mail_from: [{ address: 'mara@studio.example' }],
            }),
          'get-draft-attachments-for-prefill': () => [],
          'save-draft-mail': save,
          'update-draft-mail': save,
        },
      })
      await page.push('init-compose-mail-data', payload)
      await page.until(TAKES_KEYS)
      return page
    }
    // The account objects are shared by both rounds, and each round sets this to 4 further down,
    // so it has to be put back at the start.
    studio!.default_signature_id = 1
    const first = await open({ type: 'new', to: ['bob@example.org'], mailAccountId: 1 })
    // A picked signature changes the mail by itself; without one, the subject gives the window
    // something to save.
    if (isChosen) {
      await first.click('button', 'Signature')
      await first.click('menuitemradio', 'Mara')
    } else await first.fill('Subject', 'Hello')
    // The brackets in ">Mara<" make sure that the picked signature is meant, since "Mara" also
    // begins "Mara, Quay 4".
    await eventually(() => mail_body.includes(isChosen ? '>Mara<' : 'Quay 4'), 'it is saved')
    await first.close()

    // Studio gets number 4 as its default while the draft is closed. The draft still holds number
    // 1 and must be understood as having the signature of its sender.
    studio!.default_signature_id = 4
    const again = await open({ type: 'editdraft', mailPid: 2, mailAccountId: 1 })
    // Choosing Studio once more is no change of sender, so the old "Mara, Quay 4" stays and "Mara,
    // Quay 5" does not come. The button therefore names Studio in both turns.
    for (const [sender, expected] of [
      ['studio', 'Mara, Quay 4'],
      ['home', 'M.'],
    ]) {
      await again.click('button', 'From Mara Lindqvist mara@studio.example')
      await again.click('menuitemradio', `Mara Lindqvist <mara@${sender}.example>`)
      // A picked signature outlasts both choices, also the real change to Home.
      assert.equal(await again.evaluate(text), isChosen ? 'Mara' : expected)
    }
    await again.close()
  }
})

test('an undo brings back no signature that the user has deleted', async () => {
  const page = await pages.open({
    route: 'compose-mail',
    answers: {
      ...calmAnswers([accountRecord(1, 'Club'), accountRecord(2, 'Home', {}, { default_signature_id: 1 })]),
      'list-signatures': () => [{ id: 1, name: 'M.', content_html: 'M.' }],
      'save-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
      'update-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
    },
  })
  await page.push('init-compose-mail-data', { type: 'new', to: ['bob@example.org'], subject: 'Hello' })
  await page.until(TAKES_KEYS)
  await page.click('button', 'From Mara Lindqvist mara@club.example')
  // Brings in the signature through the change of sender, not through typing. The undo below must
  // not mistake this insertion for a step of the user that it could restore.
  await page.click('menuitemradio', 'Mara Lindqvist <mara@home.example>')
  const text = `document.querySelector('iframe').contentDocument.getElementById('text')`
  await page.until(`${text}.innerText.includes('M.')`)
  await page.evaluate(`document.querySelector('iframe').contentWindow.focus()`)
  // Empties the text, and the signature goes with it. From here on it counts as deleted by the
  // user.
  for (const key of ['Control+a', 'Backspace']) await page.press(key)
  await page.type('See you')
  await page.press('Enter')
  await page.type('tomorrow')
  // Takes back "tomorrow" alone. The wait that follows is needed because the undo may take effect
  // a moment later.
  await page.press('Control+z')
  await page.until(`!${text}.innerText.includes('tomorrow')`)
  // Compares the whole text, so a signature that came back would show.
  assert.equal((await page.evaluate<string>(`${text}.innerText`)).trim(), 'See you')
  await page.close()
})

test('the signature follows the sender whatever is done beside it, and takes no word of the user along', async () => {
  const signature = (id: number, name: string, content_html: string) => ({ id, name, content_html })
  // The saved signature is marked with its number and begins with a blank line inside the mark.
  // Its name is split by a tag, "Ma<b>ra</b>", and a blank line and a quote follow. So the
  // signature can be met in parts, and its edges lie close to what the user writes.
  const body =
    '<div data-text=""><div>Hello</div><div data-signature="1"><div><br></div>Regards<br>Ma<b>ra</b></div>' +
    '<div><br></div><div data-quote=""><div>Kim wrote:</div><blockquote><div>When?</div><div>Where?</div></blockquote></div></div>'
  // Collects the words sent to the spelling check in the cases below, for the last line of the
  // test.
  const spelled = new Set<string>()
  const answers: Answers = {
    ...calmAnswers([
      accountRecord(1, 'Studio', {}, { default_signature_id: 1 }),
      accountRecord(2, 'Home', {}, { default_signature_id: 2 }),
    ]),
    'list-signatures': () => [
      signature(1, 'Mara', 'Regards<br>Ma<b>ra</b>'),
      signature(2, 'M.', '<div>M.</div>'),
    ],
    'get-mail-for-mailpid': () =>
      new Mail({
        pid: 2,
        mail_account_id: 1,
        date: 1,
        mail_body: body,
        mail_from: [{ address: 'mara@studio.example' }],
      }),
    'get-draft-attachments-for-prefill': () => [],
    'update-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
    'spelling:misspelled': words => {
      for (const word of words) spelled.add(word)
      // No word is reported as wrong, so no marks of the check get into the text.
      return []
    },
  }
  const inside = `document.querySelector('iframe').contentWindow`
  const text = `${inside}.document.getElementById('text')`
  const pasted = `{
    const { DataTransfer, ClipboardEvent } = ${inside}
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', '<p>One</p><p>Two</p>')
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    ${text}.dispatchEvent(event)
  }`
  // Selects the two quoted lines from the end upwards, copies them, and pastes them over the first
  // line. "Hello" is thereby replaced by "When?" and "Where?", which are now text of the user.
  const quoteToTop = 'Control+End Shift+ArrowUp Shift+Home Control+c Control+Home Shift+End Control+v'
  type Act = (page: TestPage) => Promise<unknown>
  // Gives the focus back to the text first, as the acts before may have left it on a button or in
  // a menu. Keys come as one string, separated by blanks, and the words are typed after them.
  const press =
    (keys: string, words = ''): Act =>
    async page => {
      await page.evaluate(`${inside}.focus()`)
      for (const key of keys.split(' ')) await page.press(key)
      if (words) await page.type(words)
    }
  const changeBetween =
    (before: string, after: string): Act =>
    async page => {
      await page.click('button', `From Mara Lindqvist mara@${before}.example`)
      await page.click('menuitemradio', `Mara Lindqvist <mara@${after}.example>`)
    }
  const changeSender = changeBetween('studio', 'home')
  const changeBack = changeBetween('home', 'studio')
  const chooseNamed =
    (name: string): Act =>
    async page => {
      await page.click('button', 'Signature')
      await page.click('menuitemradio', name)
    }
  const choose = chooseNamed('M.')
  const chooseNone = chooseNamed('No signature')
  const clearFormatting: Act = async page => {
    await page.click('button', 'Font')
    await page.click('menuitem', 'Clear formatting')
  }
  const isSpelled: Act = () => eventually(() => spelled.has('Tomorrow'), 'the spelling is checked')
  // A case names what must stand above the quote at the end, and then the acts in their order. For
  // "Hello Tomorrow M." the word is typed on the blank line inside the old signature, and it has
  // to stay while the signature goes. In the cases with undo, the signature has to fit the last
  // sender or choice that is still in force.
  const cases: [left: string, ...acts: Act[]][] = [
    ['Hello Tomorrow M.', press('ArrowDown', 'Tomorrow'), isSpelled, changeSender],
    ['Hello One Two M.', press('ArrowDown'), page => page.evaluate(pasted), choose],
    ['Hello Regards! Yours M.', press('ArrowDown ArrowDown End', '!'), press('Enter', 'Yours'), choose],
    ['When? Where? M.', press(quoteToTop), changeSender],
    ['Hello M.', press('ArrowDown ArrowDown ArrowDown ArrowDown Backspace'), changeSender],
    ['Hello So M.', press('ArrowDown Enter Backspace', 'So'), changeSender],
    ['Hello M.', press('Control+a'), clearFormatting, changeSender],
    ['Hello M.', changeSender, press('Control+Home', 'Oh'), press('Control+z Control+z')],
    ['Hello M.', changeSender, chooseNone, press('Control+z Control+z')],
    ['Hello M.', chooseNone, changeSender, press('Control+z')],
    ['Hello M.', chooseNamed('Mara'), changeSender, press('Control+z')],
    ['Hello Regards Mara', changeSender, chooseNamed('Mara'), changeBack, changeSender],
    ['Hello M.', changeSender, chooseNamed('Mara'), choose, press('Control+z Control+z Control+z')],
    [
      'Hello Regards Mara',
      changeSender,
      chooseNamed('Mara'),
      press('Control+Home Enter', 'Oh'),
      press('Control+z'),
    ],
  ]
  for (const [left, ...acts] of cases) {
    const page = await pages.open({ route: 'compose-mail', answers })
    await page.push('init-compose-mail-data', { type: 'editdraft', mailPid: 2, mailAccountId: 1 })
    await page.until(TAKES_KEYS)
    // Puts the caret on "Hello", from where the arrow keys of the cases are counted.
    await press('Control+Home')(page)
    // The acts build on one another, so each has to be finished before the next begins.
    for (const act of acts) await act(page)
    const written = await page.evaluate<string>(`${text}.innerText`)
    // Line breaks and runs of blanks become one blank, so the cases can be written as one line;
    // the quote has to follow unharmed.
    assert.equal(written.trim().replace(/\s+/g, ' '), `${left} Kim wrote: When? Where?`)
    // The text alone would not show where the quote sits. It has to be still the last block, with
    // its blockquote directly inside, so nothing was pulled into it or put behind it.
    assert.ok(await page.evaluate(`${text}.lastChild.matches('[data-quote]:has(> blockquote)')`), left)
    await page.close()
  }
  // Words of the signature are not sent to the check. "Tomorrow" was waited for in the first case,
  // so the check did run and the missing "Mara" means something.
  assert.ok(!spelled.has('Mara'))
})
