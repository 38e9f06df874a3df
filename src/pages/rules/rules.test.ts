/*
 * Runs automation rules in the started app against a mail server with three mails, steering the
 * main window and the settings window as a user would. Rules and mails stay from test to test, so
 * the order counts: the second test needs the rule that the first one made, and the fourth works
 * on in the settings window that the third leaves open. Where the screen is not proof enough, the
 * tests ask the server's trash folder or the page's own APIs.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { eventually } from '#test/pages/hands.ts'
import { testMail } from '#test/syncedAccount.ts'

const { app, imap, main, shows, openMail, close } = await startAppWithMail({
  mails: ['Invoice 1', 'Invoice 2', 'Hello'].map(subject => testMail({ subject })),
})
after(close)

async function trashHolds(count: number): Promise<void> {
  // A search that fails is caught here, so its error does not end the waiting.
  const found = () => imap.doveadm('search', '-u', ALICE, 'mailbox', 'Trash').catch(() => '')
  await eventually(
    async () => (await found()).split('\n').filter(Boolean).length === count,
    `${count} mails in the trash`,
  )
}

test('a rule is run on the selected mail from the More menu', async () => {
  await shows('Hello')
  // The value is in lower case while the subject is "Hello", so this also needs a comparison that
  // overlooks case.
  const rule = {
    name: 'Greeting',
    conditions: [{ field: 'subject', operator: 'equals', value: 'hello' }],
    actions: [{ type: 'notify', value: 'Hello back' }],
  }
  await main.evaluate(`automationRulesAPI.create(${JSON.stringify(rule)})`)
  await openMail('Hello')
  await main.click('button', 'More')
  await main.click('menuitem', 'Run a rule…')
  await main.click('button', 'Run rule')
  await shows('Hello back')
  await shows('The rule matched 1 of 1.')
})

test('when the rule that was chosen goes, no other is run in its place', async () => {
  await main.evaluate(
    `automationRulesAPI.create({ name: 'Other', conditions: [], actions: [] }).then(() => {})`,
  )
  await openMail('Hello')
  await main.click('button', 'More')
  await main.click('menuitem', 'Run a rule…')
  await main.sees('button', 'Run rule')
  const shown = `document.querySelector('dialog select')`
  // Which of the two rules is chosen at first does not matter, as the id to delete is read from
  // the list itself.
  const id = await main.evaluate(`${shown}.value`)
  await main.evaluate(`automationRulesAPI.delete(${JSON.stringify(id)}).then(() => {})`)
  await main.until(`${shown}.options.length === 1`)
  // A select has the index -1 when none of its options is chosen. A 0 would mean that the
  // remaining rule had slipped into the place of the deleted one.
  assert.equal(await main.evaluate(`${shown}.selectedIndex`), -1)
  await main.until(`document.querySelector('dialog .primary').disabled`)
  await main.press('Escape')
})

test('Escape drops no half-written rule unasked, however often it is pressed', async () => {
  await main.evaluate(`windowAPI.openSettingsWindow('rules')`)
  const settings = await app.window('#/settings')
  await settings.click('button', 'New rule')
  await settings.fill('Name', 'Half')
  // The first Escape brings up the question, the second takes back the question alone. The second
  // round shows that the editor is still there and asks again.
  for (let time = 0; time < 2; time++) {
    await settings.press('Escape')
    await settings.sees('button', 'Don’t save')
    await settings.press('Escape')
    await settings.misses('button', 'Don’t save')
  }
  await settings.press('Escape')
  // Saving from the question fails because the rule has no value yet, so the editor has to stay
  // open with its message.
  await settings.click('button', 'Save')
  await settings.until(`document.body.innerText.includes('Enter or choose a value.')`)
  await settings.press('Escape')
  await settings.click('button', 'Don’t save')
  await settings.misses('dialog', 'New rule')
})

test('nor does closing the settings', async () => {
  const settings = await app.window('#/settings')
  await settings.click('button', 'New rule')
  await settings.fill('Name', 'Half')
  // The window outlives this call: the question holds it back, and it goes in the end when "Don’t
  // save" is clicked.
  await settings.close()
  await settings.click('button', 'Save')
  await settings.until(`document.body.innerText.includes('Enter or choose a value.')`)
  await settings.fill('Name', 'Still half')
  await settings.close()
  await settings.click('button', 'Don’t save')
  await eventually(() => !app.windows().includes(settings), 'the settings are closed')
})

test('a rule is written in the editor, run over a folder, and then works on new mail', async () => {
  await main.evaluate(`windowAPI.openSettingsWindow('rules')`)
  const settings = await app.window('#/settings')
  const reads = (text: string) => settings.until(`document.body.innerText.includes(${JSON.stringify(text)})`)
  await settings.click('button', 'New rule')
  await settings.click('button', 'Save')
  await reads('Give the rule a name.')
  await settings.fill('Name', 'Invoices')
  await settings.fill('Value', 'invoice')
  await settings.click('combobox', 'What to do')
  await settings.click('option', 'Move to trash')
  assert.deepEqual(await settings.accessibilityFaults(), [])
  await settings.click('button', 'Save')

  await settings.click('button', 'More for “Invoices”')
  await settings.click('menuitem', 'Run on a folder…')
  // "Invoice 1" and "Invoice 2" match, "Hello" does not.
  await reads('2 emails match')
  await settings.click('button', 'Run rule')
  await reads('Finished: 2 of 2 done.')
  await settings.click('button', 'Close')
  await trashHolds(2)

  // Nothing is clicked after this delivery, so the third mail can reach the trash through the
  // saved rule alone.
  await imap.deliver(ALICE, testMail({ subject: 'Invoice 3' }))
  await trashHolds(3)

  // The folder "1-Gone" does not exist, and both a condition and the action name it. The rule is
  // made in the main window, and the settings have to show it as paused without being opened
  // again.
  const gone = {
    name: 'Old project',
    conditions: [
      { field: 'size', operator: 'greater_than', value: 2, options: { unit: 'mb' } },
      { field: 'mailbox', operator: 'in', value: ['1-INBOX', '1-Gone'] },
      { field: 'has_attachments', operator: 'equals', value: true },
    ],
    actions: [{ type: 'move_to_mailbox', value: '1-Gone' }],
  }
  await main.evaluate(`automationRulesAPI.create(${JSON.stringify(gone)})`)
  await reads('Paused, because it names a folder that no longer exists: Gone')
  await settings.click('button', 'More for “Old project”')
  await settings.click('menuitem', 'Edit')
  await reads('Gone (no longer exists)')
  await settings.click('button', 'Cancel')
})

test('a rule that is open in the editor while its folder is renamed keeps the folder', async () => {
  // The name goes into the script between single quotes, so it must not contain one. A name that
  // no folder has makes the script throw.
  const folderNamed = (name: string) =>
    main.evaluate<string>(`emailAPI.loadMailAccountsFromDB().then(accounts =>
      accounts.flatMap(account => account.mailboxes).find(folder => folder.name === '${name}').id)`)
  await main.evaluate(`windowAPI.createNewMailbox({ local: true, name: 'Orders' }).then(() => {})`)
  const mailboxId = await folderNamed('Orders')
  const rule = {
    name: 'Shop',
    conditions: [{ field: 'subject', operator: 'equals', value: 'order' }],
    actions: [{ type: 'move_to_mailbox', value: mailboxId }],
  }
  await main.evaluate(`automationRulesAPI.create(${JSON.stringify(rule)}).then(() => {})`)
  await main.evaluate(`windowAPI.openSettingsWindow('rules')`)
  const settings = await app.window('#/settings')
  await settings.click('button', 'More for “Shop”')
  await settings.click('menuitem', 'Edit')
  await settings.sees('button', 'Save')
  // The editor is open and still holds the id that it read before the renaming.
  await main.evaluate(`windowAPI.renameMailbox({ mailboxId: '${mailboxId}', name: 'Bought' }).then(() => {})`)
  await settings.fill('Name', 'Shops')
  await settings.click('button', 'Save')
  await settings.sees('button', 'More for “Shops”')
  // The id is looked up again under the new name, so the check holds whether or not renaming gives
  // the folder another id.
  assert.equal(
    await main.evaluate(
      `automationRulesAPI.list().then(rules => rules.find(({ name }) => name === 'Shops').actions[0].value)`,
    ),
    await folderNamed('Bought'),
  )
})
