/*
 * Searches three mails through the main window and checks results, contacts, saved searches, smart
 * folders and the keyboard. The tests share one window and one mailbox and run in order, so most
 * of them clear the search at the end and wait for "Choir", which shows that the whole list is
 * back. Expected numbers depend on the mails below and on those that earlier tests deliver.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { eventually } from '#test/pages/hands.ts'
import { testMail } from '#test/syncedAccount.ts'

/**
 * "lease" fits two subjects, "draft" only one of them, and "deposit" stands in a body alone.
 * Ingrid is the sender of the third, so a search for her finds one mail.
 */
const mails = [
  testMail({ subject: 'Lease for the workshop', body: 'The deposit is due.' }),
  testMail({ subject: 'Lease, old draft' }),
  testMail({ subject: 'Choir', headers: { From: 'Ingrid <ingrid@example.com>' } }),
]
const { imap, main, shows, close } = await startAppWithMail({ mails })
after(close)
// On a busy machine a mail is open long enough to count as read, and later cases look for unread ones.
await main.evaluate(`store.set('appSettings.mail.markAsReadMode', 'manual')`)

const search = (input: string) => main.fill('Search all mail', input, 'combobox')
/**
 * The name of a row begins with its label and count, as in "Leases 2", so waiting for that text
 * waits for the count as well.
 */
const inSidebar = (name: string) =>
  eventually(async () => (await main.names('treeitem')).find(row => row.startsWith(name)), name)

async function chooseFromListMenu(item: string): Promise<void> {
  await main.click('button', 'Folder options')
  await main.click('menuitem', item)
}

test('a search marks what it found, gives way to the next, and is saved into the sidebar', async () => {
  await shows('Choir')
  await search('zebra')
  await shows('Nothing found')
  // Notes the text of the page at each change during which "Searching…" is visible, since such a
  // moment is too short to be caught by looking now and then. The script ends in true so that the
  // waiting is over at once.
  await main.until(`(new MutationObserver(() => {
    const { innerText } = document.body
    if (innerText.includes('Searching…')) (window.whileSearching ??= []).push(innerText)
  }).observe(document.body, { subtree: true, childList: true, characterData: true }), true)`)
  // The blank at the end separates "lease" from the "-draft" that is typed next, so the minus
  // begins a word of its own.
  await search('lease ')
  await main.sees('tab', 'Mail 2')
  await main.type('-draft')
  await main.sees('tab', 'Mail 1')
  await main.until(`document.querySelector('.list [role=status]').innerText === 'Mail 1'`)
  // The "Nothing found" of the search for "zebra" must not stay while the next one runs. The noted
  // texts exist only if "Searching…" was seen, so a run without it cannot pass.
  await main.until(`whileSearching.every(text => !text.includes('Nothing found'))`)
  await main.until(`document.querySelector('mark')?.innerText === 'Lease'`)
  await main.press('Enter')
  assert.deepEqual(await main.accessibilityFaults(), [])

  await chooseFromListMenu('Save this search…')
  await main.fill('Name', 'Current lease')
  // Pressed twice, yet a single saved search may come of it, which the length of the list confirms
  // below.
  await main.click('button', 'Save', { count: 2 })
  await inSidebar('Current lease 1')
  assert.equal(await main.evaluate('savedSearchAPI.list().then(list => list.length)'), 1)
  await main.click('button', 'Clear the search')
  await shows('Choir')
  assert.ok(!(await main.names('option')).includes('lease -draft'), 'no suggestions over the list')
  await main.press('ArrowDown')
  await main.sees('option', 'lease -draft')
})

