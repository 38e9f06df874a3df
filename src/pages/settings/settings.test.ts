/*
 * Drives the settings pages the way a user would, by accessible names and keys, and checks both
 * what the page shows and what it sends. Each request from a page is met by a function in a table
 * of answers keyed by channel; a test spreads the shared table and replaces the channels it cares
 * about. Handlers often close over a local variable that plays the store, so a later load sees
 * what an earlier save left. What the page sent is read from `page.calls`, and `page.push` plays
 * events coming from the main process. Because pages react asynchronously, tests wait for a
 * visible result or a changed variable before they assert.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import type {
  AccountRecord,
  AccountRemovalOptions,
  ConferencingSummary,
  CredentialsSummary,
  SubmittedCredentials,
} from '#main/accounts/channels.ts'
import type { ConnectionStatus } from '#main/live/channels.ts'
import { pgpSettings } from '#main/openpgp/settings.ts'
import type { ListedSnooze } from '#main/triage/channels.ts'
import { eventually } from '#test/pages/hands.ts'
import { type Answers, openPages } from '#test/pages/openPages.ts'
import { accountRecord, calmAnswers } from '#test/pages/standIns.ts'
import { testRule } from '#test/rules.ts'

/**
 * One instance serves all tests and is closed by `after` when they have run; the pages opened from
 * it are closed by the tests themselves.
 */
const pages = await openPages()
after(() => pages.close())

const studio = accountRecord(1, 'Studio')
const personal = accountRecord(2, 'Personal', {}, { provider: 'microsoft365' })

/**
 * Order matters here: the entries before the spread give way to `calmAnswers` wherever it names
 * the same channel, while those after it win. Tests add their own entries behind this table for
 * the same reason.
 */
const answers: Answers = {
  'integrations:get': () => null,
  'integrations:caldav:queue-status': () => [],
  ...calmAnswers([studio, personal]),
  'app:get-launch-at-startup': () => false,
  'get-tag-usage-counts': () => ({}),
  'blocked-contacts:get-all': () => [],
  'blocked-patterns:get-all': () => [],
  'get-hidden-tags': () => [],
  'badge:count': () => 0,
  'sound:get-options': () => ({
    newMail: [],
    send: [],
    delete: [],
    defaults: { newMail: '', send: '', delete: '' },
  }),
  'automation-rules:list': () => [],
  'automation-rules:attention': () => ({}),
  'smime:list-certificates': () => [],
  'smime:list-trusted-cas': () => [],
  'smime:get-revocation-check': () => ({ ok: true, enabled: false }),
  'smime:get-pending-review-count': () => ({ ok: true, count: 0, preview: [] }),
  'pgp:list-keys': () => [],
  'autocrypt:list-peers': () => ({ ok: true, peers: [] }),
  'app:is-default-mail-client': () => false,
  'security:auto-lock-get': () => ({ success: true, enabled: true, timeout: 7 }),
  'gmail-tag-labels:get': () => ({ applies: false, enabled: false }),
  'get-mail-account-credentials-summary': summaryOf,
  'conferencing:list': () => [],
  'attachment-cache:stats': () => ({ totalSize: 3_000_000, itemCount: 4, maxSize: 500_000_000 }),
  'threads:rebuild-status': () => ({
    isRunning: false,
    phase: 'threads',
    processedAccounts: 0,
    totalAccounts: 0,
    referencesProcessed: 0,
    referencesTotal: 0,
    errors: [],
  }),
}

/** The incoming server stands in the first group of fields, the outgoing one in the second. */
async function enterOtherServer(
  page: Awaited<ReturnType<typeof pages.open>>,
  server: string,
  group = 0,
): Promise<void> {
  // The list of accounts must be on screen already. The password is typed before the server
  // changes, so the form holds a new password at the moment it learns of the other server; the
  // tests on where passwords go depend on that order.
  await page.click('button', `Studio ${studio.email_address}`)
  await page.click('button', 'Change')
  await page.fill('Password', 'the new one')
  // Assigning `value` from a script fires no event, so the `input` event is dispatched by hand, or
  // the form would not notice the change. The server name is pasted between single quotes into the
  // script and so must not contain one.
  await page.evaluate(`(field => {
    field.value = '${server}'
    field.dispatchEvent(new Event('input'))
  })(document.querySelectorAll('fieldset')[${group}].querySelector('input'))`)
}

/**
 * Any id other than 1 gets the data of the second account, and only id 2 signs in through OAuth.
 * The two servers share a password while their host names differ, which is the starting point for
 * the tests that change one server or one password. As a hoisted function it can be named in the
 * table above.
 */
function summaryOf(id: number): CredentialsSummary {
  const { email_address, provider = '' } = id === 1 ? studio : personal
  return {
    mail_account_id: id,
    email_address,
    provider,
    incoming_server: 'imap.example.com',
    incoming_port: 993,
    incoming_secure: true,
    incoming_starttls: false,
    incoming_username: email_address,
    outgoing_server: 'smtp.example.com',
    outgoing_port: 587,
    outgoing_secure: false,
    outgoing_starttls: true,
    outgoing_username: email_address,
    hasIncomingPassword: true,
    hasOutgoingPassword: true,
    sameCredentials: false,
    sharesPassword: true,
    usesOAuth: id === 2,
    credentialsMissing: false,
  }
}

