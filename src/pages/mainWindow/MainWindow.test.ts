/*
 * Drives the main window as a user would, with clicks, keys and pushed events, while prepared
 * answers take the place of the main process. One set of pages is opened at the start and closed
 * after the last test; every test opens its own page with the answers, settings and size it needs.
 * The common answers come from two accounts, and a test that needs others spreads them into a new
 * object and overrides single channels. What takes time to appear is waited for with until or
 * eventually, whereas evaluate reads the page once.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import sharp from 'sharp'
import type { CredentialsSummary, SubmittedCredentials } from '#main/accounts/channels.ts'
import type { FoldersExportResult } from '#main/backup/channels.ts'
import type { ListedNewsletter } from '#main/bodies/channels.ts'
import type { ImportResult } from '#main/contacts/import/channels.ts'
import { Contact } from '#main/foundation/records/Contact.ts'
import { eventually } from '#test/pages/hands.ts'
import { openPages } from '#test/pages/openPages.ts'
import { accountRecord, calmAnswers } from '#test/pages/standIns.ts'

const pages = await openPages()
after(() => pages.close())

/**
 * The ids return in folder ids such as 1-Invoices and 2-INBOX. Studio comes first, so a test that
 * expects Choir can't pass by a fallback to the first account.
 */
const accounts = [
  accountRecord(1, 'Studio', { INBOX: 9, Invoices: 0, 'Invoices/2026': 2 }),
  accountRecord(2, 'Choir', { INBOX: 0 }),
]
const answers = calmAnswers(accounts)

test('the window can be used by everybody, in every layout and theme', async () => {
  // Each position of the mail pane occurs at least once, and both light and dark do.
  for (const [position, width, dark] of [
    ['right', 1900, false],
    ['right', 1100, true],
    ['bottom', 1100, false],
    ['hidden', 900, true],
  ] as const) {
    const settings = { emailDetail: { position }, ui: { fontSize: 'xl' } }
    const page = await pages.open({ answers, settings, width, dark })
    // The check must not run on a page that is still loading, where faults could be absent for
    // want of content.
    await page.until('document.querySelector(".empty-state")')
    // The message names the layout, as the loop would otherwise not show which round failed.
    assert.deepEqual(await page.accessibilityFaults(), [], `${position} ${width}`)
    assert.deepEqual(page.errors, [])
    await page.close()
  }
})

test('a refused password is told of at once, and the notice leads to its field', async () => {
  const saved: SubmittedCredentials[] = []
  const page = await pages.open({
    answers: {
      ...answers,
      'mail-account:sign-in-pauses': () =>
        saved.length > 0 ? [] : [{ accountId: 2, cause: 'auth-rejected' }],
      'get-mail-account-credentials-summary': () =>
        ({
          incoming_server: 'imap.choir.example',
          email_address: 'choir@example.test',
          sharesPassword: true,
        }) as CredentialsSummary,
      'test-imap-connection-verbose': ({ incoming_password: entered }) =>
        entered === 'new' ? { ok: true } : { ok: false, error: 'No', reason: 'auth-failed' },
      'test-smtp-connection': () => ({ ok: false, error: 'No', reason: 'auth-failed' }),
      'create-or-update-mailaccountcredentials': credentials => {
        saved.push(credentials)
        return credentials as never
      },
    },
  })
  await page.click('button', 'Enter password')
  // The first attempt is refused by the test of the incoming server, so the dialog has to stay
  // open with its field for the second one.
  await page.fill('Password', 'old')
  await page.press('Enter')
  await page.until('document.body.innerText.includes("The server refused this password.")')
  await page.fill('Password', 'new')
  await page.press('Enter')
  await page.misses('dialog', 'Enter password')
  // Typed once, the password is saved for both directions, as the summary says that they share it.
  assert.partialDeepStrictEqual(saved, [{ incoming_password: 'new', outgoing_password: 'new' }])
  // The outgoing server refuses the new password too. That doesn't keep the dialog open, but the
  // user has to hear that nothing is sent.
  await page.until(
    'document.body.innerText.includes("refused the sign-in of choir@example.test. Nothing is sent")',
  )
  // The button follows the list of pauses that is pushed, so an empty list takes it away.
  await page.push('mail-account:sign-in-pauses-changed', [])
  await page.misses('button', 'Enter password')
  await page.close()
})

