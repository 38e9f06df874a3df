/*
 * Drives the contact pages in a running app, with a mail server and a local web service that
 * answers as iCloud's address book. The tests share one app and run in order, so each meets what
 * the earlier ones left behind: the second looks for the company renamed in the first, and the
 * last moves the mail that was there from the start.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { eventually } from '#test/pages/hands.ts'
import { startWebService } from '#test/servers/webService.ts'
import { testMail } from '#test/syncedAccount.ts'

const card = (name: string, email: string) => `BEGIN:VCARD\nFN:${name}\nEMAIL:${email}\nEND:VCARD\n`
/**
 * The answers follow the steps of a CardDAV client: find the user's principal, list the cards,
 * fetch them. The 1 of the principal's path returns in that of the address book. The second card
 * has an address without an @, so that one row is refused.
 */
const icloud = await startWebService({
  'PROPFIND /': () => '<current-user-principal><href>/1/principal/</href></current-user-principal>',
  'PROPFIND /1/carddavhome/card/': () => '<response><href>/a.vcf</href></response>',
  'REPORT /1/carddavhome/card/': () =>
    `<address-data>${card('Greta', 'greta@example.org')}${card('Broken', 'nowhere')}</address-data>`,
})
const { app, main, imap, shows, openMail, close } = await startAppWithMail({
  mails: [testMail({ subject: 'Lease' })],
  // Only a development build takes a stand-in server.
  built: false,
  env: { ZV_SIGN_IN_SERVER: icloud.url },
})
after(() => Promise.all([close(), icloud.stop()]))

/**
 * A failed search counts as no match, so the polling goes on until the mail is found or the time
 * is up.
 */
const inJunk = (subject: string) =>
  eventually(
    async () =>
      (
        await imap.doveadm('search', '-u', ALICE, 'mailbox', 'Junk', 'subject', subject).catch(() => '')
      ).trim(),
    `${subject} in Junk`,
  )

test('a sender has become a contact, whose card opens from the mail and shows in the table', async () => {
  await openMail('Lease')
  // The contact is made without any action of the test, so its button can be relied on only after
  // this wait.
  await eventually(() => main.evaluate(`contactAPI.count({ q: 'bob' })`), 'the contact')
  await main.click('button', 'Show contact Bob')
  await main.sees('dialog', 'Bob')
  assert.deepEqual(await main.accessibilityFaults(), [])
  await main.click('button', 'Edit')
  await main.fill('Company', 'Mill', 'combobox')
  await main.click('button', 'Add link')
  await main.fill('Website', 'mill.example')
  await main.click('button', 'Add address')
  // This address belongs to another contact. The save is refused and the card stays open, so the
  // same field can be corrected below.
  await main.fill('Email address 2', ALICE)
  await main.click('button', 'Save')
  await shows(`${ALICE} already belongs to`)
  assert.deepEqual(await main.accessibilityFaults(), [])
  await main.fill('Email address 2', 'bob@mill.example')
  // One save now has to add the address and make it primary; the table shows the result.
  await main.click('button', 'Use address 2 as primary')
  await main.click('button', 'Save')
  await main.misses('dialog', 'Bob')

  await main.click('treeitem', 'Contacts')
  await main.sees('gridcell', 'bob@mill.example')
  await main.click('button', 'More for contacts')
  await main.click('menuitem', 'Companies')
  await main.click('button', 'Edit Mill')
  await main.fill('Name', 'Old Mill')
  await main.press('Enter')
  await main.sees('button', 'Edit Old Mill')
  // A notice in the dialog has a button "Close" as well.
  await main.press('Escape')
  await main.sees('gridcell', 'Old Mill')

  await main.click('button', 'More for contacts')
  await main.click('menuitem', 'Columns')
  await main.click('button', 'Move Created up', { count: 3 })
  // The selector takes the first row of the list, so this holds only once Created has reached the
  // top.
  await main.until(`document.querySelector('dialog .control-row').innerText.includes('Created')`)
  await main.click('button', 'Close')

  // As another window would, which the table hears nothing of.
  await main.evaluate(`contactAPI.update({ email: 'bob@mill.example', phone_mobile: '555-0100' })`)
  // The table still has the contact without the number, so the card can show it only by reading
  // the contact again.
  await main.click('gridcell', 'bob@mill.example', { count: 2 })
  await main.sees('dialog', 'Bob')
  await main.until(`[...document.querySelectorAll('dialog input')].some(({ value }) => value === '555-0100')`)
  await main.click('button', 'Cancel')
})

