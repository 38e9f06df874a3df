/*
 * Runs evolutionParser over small profile folders and compares accounts, signatures, rules, tags
 * and warnings with expected values. The SOURCES fixture supplies the accounts, and the string
 * helpers below build filter XML that scanFilters places beside it. The filter tests therefore
 * cover the whole path from key files and XML to the scan result, including the lookup of accounts
 * by uid. One test also passes the rules through mapRule to see which conditions survive the
 * mapping.
 */
import assert from 'node:assert/strict'
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { accountLine, actionLines, conditionLines, folderWith, scanUntouched } from '#test/otherPrograms.ts'
import { mapRule } from '../../../mapping/RuleMapper.ts'
import { evolutionParser } from './EvolutionParser.ts'

const signatureSource = (name: string, type: string) =>
  `[Data Source]\nDisplayName=${name}\n[Mail Signature]\nMimeType=${type}`
/**
 * Source a names identity i, which names transport t and signature s1. B and c have no identity,
 * so their address must come from the User key. The local source has a backend that does not count
 * as an account and must not appear in the results. The upper-case IMAPX checks that backend names
 * are compared without regard to case.
 */
const SOURCES = {
  'sources/a.source':
    '[Mail Account]\nBackendName=imapx\nIdentityUid=i\n[Authentication]\nHost=imap.example.org\nUser=ada@corp\n[Security]\nMethod=starttls-on-standard-port',
  'sources/i.source':
    '[Mail Identity]\nName=Ada\nAddress=ada@example.org\nAliases=ADA@example.org, "L, A" <al@example.org>\nSignatureUid=s1\n[Mail Submission]\nTransportUid=t',
  'sources/t.source':
    '[Mail Transport]\nBackendName=smtp\n[Authentication]\nHost=smtp.example.org\nMethod=none\n[Security]\nMethod=ssl-on-alternate-port',
  'sources/B.source':
    '[Mail Account]\nBackendName=IMAPX\n[Authentication]\nHost=imap.mail.yahoo.com\nUser=bob@yahoo.com\nMethod=Yahoo',
  'sources/c.source':
    '[Mail Account]\nBackendName=imapx\n[Authentication]\nHost=outlook.office365.com\nUser=cy@example.com\nMethod=XOAUTH2',
  'sources/local.source': '[Mail Account]\nBackendName=maildir\nIdentityUid=i',
}

const option = (name: string, value: string) => `<value name="${name}" type="option" value="${value}"/>`
/**
 * The text goes into the XML unescaped, so callers write entities themselves, as in "a &amp; b".
 */
const string = (name: string, text: string) =>
  `<value name="${name}" type="string"><string>${text}</string></value>`
const part = (name: string, ...values: string[]) => `<part name="${name}">${values.join('')}</part>`
/**
 * Type 1 takes the value as seconds since the epoch, type 2 as seconds back from now.
 */
const date = (comparison: string, type: number, value: number) =>
  part(
    'recv-date',
    option('date-spec-type', comparison),
    `<value name="versus"><datespec type="${type}" value="${value}"/></value>`,
  )
const move = (uri: string) =>
  part('move-to-folder', `<value name="folder" type="folder"><folder uri="${uri}"/></value>`)
/**
 * Empty actions give an empty actionset, which the reader treats as a rule to leave out.
 */
const rule = (attributes: string, conditions: string, actions: string) =>
  `<rule ${attributes}><partset>${conditions}</partset><actionset>${actions}</actionset></rule>`
const filters = (...rules: string[]) =>
  `<?xml version="1.0"?><filteroptions><ruleset>${rules.join('')}</ruleset></filteroptions>`
/**
 * The accounts of SOURCES are present in these scans too, so rules can refer to uid a.
 */
const scanFilters = (t: TestContext, xml: string) =>
  scanUntouched(evolutionParser, folderWith(t, { ...SOURCES, 'mail/filters.xml': xml }))