// The pages to visit are taken from the navigation itself, so a new page is covered without
// touching this test, provided it stands before General.
test('every page can be used by everybody', async () => {
  const page = await pages.open({ route: 'settings', answers, width: 1450, height: 850 })
  const buttons = await page.names('button')
  const names = buttons.slice(0, buttons.indexOf('General') + 1)
  // Guards against an empty walk: without a General button `indexOf` gives -1, the slice becomes
  // `slice(0, 0)`, and the loop would pass without visiting anything.
  assert.equal(names.at(-1), 'General')
  for (const [i, name] of names.entries()) {
    await page.click('button', name)
    await page.sees('heading', name)
    // Light and dark alternate, index 0 light, index 1 dark and so on, so each page is examined in
    // one of the two looks and not in both.
    await page.look({ dark: i % 2 === 1 })
    assert.deepEqual(await page.accessibilityFaults(), [], name)
  }
  // Checked after the whole walk, so an error raised on any of the pages counts, even one that
  // left no visible trace.
  assert.deepEqual(page.errors, [])
  await page.close()
})

test('the window opens where it was left, and turns to the page that is asked for', async () => {
  // Only the key of the last page gets a real value; every other key that is read through
  // `store-get` gets an empty object.
  const page = await pages.open({
    route: 'settings',
    answers: { ...answers, 'store-get': key => (key === 'lastSettingsPage' ? 'reading' : {}) },
  })
  await page.sees('heading', 'Reading')
  await page.push('navigate-settings-page', 'security')
  await page.sees('heading', 'Security')
  // The status element is a live region, which screen readers read out when its text changes. It
  // has to name the new page too, since a changed heading alone is not announced.
  await page.until(`document.querySelector('.settings > [role=status]').innerText === 'Security'`)
  await page.close()
})

test('a change holds at once, here and in the store', async () => {
  const page = await pages.open({ route: 'settings/appearance', answers })
  await page.click('radio', 'Dark')
  await page.until('document.documentElement.classList.contains("dark")')
  // Only the last write is compared, so writes that happen while the page opens do not disturb the
  // test. The wait for the `dark` class comes first, which shows that the change took effect
  // without a reload.
  const saved = page.calls.filter(([channel]) => channel === 'store-set')
  assert.deepEqual(saved.at(-1), ['store-set', 'appSettings.theme', 'dark'])
  await page.close()
})

test('whoever switches snoozing off hears how many mails stay asleep', async () => {
  // The cast leaves out all fields but the status. The same object stands in the list twice, which
  // is enough to make the count 2.
  const sleeping = { status: 'pending' } as ListedSnooze
  const page = await pages.open({
    route: 'settings/mail-list',
    answers: { ...answers, 'snooze:list': () => [sleeping, sleeping] },
  })
  const warning = 'Snoozed emails that will not come back: 2'
  await page.click('switch', 'Snooze')
  await page.until(`document.body.innerText.includes('${warning}')`)
  // The second click switches snoozing on again, and the warning has to go with it.
  await page.click('switch', 'Snooze')
  await page.until(`!document.body.innerText.includes('${warning}')`)
  await page.close()
})

// The argument `stored` is evaluated when the list is asked for, so each answer is a snapshot that
// arrives 300 ms old. Saving replaces the whole list: a second save built on such a snapshot would
// bring rule One back as enabled.
test('two rules switched off at once are both off, however long the list takes', async () => {
  let stored = ['One', 'Two'].map(name => testRule([], [], { id: name, name, enabled: true }))
  const page = await pages.open({
    route: 'settings/rules',
    answers: {
      ...answers,
      'automation-rules:list': () => delay(300, stored),
      'automation-rules:replace': rules => {
        stored = rules
        return rules
      },
    },
  })
  await page.sees('switch', 'One')
  // Both clicks happen within one script run, so no answer from the main process can arrive
  // between them.
  await page.evaluate(
    'for (const control of document.querySelectorAll(".rules [role=switch]")) control.click()',
  )
  await eventually(() => stored.every(({ enabled }) => !enabled), 'both are off')
  await page.close()
})

test('how a run over a folder has ended is told, also when its dialog has given way to another', async () => {
  // Keeps the run going until the test resolves it, so the dialog can be replaced at a known
  // moment, while the progress bar still shows.
  const ended = Promise.withResolvers<void>()
  const rule = testRule([], [], { id: 'r', name: 'Invoices', enabled: true })
  const page = await pages.open({
    route: 'settings/rules',
    answers: {
      ...answers,
      'load-mailaccounts-from-db': () => [accountRecord(1, 'Studio', { INBOX: 0 })],
      'automation-rules:list': () => [rule],
      'automation-rules:folder-preview': () => ({ count: 3, integrations: [], skipped: [], undecided: 0 }),
      'automation-rules:run-on-folder': async ({ jobId }) => {
        await ended.promise
        return { jobId, total: 3, done: 2, failed: 1, cancelled: false }
      },
    },
  })
  await page.click('button', 'More for “Invoices”')
  await page.click('menuitem', 'Run on a folder…')
  await page.click('button', 'Run rule')
  await page.sees('progressbar', 'Run rule')
  // The overlay takes the place of the run's dialog. The result can then no longer be shown there
  // and has to come as a toast.
  await page.push('open-shortcuts-overlay')
  await page.misses('progressbar', 'Run rule')
  ended.resolve()
  // With a total of 3, of which 2 are done and 1 failed, the text reads "2 of 3 done. For 1 email
  // not". The optional chaining covers the time before the toast exists, when the query gives
  // null.
  await page.until(`document.querySelector('.toast')?.innerText.includes('2 of 3 done. For 1 email not')`)
  await page.close()
})