test('the folders are one stop of the Tab key, and an account closes over its folders', async () => {
  // The pause gives Choir the longer name in the tree and the button that leads to its settings.
  const pauses = () => [{ accountId: 2, cause: 'reauth-required' as const }]
  const opened: unknown[] = []
  const page = await pages.open({
    answers: {
      ...answers,
      'mail-account:sign-in-pauses': pauses,
      'open-settings-window': place => void opened.push(place),
    },
    width: 1500,
  })
  await page.sees('treeitem', 'Studio')
  // An item can show more than its name, so only the first line is compared.
  const focused = () => page.evaluate<string>('document.activeElement.innerText.split("\\n")[0]')
  await page.click('treeitem', 'All Trash')
  await page.press('ArrowDown')
  assert.equal(await focused(), 'Studio')
  // Focus that is moved by keys must also be visible.
  assert.equal(await page.evaluate('getComputedStyle(document.activeElement).outlineStyle'), 'solid')
  // The arrow closes the account that has the focus and leaves the focus there, which is why
  // ArrowRight can open it again below.
  await page.press('ArrowLeft')
  await page.misses('treeitem', 'Invoices')
  await page.sees('treeitem', 'Choir The sign-in has expired. Sign in again.')
  await page.press('ArrowRight')
  await page.sees('treeitem', 'Invoices')
  await page.press('Home')
  assert.equal(await focused(), 'All Inboxes')
  // From the first item, one Tab leaves the tree for the divider. If each folder were a stop, the
  // focus would be on another treeitem.
  await page.press('Tab')
  assert.equal(await page.evaluate('document.activeElement.role'), 'separator')
  await page.click('button', 'Sign in again')
  await eventually(() => opened.includes('accounts/2'), 'the sign-in of the account opens')
  await page.close()
})

test('a new mail leaves from the account whose folder is open, also when that is empty or the contacts lie over it', async () => {
  const columns = { profile_image: null, created_at: '2026-01-01 00:00:00' }
  const emil = new Contact({ ...columns, id: 1, name: 'Emil', primary_email: 'emil@example.org' })
  const page = await pages.open({
    answers: {
      ...answers,
      'open-compose-mail-window': () => false,
      'contacts:list-paged': () => [emil],
      'contacts:count': () => 1,
      'contacts:count-active': () => 0,
      'contacts:get-by-ids': () => [emil],
    },
    settings: { startingMailboxId: '2-INBOX' },
    width: 1500,
  })
  // A function, since the list of calls grows and has to be filtered anew each time.
  const opened = () => page.calls.filter(([channel]) => channel === 'open-compose-mail-window')
  await page.sees('heading', 'Inbox')
  await page.click('button', 'New email')
  await eventually(() => opened().length === 1, 'the window opens')
  await page.click('treeitem', 'Contacts')
  // The double click opens the contact, from which the second mail is written.
  await page.click('gridcell', 'emil@example.org', { count: 2 })
  await page.click('button', 'Write')
  await eventually(() => opened().length === 2, 'the window opens')
  // Both windows must name Choir: the first was opened from its empty Inbox, the second while the
  // contacts covered that folder.
  for (const [, payload] of opened())
    assert.partialDeepStrictEqual(payload, { type: 'new', mailAccountId: 2 })
  await page.close()
})

test('a window without room shows the sidebar over its other columns', async () => {
  const page = await pages.open({ answers, width: 1100 })
  // At this width the sidebar is hidden until the button asks for it, and choosing a folder closes
  // it again.
  await page.misses('treeitem', 'All Inboxes')
  await page.click('button', 'Folders')
  await page.click('treeitem', 'All Drafts')
  await page.misses('treeitem', 'All Drafts')
  await page.sees('heading', 'All Drafts')

  await page.click('button', 'Folders')
  await page.sees('treeitem', 'All Drafts')
  // Moving on with F6 closes the sidebar too, without a folder being chosen.
  await page.press('F6')
  await page.misses('treeitem', 'All Drafts')
  await page.close()
})

