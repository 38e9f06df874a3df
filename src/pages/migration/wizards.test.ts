/*
 * Drives the migration wizards through a running app that talks to test mail servers. The tests
 * share one app, one home folder and one IMAP server and depend on their order: later ones count
 * on the accounts, mails and open dialogs that earlier ones leave behind. Small helpers run
 * scripts in the window and wait for a text, a folder count or a missing button. Two tests kill
 * the app and start it again, to see that interrupted work goes on without loss or doubles.
 */
import assert from 'node:assert/strict'
import { cpSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { AppWindow } from '#test/app.ts'
import { startAppWithServers } from '#test/appWithMail.ts'
import { folderWith } from '#test/otherPrograms.ts'
import { startLineProxy } from '#test/servers/lineProxy.ts'
import { testMail, until } from '#test/syncedAccount.ts'
import { writeThunderbirdProfile } from '#test/thunderbirdProfile.ts'

const [ALICE, NEW] = ['alice@example.test', 'new@example.test']

/**
 * The same password for these users lets the loop over the programs further down type one word for
 * each of them. Only the target of the server migration has another one, so mixing up the two
 * sides would fail to sign in.
 */
const users = Object.fromEntries(
  ['alice', 'claws', 'evolution', 'geary', 'kmail', 'mailspring'].map(name => [
    `${name}@example.test`,
    'secret',
  ]),
)
const { app, imap, close } = await startAppWithServers({
  users: { ...users, [NEW]: 'another' },
  // Claws Mail is set up to send without a sign-in.
  smtpUsers: { ...users, 'claws@example.test': 'none' },
})
after(close)
const profile = writeThunderbirdProfile(app.env.HOME!)
/**
 * A second local folder beside the one from the profile. It has to exist while the wizard lists
 * the folders, and the first test deletes it just before the import.
 */
const GONE = join(profile, 'Mail/Local Folders/Family.sbd/Plans')
writeFileSync(GONE, 'From - Sun Oct  4 08:05:09 2020\nSubject: A plan\n\nDear Alice\n')
// This mail is used far beyond the first test: the server migration and the resumed copying both
// look for its subject.
await imap.deliver(ALICE, testMail({ subject: 'Waiting on the server' }))

/**
 * JSON.stringify turns the text into a quoted literal, so quotes inside it can't break the script.
 * The optional chaining covers a page that has no body yet; the wait then simply goes on.
 */
const shows = (window: AppWindow, text: string) =>
  window.until(`document.body?.innerText.includes(${JSON.stringify(text)})`)

/**
 * The wait comes first, so that the accessibility check judges the step that shows this text and
 * not the one before it.
 */
async function looksRight(window: AppWindow, text: string): Promise<void> {
  await shows(window, text)
  assert.deepEqual(await window.accessibilityFaults(), [])
}

/**
 * Setting selectedIndex from a script fires no event, so the change event is sent by hand. The
 * outer braces keep the constant in a block, so a second call can declare it again. The options
 * must be loaded before: with no match findIndex gives -1, which leaves nothing selected. The
 * label stands in single quotes and must not contain one.
 */
const select = (window: AppWindow, selector: string, label: string) =>
  window.evaluate(`{
    const select = document.querySelector('dialog ${selector}')
    select.selectedIndex = [...select.options].findIndex(({ text }) => text.includes('${label}'))
    select.dispatchEvent(new Event('change'))
  }`)

/**
 * Both path and count must match exactly, so a folder that ends up with doubled mails fails just
 * as one with missing mails does.
 */
const holds = (window: AppWindow, folder: string, count: number) =>
  window.until(`emailAPI.loadMailAccountsFromDB().then(accounts => accounts
    .flatMap(({ mailboxes }) => mailboxes)
    .some(({ path, amountMessages }) => path === '${folder}' && amountMessages === ${count}))`)

test('from the account set-up through the wizard to a working account', async () => {
  const setup = await app.window('#/setup-mailaccount')
  await looksRight(setup, 'Import from another program')
  // A click that rejects doesn't fail the test here. Whether it worked shows in the next step,
  // which waits for the wizard in the main window.
  await setup.click('button', 'Import from another program').catch(() => {})
  const main = await app.window()
  await looksRight(main, 'Mozilla Thunderbird')
  await main.click('button', 'Continue')
  await looksRight(main, 'Local Folders / Family / Letters')
  await main.press('Enter')
  // A refused password must leave the form usable, so the right one is typed into the same step
  // afterwards.
  await main.fill('Password', 'wrong')
  await main.click('button', 'Test and import')
  await looksRight(main, 'The server refused this password.')
  await main.fill('Password', 'secret')
  // The folder was listed and chosen but is gone when the import reads it, which is why the result
  // below expects 1 of 2 local folders instead of a failed import.
  rmSync(GONE)
  await main.click('button', 'Test and import')
  await looksRight(main, 'Rules: 3 of 4 imported')
  await shows(main, 'Local folders: 1 of 2 imported')
  await shows(main, 'it would match more emails than before')
  await main.click('button', 'Finish')
  // The mail from the server shows that the new account really syncs, and the folder name that the
  // local folders came along.
  await shows(main, 'Waiting on the server')
  await shows(main, 'Family')
})

test('an import that the end of the app cuts off goes on after the next start', async () => {
  // In an mbox file each mail starts with a "From " line after an empty one, so this text holds
  // 400 separate mails. The number has to be large enough for the import to be still running when
  // the app is killed.
  const letters = Array.from(
    { length: 400 },
    (_, index) => `From - Sun Oct  4 08:05:09 2020\nSubject: Letter ${index}\n\nHi\n\n`,
  )
  writeFileSync(join(profile, 'Mail/Local Folders/Old'), letters.join(''))
  const before = await app.window()
  await before.evaluate('migrationAPI.openWizard()')
  await shows(before, 'Mozilla Thunderbird')
  await before.click('button', 'Continue')
  await shows(before, 'Local Folders / Old')
  await before.click('button', 'Import')
  await looksRight(before, 'You can close this dialog')
  await before.click('button', 'Close')
  await looksRight(before, 'emails read')
  await before.click('button', 'Details')
  // The kill must hit an import that has begun. Until the text appears, parseInt gets undefined
  // and gives NaN, and NaN > 20 is false, so the wait goes on. The backslashes are doubled because
  // the expression stands in a template string.
  await before.until(
    `parseInt(document.querySelector('dialog').innerText.match(/(\\d+) emails read/)?.[1]) > 20`,
  )
  // SIGKILL can't be caught, so the app has no chance to save anything on its way out.
  await app.kill('SIGKILL')

  app.start()
  const main = await app.window()
  await looksRight(main, 'The import from Mozilla Thunderbird was interrupted')
  await main.click('button', 'Continue')
  await main.click('button', 'Finish')
  // Exactly 400 means that the mails read before the kill were neither lost nor imported twice.
  await holds(main, 'Old', 400)
})

test('an account that is here with another server name comes along only when the user wants it', async () => {
  // Writes the profile again with another host name for the first server, while the app still has
  // the account from the first test.
  writeThunderbirdProfile(app.env.HOME!, { 'mail.server.server1.hostname': 'mail.example.test' })
  const main = await app.window()
  await main.evaluate('migrationAPI.openWizard()')
  await shows(main, 'Mozilla Thunderbird')
  await main.click('button', 'Continue')
  await shows(main, 'Local Folders / Family / Letters')
  // Takes the first checkbox of each section in the dialog. Of the five, only the first is
  // expected to start unchecked.
  const chosen = await main.evaluate(
    `[...document.querySelectorAll('dialog section')].map(kind => kind.querySelector('input').checked)`,
  )
  assert.deepEqual(chosen, [false, true, true, true, true])
  // The window is shared, so the dialog is closed and its absence awaited before the next test
  // uses the menu.
  await main.press('Escape')
  await main.misses('button', 'Cancel')
})

test('the File menu imports a dropped mail into a folder on the server, or a new one on this computer', async () => {
  const main = await app.window()
  const importInto = async (folder: string) => {
    await main.click('button', 'Menu')
    await main.click('menuitem', 'File')
    await main.click('menuitem', 'Import…')
    await shows(main, 'drop them here')
    // A script can't drag a file in from the desktop, so the drop event is built by hand with a
    // file made from the mail's text.
    await main.evaluate(`{
      const dataTransfer = new DataTransfer()
      dataTransfer.items.add(new File([${JSON.stringify(testMail({ subject: 'From a file' }))}], 'one.eml'))
      document.querySelector('dialog').dispatchEvent(new DragEvent('drop', { dataTransfer }))
    }`)
    await shows(main, 'one.eml')
    await select(main, 'select', folder)
    await looksRight(main, 'one.eml')
    await main.click('button', 'Import')
  }
  await importInto('Inbox')
  await shows(main, 'Imported: 1.')
  await shows(main, 'From a file')
  await importInto('New folder')
  // The new folder takes its name from the dropped file: one.eml becomes "one".
  await holds(main, 'one', 1)
})

test('the server migration copies an account, and shows its result again when reopened', async () => {
  const main = await app.window()
  const open = async () => {
    await main.click('button', 'Menu')
    await main.click('menuitem', 'Pendravell')
    await main.click('menuitem', 'Copy emails to another server…')
  }
  await open()
  await shows(main, 'Copy from')
  // The accounts arrive after the dialog opens. Choosing before both options are there could find
  // no match and select nothing.
  await main.until(`document.querySelector('dialog select').options.length === 2`)
  await select(main, '.source select', ALICE)
  await main.fill('Server', 'imap.example.test')
  await main.fill('User name', NEW)
  await main.fill('Password', 'another')
  await looksRight(main, 'Copy to')
  await main.click('button', 'Test and continue')
  // The two mails are the one delivered at the start and the one that the File menu test put into
  // the inbox. Without that test the count would differ.
  await looksRight(main, 'INBOX (2)')
  await main.click('button', 'Start copying')
  await looksRight(main, 'Copied: 2.')
  // Asks the server itself instead of the app. The s flag lets the dot run across line ends, so
  // both subjects must be there, in this order.
  assert.match(
    await imap.doveadm('fetch', '-u', NEW, 'hdr.subject', 'mailbox', 'INBOX'),
    /Waiting on the server.*From a file/s,
  )
  await main.press('Escape')
  await main.misses('button', 'Finish')
  await open()
  await shows(main, 'Everything is copied')
  assert.deepEqual(main.errors, [])
})

/** Each with one account, and with a signature, rule and tag where the program has them. */
const PROGRAMS: Record<string, { files: Record<string, string>; shown: string[] }> = {
  'Claws Mail': {
    files: {
      '.claws-mail/accountrc':
        '[Account: 1]\nprotocol=1\naddress=claws@example.test\nreceive_server=imap.example.test\nssl_imap=1\nsmtp_server=smtp.example.test\nssl_smtp=2\nset_smtpport=1\nsmtp_port=587\n[Account: 2]\nprotocol=0\naddress=pop@example.test',
      '.claws-mail/matcherrc':
        '[filtering]\nenabled rulename "Big" account 1 subject match "a" & unread delete',
      '.claws-mail/tagsrc': '1\tBills\n',
    },
    shown: ['Rules: 1 of 1', 'it would match more emails than before', 'Tags: 1 of 1'],
  },
  Evolution: {
    files: {
      '.config/evolution/sources/a.source':
        '[Mail Account]\nBackendName=imapx\nIdentityUid=i\n[Authentication]\nHost=imap.example.test\nUser=evolution@example.test\n[Security]\nMethod=ssl-on-alternate-port',
      '.config/evolution/sources/i.source':
        '[Mail Identity]\nAddress=evolution@example.test\nSignatureUid=s\n[Mail Submission]\nTransportUid=t',
      '.config/evolution/sources/t.source':
        '[Mail Transport]\nBackendName=smtp\n[Authentication]\nHost=smtp.example.test\nPort=587\n[Security]\nMethod=starttls-on-standard-port',
      '.config/evolution/sources/s.source':
        '[Data Source]\nDisplayName=Work\n[Mail Signature]\nMimeType=text/plain',
      '.config/evolution/signatures/s': 'Eve',
    },
    shown: ['Signatures: 1 of 1'],
  },
  Geary: {
    files: {
      '.config/geary/account_1/geary.ini':
        '[Account]\nsender_mailboxes=geary@example.test;\nsignature=Gary\n[Incoming]\nhost=imap.example.test\ntransport_security=transport\n[Outgoing]\nhost=smtp.example.test\ntransport_security=start-tls',
    },
    shown: ['Signatures: 1 of 1', 'It is not the default of any account'],
  },
  KMail: {
    files: {
      '.config/akonadi_imap_resource_0rc':
        '[network]\nImapServer=imap.example.test\nUserName=kmail@example.test',
      '.config/emailidentities':
        '[General]\nDefault Identity=1\n[Identity #0]\nuoid=1\nEmail Address=kmail@example.test',
      '.config/mailtransports':
        '[General]\ndefault-transport=1\n[Transport 1]\nhost=smtp.example.test\nencryption=TLS',
      '.config/akonadi_mailfilter_agentrc':
        '[Filter #0]\nrules=1\nfieldA=Subject\nfuncA=contains\ncontentsA=a\nactions=1\naction-name-0=delete',
    },
    shown: ['Rules: 1 of 1'],
  },
  Mailspring: {
    files: {
      '.config/Mailspring/config.json': JSON.stringify({
        '*': {
          accounts: [
            {
              emailAddress: 'mailspring@example.test',
              settings: { imap_host: 'imap.example.test', smtp_host: 'smtp.example.test' },
            },
          ],
        },
      }),
    },
    shown: [],
  },
}

// Registers one test for each program, so a failure names the program it belongs to.
for (const [program, { files, shown }] of Object.entries(PROGRAMS)) {
  test(`the wizard brings ${program} over`, async t => {
    // The files are merged into the home folder that the tests share. Programs from earlier rounds
    // stay there, so the wizard can offer several, and the right one has to be clicked below.
    cpSync(folderWith(t, files), app.env.HOME!, { recursive: true })
    const main = await app.window()
    // The test before leaves its dialog open on the result. It has to be gone first, or the texts
    // awaited below could be found in the old dialog.
    await main.press('Escape')
    await main.misses('button', 'Finish')
    await main.evaluate('migrationAPI.openWizard()')
    await shows(main, program)
    await main.evaluate(
      `[...document.querySelectorAll('dialog label')].find(label => label.innerText.includes('${program}')).click()`,
    )
    await main.click('button', 'Continue')
    await shows(main, 'Choose what to bring over')
    await main.click('button', 'Continue')
    await main.fill('Password', 'secret')
    await main.click('button', 'Test and import')
    for (const text of ['Accounts: 1 of 1', ...shown]) await shows(main, text)
    assert.deepEqual(main.errors, [])
  })
}

test('after the app was killed during a server migration, the next run copies only the rest', async t => {
  // Source and destination both connect through this proxy, which can hold back a chosen answer of
  // the real server.
  const proxy = await startLineProxy(imap.port)
  t.after(proxy.stop)
  const server = { mode: 'manual', host: '127.0.0.1', port: proxy.port, secure: false }
  const config = {
    source: { ...server, username: ALICE, password: 'secret' },
    destination: { ...server, username: NEW, password: 'another' },
    folderMappings: [{ sourcePath: 'INBOX', destinationPath: 'Again', enabled: true, sourceMessageCount: 2 }],
    deltaMode: true,
    maxRetries: 3,
  }
  const start = async () => {
    const main = await app.window()
    await shows(main, 'Waiting on the server')
    await main.evaluate(`imapMigrationAPI.start(${JSON.stringify(config)})`)
    return main
  }
  // APPENDUID is part of the answer by which an IMAP server confirms a stored mail. Delaying it by
  // ten seconds opens a gap in which the mail is already on the server but the app doesn't know
  // it, and the kill below aims at that gap.
  proxy.onAnswer(/APPENDUID/, { delay: 10_000 }, 1)
  // A failing command counts as no mail yet, so the polling can begin before the destination
  // folder exists.
  const copied = () => imap.doveadm('fetch', '-u', NEW, 'hdr.subject', 'mailbox', 'Again').catch(() => '')
  await start()
  await until(async () => (await copied()).includes('Waiting on the server'))
  await app.kill('SIGKILL')

  app.start()
  // Starts with the same configuration as before the kill, so what was copied already has to be
  // recognised by the app.
  const main = await start()
  await shows(main, 'Everything is copied')
  // The lookbehind keeps only the text after "subject: ". Comparing the whole list also catches a
  // first mail that was copied twice, which would add a third entry.
  assert.deepEqual((await copied()).match(/(?<=subject: ).*/g), ['Waiting on the server', 'From a file'])
})