// Each save sends a whole record and takes 100 ms, so the second change can be made while the
// first is still under way. If it were built on the record as first loaded, saving the switch
// would undo the new label.
test('changing one thing of an account keeps everything else of it, also what was changed just before', async () => {
  let stored = studio
  const bothSaved = Promise.withResolvers<void>()
  const page = await pages.open({
    route: 'settings/accounts',
    answers: {
      ...answers,
      'load-mailaccounts-from-db': () => [stored],
      'create-or-update-mailaccount': async account => {
        await delay(100)
        // The mailboxes are set to an empty list whatever the page sends for them, so they play no
        // part in the comparison at the end.
        stored = { ...(account as AccountRecord), mailboxes: [] }
        // Only the second change sets this field, so the promise waits for the save that carries
        // the switch, no matter how many saves came before it.
        if (stored.hide_from_compose) bothSaved.resolve()
        return stored
      },
    },
  })
  await page.click('button', `Studio ${studio.email_address}`)
  await page.fill('Label', 'Workshop')
  await page.click('switch', 'Offer as sender')
  await page.sees('heading', 'Workshop')
  await bothSaved.promise
  // Everything but the two changed fields must equal the original record. The flag is stored as
  // the number 1, not as `true`, and the strict comparison tells them apart.
  assert.deepEqual(stored, { ...studio, internal_name: 'Workshop', hide_from_compose: 1 })
  await page.close()
})

// Dora starts fourth, so three moves bring her to the top and the fourth click has nothing left to
// move. If a click went to whichever row had slid under the pointer, another account would move
// and the order would not end as 4, 1, 2, 3.
test('quick clicks move one account up and up, whichever comes under the pointer', async () => {
  let accounts = ['Ann', 'Ben', 'Cleo', 'Dora'].map((name, i) => accountRecord(i + 1, name))
  const page = await pages.open({
    route: 'settings/accounts',
    answers: {
      ...answers,
      'load-mailaccounts-from-db': () => accounts,
      'reorder-mail-accounts'(ids) {
        // Builds the new order from the ids that the page sends; each must belong to a known
        // account, or the list would get a hole.
        accounts = ids.map(id => accounts.find(account => account.id === id)!)
        return true
      },
    },
  })
  await page.click('button', 'Move Dora up', { count: 4 })
  // Values in `dataset` are strings, hence '4' here and the number 4 in the comparison below.
  await page.until(`document.querySelector('[data-account]').dataset.account === '4'`)
  assert.deepEqual(
    accounts.map(({ id }) => id),
    [4, 1, 2, 3],
  )
  await page.close()
})

test('quick clicks move one template up and up', async () => {
  // The array keeps its order throughout and only `order_number` changes, so D stays the last
  // element even when it is shown first. The list handler sorts a copy by that number.
  let templates = ['A', 'B', 'C', 'D'].map((name, i) => ({
    id: i + 1,
    name,
    content_html: '',
    order_number: i,
    is_favorite: false,
  }))
  const page = await pages.open({
    route: 'settings/templates',
    answers: {
      ...answers,
      'list-templates': () => templates.toSorted((a, b) => a.order_number - b.order_number),
      'create-or-update-template'(changed) {
        // The page may send just the changed fields; they are laid over the stored template, so
        // the others survive.
        const template = { ...templates.find(({ id }) => id === changed.id)!, ...changed }
        templates = templates.map(each => (each.id === template.id ? template : each))
        return template
      },
    },
  })
  await page.sees('group', 'D')
  // The point is measured once, on the last "Move up" button, and then clicked three times, 200 ms
  // apart, on whatever button lies there by then. `detail` is the click count that a browser
  // reports for quick clicks in one place; it lets the page tell a continued series from a fresh
  // click. Three clicks should take D from position 3 to 0.
  await page.evaluate(`(async () => {
    const { x, y } = [...document.querySelectorAll('[aria-label="Move up"]')].at(-1).getBoundingClientRect()
    for (const detail of [1, 2, 3]) {
      document.elementFromPoint(x + 5, y + 5).closest('button').dispatchEvent(new MouseEvent('click', { detail }))
      await new Promise(resolve => setTimeout(resolve, 200))
    }
  })()`)
  await eventually(() => templates.at(-1)?.order_number === 0, 'the last template at the top')
  await page.close()
})

test('an expired sign-in is shown with its way back, and a wrong account is named', async () => {
  const page = await pages.open({
    route: 'settings/accounts',
    answers: {
      ...answers,
      'mail-account:sign-in-pauses': () => [{ accountId: 2, cause: 'reauth-required' }],
      'mail-account:reauth-microsoft': () => ({ ok: false, error: 'wrong-account' }),
    },
  })
  // The state of the sign-in is part of the button's accessible name, so it is heard along with
  // the account and not only seen.
  await page.click('button', 'Personal The sign-in has expired. Sign in again.')
  // As the main window asks for it, over whatever is open.
  await page.push('navigate-settings-page', 'accounts')
  await page.sees('button', 'Personal The sign-in has expired. Sign in again.')
  // A path with an id behind the page's name opens that account directly, where the button for
  // signing in stands.
  await page.push('navigate-settings-page', `accounts/${personal.id}`)
  await page.click('button', 'Sign in again')
  await page.until(
    `document.body.innerText.includes('does not open the mailbox of ${personal.email_address}')`,
  )
  await page.close()
})