test('in half of a usual screen, list and mail stand side by side', async () => {
  const page = await pages.open({ answers, width: 800 })
  // The list may take at most 350 of the 800 pixels, and the pane has to reach the right edge.
  await page.until('document.querySelector(".list").getBoundingClientRect().right <= 350')
  await page.until('document.querySelector(".pane").getBoundingClientRect().right === innerWidth')
  await page.close()
})

test('in the smallest window a chosen folder shows its list, and the header stays whole', async () => {
  const page = await pages.open({ answers, width: 760 })
  await page.click('button', 'Folders')
  // Waits until the sidebar has its width, so that the click doesn't meet items that are still
  // narrow.
  await page.until('document.querySelector("[role=treeitem]").offsetWidth > 200')
  await page.click('treeitem', 'All Drafts')
  await page.sees('heading', 'All Drafts')
  // List and mail don't fit side by side here, so Escape leads away from the list and its heading
  // goes.
  await page.press('Escape')
  await page.misses('heading', 'All Drafts')
  await page.close()

  // The two with the longest words.
  const offline = { ...answers, 'network:status': () => ({ isOnline: false, lastCheck: 0 }) }
  for (const language of ['uk', 'pl']) {
    const wordy = await pages.open({ answers: offline, width: 800, settings: { language } })
    // Being offline adds this part to the header. Measured before it is there, the header would be
    // narrower than the one to be tested.
    await wordy.until('document.querySelector(".header .trouble")')
    await wordy.until('document.querySelector(".header").scrollWidth <= innerWidth')
    await wordy.close()
  }
})

test('an enlarged page still fits into its window', async () => {
  const page = await pages.open({ answers, width: 1500 })
  await page.sees('treeitem', 'Studio')
  // Zoomed by 1.5, the 1500 pixels offer room for only 1000, less than the 1100 at which the
  // sidebar is hidden unzoomed.
  await page.evaluate('document.documentElement.style.zoom = 1.5')
  await page.misses('treeitem', 'Studio')
  await page.until('document.querySelector(".header").scrollWidth <= document.body.offsetWidth')
  // Rounded, because a zoomed page can have edges between whole pixels.
  await page.until(
    'Math.round(document.querySelector(".frame").getBoundingClientRect().bottom) === innerHeight',
  )
  await page.resize(800, 760)
  // Now 800 by 760 pixels leave only 400 by 380 for the layout.
  await page.evaluate('document.documentElement.style.zoom = 2')
  await page.until('document.querySelector(".pane").offsetWidth <= document.body.offsetWidth')
  // The search field must be visible and end before the menu, and the toolbar must stay inside the
  // window. The two may stand side by side or the search above the toolbar, but not overlap.
  await page.until(`(([search, toolbar, menu]) =>
    search.width > 0 && search.right <= menu.left && toolbar.right <= innerWidth &&
    (search.right <= toolbar.left || search.bottom <= toolbar.top)
  )(['.search', '.toolbar', '.end'].map(part => document.querySelector('.header ' + part).getBoundingClientRect()))`)
  await page.close()
})

test('with the pane below the list or hidden, a small or enlarged window shows no more than it has room for', async () => {
  for (const position of ['bottom', 'hidden']) {
    const page = await pages.open({ answers, settings: { emailDetail: { position } }, width: 1100 })
    await page.sees('treeitem', 'Studio')
    // The sidebar has to give way here, so that the list keeps at least 600 of the 640 pixels.
    await page.resize(640, 760)
    await page.misses('treeitem', 'Studio')
    await page.until('document.querySelector(".list").offsetWidth >= 600')
    await page.resize(800, 600)
    await page.sees('treeitem', 'Studio')
    // At twice the size, 800 by 600 pixels hold 400 by 300. The list or pane must still get nearly
    // the full width and a usable height.
    await page.evaluate('document.documentElement.style.zoom = 2')
    await page.until('document.querySelector(".list, .pane").offsetWidth >= 390')
    await page.until('document.querySelector(".list, .pane").offsetHeight >= 180')
    await page.close()
  }
})

