/*
 * Each round builds one mail whose addresses, subject and boundary are a single sign repeated,
 * then sends it through the prepare step, the batch writer and four readers of signatures, RSVP
 * addresses and typed text. All rounds share one writer and one test database. A round that costs
 * this thread more than a second is noted under its sign, and the test passes when nothing was
 * noted.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { resolveCalendarRsvpIdentity } from '#main/calendar/replies/CalendarRsvpIdentity.ts'
import { emailOfUserId } from '#main/connections/web/KeyserverLookup.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { createOrUpdate as saveAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { shutdownPool } from '#main/mime/parser/nativeParserPool.ts'
import { extractPgpMimeSignedParts } from '#main/openpgp/signatures/DetachedSignedParts.ts'
import { typedAddresses } from '#pages/compose/recipients/typedAddresses.ts'
import { openTestDatabase } from '#test/database.ts'
import { createMailBatchWriter } from './pipeline/MailBatchWriter.ts'
import { prepareMailWrite } from './pipeline/prepareMailWrite.ts'

/**
 * The spread makes one entry of each character; the last entry is repeated as a whole.
 */
const SIGNS = [...` !"#$%&'()*+,-./:;<=>?@[\\]^_\`{|}~a0`, ';boundary=a']

const database = openTestDatabase()
after(async () => {
  await shutdownPool()
  await database.close()
})

test('the main thread stays free when a stranger fills a value with one sign', async () => {
  const mailAccount = saveAccount({ name: 'A', email_address: 'me@example.test' })
  const context = {
    mailAccount,
    mailbox: { path: 'INBOX' },
    mailboxId: formatMailboxId('INBOX', mailAccount.id),
  }
  const own = [{ attendeeEmail: 'me@example.test', fromName: '' }]
  const writer = createMailBatchWriter(context)
  const slow: Record<string, number> = {}
  for (const [at, sign] of SIGNS.entries()) {
    // `repeat` drops the fraction: the entry of 11 characters is repeated 9090 times.
    const address = `a${sign.repeat(100_000 / sign.length)}`
    const names = ['From', 'To', 'Cc', 'List-Unsubscribe', 'Delivered-To']
    const fields = names.map(name => `${name}: <${address}>`)
    const type = `Content-Type: multipart/signed; boundary=${address.slice(0, 4000)}`
    const source = Buffer.from([...fields, type, '', 'text'].join('\r\n'))
    const people = [{ name: address, address }]
    const envelope = { messageId: `<${at}@x>`, subject: address, from: people, to: people, cc: people }
    const message = { seq: 1, uid: at + 1, id: `${at}`, flags: new Set<string>(), envelope, source }
    // Counts CPU time of this thread alone, so waiting for other threads costs nothing. The
    // figures are microseconds, hence the division by 1000.
    const before = process.threadCpuUsage()
    await writer.push((await prepareMailWrite({ ...context, message, uidValidity: 1 }))!)
    extractPgpMimeSignedParts(source)
    resolveCalendarRsvpIdentity(own, [{ email: address, raw: '' }], null)
    emailOfUserId(address)
    typedAddresses(address)
    const ms = process.threadCpuUsage(before).user / 1000
    if (ms > 1000) slow[sign] = ms
  }
  await writer.close()
  assert.deepEqual(slow, {})
})