// The raw error text contains advice for programmers, so the page has to go by
// `certificateProblem` and keep the text itself to itself. The quota shows that a GB is counted as
// 1024 ** 3 bytes: 5 * 1024 ** 3 reads as 5.0 GB.
test('what an account’s server says is told as its user knows it', async () => {
  const error = 'unable to verify the first certificate; try running Node.js with --use-system-ca'
  const status: ConnectionStatus = {
    accountId: studio.id,
    status: 'error',
    error,
    certificateProblem: 'untrusted',
  }
  const page = await pages.open({
    route: 'settings/accounts',
    answers: {
      ...answers,
      'live-sync:get-connection-statuses': () => [status],
      'quota:get-all-statuses': () => [
        { accountId: studio.id, usage: 5 * 1024 ** 3, limit: 15 * 1024 ** 3, supported: true },
      ],
    },
  })
  await page.click('button', `Studio ${studio.email_address}`)
  await page.until("document.body.innerText.includes('trust the issuer of its certificate')")
  assert.ok(!(await page.text()).includes('Node.js'))
  await page.until("document.body.innerText.includes('5.0 GB of 15.0 GB used')")

  // Changes the object that the status handler returns, so a fresh request and the pushed event
  // agree. `Object.assign` copies `undefined` as well, which is what takes the earlier certificate
  // problem away; leaving the key out would keep 'untrusted'.
  Object.assign(status, { error: 'Command failed', refusal: '[INUSE] Busy', certificateProblem: undefined })
  await page.push('live-sync:connection-status', status)
  await page.until("document.body.innerText.includes('The server answered: [INUSE] Busy')")
  await page.close()
})

/**
 * Both connection checks succeed, whatever the password, and the new servers count as another
 * mailbox. That is why tests that change the incoming server meet the question "Change to another
 * mailbox?". Saving hands back what was sent.
 */
const SERVERS_LET_IN: typeof answers = {
  ...answers,
  'test-imap-connection-verbose': () => ({ ok: true }),
  'test-smtp-connection': () => ({ ok: true }),
  'mail-account:is-same-mailbox': () => false,
  'create-or-update-mailaccountcredentials': credentials => credentials as never,
}

test('one new password goes to both servers, without the blank that was pasted along', async () => {
  const page = await pages.open({
    route: 'settings/accounts',
    answers: {
      ...SERVERS_LET_IN,
      'test-imap-connection-verbose': ({ incoming_password }) =>
        incoming_password === 'the new one'
          ? { ok: true }
          : { ok: false, error: 'No', reason: 'auth-failed' },
    },
  })
  await page.click('button', `Studio ${studio.email_address}`)
  await page.click('button', 'Change')
  // The blank at the end is intended. The incoming check accepts only the exact password, so the
  // blank has to be gone before the check and not merely before saving.
  await page.fill('Password', 'the new one ')
  await page.press('Enter')
  // The form has given way to its "Change" button again, which is the sign that saving is through
  // and the call can be looked up.
  await page.sees('button', 'Change')
  const [, saved] = page.calls.find(([channel]) => channel === 'create-or-update-mailaccountcredentials')!
  const { incoming_password, outgoing_password } = saved as SubmittedCredentials
  assert.deepEqual([incoming_password, outgoing_password], ['the new one', 'the new one'])
  await page.close()
})

test("an account leaves Gmail's servers when the user agrees to lose what the new ones lack, and is no Gmail account then", async () => {
  const page = await pages.open({
    route: 'settings/accounts',
    answers: {
      ...SERVERS_LET_IN,
      'get-mail-account-credentials-summary': id => ({ ...summaryOf(id), provider: 'gmail' }),
    },
  })
  await enterOtherServer(page, 'new.example.com')
  // A function, since `page.calls` grows while the test runs and has to be read anew each time.
  // `flatMap` filters and unwraps in one step: a list of one for a save, an empty one for any
  // other call.
  const saves = () =>
    page.calls.flatMap(([channel, saved]) =>
      channel === 'create-or-update-mailaccountcredentials' ? [saved as SubmittedCredentials] : [],
    )
  await page.press('Enter')
  await page.sees('dialog', 'Change to another mailbox?')
  await page.press('Escape')
  await page.misses('dialog', 'Change to another mailbox?')
  // Leaving the dialog with Escape must save nothing; the form stays open with its entries, so the
  // same check can be started again.
  assert.deepEqual(saves(), [])
  await page.click('button', 'Check and save')
  await page.sees('dialog', 'Change to another mailbox?')
  await page.click('button', 'Change')
  await page.misses('button', 'Check and save')
  // Comparing the whole list also proves that there was exactly one save.
  assert.deepEqual(
    saves().map(({ provider }) => provider),
    ['custom'],
  )
  await page.close()
})

test('a typed password is not dropped unasked, wherever the user goes', async () => {
  const page = await pages.open({ route: 'settings/accounts', answers: SERVERS_LET_IN })
  await page.click('button', `Studio ${studio.email_address}`)
  await page.click('button', 'Change')
  await page.fill('Password', 'the new one')
  // Really closing the window would end the test. The replacement only sends the cancelable
  // `beforeunload` event, so the page gets its chance to object and stays open.
  await page.evaluate(
    `window.close = () => void window.dispatchEvent(new Event('beforeunload', { cancelable: true }))`,
  )
  const closeWindow = () => page.evaluate('window.close()')
  // Four ways out: back to the list of accounts, over to another page, closing the window, and the
  // keyboard shortcut. Each has to ask the same question, and Escape has to leave the password in
  // place for the next round.
  for (const leave of [
    () => page.click('button', 'Email accounts'),
    () => page.click('button', 'Appearance'),
    closeWindow,
    () => page.press('Control+q'),
  ]) {
    await leave()
    await page.sees('dialog', 'Save your changes?')
    // Closing once more while the question is already open must lead back to it, with the focus on
    // Save. A single Escape has to be enough afterwards, so no second dialog may have been put on
    // top.
    await closeWindow()
    await page.until("document.activeElement.innerText === 'Save'")
    await page.press('Escape')
    await page.misses('dialog', 'Save your changes?')
  }
  await page.click('button', 'Email accounts')
  await page.click('button', 'Save')
  await page.sees('button', `Studio ${studio.email_address}`)
  const [, saved] = page.calls.find(([channel]) => channel === 'create-or-update-mailaccountcredentials')!
  // The password was typed once, before the loop, so finding it in the save shows that it outlived
  // all four attempts to leave.
  assert.equal((saved as SubmittedCredentials).incoming_password, 'the new one')
  await page.close()
})