test('a moved divider stands where it was at the next start, and follows imported settings', async () => {
  const page = await pages.open({ answers, width: 1500 })
  await page.evaluate('document.querySelector("[role=separator]").focus()')
  await page.press('ArrowRight')
  await page.press('ArrowRight')
  const sidebarWidth = 'document.querySelector("nav").offsetWidth'
  // The sidebar starts at 248 pixels, and each of the two key presses adds 16.
  assert.equal(await page.evaluate(sidebarWidth), 248 + 32)
  // Each press may store the widths, so the last call counts. Its third item is the value, which
  // the next page gets as its settings.
  const [, , shares] = page.calls.findLast(([, key]) => key === 'appSettings.layout.splitterWidths')!
  await page.close()

  const settings = { layout: { splitterWidths: shares } }
  const next = await pages.open({ answers, settings, width: 1500 })
  assert.equal(await next.evaluate(sidebarWidth), 248 + 32)
  // The pushed settings hold no widths, so the sidebar must return to 248 and not keep what the
  // user had set.
  await next.push('app-settings-updated', {})
  await next.until(`${sidebarWidth} === 248`)
  await next.close()
})

test('without an account the setup opens, and a click opens it again', async () => {
  // Settles only with the second opening. The first comes by itself at the start, so a click
  // without effect would leave the test waiting.
  const twice = Promise.withResolvers<void>()
  let opened = 0
  const page = await pages.open({
    answers: {
      ...calmAnswers([]),
      'open-mailaccount-setup-window': () => {
        if (++opened === 2) twice.resolve()
        return true
      },
    },
    width: 1500,
  })
  await page.click('button', 'Add account')
  await twice.promise
  await page.close()
})

test('the color line tells apart the accounts whose mail is mixed', async () => {
  // Its mail is kept out of the grouped mailboxes, so there is nothing to tell it apart from, and
  // its line has no width.
  const apart = accountRecord(3, 'Newsletters', {}, { exclude_from_grouped_mailboxes: 1 })
  const settings = { sidebar: { colorBorderWidth: 5 } }
  const page = await pages.open({
    answers: { ...answers, ...calmAnswers([...accounts, apart]) },
    settings,
    width: 1500,
  })
  // The widths are read only once, so the last account has to be there first.
  await page.sees('treeitem', 'Newsletters')
  const widths =
    '[...document.querySelectorAll(".account")].map(one => getComputedStyle(one, "::before").width)'
  // In the order of the accounts: the two whose mail is mixed have the set width of 5, the third
  // has none.
  assert.deepEqual(await page.evaluate(widths), ['5px', '5px', '0px'])
  await page.close()
})

test('a deleted folder that was still in use is told of, with what used it', async () => {
  const page = await pages.open({ answers })
  await page.push('mailbox-references-orphaned', {
    accountId: 1,
    accountName: 'Studio',
    folders: ['Receipts'],
    rules: ['File receipts'],
    smartFolders: [],
    badge: false,
    searchExclusion: false,
  })
  // The dot doesn't match a line break, so folder, pause and rule have to stand in this order on
  // one line.
  await page.until('/Receipts.*paused.*File receipts/.test(document.body.innerText)')
  await page.close()
})

test('the undo key takes back a sending while it counts down', async () => {
  const canceled: unknown[] = []
  const page = await pages.open({
    answers: {
      ...answers,
      'cancel-delayed-send': id => {
        canceled.push(id)
        return { ok: true }
      },
    },
  })
  await page.push('delayed-send-started', { id: 'first', delaySeconds: 60 })
  await page.push('delayed-send-started', { id: 'second', delaySeconds: 60 })
  await page.until('document.body.innerText.match(/Sending in/g)?.length === 2')
  // The later of the two has been sent and can't be taken back any more, so the undo key must
  // reach past it to the first.
  await page.push('delayed-send-completed', { id: 'second', status: 'sent' })
  await page.until('document.body.innerText.match(/Sending in/g).length === 1')
  await page.press('Control+z')
  // A second press must neither cancel the first sending again nor try the one that has gone out.
  await page.press('Control+z')
  await eventually(() => canceled.length > 0, 'the sending is taken back')
  assert.deepEqual(canceled, ['first'])
  await page.close()
})

