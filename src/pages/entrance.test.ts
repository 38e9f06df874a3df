/*
 * Drives the real pages through what can stand before the mailbox: the agreement, the first run
 * and the lock. Each test opens a page of its own from the shared `pages`, with canned answers for
 * the channels that the page calls. It then clicks, types or pushes events as the main process
 * would, and checks what shows and which calls were made. Answers can be swapped on an open page,
 * so a test changes them before the step that is to meet the new ones.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { type Answers, openPages, type TestPage } from '#test/pages/openPages.ts'

let pages: Awaited<ReturnType<typeof openPages>>
before(async () => {
  pages = await openPages()
})
after(() => pages.close())

/**
 * Given out by the first run's answers and compared with the text that the page shows in `.key`.
 */
const KEY = '9f3c07ae51d8b26e4410c7f983ab2e5d60b1f84c19e7a5d37c02be96d13f58a4'

/** The main window shows an empty mailbox; what matters here comes before it. */
const NO_ACCOUNTS: Answers = {
  'load-mailaccounts-from-db': () => [],
  'list-aliases': () => [],
  'mail-account:folder-counts': () => ({ counts: [], version: '' }),
  'mail-account:sign-in-pauses': () => [],
  'get-mail-accounts-without-credentials': () => [],
  'setup:check-account-setup-needed': () => false,
}

const FIRST_RUN: Answers = {
  ...NO_ACCOUNTS,
  'setup:check-needed': () => true,
  'security:is-secure-storage-available': () => ({ available: true }),
  'setup:get-encryption-key-for-display': () => ({ success: true, key: KEY }),
  'setup:complete': () => ({ success: true }),
}

/**
 * What is in `more` comes last and so wins: `locked({ retryAfterMs: 1_500 })` replaces the 0 and
 * keeps the rest.
 */
const locked = (more: object = {}): Answers => ({
  ...NO_ACCOUNTS,
  'security:master-password-status': () => ({
    success: true,
    enabled: true,
    locked: true,
    hint: 'the boat',
    retryAfterMs: 0,
    databaseEncrypted: true,
    ...more,
  }),
})

/**
 * An entry holds the channel first and what was sent second, hence the `[1]` where a test looks at
 * the content.
 */
const called = (page: TestPage, name: string) => page.calls.filter(([channel]) => channel === name)

/** In both themes and with the largest text, where nothing may be cut off either. */
async function checkLook(page: TestPage): Promise<void> {
  // Dark goes with the largest text, light with the medium one. The page is left dark and large
  // afterwards.
  for (const theme of ['light', 'dark']) {
    await page.push('app-settings-updated', { theme, ui: { fontSize: theme === 'dark' ? 'xl' : 'md' } })
    // The faults may be read only once the theme has arrived, or the colours of the former one
    // would be judged.
    await page.until(`document.documentElement.classList.contains('dark') === ${theme === 'dark'}`)
    assert.deepEqual(await page.accessibilityFaults(), [], theme)
    // Content wider than the window would make the page scroll sideways.
    assert.equal(await page.evaluate('document.documentElement.scrollWidth <= innerWidth'), true)
  }
}

test('the agreement comes first, and says when it cannot be read', async () => {
  const page = await pages.open({
    answers: {
      ...NO_ACCOUNTS,
      'eula:get-state': () => ({ needed: true, updated: true }),
      'eula:open': () => false,
      'eula:accept': () => true,
    },
  })
  assert.ok(await page.sees('heading', 'The user agreement has changed'))
  await page.click('button', 'Read the agreement')
  await page.until(
    `document.querySelector('[role=alert]').innerText === 'The agreement could not be opened.'`,
  )
  // Looked at while the alert is still there, so that its colours and size are checked as well.
  await checkLook(page)
  await page.click('button', 'Accept and continue')
  await page.misses('button', 'Accept and continue')
  assert.equal(called(page, 'eula:accept').length, 1)
  await page.close()
})

