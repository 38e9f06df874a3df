/*
 * Tests the stored signatures, templates and snippets, the placeholder syntax, the search for an
 * answered mail, and the recipient insights. All tests work on one database that is closed at the
 * end, so rows of earlier tests are still there for later ones. The insights test also runs a DNS
 * server of its own and counts the queries that reach it.
 */
import assert from 'node:assert/strict'
import dns from 'node:dns/promises'
import { after, test } from 'node:test'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { findOriginalAccountId, referenceIsAmbiguous } from '#main/identity/MailIdentityDAO.ts'
import * as aliases from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { findAccount, createOrUpdate as saveAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { getOwnAddressesForAccount } from '#main/localCopy/accounts/OwnAddresses.ts'
import { openTestDatabase } from '#test/database.ts'
import { startDnsServer } from '#test/servers/dns.ts'
import { ensureDomainIntelTable } from './insights/domainDns.ts'
import { recipientInsights } from './insights/RecipientIntelligenceService.ts'
import * as signatures from './SignatureDAO.ts'
import * as snippets from './SnippetDAO.ts'
import { parseTemplateVariables } from './shared/templateVariableSyntax.ts'
import * as templates from './TemplateDAO.ts'

const database = openTestDatabase()
after(() => database.close())

/**
 * The mailbox id is built from the account id, and addMail builds the same one, so an account must
 * be added here before its mails.
 */
function addAccount(name: string): number {
  const { id } = saveAccount({ name, email_address: `${name}@example.test` })
  db.prepare("INSERT INTO mailboxes (id, path, name, mail_account_id) VALUES (?, 'INBOX', 'INBOX', ?)").run(
    `${id}-INBOX`,
    id,
  )
  return id
}

/**
 * The keys of the row become the column names, so a test can fill or override a column through the
 * last parameter.
 */
function addMail(accountId: number, message_id: string, more: Record<string, unknown> = {}): void {
  const row = {
    mail_account_id: accountId,
    mailbox_id: `${accountId}-INBOX`,
    message_id,
    date: Date.now(),
    ...more,
  }
  db.prepare(
    `INSERT INTO mails (${Object.keys(row)}) VALUES (${Object.keys(row).map(column => `@${column}`)})`,
  ).run(row)
}

test('a deleted signature is the default of no account and no alias', () => {
  const id = addAccount('ann')
  const signature = signatures.upsert({ name: 'Work' })
  const alias = aliases.createOrUpdate({
    mail_account_id: id,
    email_address: ' Shop@Example.test',
    default_signature_id: signature.id,
  })
  signatures.setDefaultSignatureForMailAccount(id, signature.id!)
  assert.equal(signatures.remove(signature.id!), true)
  // Comparing the whole alias shows that only its default signature was cleared and the alias
  // itself stayed.
  assert.deepEqual(aliases.listByAccount(id), [{ ...alias, default_signature_id: null }])
  assert.ok(!findAccount(id)!.default_signature_id)
  assert.deepEqual([...getOwnAddressesForAccount(id)], ['ann@example.test', 'shop@example.test'])
  // As a server names it.
  aliases.createOrUpdate({ mail_account_id: id, email_address: 'jo@müller.example' })
  assert.ok(getOwnAddressesForAccount(id).has('jo@xn--mller-kva.example'))
})

test('templates list favourites first, then in the order of the user', () => {
  const [first, , third] = ['Zebra', 'Apple', 'Mango'].map(name => templates.upsert({ name }))
  templates.toggleFavorite(third!.id!)
  // The favourite flag passed here must have no effect: as a favourite, Zebra would come before
  // Mango. The save must also leave Zebra in its place before Apple.
  templates.upsert({ ...first!, content_html: '<p>New</p>', is_favorite: true })
  assert.deepEqual(
    templates.findAll().map(({ name }) => name),
    ['Mango', 'Zebra', 'Apple'],
  )
  // An id without a row is an error and does not create a template.
  assert.throws(() => templates.upsert({ id: 999, name: 'Nobody' }))
})

test('one keyword reaches one snippet', () => {
  // The slash, outer spaces and case do not count, so "/thx ", "THX" and " /tHX" are one keyword.
  // A bare slash leaves no keyword, and searching for it finds nothing, not even the snippet saved
  // with it.
  const thanks = snippets.upsert({ name: 'Thanks', trigger_keyword: '/thx ' })
  snippets.upsert({ name: 'Without', trigger_keyword: '/ ' })
  assert.throws(() => snippets.upsert({ name: 'Other', trigger_keyword: 'THX' }), /SNIPPET_KEYWORD_TAKEN/)
  // A snippet does not clash with its own keyword when it is saved again.
  snippets.upsert({ ...thanks, trigger_keyword: 'Thx' })
  assert.deepEqual([snippets.findByTrigger(' /tHX')?.id, snippets.findByTrigger('/')], [thanks.id, null])
})

test('a placeholder survives inline formatting, and nothing else', () => {
  // A repeated key is listed once, and the ">" inside a quoted attribute does not end the tag. A
  // line break, as a tag or a character, an empty pair of braces and a key of 201 characters give
  // no placeholder.
  const cases: [string, string[]][] = [
    ['{{ a }} {{&nbsp;a}} {{{b}}}', ['a', 'b']],
    ['{{recipient.<b style="x>y">firstName</B>}}', ['recipient.firstName']],
    ['{{a<br>b}} {{a\nb}} {{}} {{&#160;}}', []],
    [`{{${'x'.repeat(201)}}}`, []],
  ]
  for (const [html, keys] of cases) assert.deepEqual(parseTemplateVariables(html), keys, html)
})

test('the answered mail is looked for in another account only when that leaves no doubt', () => {
  const [own, second, third] = ['a', 'b', 'c'].map(addAccount) as [number, number, number]
  // The first account gets none of these mails. One id is in the second account only, one is in
  // two accounts, and one is twice in the same account, where the second copy carries a suffix.
  for (const id of ['only@x', 'twice@x', 'madeup', 'madeup__dup_uid7']) addMail(second, id)
  addMail(third, 'twice@x')
  const references = ['<only@x>', 'twice@x', 'madeup']
  assert.deepEqual(
    references.map(reference => findOriginalAccountId(own, reference)),
    [second, null, null],
  )
  // Only copies within the given account count here, so the id that is shared with the third
  // account is not ambiguous in the second.
  assert.deepEqual(
    [referenceIsAmbiguous(second, 'madeup'), referenceIsAmbiguous(second, 'twice@x')],
    [true, false],
  )
})

test('insights tell of domains that take no mail, publish SPF or often fail their checks', async t => {
  // The SPF text is split in two strings to show that they are joined before the prefix is
  // compared.
  const server = await startDnsServer([
    { type: 'MX', name: 'good.test', data: { preference: 1, exchange: 'mx.good.test' } },
    { type: 'TXT', name: 'good.test', data: ['v=spf', '1 -all'] },
  ])
  t.after(() => server.stop())
  dns.setServers([server.address])
  ensureDomainIntelTable()
  const id = addAccount('d')
  // Three mails are the least that can lead to a warning, and one failed check in each gives 3 of
  // 9, just above the limit of 0.3.
  for (const number of [1, 2, 3])
    addMail(id, `${number}@x`, { sender_email: 'x@bad.test', auth_checked: 1, auth_spf_result: 'softfail' })
  // As before the sign-in to the network of a hotel, whose name server answers all the same.
  const offline = t.mock.getter(networkMonitor, 'isOnline', () => false)
  // The offline call ends before any lookup, so it caches no DNS result that could hide the note
  // on good.test below.
  assert.deepEqual(await recipientInsights(['a@good.test', 'd@other.test']), [])
  offline.mock.restore()
  const insights = await recipientInsights(['A@good.test', 'b@good.test', 'c@bad.test', 'nodomain'])
  // Sorted because DNS answers may arrive in any order. The note for good.test carries the first
  // of its two addresses in lower case, and the entry without a domain gives none.
  assert.deepEqual(insights.map(({ id, email }) => `${id} ${email}`).sort(), [
    'domain_auth:bad.test c@bad.test',
    'has_spf:good.test a@good.test',
    'no_mx:bad.test c@bad.test',
  ])
  const asked = server.queries.length
  await recipientInsights(Array.from({ length: 1_000 }, (_, n) => `a@d${n}.test`))
  // Two lookups for each of 50 domains make about 100 queries, and the bound leaves room for
  // repeats. Without the cap, 1,000 domains would need some 2,000.
  assert.ok(server.queries.length - asked < 500)
})