test('a new version is told of until the user closes the notice', async () => {
  const dismissed: string[] = []
  const page = await pages.open({
    answers: {
      ...answers,
      'updates:download': () => true,
      'updates:dismiss': version => Boolean(dismissed.push(version)),
    },
  })
  const idle = { info: null, progress: null, error: null, installProblem: null }
  const info = { version: '2.0.0' }
  // This state is to bring up the notice. The next one comes without reveal and still has to
  // update what is shown.
  await page.push('updates:state', { state: { ...idle, phase: 'available', info }, reveal: true })
  await page.click('button', 'Download')
  const progress = { percent: 42, transferred: 42, total: 100 }
  await page.push('updates:state', {
    state: { ...idle, phase: 'downloading', info, progress },
    reveal: false,
  })
  await page.until('document.body.innerText.includes("42 %")')
  // Neither the download nor its progress may count as a dismissal; only Close does, and it names
  // the version.
  assert.deepEqual(dismissed, [])
  await page.click('button', 'Close')
  await page.until('!document.body.innerText.includes("2.0.0")')
  assert.deepEqual(dismissed, ['2.0.0'])
  await page.close()
})

test("on Windows the window's icon carries the number in its color, until there is nothing to count", async () => {
  let count = 120
  const page = await pages.open({
    platform: 'win32',
    settings: { dock: { badgeColor: 'green' } },
    answers: { ...answers, 'badge:count': () => count },
  })
  const icon = `document.querySelector('link[rel=icon]').href`
  await page.until(`${icon}.startsWith('data:image/png')`)
  // The icon is a data URL, whose picture follows the comma in base64.
  const picture = Buffer.from((await page.evaluate<string>(icon)).split(',')[1]!, 'base64')
  // Reads a single pixel as raw bytes: red, green, blue and alpha. The ff at the end of the
  // expected value means fully opaque.
  const pixel = await sharp(picture).extract({ left: 84, top: 120, width: 1, height: 1 }).raw().toBuffer()
  assert.equal(pixel.toString('hex'), '188038ff')
  // The answer is changed along with the push, so the page finds 0 whether it takes the number
  // from the event or asks for it.
  count = 0
  await page.push('badge:count-changed', count)
  await page.until(`!${icon}.startsWith('data:image/png')`)
  await page.close()
})

test('a request that fails is told of, and leaves a way on', async () => {
  // Given to four channels below, so that an import, a new order of folders, a reminder and the
  // list of accounts for a migration all fail in one page.
  const unreadable = () => {
    throw new Error('disk I/O error')
  }
  const page = await pages.open({
    answers: {
      ...answers,
      'followup:list-pending': () => [],
      'followup:schedule': unreadable,
      'imap-migrate:session': () => null,
      'imap-migrate:list-accounts': unreadable,
      'reorder-mailboxes': unreadable,
      'import-export:take-request': () => 'import',
      'choose-emlx-files': () => [
        { filePath: '/home/test/a.emlx', filename: 'a.emlx', size: 1, ext: 'emlx', isDirectory: false },
      ],
      'import-mails-from-file': unreadable,
    },
    width: 1500,
  })
  await page.click('button', 'Apple Mail folder…')
  // Setting the value in a script fires no event, so the page learns of the chosen folder only by
  // the change sent after it.
  await page.evaluate(`(select => {
    select.value = '1-Invoices'
    select.dispatchEvent(new Event('change'))
  })(document.querySelector('dialog select'))`)
  await page.click('button', 'Import')
  await page.until('document.body.innerText.includes("Nothing was imported")')
  await page.misses('dialog', 'Import emails')
  await page.click('button', 'Close')
  await page.click('treeitem', 'Invoices')
  // Moves the folder up by key, which asks for the new order that fails.
  await page.press('Alt+ArrowUp')
  await page.until('document.body.innerText.includes("That did not work.")')
  // Closed on purpose: the same sentence is awaited again below, and this notice would satisfy
  // that at once.
  await page.click('button', 'Close')
  await page.push('followup-suggest-after-send', {
    mail_account_id: 1,
    message_id: '<offer@example.com>',
    thread_id: 'offer',
    subject: 'Offer',
    recipients: ['ingrid@example.com'],
    hasReachedAll: true,
  })
  await page.click('button', 'Follow up')
  await page.click('button', 'Remind me')
  await page.until('document.body.innerText.includes("That did not work.")')
  await page.push('open-imap-migration-wizard')
  // The accounts couldn't be listed, but the first step of the wizard must still be usable.
  await page.sees('button', 'Test and continue')
  await page.close()
})