// The keys pressed on the way decide the answers that are compared at the end. The first attempt
// to finish fails, which must neither lose these answers nor leave the last step.
test('the first run is answered with the keyboard alone', async () => {
  const page = await pages.open({
    answers: {
      ...FIRST_RUN,
      'setup:complete': () => ({ success: false, error: 'ENOSPC' }),
    },
  })
  // Waits for the next title, since the following keys would otherwise land in the step that is
  // just going away.
  const goOn = async (nextTitle: string) => {
    await page.press('Enter')
    await page.sees('heading', nextTitle)
  }
  await page.press('Tab')
  await page.press('ArrowLeft')
  await page.until(`document.documentElement.classList.contains('dark')`)
  await goOn('How should your mail be grouped?')
  await page.press('Tab')
  await page.press('ArrowDown')
  await goOn('When should you hear a sound?')
  await page.press('Tab')
  await page.press('Space')
  await goOn('When does an email count as read?')
  // Here and in the next two steps the keys move the focus but pick nothing else, so the values
  // expected for them below are those that the page proposes: 3 seconds, 5 seconds and 'all'.
  await page.press('Tab')
  await page.press('Tab')
  await goOn('A moment to change your mind?')
  await page.press('Tab')
  await page.press('Tab')
  await goOn('Who goes into your address book?')
  await page.press('Tab')
  await goOn('Encrypt the mail on this computer?')
  await page.until(`document.querySelector('.key').textContent === '${KEY}'`)
  await checkLook(page)

  await page.click('button', 'Finish')
  await page.until(`document.querySelector('[role=alert]')`)
  // After the failure the same step is still open, with its alert.
  assert.ok(await page.sees('heading', 'Encrypt the mail on this computer?'))
  // The page asks anew at the next click, so this answer holds for the second attempt.
  page.answers['setup:complete'] = () => ({ success: true })
  await page.click('button', 'Finish')
  await page.misses('button', 'Finish')
  // Two calls were made by now, and the last is the one that succeeded. Encryption is on in it
  // although no key chose it.
  assert.deepEqual(called(page, 'setup:complete').at(-1)?.[1], {
    theme: 'dark',
    emailList: { groupingMode: 'hybrid' },
    sound: { playSoundOnNewMail: false, playSoundOnSend: true, playSoundOnDelete: false },
    mail: {
      markAsReadDelaySeconds: 3,
      markAsReadWhenMovingToArchive: true,
      markAsReadWhenMovingToJunk: true,
      markAsReadWhenMovingToTrash: true,
    },
    compose: { undoSendDelay: 5 },
    contacts: { autoCreate: 'all' },
    defaultMailApp: false,
    databaseEncryption: true,
  })
  await page.close()
})

test('encryption is proposed as soon as there is a safe place for the key, and not offered without one', async () => {
  // Left open for now, as if the system's own password prompt were still waiting.
  const dialog = Promise.withResolvers<{ available: boolean }>()
  const page = await pages.open({
    answers: { ...FIRST_RUN, 'security:is-secure-storage-available': () => dialog.promise },
  })
  // Six clicks lead from the first of the seven steps to the last.
  for (let step = 1; step < 7; step++) await page.click('button', 'Continue')
  // Nobody finishes while the system still asks for a password.
  await page.until(`document.querySelector('[type=submit]').ariaDisabled === 'true'`)
  dialog.resolve({ available: true })
  // Going back and on again makes the step ask once more. The order covers both changes, from
  // unavailable to available and back, and ends without a place for the key, which is why
  // `databaseEncryption` must be false below.
  for (const available of [false, true, false]) {
    page.answers['security:is-secure-storage-available'] = () => ({ available })
    await page.click('button', 'Back')
    await page.click('button', 'Continue')
    // Without storage some input is disabled; with it none is.
    await page.until(`!document.querySelector('input:disabled') === ${available}`)
    await page.until(`!!document.querySelector('.key') === ${available}`)
  }
  await page.click('button', 'Finish')
  await page.misses('button', 'Finish')
  const [, answers] = called(page, 'setup:complete')[0]!
  assert.equal((answers as { databaseEncryption: boolean }).databaseEncryption, false)
  await page.close()
})

test('a locked app opens with the right password only', async () => {
  const page = await pages.open({
    answers: {
      ...locked(),
      'security:master-password-verify': password =>
        password === 'correct horse'
          ? { success: true, valid: true }
          : { success: true, valid: false, code: 'INCORRECT', attemptsLeft: 1, retryAfterMs: 0 },
    },
  })
  const messages = () => page.evaluate<string>(`document.querySelector('dialog').innerText`)
  assert.match(await messages(), /Your hint: the boat/)
  // The accounts must not be loaded before the unlock, not even unseen behind the dialog.
  assert.equal(called(page, 'load-mailaccounts-from-db').length, 0, 'no mail is asked for behind the lock')

  await page.type('wrong')
  await page.press('Enter')
  // The text comes from `attemptsLeft: 1` in the answer, and the singular is checked with it.
  await page.until(`document.querySelector('[role=alert]').innerText.includes('1 try left')`)
  await checkLook(page)
  // The lock must outlast Escape, also twice in a row: a browser may let a page refuse the first
  // request to close a dialog and not the next. That the password can still be typed below shows
  // that it did.
  await page.press('Escape')
  await page.press('Escape')

  // What was typed is selected, so that the next try replaces it.
  await page.type('correct horse')
  await page.press('Enter')
  // The form has to be done with its work before the call is looked up.
  await page.until(`!document.querySelector('[aria-busy], [aria-disabled]')`)
  assert.equal(called(page, 'security:master-password-verify').at(-1)?.[1], 'correct horse')
  // Stands in for the main process, which tells the window that the lock is gone.
  await page.push('security:lock-changed', { locked: false })
  await page.misses('heading', 'Pendravell is locked')
  await page.close()
})