test('the wizard imports an address book and names the row that it left out', async () => {
  await main.click('button', 'More for contacts')
  await main.click('menuitem', 'Import contacts')
  await main.click('radio', 'iCloud')
  await main.fill('Apple ID', 'alice')
  await main.fill('App-specific password', 'secret')
  await main.click('button', 'Continue')
  await main.sees('checkbox', 'Row 2')
  await shows('Not a valid email address')
  assert.deepEqual(await main.accessibilityFaults(), [])
  // Both rows are still selected, so the bad one is tried as well and has to be named in the
  // result.
  await main.click('button', 'Import 2 rows')
  await shows('Row 2: not a valid email address')
  await main.click('button', 'Close')
  await main.sees('gridcell', 'greta@example.org')
  await main.click('button', 'Filters')
  await main.fill('Search contacts', 'gret', 'searchbox')
  await main.misses('gridcell', 'Old Mill')
  assert.deepEqual(await main.accessibilityFaults(), [])
})

test('a selection holds also the rows that are out of reach of the screen', async () => {
  const count = 250
  await main.evaluate(`Promise.all(Array.from({ length: ${count} }, (_, number) =>
    contactAPI.create({ email: number + '@many.example' })))`)
  // The search narrows the table to the new contacts, so that selecting everything and deleting
  // spares those of the other tests.
  await main.fill('Search contacts', 'many.example', 'searchbox')
  await shows(`${count} contacts`)
  await main.sees('gridcell', '0@many.example')
  // Key press and count run in one script with just a microtask between them, so the grid is read
  // before further rows can arrive. No row may be marked as selected by then.
  const selectedWhileLoading = await main.evaluate(`(async () => {
    const grid = document.querySelector('[role=grid]')
    grid.focus()
    grid.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', ctrlKey: true }))
    await null
    return grid.querySelectorAll('[aria-selected=true]').length
  })()`)
  assert.equal(selectedWhileLoading, 0)
  await main.press('Control+a')
  await main.press('Delete')
  // The number in the question shows that the selection covers all 250 rows and not just the
  // rendered ones.
  await main.sees('dialog', `Delete ${count} contacts?`)
  await main.click('button', 'Delete')
  await shows('No contacts')
})

test('a pattern from the settings moves stored and arriving mail', async () => {
  await main.evaluate(`windowAPI.openSettingsWindow('contacts')`)
  const settings = await app.window('#/settings')
  await settings.sees('heading', 'Blocked senders')
  // Set before the first pattern is added, since the test expects stored mail to move as well as
  // new mail.
  await settings.evaluate(`store.set('appSettings.blockedContacts.moveWhen', 'new_and_immediate')`)
  await settings.fill('Address or part of it', 'Bob@example.org')
  await settings.press('Enter')
  // The first Enter only announces how many stored emails would move; the second one adds the
  // pattern.
  await settings.until(`document.body.innerText.includes('1 email you already have will move to Junk')`)
  await settings.press('Enter')
  await settings.sees('button', 'Unblock Bob@example.org')
  await settings.fill('Address or part of it', 'spam.example')
  await settings.press('Enter')
  await settings.until(`/spam.example\\s+Domain is/.test(document.body.innerText)`)
  await inJunk('Lease')
  // Delivered after the pattern exists, so this mail has to be moved on arrival.
  await imap.deliver(ALICE, testMail({ subject: 'Offer' }))
  await inJunk('Offer')
  assert.deepEqual([...main.errors, ...settings.errors], [])
})