test('the dashboard shows what it knows while some of it takes long or fails', async () => {
  const mail = { pid: 1, subject: 'Lease', date: 0, sender_email: null }
  // One part answers, one never does and one fails, so each state is seen beside the others.
  const some = {
    ...answers,
    'dashboard:unanswered-mails': () => [mail],
    'dashboard:account-stats': () => new Promise<never>(() => {}),
    'dashboard:recent-notes': () => Promise.reject(new Error('Timed out')),
  }
  const page = await pages.open({ answers: some, width: 1500 })
  await page.click('treeitem', 'Dashboard')
  const shown = (title: string) => `document.querySelector('[aria-label="${title}"]').innerText`
  // The mail must appear although the statistics stay pending for the whole test.
  await page.until(`${shown('Read but not answered')}.includes('Lease')`)
  await page.until(`${shown('Recent notes')}.includes('could not be loaded')`)
  await page.close()
})

test('a newsletter that the chosen account hides is not unsubscribed from', async () => {
  // Unsubscribed on the first of January and seen again on the eighth: mail still comes, so
  // unsubscribing must be on offer again.
  const newsletter = {
    id: 7,
    sender_name: 'Town News',
    sender_email: 'news@town.example',
    // It goes on sending.
    is_unsubscribed: 1,
    unsubscribed_at: Date.UTC(2026, 0, 1),
    last_seen_date: Date.UTC(2026, 0, 8),
  }
  const page = await pages.open({
    answers: {
      ...answers,
      'newsletters:list': filter =>
        filter?.mailAccountId === 2 ? [] : [newsletter as unknown as ListedNewsletter],
      'newsletters:stats': () => ({ total: 1, active: 1, unsubscribed: 0 }),
      'newsletters:regeneration-status': () => ({ isRunning: false, processed: 0, total: 0, errors: [] }),
    },
    width: 1500,
  })
  await page.click('treeitem', 'Newsletters')
  await page.click('gridcell', 'Town News')
  const canUnsubscribe = `[...document.querySelectorAll('button')].some(({ innerText, disabled }) =>
    innerText === 'Unsubscribe' && !disabled)`
  // Shows that the button can be used before the account changes; otherwise its absence afterwards
  // would prove nothing.
  await page.until(canUnsubscribe)
  await page.evaluate(`(select => {
    select.selectedIndex = 2
    select.dispatchEvent(new Event('change'))
  })(document.querySelector('select[aria-label]'))`)
  await page.misses('gridcell', 'Town News')
  // The selection must go with its row, or the button would act on a newsletter that is no longer
  // in sight.
  assert.equal(await page.evaluate(canUnsubscribe), false)
  await page.close()
})

test('an export that fails after its dialog was closed is told of', async () => {
  // Held open, so that the dialog can be closed while the export is still running.
  const exported = Promise.withResolvers<FoldersExportResult>()
  const page = await pages.open({
    answers: {
      ...answers,
      'import-export:take-request': () => 'export',
      'export-mailboxes': () => exported.promise,
    },
  })
  await page.click('checkbox', 'Invoices')
  await page.click('button', 'Export')
  await page.click('button', 'Close')
  await page.misses('dialog', 'Export folders')
  // The failure arrives as an ordinary result and not as a rejection, and by now no dialog is left
  // to show it.
  exported.resolve({ success: false, error: 'ENOSPC' })
  await page.until(`document.querySelector('.toast')?.innerText.includes('Nothing was exported')`)
  await page.close()
})