test('whoever does not close the window after all goes on in their signature', async () => {
  const page = await pages.open({ route: 'settings/signatures', answers: { 'list-signatures': () => [] } })
  await page.click('button', 'New signature')
  // The text is edited in a frame of its own. The optional chaining lets the wait go on while
  // there is no frame yet.
  await page.until(`frames[0]?.document.getElementById('text')?.isContentEditable`)
  await page.press('Tab')
  await page.type('Alice')
  await page.evaluate(`void window.dispatchEvent(new Event('beforeunload', { cancelable: true }))`)
  await page.sees('dialog', 'Save your changes?')
  await page.press('Escape')
  await page.misses('dialog', 'Save your changes?')
  // Typed without a click or a Tab. The text can only end as "Alice, Quay 4" if closing the dialog
  // puts the focus back into the frame, with the caret still behind "Alice".
  await page.type(', Quay 4')
  await page.until(`frames[0].document.body.innerText.trim() === 'Alice, Quay 4'`)
  await page.close()
})

test("the mailbox's password goes to no other company unasked", async () => {
  const page = await pages.open({
    route: 'settings/accounts',
    answers: SERVERS_LET_IN,
  })
  // Group 1 holds the outgoing server, so the incoming one stays as it was and there is no
  // question about another mailbox.
  await enterOtherServer(page, 'smtp.relay.example', 1)
  await page.click('button', 'Check and save')
  await page.until("document.body.innerText.includes('Enter the password for this server.')")
  // Trying the connection would already hand the password over, so the page has to ask for one
  // before the check, not only before saving.
  assert.ok(!page.calls.some(([channel]) => channel === 'test-smtp-connection'))
  // Typing goes to whatever has the focus, so the page must have moved it to the field for the
  // missing password.
  await page.type('of the relay')
  await page.press('Enter')
  await page.sees('button', 'Change')
  const [, saved] = page.calls.find(([channel]) => channel === 'create-or-update-mailaccountcredentials')!
  const { incoming_password, outgoing_password } = saved as SubmittedCredentials
  assert.deepEqual([incoming_password, outgoing_password], ['the new one', 'of the relay'])
  await page.close()
})

test('the password of a new provider does not go to the outgoing server of the old one', async () => {
  const page = await pages.open({ route: 'settings/accounts', answers: SERVERS_LET_IN })
  await enterOtherServer(page, 'imap.elsewhere.example')
  // An account with a stored password could hint at it in the empty field, but that password
  // belongs to the server that has just been replaced.
  const placeholder = await page.evaluate(`document.querySelector('[type=password]').placeholder`)
  assert.equal(placeholder, '', 'a stored password is of no use for it')
  await page.click('button', 'Check and save')
  await page.sees('dialog', 'Change to another mailbox?')
  const [, tried] = page.calls.find(([channel]) => channel === 'test-smtp-connection')!
  // The outgoing server, still the old one, is tried as well, but with an empty password in place
  // of the one typed for the new provider.
  assert.equal((tried as SubmittedCredentials).outgoing_password, '')
  await page.close()
})

test('the certificate that the user trusts is the one that was shown', async () => {
  const bridge = accountRecord(3, 'Bridge', {}, { provider: 'protonmail' })
  // Read by two handlers each time they are called and written by the third, so the page sees the
  // new pin as soon as it asks again.
  let pinned = 'AA:AA'
  const page = await pages.open({
    route: 'settings/accounts',
    answers: {
      ...answers,
      ...calmAnswers([bridge]),
      'get-mail-account-credentials-summary': () => ({
        ...summaryOf(1),
        provider: 'protonmail',
        bridgeCertSha256: pinned,
      }),
      'proton-bridge:get-certificate-status': () => ({ pinned, pinnedAt: 0, current: 'BB:BB' }),
      'proton-bridge:trust-certificate': (_id, sha256) => {
        // Takes over whatever fingerprint the page sends. Ending with 'BB:BB' therefore proves
        // that the page passed on the one it had displayed, rather than leaving the choice to the
        // other side.
        pinned = sha256
        return { ok: true, sha256 }
      },
    },
  })
  await page.click('button', `Bridge ${bridge.email_address}`)
  await page.until("document.body.innerText.includes('AA:AA') && document.body.innerText.includes('BB:BB')")
  assert.deepEqual(await page.accessibilityFaults(), [])
  await page.click('button', 'Trust the new one')
  await page.misses('button', 'Trust the new one')
  assert.equal(pinned, 'BB:BB')
  await page.close()
})

// A save takes 500 ms and replaces the whole list of endpoints. If the click on Store started from
// the list as last loaded, its save would switch Desk off again.
test('of two webhooks that are switched on in quick succession, both are on', async () => {
  const webhooks = ['Desk', 'Store'].map(name => ({
    id: name,
    name,
    url: 'https://example.org',
    enabled: false,
  }))
  const view = {
    id: 'webhooks' as const,
    name: '',
    description: '',
    updatedAt: 0,
    enabled: true,
    settings: { endpoints: webhooks },
  }
  const page = await pages.open({
    route: 'settings/integrations',
    answers: {
      ...answers,
      'conferencing:list': () => [],
      'integrations:get': id => (id === 'webhooks' ? view : null),
      'integrations:save': async (_id, _enabled, settings) => {
        await delay(500)
        Object.assign(view.settings, settings)
        return { success: true }
      },
    },
  })
  await page.click('switch', 'Desk')
  await page.click('switch', 'Store')
  await eventually(() => view.settings.endpoints.every(({ enabled }) => enabled), 'both are on')
  await page.close()
})

