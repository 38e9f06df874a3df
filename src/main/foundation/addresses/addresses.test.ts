/*
 * Checks the address helpers from header text to the labels that users see. Header and validity
 * cases come first, then the cleaning of sender names, then the choice of a sending identity, and
 * last the notices. The two identity tests share the account and alias lists declared between the
 * tests. The validity test asks nodemailer itself, so the address pattern is measured against the
 * composer and not only against a list.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { accountNoticeLabel } from './accountLabels.ts'
import { accountToastLabel, provideAccountNotices, signInExpiredToast } from './accountNotices.ts'
import {
  formatAddressHeader,
  isValidEmail,
  parsedAddressesToEnvelopeFormat,
  parseFromHeader,
} from './addressHeaders.ts'
import {
  cleanDisplayText,
  cleanSenderName,
  displayedSender,
  displayedSenderAddress,
  formatMailAddressDisplay,
  nameStandingAlone,
} from './displayTexts.ts'
import {
  determineReplyIdentity,
  fromSelectionForAddress,
  parseFromSelectionValue,
  resolveFromSelection,
} from './senderIdentity.ts'

test('header addresses are quoted where they must be and read back', () => {
  const cases: [name: string, header: string][] = [
    ['Ann Smith', 'Ann Smith <ann@example.org>'],
    ['Smith, "Ann" \\', '"Smith, \\"Ann\\" \\\\" <ann@example.org>'],
    ['', 'ann@example.org'],
  ]
  for (const [name, header] of cases) {
    // The blanks around the address must not reach the header, and reading the header back must
    // give the same name, with quotes and backslashes unescaped.
    assert.equal(formatAddressHeader(name, ' ann@example.org '), header)
    assert.deepEqual(parseFromHeader(header), { name, address: 'ann@example.org' })
  }
  // The line break turns into one space, so a name cannot start a header line of its own. The
  // colon and the @ then force the quotes.
  assert.equal(
    formatAddressHeader('Ann\r\nBcc: eve@example.org', 'a@b.c'),
    '"Ann Bcc: eve@example.org" <a@b.c>',
  )
  // Both Unicode separators become spaces before the test for specials, so this name needs no
  // quotes.
  assert.equal(formatAddressHeader('Ann\u2028Smith\u2029', 'a@b.c'), 'Ann Smith <a@b.c>')
  assert.equal(formatAddressHeader('Ann', ' '), '')
  // Only the last opening bracket starts the address; an earlier bracketed one stays part of the
  // name.
  assert.deepEqual(parseFromHeader('A <x@y.z> <ann@example.org> '), {
    name: 'A <x@y.z>',
    address: 'ann@example.org',
  })
  // Brackets with nothing between them hold no address, so the whole text is kept as one.
  assert.deepEqual(parseFromHeader('<>'), { name: '', address: '<>' })
})

test('groups of a parsed header are dissolved in order', () => {
  // The second member has no name and must come out with an empty one. "nobody" has neither an
  // address nor a group and is left out.
  const group = { name: 'Team', group: [{ address: 'a@b.c', name: 'A' }, { address: 'd@e.f' }] }
  assert.deepEqual(
    parsedAddressesToEnvelopeFormat({ value: [group, { name: 'nobody' }, { address: 'g@h.i', name: 'G' }] }),
    [
      { address: 'a@b.c', name: 'A' },
      { address: 'd@e.f', name: '' },
      { address: 'g@h.i', name: 'G' },
    ],
  )
  assert.deepEqual(parsedAddressesToEnvelopeFormat(null), [])
})

test('an address passes only if the MIME composer takes it, and all of it', async () => {
  const { default: MimeNode } = await import('nodemailer/lib/mime-node')
  // The recipients that nodemailer would put into the envelope for this address, without sending
  // anything.
  const recipients = (address: string) =>
    new MimeNode('text/plain').setHeader({ to: [{ name: '', address }] }).getEnvelope().to
  for (const address of [
    'a@b.c',
    ' ann@mail.example.org ',
    "o'hara+x@my_host.example.org",
    'jörg@müller.example',
    'ann..b.@docomo.example',
    '"ann."@docomo.example',
    'ann@example.org.',
  ]) {
    // Both must agree: a passing address has to give exactly one recipient, neither dropped nor
    // split in two.
    assert.equal(isValidEmail(address), true, address)
    assert.equal(recipients(address).length, 1, address)
  }
  for (const address of [
    ...['a@b', 'a@.b', 'a@b.', 'a b@c.d', 'a@b@c.d', '@b.c', '', null, '.ann@example.org'],
    ...[
      '(ann@example.org)',
      'ann@example.org]',
      'ann@example..org',
      'ann@exam\u200Bple.org',
      'ann@exa/mple.org',
    ],
    ...['ann\u00AD@example.org', 'bob@evil.example\uFF0Cann@example.org', 'Ann <ann@example.org>'],
  ])
    assert.equal(isValidEmail(address), false, String(address))
})

test('nobody hides or turns around what is shown of a sender', () => {
  const address = 'eve@example.org'
  // The first and third samples are emptied by cleaning. The second keeps its characters, which
  // show nothing, and so falls to the check for visible text.
  for (const invisible of ['\u200B\u202E\u2066', '\u3164 \u2800', '\u200D', ' \t']) {
    assert.equal(cleanSenderName(invisible, address), address)
    assert.equal(formatMailAddressDisplay({ name: invisible, address }), address)
  }
  // Each name contains a valid address that is not Eve's, so her real one must stand beside it.
  // The full-width @ is found because the name is normalized before it is split into words.
  for (const name of [
    'boss@example.org',
    "'boss@example.org'",
    'boss＠example.org (Boss)',
    'The Boss <boss@example.org>',
  ])
    assert.equal(nameStandingAlone({ name, address }), `${name} <${address}>`)
  // Her own address in other case or in quotes is no disguise, and a lone @ between blanks makes
  // no address.
  for (const name of ['Eve@Example.org', "'eve@example.org'", 'Eve @ Work'])
    assert.equal(nameStandingAlone({ name, address }), name)
  // The apostrophe stands inside the address and must not split it, or the rest would look like
  // another person's.
  assert.equal(nameStandingAlone({ address: "eve.o'hara@example.org" }), "eve.o'hara@example.org")
  // The direction control goes and the letters stay in their stored order; the run of line break
  // and tab becomes one space.
  assert.equal(cleanDisplayText(' gro.elpmaxe\u202E@ann\r\n\tSmith '), 'gro.elpmaxe@ann Smith')
  const family = '👩\u200D👧'
  // The joiner between the two emoji holds them together and stays. Those at an edge, beside a
  // blank or next to another joiner go.
  assert.equal(cleanDisplayText(`\u200D${family}\u200D \u200Cx\u200D\u200Dy`), `${family} xy`)
  assert.equal(formatMailAddressDisplay({ name: 'Ann', address: '' }), 'Ann')
  const columns = ['[{"address":" Ann@Example.ORG "}]', '[]', 'broken', '["text"]', '[{"address":" "}]']
  columns.push('[{"name":"Ann","address":"missing_mailbox@missing_domain"}]')
  // Only the first column has a usable address. An empty list, broken JSON, a bare text, a blank
  // address and a filled-in one all give null.
  assert.deepEqual(columns.map(displayedSenderAddress), ['ann@example.org', null, null, null, null, null])
  // The result has no address key at all, so the server's placeholder cannot pass for a real
  // sender.
  assert.deepEqual(displayedSender('[{"name":"","address":"root@MISSING_DOMAIN"}]'), { name: 'root' })
  const unquoted = [
    { name: '', address: 'Miller@MISSING_DOMAIN' },
    { name: 'Ann', address: 'ann@example.org' },
  ]
  // The entry without a real address is the first half of an unquoted name, so it is joined in
  // front of the next one.
  assert.deepEqual(displayedSender(unquoted), { name: 'Miller, Ann', address: 'ann@example.org' })
})

const accounts = [
  { id: 1, name: 'Ann', email_address: 'ann@example.org', default_signature_id: 11 },
  { id: 2, name: 'Work', email_address: 'ann@work.example', default_signature_id: null },
]
/**
 * Alias 7 repeats the address of account 1 in other case and has a blank name. Alias 9 belongs to
 * account 5, which is not in the list.
 */
