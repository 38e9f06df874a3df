import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { bodyStateOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { startMailWorld, type TestAccount, testMail, until } from '#test/syncedAccount.ts'

const world = await startMailWorld()
after(world.close)

const latin1 = (text: string) => Buffer.from(text, 'latin1')
const typed = (subject: string, type: string, body: string) =>
  testMail({ subject, body, headers: { 'Content-Type': type } })
const multipart = (subject: string, parts: string[]) =>
  typed(subject, 'multipart/mixed; boundary=b', `${parts.map(part => `--b\r\n${part}\r\n`).join('')}--b--`)
const text = (words: string) => `Content-Type: text/plain\r\n\r\n${words}`
const file = (type: string, base64: string) =>
  `Content-Type: ${type}\r\nContent-Transfer-Encoding: base64\r\n\r\n${base64}`
const nested = (depth: number): string =>
  depth === 0
    ? text('at the bottom')
    : `Content-Type: multipart/mixed; boundary=n${depth}x\r\n\r\n--n${depth}x\r\n${nested(depth - 1)}\r\n--n${depth}x--`
const sameId = { 'Message-ID': '<same@example.org>' }
const sameSecond = { 'Message-ID': null, Date: 'Thu, 01 Jan 2026 10:00:00 +0000' }

/** Each with the words that its stored body must show. */
const MESSY: [mail: string | Buffer, shows: string][] = [
  [latin1(typed('unknown charset', 'text/plain; charset=x-nonsense', 'Gr\xfc\xdfe unknown')), 'unknown'],
  [latin1(typed('wrong charset', 'text/plain; charset=utf-8', 'Gr\xfc\xdfe wrong')), 'wrong'],
  [
    latin1(
      testMail({
        subject: 'raw \xe4\xf6\xfc',
        body: 'raw header',
        headers: { From: 'J\xfcrgen <j@example.org>' },
      }),
    ),
    'raw header',
  ],
  [testMail({ body: 'no date', headers: { Date: null } }), 'no date'],
  [testMail({ body: 'bad date', headers: { Date: 'yesterday' } }), 'bad date'],
  [testMail({ subject: 'no id', body: 'first without id', headers: sameSecond }), 'first without id'],
  [testMail({ subject: 'no id', body: 'second without id', headers: sameSecond }), 'second without id'],
  [testMail({ body: 'first of one id', headers: sameId }), 'first of one id'],
  [testMail({ body: 'second of one id', headers: sameId }), 'second of one id'],
  ['\r\nno header at all\r\n', 'no header at all'],
  [typed('never closed', 'multipart/mixed; boundary=b', `--b\r\n${text('never closed')}`), 'never closed'],
  [typed('other boundary', 'multipart/mixed; boundary=b', `--c\r\n${text('other boundary')}\r\n--c--`), ''],
  [multipart('deep', [text('on top'), nested(300)]), 'on top'],
  [
    multipart('many parts', [
      text('first of many'),
      ...Array.from({ length: 10_000 }, () => file('image/png', 'AAAA')),
    ]),
    'first of many',
  ],
  [
    multipart('damaged', [
      text('beside winmail'),
      file('application/ms-tnef; name=winmail.dat', 'eJ8+IgAA////////'),
    ]),
    'beside winmail',
  ],
  [
    multipart('huge', [
      text('beside 60 MB'),
      file('application/zip; name=a.zip', `${'A'.repeat(998)}\r\n`.repeat(60_000)),
    ]),
    'beside 60 MB',
  ],
  [testMail({ body: 'an ordinary mail behind them' }), 'an ordinary mail'],
]

async function assertAllReadable(account: TestAccount): Promise<void> {
  const isStored = () =>
    account.rows('INBOX').filter(row => bodyStateOf(row.mail_body) !== 'pending').length >= MESSY.length
  await until(isStored)
  const rows = account.rows('INBOX')
  assert.deepEqual(
    rows.map(({ uid }) => uid),
    MESSY.map((_, index) => index + 1),
  )
  assert.deepEqual(
    MESSY.filter(([, shows], index) => !rows[index]!.mail_body.includes(shows)).map(([, shows]) => shows),
    [],
  )
}

test('every messy mail gets a row with its text from a sync', async () => {
  const account = await world.addAccount()
  for (const [mail] of MESSY) await account.append('INBOX', mail)
  assert.equal(await account.sync(), true)
  await assertAllReadable(account)
})

test('every messy mail gets a row with its text when it arrives live', async () => {
  const account = await world.addAccount()
  await account.sync()
  await account.goLive()
  for (const [mail] of MESSY) await account.append('INBOX', mail)
  await assertAllReadable(account)
})