// The service is connected, but its stored settings hold only a priority. Switching it on has to
// send the full set: the missing `includeBody` is filled in as true, and the stored priority of 2
// is kept.
test('a task service whose sign-in ended after the settings were closed gets its options when it is switched on', async () => {
  const saved = Promise.withResolvers<unknown[]>()
  const page = await pages.open({
    route: 'settings/integrations',
    answers: {
      ...answers,
      'integrations:get': id =>
        id === 'todoist'
          ? {
              ...{ id, name: 'Todoist', description: '', updatedAt: 0 },
              ...{ enabled: false, connected: true, offered: true, settings: { defaultPriority: 2 } },
            }
          : null,
      'integrations:save': (...change) => {
        // Keeps all arguments of the call, so the id, the switch and the settings can be compared
        // together.
        saved.resolve(change)
        return { success: true }
      },
    },
  })
  await page.click('switch', 'Todoist')
  assert.deepEqual(await saved.promise, ['todoist', true, { includeBody: true, defaultPriority: 2 }])
  await page.close()
})

const waitingChanges = {
  ...{ accountId: 'office', pending: 2, held: 0 },
  ...{ oldestCreatedAt: 0, nextAttemptAt: 0, lastError: null, lastStatus: null },
}
/**
 * When the queue cannot be read, nobody knows whether changes are waiting, so the page has to ask
 * just as it does for the two known ones.
 */
const unreadChanges = () => {
  throw new Error('The database is locked')
}

// Registers the same test twice: once with two waiting changes, once with a queue that fails to
// answer.
for (const [verb, status] of [
  ['wait', () => [waitingChanges]],
  ['may wait', unreadChanges],
] as const) {
  test(`calendars are not switched off without a word about the changes that ${verb} for them`, async () => {
    const view = { id: 'caldav' as const, name: '', description: '', updatedAt: 0, enabled: true }
    const page = await pages.open({
      route: 'settings/integrations',
      answers: {
        ...answers,
        'integrations:get': id => (id === 'caldav' ? { ...view, settings: { accounts: [] } } : null),
        'integrations:caldav:queue-status': status,
        'integrations:save': (_id, enabled) => {
          view.enabled = enabled
          return { success: true }
        },
      },
    })
    // Waited for before the first click, since the switch must have taken its state from the
    // loaded settings, and again after Cancel, when it has to return to on.
    const isOn = `document.querySelector('[role=switch]:checked')`
    await page.until(isOn)
    await page.click('switch', 'Use calendars')
    await page.click('button', 'Cancel')
    await page.until(isOn)
    // The switch on screen could be right while a save had gone out, so the stored value is
    // checked too.
    assert.equal(view.enabled, true)
    await page.click('switch', 'Use calendars')
    await page.click('button', 'Discard')
    await eventually(() => !view.enabled, 'they are off')
    await page.close()
  })
}

test('a meeting account is connected, named, given to a mailbox and taken away', async () => {
  const meetings: ConferencingSummary[] = []
  const page = await pages.open({
    route: 'settings/integrations',
    answers: {
      ...answers,
      'conferencing:list': () => meetings,
      'conferencing:connect': ({ provider }) => {
        meetings.push({ ...meetingAccount, provider })
        return { ok: true, integration: meetings[0]!, reconnected: false }
      },
      'conferencing:update': ({ patch }) => Object.assign(meetings[0]!, patch),
      'conferencing:delete': () => Boolean(meetings.pop()),
    },
  })
  // The handlers only change the list; the event that tells the page to load it again has to be
  // sent by the test. It follows the action, because an event sent earlier would bring the old
  // list.
  const act = async (action: Promise<void>) => {
    await action
    await page.push('conferencing:changed')
  }
  // The table of an open page can be changed, so one attempt fails and the next succeeds without a
  // new page. The message must lose its leading "Error: ", as the wait below expects the sentence
  // right behind "not work: ".
  const connect = page.answers['conferencing:connect']
  const error = 'Error: Teams meetings require a work or school account.'
  page.answers['conferencing:connect'] = () => ({ ok: false, errorCode: 'sign_in_failed', error })
  await page.click('button', 'Connect Microsoft Teams')
  await page.until("document.body.innerText.includes('not work: Teams meetings require a work')")
  page.answers['conferencing:connect'] = connect
  await act(page.click('button', 'Connect Zoom'))
  await page.click('button', 'Actions for Mara')
  await page.click('menuitem', 'Rename')
  await page.fill('Name of this account', 'Choir')
  await act(page.press('Enter'))
  await page.click('button', 'Actions for Choir')
  await act(page.click('menuitemradio', personal.email_address))
  assert.equal(meetings[0]!.linked_mail_account_id, personal.id)
  await page.click('button', 'Actions for Choir')
  await page.click('menuitem', 'Disconnect')
  await act(page.click('button', 'Disconnect'))
  await page.misses('button', 'Actions for Choir')
  await page.close()
})

/**
 * Read only when an account is connected, so it may stand below the test. The handler copies it
 * and puts in the chosen provider, which keeps later renaming and linking away from this object.
 */