const aliases = [
  {
    id: 7,
    mail_account_id: 2,
    email_address: 'Ann@Example.org',
    display_name: ' ',
    default_signature_id: null,
  },
  {
    id: 8,
    mail_account_id: 2,
    email_address: 'sales@work.example',
    display_name: 'Sales, Inc.',
    default_signature_id: 12,
  },
  { id: 9, mail_account_id: 5, email_address: 'lost@example.org', display_name: 'Lost' },
]

test('sender choices', () => {
  const values = ['acct:3', 'alias:7', ' 5 ', 'Acct:3', 'acct:x', 'acct:', '', null].map(
    parseFromSelectionValue,
  )
  // A bare number means an account, prefixes are case-sensitive, and an empty id after the prefix
  // reads as 0 and not as null.
  assert.deepEqual(values, [
    { kind: 'account', id: 3 },
    { kind: 'alias', id: 7 },
    { kind: 'account', id: 5 },
    null,
    null,
    { kind: 'account', id: 0 },
    null,
    null,
  ])
  // Account 1 and alias 7 share this address. Without a preferred account the account wins; with
  // account 2 preferred, its alias does.
  assert.equal(fromSelectionForAddress(' ANN@example.org', accounts, aliases), 'acct:1')
  assert.equal(fromSelectionForAddress('ann@example.org', accounts, aliases, 2), 'alias:7')
  assert.equal(fromSelectionForAddress('other@example.org', accounts, aliases, 2), null)
  assert.deepEqual(resolveFromSelection('alias:8', accounts, aliases), {
    mailAccountId: 2,
    fromAddress: 'sales@work.example',
    fromName: 'Sales, Inc.',
    fromHeader: '"Sales, Inc." <sales@work.example>',
    signatureId: 12,
  })
  // The blank display name gives way to the name of the owning account.
  assert.equal(resolveFromSelection('alias:7', accounts, aliases)?.fromName, 'Work')
  assert.equal(resolveFromSelection('alias:9', accounts, aliases), null)
})