test('joins an account with its identity, transport and signature', async t => {
  // Just s1 can yield a signature. s2 is one byte over 8 MiB, s3 has a MIME type that is not text,
  // and the content of s4 is added below as a link.
  const files = {
    ...SOURCES,
    'sources/s1.source': signatureSource('Work', 'text/markdown'),
    'signatures/s1': '*Ada*\n<3',
    'sources/s2.source': signatureSource('Huge', 'text/html'),
    'signatures/s2': 'x'.repeat(8 * 1024 * 1024 + 1),
    'sources/s3.source': signatureSource('Script', 'application/x-shellscript'),
    'signatures/s3': 'fortune',
    'sources/s4.source': signatureSource('Link', 'text/plain'),
  }
  const folder = folderWith(t, files)
  // The link points at this test module, a file that surely exists but lies outside the profile
  // folder.
  symlinkSync(import.meta.filename, join(folder, 'signatures/s4'))
  const scan = await scanUntouched(evolutionParser, folder)
  // B comes first because the default sort puts upper-case letters before lower-case ones. No
  // source sets a port, so they follow from protocol and security: 143 for IMAP with STARTTLS, 993
  // for IMAP with SSL, 465 for SMTP with SSL.
  assert.deepEqual(scan.accounts.map(accountLine), [
    'evolution-B | bob@yahoo.com | bob@yahoo.com at imap.mail.yahoo.com:993 ssl |  at :587 starttls | app password',
    'evolution-a | ada@example.org | ada@corp at imap.example.org:143 starttls |  at smtp.example.org:465 ssl | password',
    'evolution-c | cy@example.com | cy@example.com at outlook.office365.com:993 ssl |  at :587 starttls | oauth microsoft',
  ])
  // B and c have no transport and so need server details from the user. Account a has one, and its
  // method "none" is passed on.
  assert.deepEqual(
    scan.accounts.map(({ requiresServerConfig, outgoingServer }) => [
      requiresServerConfig,
      outgoingServer.authMethod,
    ]),
    [
      [true, undefined],
      [undefined, 'none'],
      [true, undefined],
    ],
  )
  // The first alias equals the account's own address except for case and is dropped. The comma
  // inside the quoted name must not split the second one.
  assert.deepEqual(scan.accounts[1]!.aliases, [{ email: 'al@example.org', displayName: 'L, A' }])
  // Markdown is treated as plain text: the asterisks stay, the line break becomes a tag and "<" is
  // escaped. The account is attached because its identity names s1.
  assert.deepEqual(
    scan.signatures.map(({ contentHtml, associatedAccounts }) => [contentHtml, associatedAccounts]),
    [['<p>*Ada*<br>&lt;3</p>', [{ email: 'ada@example.org', useForNew: true }]]],
  )
  // The script signature s3 is skipped without a warning, unlike the two whose content could not
  // be read.
  assert.deepEqual(scan.warnings, [
    'Failed to read signatures/s2: file too large',
    'Failed to read signatures/s4: link out of the profile',
  ])
})