const meetingAccount: ConferencingSummary = {
  id: 1,
  provider: 'zoom',
  display_name: 'Mara',
  account_email: 'mara@choir.example',
  account_id: 'mara',
  tenant_id: null,
  oauth_expiry: null,
  linked_mail_account_id: null,
  is_provider_default: 1,
  created_at: 0,
  updated_at: 0,
  connected: true,
}

test('a removal names what is lost, its keys go to the heir, and a failure is told', async () => {
  const removals: [number, AccountRemovalOptions | undefined][] = []
  // The three counts that are not zero all differ, so each sentence below can only be right with
  // its own number: 2 for the outbox, 4 for reminders, 3 for emails still being copied.
  const unfinished = {
    ...{ moving: 0, outbox: 2, drafts: 0, sentCopies: 0, snoozed: 0, notes: 0 },
    ...{ followUps: 4, views: 0, copying: 3 },
  }
  const page = await pages.open({
    route: 'settings/accounts',
    answers: {
      ...answers,
      'mail-account:key-summary': () => ({
        pgpPrivate: 1,
        smimePrivate: 0,
        transferTargets: [{ id: 9, label: 'Other server' }],
      }),
      'mail-account:unfinished': () => unfinished,
      'live-sync:get-connection-statuses': () => [{ accountId: 1, status: 'error' }],
      'delete-mailaccount-batched': (id, options) => {
        removals.push([id, options])
        // The answer `false` stands for a removal that did not succeed; the alert below is how the
        // page has to tell it.
        return false
      },
    },
  })
  await page.click('button', `Studio ${studio.email_address}`)
  await page.click('button', 'Remove account…')
  // The focus starts on the harmless button, so pressing Enter by reflex removes nothing.
  await page.until("document.activeElement.innerText === 'Keep it'")
  await page.sees('combobox', 'Its encryption keys go to')
  await page.until(`document.body.innerText.includes('these are the last copies of its emails')`)
  await page.until(`document.body.innerText.includes('Emails waiting to be sent: 2')`)
  await page.until(`document.body.innerText.includes('reminders that will not come: 4')`)
  await page.until(`document.body.innerText.includes('not copied to the other server yet: 3')`)
  await page.click('button', 'Remove')
  await page.sees('alert', '')
  // The counts that the user saw go along with the request, exactly as they were received. The
  // heir is 9, the only target offered, though the test never chose it.
  assert.deepEqual(removals, [
    [1, { transferKeysTo: 9, revokeAtProvider: false, dropUnfinished: unfinished }],
  ])
  await page.close()
})

test('every choice is still there when the page opens again', async () => {
  // Lives outside the pages, as the system's own settings do, so the second page finds what the
  // first one set even though it is not part of the stored settings.
  const system = { mail: false, start: false }
  const withSystem: Answers = {
    ...answers,
    'app:is-default-mail-client': () => system.mail,
    'app:set-default-mail-client': isWanted => {
      system.mail = isWanted
      return true
    },
    'app:get-launch-at-startup': () => system.start,
    'app:set-launch-at-startup': isWanted => {
      system.start = isWanted
      return true
    },
    'apply-spellcheck-settings': () => true,
    'logging:update-level': () => true,
  }
  // A piece of script rather than a result: it is run anew at each use, because changing one
  // choice can make others appear or vanish.
  const choices = `[...document.querySelectorAll('main :is([type=checkbox], select)')]`
  const shown = `${choices}.map(({ type, checked, value }) => type === 'checkbox' ? checked : value)`
  // From below, since a switch stands above what it hides.
  const changeAll = `(async () => {
    for (let at = ${choices}.length - 1; at >= 0; at--) {
      const choice = ${choices}[at]
      if (choice.type === 'checkbox') choice.click()
      else {
        choice.selectedIndex = (choice.selectedIndex + 1) % choice.options.length
        choice.dispatchEvent(new Event('change'))
      }
      await new Promise(done => setTimeout(done, 20))
    }
  })()`
  for (const name of ['appearance', 'mail-list', 'reading', 'writing', 'sounds', 'privacy', 'general']) {
    const route = `settings/${name}`
    const page = await pages.open({ route, answers: withSystem })
    await page.until(`${choices}.length > 0`)
    const before = await page.evaluate<unknown[]>(shown)
    await page.evaluate(changeAll)
    const after = await page.evaluate<unknown[]>(shown)
    // Without this, the comparison with the second page would also pass if none of the changes had
    // had any effect.
    assert.notDeepEqual(after, before, name)
    // Read before the page closes and handed to the next one, which thus starts from what was
    // really stored and not from memory.
    const settings = await page.evaluate<Record<string, unknown>>(`store.get('appSettings')`)
    await page.close()

    const later = await pages.open({ route, answers: withSystem, settings })
    await later.until(`${choices}.length > 0`)
    assert.deepEqual(await later.evaluate(shown), after, name)
    await later.close()
  }
})

test('email links are offered where the system would give them to the app', async () => {
  for (const platform of ['win32', 'darwin'] as const) {
    const page = await pages.open({ route: 'settings/writing', answers, platform })
    // Another switch of the same page is awaited first. Otherwise the names could be read before
    // anything is drawn, and the missing switch on 'darwin' would prove nothing.
    await page.sees('switch', 'Check spelling')
    const isOffered = (await page.names('switch')).includes('Use Pendravell for email links')
    assert.equal(isOffered, platform === 'win32')
    await page.close()
  }
})