test('a saved search in subjects alone leaves later searches as the user had them', async () => {
  // "deposit" is in a body, so one mail is found only if the search is not limited to subjects.
  const findsText = async () => {
    await main.click('button', 'Clear the search')
    await shows('Choir')
    await search('deposit')
    await main.press('Enter')
    await main.sees('tab', 'Mail 1')
  }
  const flipSwitch = async () => {
    await main.click('button', 'Search options')
    await main.click('menuitemradio', 'Subject only')
  }
  // Waits until the body can be searched at all. Before that, "Nothing found" for the saved search
  // would prove nothing.
  const found = `emailAPI.searchMailsFirstPage({ text: 'deposit' }, 1).then(({ total }) => total === 1)`
  await eventually(() => main.evaluate(found), 'the text')
  const criteria = JSON.stringify({ text: 'deposit', subjectOnly: true })
  await main.evaluate(`savedSearchAPI.create({ name: 'Subjects', criteria: ${criteria} }).then(() => {})`)
  await main.click('treeitem', 'Subjects')
  await shows('Nothing found')
  await findsText()

  await flipSwitch()
  await shows('Nothing found')
  // The switch is on for the user's own search at this point. Flipping it with the saved search
  // open has to turn it off, and the search after that must look into bodies again.
  await main.click('treeitem', 'Subjects')
  await flipSwitch()
  await main.sees('tab', 'Mail 1')
  await findsText()
  await main.click('button', 'Clear the search')
})

test('Escape in the list gives up first the selection, then the search; in a word that is composed it does neither', async () => {
  await search('lease')
  // An input method uses Escape for itself while a word is being composed. The events are built by
  // hand to carry isComposing, and the two mails found afterwards show that "lease" is still in
  // the field.
  const composing = `new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, isComposing: true })`
  for (let times = 0; times < 2; times++)
    await main.evaluate(`document.activeElement.dispatchEvent(${composing})`)
  await main.press('Enter')
  await main.sees('tab', 'Mail 2')
  await main.press('ArrowDown')
  await main.press('ArrowDown')
  await main.until(`document.querySelector('.pane article')`)
  // The first Escape closes the mail, but the tab still says "Mail 2", so the search stands. The
  // second one ends it.
  await main.press('Escape')
  await main.until(`!document.querySelector('.pane article')`)
  await main.sees('tab', 'Mail 2')
  await main.press('Escape')
  await shows('Choir')
})

test('among the contacts that a search finds, no key means the mails behind them', async () => {
  await search('ingrid')
  await main.press('Enter')
  await main.sees('tab', 'Mail 1')
  for (const key of ['ArrowDown', 'ArrowDown']) await main.press(key)
  const isSelected = `document.querySelector('.mail-list [aria-selected=true]')`
  await main.until(isSelected)
  await main.click('tab', 'Contacts 1')
  await main.until(`document.querySelector('.hit')`)
  // F6 and Shift+F6 cancel each other out, so both rows of keys must end on a contact. Control+a
  // and Delete would hit the mails behind if the hidden list still listened.
  for (const keys of [
    ['Control+a', 'Delete', 'F6', 'Shift+F6'],
    ['Shift+F6', 'F6'],
  ]) {
    for (const key of keys) await main.press(key)
    await main.until(`document.activeElement.matches('.hit')`)
  }
  await main.press('Delete')
  await main.click('tab', 'Mail 1')
  // The mail that was selected before is still there, so neither Delete reached it.
  await main.until(isSelected)
  await main.click('button', 'Clear the search')
  await shows('Choir')
})

test('a name that stands in no mail shows its contact, and the mails with another ending to whoever goes back to them', async () => {
  await main.evaluate(`contactAPI.create({ name: 'Anna Choim', email: 'anna@example.com' })`)
  await search('choim')
  await main.until(`document.querySelector('.hit')?.textContent.includes('Anna Choim')`)
  await main.click('tab', 'Mail 1')
  // The new mail changes the result while the user is on the mail tab. The view must not jump back
  // to the contacts because of it.
  await imap.deliver(ALICE, testMail({ subject: 'Choir, too' }))
  await main.sees('tab', 'Mail 2')
  assert.equal(
    await main.evaluate(`document.querySelector('[role=tab][aria-selected=true]').innerText`),
    'Mail 2',
  )
  await main.click('button', 'Clear the search')
  await shows('Choir')
})