test('a condition is carried over with its meaning or not at all', async t => {
  // Each case holds the XML part, the expected condition line and whether the condition survives
  // mapRule. Seven days in seconds gives whole days and is carried, while 129600 seconds is 1.5
  // days and is not. The fixed date is noon local time on 3 February, as months count from zero,
  // so the expected day does not depend on the time zone. The part named "constructor" checks that
  // inherited object properties are not mistaken for table entries.
  const cases: [string, string, carried: boolean][] = [
    [
      part('sender', option('sender-type', 'not contains'), string('sender', ' a &amp; b ')),
      'from|not_contains|a & b',
      true,
    ],
    [
      part('header', string('header-field', 'Reply-TO'), option('header-type', 'is'), string('word', 'x')),
      'reply_to|equals|x',
      true,
    ],
    [
      part('label', option('label-type', 'is-not'), option('versus', 'important')),
      'tag|not_equals|$Labelimportant',
      true,
    ],
    [part('attachments', option('match-type', 'not exist')), 'has_attachments|equals|false', true],
    [
      part('source', option('srcmatch-type', 'is'), string('source', 'a')),
      'account|equals|ada@example.org',
      true,
    ],
    [
      part('size', option('size-type', 'greater-than'), '<value name="versus" integer="20"/>'),
      'size|greater_than|20',
      true,
    ],
    [date('after', 2, 7 * 86_400), 'age in days|less_than|7', true],
    [date('before', 1, new Date(2024, 1, 3, 12).getTime() / 1000), 'date|before|2024-02-03', true],
    [date('before', 2, 129_600), 'Date|before|129600', false],
    [date('is', 1, 1_700_000_000), 'Date|is|1700000000', false],
    [part('size', option('size-type', 'greater-than')), 'size|greater_than|', false],
    [
      part('status', option('match-type', 'is not'), option('flag', 'Seen')),
      'Message is not Read|is|true',
      false,
    ],
    [part('constructor'), 'constructor|is|', false],
  ]
  // Every rule gets a delete action because rules without actions are dropped, which would shift
  // the results against the cases.
  const { rules } = await scanFilters(t, filters(...cases.map(([xml]) => rule('', xml, part('delete')))))
  assert.deepEqual(
    rules.map(found => [conditionLines(found)[1], mapRule(found).rule.conditions.length > 0]),
    cases.map(([, ...expected]) => expected),
  )
})

test('filters keep their place, account and folders, and their labels become tags', async t => {
  // "work" and "$Labelwork" are the same label in two spellings and must end up as one tag.
  const labels =
    part('label', option('label', 'work')) +
    part('unset-label', option('label', '$Labelwork')) +
    part('label', option('label', 'own'))
  // The first rule has no actions and is left out, yet it still counts for the numbering of the
  // others.
  const { rules, tags } = await scanFilters(
    t,
    filters(
      rule('', part('all'), ''),
      rule('account-uid="a"', part('all'), move('folder://a/INBOX/Big%20bills') + part('stop')),
      rule(
        'account-uid="gone" source="outgoing" enabled="false"',
        part('all'),
        move('folder://local/Old/2020') + labels + part('set-status', option('flag', 'Answered')),
      ),
    ),
  )
  assert.deepEqual(
    rules.map(found => [found.id, found.enabled, found.account, found.stopProcessing, found.runsOnNewMail]),
    [
      ['evolution-rule-2', true, undefined, true, undefined],
      ['evolution-rule-3', false, {}, undefined, false],
    ],
  )
  // The folder of account a becomes a full IMAP address with its user name and path encoded. The
  // local source is not among the accounts, so its folder stays a plain path.
  assert.deepEqual(
    rules.map(found => [...conditionLines(found), ...actionLines(found)]),
    [
      ['all', 'account|equals|ada@example.org', 'move imap://ada%40corp@imap.example.org/INBOX/Big%20bills'],
      [
        'all',
        'move Old/2020',
        'add_tag $Labelwork',
        'remove_tag $Labelwork',
        'add_tag $Labelown',
        'Set status Replied',
      ],
    ],
  )
  assert.deepEqual(
    tags.map(({ name, color, rawData }) => [name, color, rawData]),
    [
      ['Work', 'f57900', { tagKey: '$Labelwork' }],
      ['own', '808080', { tagKey: '$Labelown', colorUnknown: true }],
    ],
  )
})

test('a cut filter file gives a warning and no rule', async t => {
  // Cutting 20 characters removes the closing filteroptions tag and the end of the ruleset tag, so
  // the XML is no longer complete.
  const scan = await scanFilters(t, filters(rule('', part('all'), part('delete'))).slice(0, -20))
  // The failure stays within the rules step: the three accounts are still returned.
  assert.deepEqual(
    [scan.accounts.length, scan.rules, scan.warnings],
    [3, [], ['Failed to parse rules: filters.xml is damaged']],
  )
})