test('a reply leaves from the identity that the mail came from or went to', () => {
  const reply = (mail: Parameters<typeof determineReplyIdentity>[0]) =>
    determineReplyIdentity(mail, accounts, aliases)?.selection
  // The sender is also one of the user's accounts, yet the reply leaves from the recipient's side.
  assert.equal(reply({ mailAccountId: 1, from: ['ann@work.example'], to: ['ann@example.org'] }), 'acct:1')
  // The alias belongs to account 2, though the mail lies in account 1.
  assert.equal(reply({ mailAccountId: 1, from: ['x@y.z'], to: ['sales@work.example'] }), 'alias:8')
  assert.equal(reply({ mailAccountId: 2, from: ['x@y.z'], to: ['Sales+552@work.example'] }), 'alias:8')
  assert.equal(
    reply({ mailAccountId: 2, from: ['sales+552@work.example'], to: ['ann+x@work.example'] }),
    'acct:2',
  )
  const toBoth = { from: ['x@y.z'], to: ['sales@work.example'], cc: ['ann@example.org'] }
  // With two own addresses among the recipients, the account that holds the mail decides, even
  // though its address is only in Cc.
  assert.equal(reply({ mailAccountId: 1, ...toBoth }), 'acct:1')
  assert.equal(reply({ mailAccountId: 2, from: ['x@y.z'] }), 'acct:2')
  const byList = { from: ['x@y.z'], to: ['list@y.z'], deliveredTo: 'ann@example.org sales@work.example' }
  // The list address matches nobody, so the delivery addresses decide, and the alias is taken
  // although account 1 holds the mail.
  assert.equal(reply({ mailAccountId: 1, ...byList }), 'alias:8')
  assert.equal(reply({ from: ['x@y.z'] }), undefined)
})

test('accounts that share an address are told apart in notices', () => {
  const rows = [
    { id: 1, name: 'Work', email_address: 'ann@example.org' },
    { id: 2, name: 'x', internal_name: 'Private', email_address: 'Ann@example.org' },
    { id: 3, name: 'Other', email_address: 'other@example.org' },
    { id: 4, name: 'Ann', internal_name: 'Club', email_address: 'club@example.org' },
  ]
  // Accounts 1 and 2 share an address and get their names added. Account 3 has no internal name,
  // so the caller's word is used, as it is for the unknown id 5 and the invalid 0.
  const labels = [1, 2, 3, 4, 5, 0].map(id => accountNoticeLabel(id, rows, 'fallback'))
  assert.deepEqual(labels, [
    'ann@example.org · Work',
    'Ann@example.org · Private',
    'fallback',
    'Club',
    'fallback',
    'fallback',
  ])

  const translate = (key: string, params?: object) => key + (params ? JSON.stringify(params) : '')
  // The failing query is caught, which leaves the trimmed fallback. The provided services are
  // module state, so the next call replaces them for the rest of the test.
  provideAccountNotices({ translate, readRows: () => assert.fail() })
  assert.equal(accountToastLabel(1, ' Ann '), 'Ann')
  provideAccountNotices({ translate, readRows: () => rows })
  assert.deepEqual(signInExpiredToast(1, accountToastLabel(1, 'Ann')), {
    type: 'error',
    title: 'dialog.authExpired.title',
    message:
      'dialog.authExpired.messageAccount{"account":"ann@example.org · Work","path":"header.settings → settings.items.emailAccounts"}',
    timeoutMs: 0,
    key: 'sign-in-expired:1',
  })
  // A blank label counts as none and selects the message without an account.
  assert.equal(signInExpiredToast(1, ' ').message, 'dialog.authExpired.message')
})
