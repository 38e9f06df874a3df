/*
 * Checks what gearyParser reads from small folders that the tests write themselves, once with
 * servers from geary.ini and once with servers from GNOME's account list. Accounts are compared as
 * one line of text from accountLine: id, address, incoming server, outgoing server and kind of
 * sign-in. The second test points HOME at its own folder, because the parser looks for the
 * desktop's accounts below the home directory.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { accountLine, folderWith, scanUntouched } from '#test/otherPrograms.ts'
import { gearyParser } from './GearyParser.ts'

test("reads Geary's own accounts in order, with their senders and signatures", async t => {
  // As text, account_10 sorts before account_2, so the expected order holds only with a sort by
  // number. Folder 3 is marked as removed and folder 4 has a login without "@", so neither gives
  // an account.
  const folder = folderWith(t, {
    'geary/account_10/geary.ini':
      '[Account]\nservice_provider=GMAIL\nsignature=<b>Bob</b>\\s\nuse_signature=true\n[Incoming]\nlogin=bob@gmail.com\nhost=elsewhere.example',
    'geary/account_2/geary.ini': [
      '[Account]\nlabel=Work\nsender_mailboxes==?UTF-8?Q?Ad=C3=A1?= <ada@example.org>;ADA@example.org;Al <al@example.org>;\nsignature=Ada\\n<ada@example.org>',
      '[Incoming]\nlogin=ada\nhost=imap.example.org\ntransport_security=start-tls',
      '[Outgoing]\nhost=smtp.example.org\ntransport_security=transport\ncredentials=custom\nlogin=out',
    ].join('\n'),
    'geary/account_3/geary.ini': '[Metadata]\nstatus=removed\n[Account]\nsender_mailboxes=gone@example.org;',
    'geary/account_4/geary.ini': '[Account]\n[Incoming]\nlogin=nobody',
  })
  const scan = await scanUntouched(gearyParser, folder, 'geary')
  // Without a port key the security decides: start-tls gives 143 and transport gives 465. For
  // Gmail the provider's servers replace the host named in the file.
  assert.deepEqual(scan.accounts.map(accountLine), [
    'geary-account_2 | ada@example.org | ada at imap.example.org:143 starttls | out at smtp.example.org:465 ssl | password',
    'geary-account_10 | bob@gmail.com | bob@gmail.com at imap.gmail.com:993 ssl | bob@gmail.com at smtp.gmail.com:465 ssl | password',
  ])
  assert.deepEqual(
    scan.accounts.map(({ displayName, aliases }) => [displayName, aliases]),
    [
      ['Adá', [{ email: 'al@example.org', displayName: 'Al' }]],
      ['bob@gmail.com', undefined],
    ],
  )
  // An address in angle brackets is no tag, so Ada's text is escaped, while Bob's counts as HTML.
  assert.deepEqual(
    scan.signatures.map(({ contentHtml, associatedAccounts }) => [contentHtml, associatedAccounts]),
    [
      [
        '<p>Ada<br>&lt;ada@example.org&gt;</p>',
        [
          { email: 'ada@example.org', useForNew: false },
          { email: 'al@example.org', useForNew: false },
        ],
      ],
      ['<b>Bob</b>', [{ email: 'bob@gmail.com', useForNew: true }]],
    ],
  )
})

test("a sandboxed Geary's accounts of the desktop get their servers from the user's settings", async t => {
  const home = folderWith(t, {
    '.config/goa-1.0/accounts.conf': [
      '[Account a]\nProvider=imap_smtp\nIdentity=ada@example.org\nName=Ada\nImapHost=[::1]\nImapUseSsl=true\nImapUseTls=true\nSmtpHost=smtp.example.org:2525\nSmtpUseTls=true',
      '[Account b]\nProvider=WINDOWS_LIVE\nPresentationIdentity=bob@live.com',
      '[Account c]\nProvider=exchange\nIdentity=cy@example.org',
    ].join('\n'),
    'sandbox/geary/goa_a/geary.ini': '[Account]',
    'sandbox/geary/goa_other/geary.ini': '[Metadata]\ngoa_id=b\n[Account]',
    'sandbox/geary/goa_c/geary.ini': '[Account]\nsender_mailboxes=cy@example.org;',
  })
  process.env.HOME = home
  const { accounts } = await scanUntouched(gearyParser, home, 'sandbox/geary')
  // With both ImapUseSsl and ImapUseTls on, SSL wins. goa_other finds account b through its
  // goa_id, not through its folder name.
  assert.deepEqual(accounts.map(accountLine), [
    'geary-goa_a | ada@example.org | ada@example.org at ::1:993 ssl |  at smtp.example.org:2525 starttls | password',
    'geary-goa_c | cy@example.org | cy@example.org at :993 ssl | cy@example.org at :587 starttls | password',
    'geary-goa_other | bob@live.com | bob@live.com at outlook.office365.com:993 ssl | bob@live.com at smtp.office365.com:587 starttls | oauth microsoft',
  ])
  // An exchange account is not taken from the desktop's list, so goa_c has no host names and is
  // marked as needing them.
  assert.deepEqual(
    accounts.map(({ requiresServerConfig }) => requiresServerConfig),
    [undefined, true, undefined],
  )
})