test('how an import of contacts has ended is told, also when its dialog has given way to another', async () => {
  const row = { sourceIndex: 0, cells: { Mail: 'a@example.org' }, existsInDb: false, is_deleted: false }
  const preview = {
    ...{ format: 'csv' as const, detectedFormat: 'csv', totalRows: 1, photosSkipped: 0 },
    ...{ headers: ['Mail'], rows: [row], detectedMapping: { Mail: 'email' } },
  }
  // Settled by hand, so that the other dialog can come while the import is still at work.
  const committed = Promise.withResolvers<{ result: ImportResult }>()
  const page = await pages.open({
    answers: {
      ...answers,
      'contacts:list-paged': () => [],
      'contacts:count': () => 0,
      'contacts:count-active': () => 0,
      'contacts:choose-import-file': () => ({ filePath: '/a.csv', filename: 'a.csv', size: 1, ext: 'csv' }),
      'contacts:parse-import-file': () => ({ preview }),
      'contacts:commit-import': () => committed.promise,
    },
    width: 1500,
  })
  await page.click('treeitem', 'Contacts')
  await page.click('button', 'Import contacts')
  await page.click('button', 'Continue')
  await page.click('button', 'Import 1 row')
  // Proves that the import has begun before the shortcuts push its dialog aside.
  await page.sees('progressbar', 'Import contacts')
  await page.push('open-shortcuts-overlay')
  await page.misses('progressbar', 'Import contacts')
  const notes = {} as ImportResult['notes']
  committed.resolve({ result: { created: 1, updated: 0, undeleted: 0, skipped: [], notes } })
  await page.until(`document.querySelector('.toast')?.innerText.includes('New contacts: 1')`)
  await page.close()
})

test('in a table the keys go on from the row that was selected, wherever it has moved', async () => {
  const stored = { profile_image: null, created_at: '2026-01-01 00:00:00' }
  const contact = (id: number, name: string) =>
    new Contact({ ...stored, id, name, primary_email: `${name}@example.org` })
  // The answers read this variable at each request, so assigning a new list changes what the page
  // gets next.
  let contacts = [contact(1, 'Dora'), contact(2, 'Emil'), contact(3, 'Fritz')]
  const page = await pages.open({
    answers: {
      ...answers,
      'contacts:list-paged': request => (request?.sortDir === 'desc' ? contacts.toReversed() : contacts),
      'contacts:count': () => contacts.length,
      'contacts:count-active': () => 0,
      'contacts:get-by-ids': ids => contacts.filter(({ id }) => ids.includes(id)),
    },
    width: 1500,
  })
  // Compares the names of all selected rows in the order of the page, so one row too many fails as
  // well.
  const selected = (names: string) =>
    page.until(`[...document.querySelectorAll('[role=row][aria-selected=true]')]
      .map(row => row.querySelector('bdi').innerText).join() === '${names}'`)
  await page.click('treeitem', 'Contacts')
  await page.sees('gridcell', 'Emil')
  // Focused by script, because a click would select a row. The first ArrowDown then takes Dora and
  // the second Emil.
  await page.evaluate(`document.querySelector('[role=grid]').focus()`)
  await page.press('ArrowDown')
  await page.press('ArrowDown')
  await selected('Emil')

  // Two new rows in front move Emil from index 1 to 3, where Bert now has index 1. Keys that went
  // by the index would open Bert.
  contacts = [contact(4, 'Anna'), contact(5, 'Bert'), ...contacts]
  await page.push('contact:list-refresh')
  await page.sees('gridcell', 'Anna')
  await page.press('Enter')
  await page.sees('dialog', 'Emil')
  await page.press('Escape')
  await page.misses('dialog', 'Emil')
  // Extends the selection from Emil to the row below. ArrowUp then goes back from Fritz and leaves
  // Emil alone selected.
  await page.press('Shift+ArrowDown')
  await selected('Emil,Fritz')
  await page.press('ArrowUp')
  await selected('Emil')

  // Reverses the order to Fritz, Emil, Dora, Bert, Anna. Below Emil now comes Dora, where the old
  // order had Fritz.
  await page.click('button', 'Name')
  await page.until(`document.querySelector('.placed bdi').innerText === 'Fritz'`)
  // The click has taken the focus to the button in the heading, so the grid needs it back for the
  // next key.
  await page.evaluate(`document.querySelector('[role=grid]').focus()`)
  await page.press('ArrowDown')
  await selected('Dora')
  await page.close()
})