test('where nothing is found, a button looks inside words; a search that is saved leaves its mail open', async () => {
  // The word is "workshop" without its first letter, so a search by the beginnings of words misses
  // it.
  await search('orkshop')
  await main.click('button', 'Look inside words')
  await main.sees('tab', 'Mail 1')
  await search('deposit')
  await main.press('Enter')
  await main.sees('tab', 'Mail 1')
  for (const key of ['ArrowDown', 'ArrowDown']) await main.press(key)
  await main.until(`document.querySelector('.pane article')`)
  // Keeps the element itself, to tell later whether saving has replaced it with a new one that
  // looks the same. The void keeps the script from returning the element.
  await main.evaluate(`void (window.opened = document.querySelector('.pane article'))`)
  await chooseFromListMenu('Save this search…')
  await main.fill('Name', 'Deposit')
  await main.click('button', 'Save', { count: 2 })
  await inSidebar('Deposit 1')
  await main.sees('heading', 'Deposit')
  assert.ok(await main.evaluate('opened.isConnected'))
  await main.click('button', 'Clear the search')
  await shows('Choir')
})

test('a request for the mail of a sender opens its search', async () => {
  await main.until(`windowAPI.requestSenderSearch({ address: 'ingrid@example.com' }) && true`)
  await main.sees('tab', 'Mail 1')
  await shows('Lease for the workshop', false)
})

test('a folder that the search proposes is one that it finds', async () => {
  await imap.deliver(ALICE, testMail({ subject: 'Old plans' }), 'Projects/2015')
  await main.evaluate('emailAPI.syncAllMailsFromImap().then(() => {})')
  // Waits until the new folder is in the sidebar, as the search can propose it only when it is
  // known.
  await main.sees('treeitem', 'Projects / 2015 1 unread')
  await search('in:201')
  await main.press('ArrowDown')
  await main.press('Enter')
  await main.sees('tab', 'Mail 1')
  await main.click('button', 'Clear the search')
})

test('a smart folder is previewed, saved and counted', async () => {
  await chooseFromListMenu('New smart folder…')
  await main.fill('Name', 'Leases')
  // The field is reached by its position, the second control of the dialog, and focused so that
  // the typing goes into it.
  await main.until(`(document.querySelectorAll('dialog input.control')[1].focus(), true)`)
  await main.type('lease')
  await shows('2 emails match')
  await main.click('button', 'Save', { count: 2 })
  await inSidebar('Leases 2')
  assert.equal(await main.evaluate('smartFolderAPI.list().then(list => list.length)'), 1)
  // The folder is opened right after it is saved, so the list holds the leases and no longer
  // "Choir".
  await shows('Lease, old draft')
  await shows('Choir', false)
})

test('a mail that is opened from a search for unread mail stays open', async () => {
  await search('is:unread lease')
  await main.sees('tab', 'Mail 2')
  // From here on, opening a mail marks it as read, which was switched off at the start for the
  // sake of the other tests.
  await main.evaluate(`store.set('appSettings.mail.markAsReadMode', 'delay')`)
  await main.until(`([...document.querySelectorAll('.mail-list .subject')]
    .find(subject => subject.innerText.includes('workshop')).click(), true)`)
  // The opened mail is read now and no longer fits "is:unread", so the count falls from 2 to 1.
  // Its row must stay selected all the same.
  await main.sees('tab', 'Mail 1')
  await main.until(`document.querySelector('.mail-list [aria-selected=true]:not(.unread)') !== null`)
})

test('dashboard and statistics show the mail', async () => {
  await main.click('treeitem', 'Dashboard')
  await shows('The last seven days')
  assert.deepEqual(await main.accessibilityFaults(), [])
  await main.click('treeitem', 'Statistics')
  await shows('ingrid@example.com')
  assert.deepEqual(await main.accessibilityFaults(), [])
})