// The stored wish says yes while the system answers no, and the system wins. The stored value must
// change as well, which `defaultMailApp()` does on Linux only: there, keeping it would take the
// links back at the next start.
test('email links that another program has taken over stay with it', async () => {
  const page = await pages.open({
    route: 'settings/writing',
    answers,
    settings: { dock: { defaultMailClient: true } },
  })
  await page.until(`[...document.querySelectorAll('.setting-row')].some(row =>
    row.innerText.includes('email links') && !row.querySelector('[role=switch]').checked)`)
  assert.equal(await page.evaluate(`store.get('appSettings.dock.defaultMailClient')`), false)
  await page.close()
})

test('a key server that is cleared away gives way to the default', async () => {
  const keyserver = 'https://keys.example.test'
  const page = await pages.open({ route: 'settings/openpgp', answers, settings: { pgp: { keyserver } } })
  await page.fill('Address of the server', '')
  // Leaving the field is what completes the entry, so the wait for the focus to move on comes
  // before the comparison.
  await page.press('Tab')
  const field = `document.querySelector('input[type=url]')`
  await page.until(`document.activeElement !== ${field}`)
  // Reads the field and the store together, as both have to hold the default: a field that merely
  // showed it over a stored empty address would not do.
  const shownAndStored = `Promise.all([${field}.value, store.get('appSettings.pgp.keyserver')])`
  assert.deepEqual(await page.evaluate(shownAndStored), Array(2).fill(pgpSettings.keyserver.byDefault))
  await page.close()
})

test('a folder with a role is not offered for another one', async () => {
  const account = accountRecord(1, 'Studio', { INBOX: 0, Sent: 0, Trash: 0, Copies: 0 })
  const page = await pages.open({
    route: 'settings/accounts',
    answers: { ...answers, ...calmAnswers([account]) },
  })
  await page.click('button', `Studio ${account.email_address}`)
  await page.sees('combobox', 'Sent')
  const offered = `[...document.querySelectorAll('select.folder')].map(({ options }) =>
    [...options].slice(1).map(({ text }) => text).join())`
  // Of the four folders only Copies is without a role, so every select offers it. A select also
  // keeps the folder it holds now, Sent in the first and Trash in the last, and INBOX is offered
  // nowhere. The first option of each select is cut off before comparing.
  assert.deepEqual(await page.evaluate(offered), [
    'Sent,Copies',
    'Copies',
    'Copies',
    'Copies',
    'Trash,Copies',
  ])
  await page.close()
})

test('what is being typed when the window closes is saved', async () => {
  const page = await pages.open({ route: 'settings/reading', answers })
  await page.sees('textbox', 'Extra header fields')
  await page.fill('Extra header fields', 'X-Mailer')
  // The field still has the focus, so its value has not been completed by leaving it. The page has
  // to end the editing itself when the window is about to close.
  await page.evaluate(`void window.dispatchEvent(new Event('beforeunload'))`)
  await page.until(`document.querySelector('input.headers') !== document.activeElement`)
  const saved = page.calls.findLast(([channel]) => channel === 'store-set')
  // The typed text is stored as a list of names, even when there is only one.
  assert.deepEqual(saved, ['store-set', 'appSettings.emailDetail.extraHeaders', ['X-Mailer']])
  await page.close()
})

test('only folders that tell of new mail can be told to', async () => {
  const folders = { INBOX: 0, Work: 0 }
  const accounts = [accountRecord(1, 'Studio', folders), accountRecord(2, 'Personal', folders)]
  const page = await pages.open({
    route: 'settings/notifications',
    answers: {
      ...answers,
      'load-mailaccounts-from-db': () => accounts,
      'gmail-tag-labels:get': id => ({ applies: id === 2, enabled: true }),
    },
  })
  await page.sees('checkbox', 'Work')
  // Both accounts have the same two folders, but tag labels apply to the second, so its Work is
  // not offered: Inbox and Work for the first, Inbox alone for the second.
  assert.deepEqual(await page.names('checkbox'), ['Inbox', 'Work', 'Inbox'])
  await page.close()
})

test('one language stays chosen for the spell checker', async () => {
  const page = await pages.open({
    route: 'settings/writing',
    answers: { ...answers, 'apply-spellcheck-settings': () => true },
  })
  await page.click('checkbox', 'Deutsch')
  await page.click('checkbox', 'English')
  // Deutsch has been added and English taken away, so Deutsch is the last one chosen. Its box is
  // disabled to keep the list from becoming empty, and is freed once English is back.
  await page.until(`document.querySelector('fieldset [lang=de] input').disabled`)
  await page.click('checkbox', 'English')
  await page.until(`!document.querySelector('fieldset [lang=de] input').disabled`)
  await page.close()
})

test('a master password is set once both entries agree', async () => {
  const set: object[] = []
  const page = await pages.open({
    route: 'settings/security',
    answers: {
      ...answers,
      'security:master-password-set': request => {
        set.push(request)
        return { success: true }
      },
    },
  })
  await page.click('button', 'Set password')
  // The first pair agrees but is too short; the second is long enough but differs in its last
  // letter. Each has to bring its own message and leave the dialog open.
  for (const [password, repeated, problem] of [
    ['short', 'short', 'too short'],
    ['long enough for it', 'long enough for if', 'not the same'],
  ] as const) {
    await page.fill('New password', password)
    await page.fill('New password again', repeated)
    await page.press('Enter')
    await page.until(`document.body.innerText.includes('${problem}')`)
  }
  // Only the repetition is corrected, so the first field must have kept its entry through the
  // refusal.
  await page.fill('New password again', 'long enough for it')
  await page.press('Enter')
  await page.misses('dialog', 'Set a master password')
  // A single request in the list shows that the two refused attempts never left the page.
  assert.deepEqual(set, [{ password: 'long enough for it', hint: '' }])
  await page.close()
})