// The pause is already running when the window opens, as `retryAfterMs` says. Even the right
// password must not be sent during it, and afterwards Enter is enough without typing it again.
test('too many wrong passwords mean a pause', async () => {
  const page = await pages.open({
    answers: {
      ...locked({ retryAfterMs: 1_500 }),
      'security:master-password-verify': () => ({ success: true, valid: true }),
    },
  })
  await page.type('correct horse')
  await page.press('Enter')
  await page.until(`document.querySelector('[type=submit]').disabled`)
  // Enter was pressed before the button was seen disabled, and still nothing went out.
  assert.equal(called(page, 'security:master-password-verify').length, 0)
  await page.until(`!document.querySelector('[type=submit]').disabled`)
  await page.press('Enter')
  await page.until(`!document.querySelector('[role=alert]').innerText`)
  await page.close()
})

test('a lock hides what the window shows, and gives it back', async () => {
  const page = await pages.open({ answers: NO_ACCOUNTS })
  // Kept on `window` so that the same element can be compared after the unlock; a selector could
  // find another one that looks alike.
  await page.evaluate(
    `(document.querySelector('button:not([tabindex="-1"])').focus(), window.before = document.activeElement)`,
  )
  await page.push('show-toast', { type: 'info', message: 'New mail from Ann', timeoutMs: 0 } as never)
  // Set before the event, so that a page that asks for the status because of it hears that it is
  // locked.
  Object.assign(page.answers, locked())
  await page.push('security:lock-changed', { locked: true })
  await page.sees('heading', 'Pendravell is locked')
  // An exact list: any heading of the mailbox that could still be reached behind the lock would be
  // in it.
  assert.deepEqual(await page.names('heading'), ['Pendravell is locked'])
  // A point near the lower right corner, 60 pixels from one edge and 40 from the other. Whatever
  // lies on top there must belong to the dialog, not to a notice.
  const isOnTop = `document.elementFromPoint(innerWidth - 60, innerHeight - 40).closest('dialog') !== null`
  assert.equal(await page.evaluate(isOnTop), true)
  await page.push('security:lock-changed', { locked: false })
  await page.misses('heading', 'Pendravell is locked')
  assert.equal(await page.evaluate('document.activeElement === window.before'), true)
  await page.close()
})

test('what falls due before the first unlock is told after it, each by itself', async () => {
  const page = await pages.open({ answers: locked() })
  await page.sees('heading', 'Pendravell is locked')
  const reminder = { mail_pid: null, thread_id: 't', subject: 'Appointment', recipients: '' }
  // The two differ in nothing but their id, so joining notices by their text would lose one.
  for (const id of [1, 2]) await page.push('followup-reminder-fired', { id, ...reminder })
  const report = { accountId: 1, accountName: 'Studio', folders: ['Receipts'], rules: [], smartFolders: [] }
  await page.push('mailbox-references-orphaned', { ...report, badge: true, searchExclusion: false })
  await page.push('security:lock-changed', { locked: false })
  await page.misses('heading', 'Pendravell is locked')
  const notices = await page.evaluate<string>(
    `[...document.querySelectorAll('.toast')].map(one => one.innerText).join()`,
  )
  // The order counts too: both reminders, then the report, as they were pushed.
  assert.deepEqual(notices.match(/Appointment|Receipts/g), ['Appointment', 'Appointment', 'Receipts'])
  await page.close()
})

test('a notice that comes while the window still waits for its settings shows with it', async () => {
  // Holds back the settings until after the notice was pushed; one sent into a window that is not
  // ready must be kept.
  const settings = Promise.withResolvers<undefined>()
  const page = await pages.open({
    firstFrame: true,
    answers: { ...NO_ACCOUNTS, 'store-get': () => settings.promise },
  })
  await page.push('show-toast', { type: 'info', message: 'New mail from Ann', timeoutMs: 0 } as never)
  settings.resolve(undefined)
  await page.until(`document.querySelector('.toast')?.innerText.includes('New mail from Ann')`)
  await page.close()
})

test('a lock keeps what is being typed in a dialog, and lets no other dialog above it', async () => {
  const page = await pages.open({ answers: NO_ACCOUNTS })
  await page.evaluate(`document.querySelector('[data-application-menu]').focus()`)
  await page.push('open-new-mailbox-modal', { mailboxId: '', mail_account_id: 1 })
  // Typing goes to whatever has the focus, so the field must have it first.
  await page.until(`document.activeElement.matches('dialog input')`)
  await page.type('Voyages')
  Object.assign(page.answers, locked())
  await page.push('security:lock-changed', { locked: true })
  await page.sees('heading', 'Pendravell is locked')
  // Comes while the window is locked. Its dialog must wait below, where it neither takes the focus
  // from the password nor shows up among the headings and text fields.
  const question = { requestId: 'a', filename: 'plan.exe', ext: 'exe', kind: 'executable' }
  await page.push('attachment:open-confirm-request', question as never)
  await page.until(`document.activeElement.type === 'password'`)
  assert.deepEqual(await page.names('heading'), ['Pendravell is locked'])
  assert.deepEqual(await page.names('textbox'), ['Master password'])

  await page.push('security:lock-changed', { locked: false })
  await page.misses('heading', 'Pendravell is locked')
  // Puts away the question that had waited. The dialog below it is still open, with the name that
  // was typed before the lock.
  await page.click('button', 'Cancel')
  await page.until(`document.querySelector('dialog input').value === 'Voyages'`)
  await page.close()
})
