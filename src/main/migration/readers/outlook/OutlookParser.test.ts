/*
 * Runs the Outlook parser as if on Windows and as if on macOS, whatever system the tests run on.
 * For Windows a shell script stands in for the registry tool and prints prepared keys; for macOS a
 * profile folder is built with binary files laid out byte by byte. Each test sets the platform
 * before it calls the parser, which looks at it on every run. The last test feeds in damaged files
 * and links.
 */
import assert from 'node:assert/strict'
import { chmodSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { accountLine, folderWith, plist, scanUntouched, sqliteFile } from '#test/otherPrograms.ts'
import { outlookParser } from './OutlookParser.ts'

const OFFICE = 'HKEY_CURRENT_USER\\Software\\Microsoft\\Office\\16.0'
/**
 * Both the macOS files and some binary registry values hold UTF-16LE.
 */
const wide = (text: string) => Buffer.from(text, 'utf16le')
/**
 * The line expected for an account at Microsoft, where the servers are fixed and the address is
 * the user name on both.
 */
const atMicrosoft = (email: string) =>
  `${email} | ${email} at outlook.office365.com:993 ssl | ${email} at smtp.office365.com:587 starttls | oauth microsoft`

/**
 * Puts the real value back after the test, so that later tests in the same process do not see the
 * wrong platform.
 */
function runOn(t: TestContext, value: NodeJS.Platform): void {
  const real = process.platform
  Object.defineProperty(process, 'platform', { value })
  t.after(() => Object.defineProperty(process, 'platform', { value: real }))
}

/** Gives Windows a `reg` tool that prints these lines for each key. */
function registryWith(t: TestContext, keys: Record<string, string[]>): void {
  // Each key becomes one branch of the script's case. printf repeats its format for each argument,
  // giving a blank line, the key itself and then the lines, each ended by CRLF. Backslashes in the
  // arguments stay as they are, because %s does not interpret them.
  const answers = Object.entries(keys).map(
    ([key, lines]) => `'${key}') printf '%s\\r\\n' '' "$2" '${lines.join("' '")}' ;;`,
  )
  // A key that was not prepared ends with an error text and exit code 1.
  const reg = `#!/bin/sh\ncase "$2" in\n${answers.join('\n')}\n*) echo 'ERROR: unable to find' >&2; exit 1 ;;\nesac`
  const folder = folderWith(t, { 'System32/reg.exe': reg })
  chmodSync(join(folder, 'System32/reg.exe'), 0o755)
  process.env.SystemRoot = folder
  runOn(t, 'win32')
}

test("on Windows the accounts come from the mail profiles and Office's identities", async t => {
  const profile = `${OFFICE}\\Outlook\\Profiles\\Outlook`
  const identities = `${OFFICE}\\Common\\Identity\\Identities`
  const texts = (values: object) =>
    Object.entries(values).map(([name, value]) => `    ${name}    REG_SZ    ${value}`)
  // Numbers are printed in hexadecimal: port 143 becomes 0x8f and 465 becomes 0x1d1.
  const numbers = (values: object) =>
    Object.entries(values).map(([name, value]) => `    ${name}    REG_DWORD    0x${value.toString(16)}`)
  const accounts = `${profile}\\9375CFF0413111d3B88A00104B2A6676`
  // The first entry has no address and yields no account. The second mixes one-byte and UTF-16
  // binary values, both ending in a NUL. The third has a host that merely begins like Microsoft's
  // and must keep password sign-in. The fourth names no server, just a service.
  registryWith(t, {
    [`${OFFICE}\\Outlook\\Profiles`]: [profile],
    [profile]: [
      `${profile}\\0a0d020000000000c000000000000046`,
      `${accounts}\\00000001`,
      ...texts({ 'Account Name': 'Address book' }),
      `${accounts}\\00000002`,
      `    Email    REG_BINARY    ${Buffer.from('Ann@a.test\0').toString('hex')}`,
      `    Display Name    REG_BINARY    ${wide('Łucja\0').toString('hex')}`,
      ...texts({ 'IMAP Server': 'imap.a.test', 'IMAP User': 'ann', 'SMTP Server': 'smtp.a.test' }),
      ...numbers({ 'IMAP Port': 143, 'IMAP Use SSL': 0, 'SMTP Port': 465, 'SMTP Secure Connection': 1 }),
      ...texts({ 'IMAP Password': 'SECRET' }),
      `${accounts}\\00000003`,
      ...texts({ Email: 'pop@a.test', 'POP3 Server': 'outlook.office365.com.a.test' }),
      `${accounts}\\00000004`,
      ...texts({ Email: 'jo@corp.test', 'Service Name': 'MSEMS' }),
    ],
    [identities]: [
      ...[`${identities}\\1`, ...texts({ EmailAddress: 'ann@a.test' })],
      ...[`${identities}\\2`, ...texts({ UPN: 'jo@corp.test', FriendlyName: 'Jo' })],
    ],
  })
  // The path can be empty, since the Windows branch is not given it.
  const scan = await outlookParser.parseProfile('')
  // Ann appears in the profile and in the identities, differing by letter case, yet gives one
  // account. Port 143 without SSL reads as starttls, and the POP account gets the default port
  // 995.
  assert.deepEqual(scan.accounts.map(accountLine), [
    'outlook-ann@a.test | Ann@a.test | ann at imap.a.test:143 starttls | ann at smtp.a.test:465 ssl | password',
    'outlook-pop@a.test | pop@a.test | pop@a.test at outlook.office365.com.a.test:995 ssl | pop@a.test at :587 starttls | password',
    `outlook365-jo@corp.test | ${atMicrosoft('jo@corp.test')}`,
  ])
  assert.deepEqual(
    scan.accounts.map(({ displayName, incomingServer }) => `${displayName} ${incomingServer.type}`),
    ['Łucja imap', 'pop pop3', 'Jo imap'],
  )
  assert.deepEqual(scan.warningCodes, ['outlook-rules-server-side'])
  // The registry entry above holds a password, which must not turn up anywhere in the scan.
  assert.doesNotMatch(JSON.stringify(scan), /SECRET/)
})

test('an empty registry is told as such', async t => {
  registryWith(t, {})
  const { warningCodes } = await outlookParser.parseProfile('')
  assert.deepEqual(warningCodes, ['outlook-no-registry-accounts', 'outlook-rules-server-side'])
})

test('on macOS the identifiers, signatures and categories are read', async t => {
  // Three channels, one at every second byte: 0a, ff and 00, read back below as '0aff00'.
  const colour = Buffer.from([0x0a, 0, 0xff, 0, 0, 0])
  // The padding sets the offsets. 102 zero bytes put the name 'Büro' at byte 102, 96 put the
  // markup where the search for a first tag begins, and 112 plus the six colour bytes put the
  // category name at 118. The cut category has 130 bytes, enough for the length check, but its
  // name has no end mark.
  const folder = folderWith(t, {
    'ProfilePreferences.plist': plist({
      SortedAccounts: [
        'ann_lee@a.test_IMAP_Direct',
        'p@a.test_POP3_Direct',
        'jo@live.com_POP_Direct',
        'x@a.test_IMAP',
        7,
      ],
    }),
    'Data/Outlook.sqlite': sqliteFile({
      'AccountsExchange (Account_Name, Account_EmailAddress)': [
        ['Same', 'JO@live.com'],
        ['None', null],
        ['Work', 'w@corp.test'],
      ],
    }),
    'Data/Signatures/1/A.olk15Signature': Buffer.concat([
      Buffer.alloc(102),
      wide('Büro\0\0<html><BODY id="a"> <p>Grüße</p></body></html>'),
    ]),
    'Data/Signatures/2/B.olk15Signature': Buffer.concat([Buffer.alloc(96), wide('<p>Without a name</p>')]),
    'Data/Signatures/Plain.htm': '<?xml version="1.0"?><!doctype html><p>Ann</p>',
    'Data/Categories/1/C.olk15Category': Buffer.concat([Buffer.alloc(112), colour, wide('Kunden\x01')]),
    'Data/Categories/1/Cut.olk15Category': Buffer.concat([Buffer.alloc(112), colour, wide('Kunden')]),
  })
  runOn(t, 'darwin')
  const scan = await scanUntouched(outlookParser, folder)
  // The underscore in the first address survives. The POP account is dropped unless its domain is
  // Microsoft's, the identifier with two parts is rejected, and the database's upper-case
  // duplicate does not add a second account.
  assert.deepEqual(scan.accounts.map(accountLine), [
    'outlook-imap-ann_lee@a.test | ann_lee@a.test | ann_lee@a.test at :993 ssl | ann_lee@a.test at :587 starttls | password',
    `outlook-exchange-jo@live.com | ${atMicrosoft('jo@live.com')}`,
    `outlook-exchange-w@corp.test | ${atMicrosoft('w@corp.test')}`,
  ])
  assert.deepEqual(
    scan.signatures.map(({ id, name, contentHtml }) => [id, name, contentHtml]),
    [
      ['outlook-sig-A', 'Büro', '<p>Grüße</p>'],
      ['outlook-sig-B', 'Outlook Signature', '<p>Without a name</p>'],
      ['outlook-sig-html-Plain.htm', 'Plain', '<p>Ann</p>'],
    ],
  )
  assert.deepEqual(scan.tags, [
    { sourceClient: 'outlook', id: 'outlook-cat-C', name: 'Kunden', color: '0aff00' },
  ])
})

// The long HTML file repeats tags that never close, which would be slow for a pattern that rescans
// the rest each time.
test('hostile files neither hang the scan nor lead it out of the profile', async t => {
  const folder = folderWith(t, {
    'private.html': 'SECRET',
    'profile/ProfilePreferences.plist': 'bplist00',
    'profile/Data/Outlook.sqlite': 'no database',
    'profile/Data/Signatures/slow.html': '<?xml<!DOCTYPE<body'.repeat(200_000),
  })
  symlinkSync(join(folder, 'private.html'), join(folder, 'profile/Data/Signatures/link.html'))
  // A link to its own folder, which would make a search that followed it go round in circles.
  symlinkSync('.', join(folder, 'profile/Data/Signatures/ring'))
  runOn(t, 'darwin')
  const scan = await scanUntouched(outlookParser, folder, 'profile')
  assert.deepEqual(
    scan.signatures.map(({ name }) => name),
    ['slow'],
  )
  // The two unreadable files are the preferences and the link that leads out of the profile. The
  // broken database adds no warning of its own.
  assert.deepEqual(scan.warningCodes, [
    'outlook-file-unreadable',
    'outlook-file-unreadable',
    'outlook-cloud-only-accounts',
    'outlook-rules-server-side',
  ])
})
