/*
 * Checks that subjects and sender names written in old charsets are read correctly, and that such
 * mails are recognised when they turn up again. The mails are built byte by byte, synced from a
 * folder, synced again after that folder was deleted and refilled, and imported from an mbox file.
 * Rows must keep their pid throughout, so the steps of the first test build on each other. The
 * second test covers mails that share an id and differ only in their subjects.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import iconv from 'iconv-lite'
import { importMailsFromFile } from '#main/backup/mailImport/mailFileImport.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { sameSubject } from '#main/identity/envelopeFingerprint.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { startMailWorld, testMail } from '#test/syncedAccount.ts'

const world = await startMailWorld()
after(world.close)

const TEXTS = {
  'iso-8859-1': 'Grüße aus Köln',
  'koi8-r': 'Привет из Москвы',
  shift_jis: '会議のテスト',
  'iso-2022-jp': '会議のお知らせ',
  gb2312: '会议通知',
  'utf-8': 'Žluťoučký kůň',
  'iso-8859-2': 'Żółw, Łódź',
  'iso-8859-15': 'Grüße von mir',
  'windows-1252': 'Können wir? Ja!',
}

/** Some are encoded, by programs that say another charset or leave question marks within. */
const WORDS: Record<string, string> = {
  'iso-8859-2': `=?utf-8?B?${iconv.encode(TEXTS['iso-8859-2'], 'iso-8859-2').toString('base64')}?=`,
  'iso-8859-15': '=?ISO-8859-1?Q?Gr=C3=BC=C3=9Fe_von_mir?=',
  'windows-1252': '=?utf-8?Q?K=C3=B6nnen_wir?_Ja!?=',
}

function inCharset(text: string, charset: string): Buffer {
  // These are plain ASCII already, so the text itself is not encoded again.
  if (WORDS[charset]) return Buffer.from(WORDS[charset])
  if (charset !== 'iso-2022-jp') return iconv.encode(text, charset)
  // Clearing the top bit of EUC-JP gives the JIS codes: 会 is B2 F1 there and 32 71 here. The
  // escape sequences around them switch to the two-byte set and back to ASCII. This holds because
  // the text has two-byte characters only.
  const rows = iconv.encode(text, 'euc-jp').map(byte => byte & 0x7f)
  return Buffer.concat([Buffer.from('\x1b$B'), rows, Buffer.from('\x1b(B')])
}

/** Half of them without a Message-ID, as old programs left it to the server. */
const MAILS = Object.entries(TEXTS).flatMap(([charset, text]) =>
  [true, false].map(isNamed => {
    // SUBJECT and NAME are placeholders, replaced below by raw bytes once the mail is built.
    const mail = testMail({
      subject: 'SUBJECT',
      headers: {
        From: '"NAME" <a@example.org>',
        'Content-Type': `text/plain; charset=${charset}`,
        ...(isNamed ? {} : { 'Message-ID': null }),
      },
    })
    // One character for each byte, so that writing the mail as Latin-1 below restores exactly
    // these bytes.
    const raw = inCharset(text, charset).toString('latin1')
    // Replacing through functions keeps a '$' in the bytes, as in the JIS escape sequence, from
    // being read as a replacement pattern.
    return Buffer.from(
      mail.replace('SUBJECT', () => `Re: ${raw}`).replace('NAME', () => raw),
      'latin1',
    )
  }),
)
/**
 * Each text twice, for the mail with and the one without a Message-ID: 18 in all.
 */
const WANTED = Object.values(TEXTS)
  .flatMap(text => [text, text])
  .map(text => [`Re: ${text}`, text])

const shown = (rows: { subject: string; mail_from: { name: string }[] }[]) =>
  rows.map(({ subject, mail_from }) => [subject, mail_from[0]?.name])

test('subjects and names in the bytes of an old charset are read by every way, and no mail comes twice', async () => {
  const account = await world.addAccount()
  const imap = await account.other()
  const receivedAt = new Date('2001-02-03T04:05:06Z')
  // Run twice with the same bytes and the same receiving time, so that the second folder differs
  // from the first only in its numbering.
  const fill = async () => {
    await imap.mailboxCreate('Old')
    for (const mail of MAILS) await account.append('Old', mail, [], receivedAt)
  }
  const rowsOf = db.prepare<
    [string],
    { pid: number; message_id: string; subject: string; mail_from: { name: string }[] }
  >('SELECT pid, message_id, subject, mail_from FROM mails WHERE mailbox_id = ? ORDER BY pid')
  const rows = () => rowsOf.all(account.mailboxId('Old'))
  await fill()
  await account.sync()
  assert.deepEqual(shown(rows()), WANTED)

  // As an earlier version has stored them, before the server renumbers the folder.
  const before = rows()
  for (const [index, { pid }] of before.entries()) {
    const [, subject] = /^Subject: (.*)\r$/m.exec(MAILS[index]!.toString())!
    db.prepare('UPDATE mails SET subject = ? WHERE pid = ?').run(subject, pid)
  }
  await imap.mailboxClose()
  await imap.mailboxDelete('Old')
  await fill()
  await account.sync()
  // The same pids show that the rows were kept, not deleted and added again.
  assert.deepEqual(
    rows().map(({ pid, message_id }) => [pid, message_id]),
    before.map(({ pid, message_id }) => [pid, message_id]),
  )

  const filePath = join(world.database.folder, 'old.mbox')
  // In an mbox file a line beginning with 'From ' starts each mail.
  const separator = Buffer.from('From - Sat Feb  3 04:05:06 2001\r\n')
  writeFileSync(filePath, Buffer.concat(MAILS.flatMap(mail => [separator, mail, Buffer.from('\r\n')])))
  const importInto = (mail_account_id: number, mailbox_path: string) =>
    importMailsFromFile({ format: 'mbox', filePath, mail_account_id, mailbox_path })
  // The folder holds all these mails already, so none may be imported, and none may count as an
  // error.
  assert.partialDeepStrictEqual(await importInto(account.id, 'Old'), { importedCount: 0, errorCount: 0 })
  const local = ensureLocalMailboxPath(['Old'])
  assert.ok(local.ok)
  // The local folder is still empty, so all 18 come in; the same file a second time adds nothing.
  assert.equal((await importInto(local.accountId, local.path)).importedCount, MAILS.length)
  assert.equal((await importInto(local.accountId, local.path)).importedCount, 0)
  const { mailbox_id } = db
    .prepare<[number], { mailbox_id: string }>('SELECT mailbox_id FROM mails WHERE mail_account_id = ?')
    .get(local.accountId)!
  assert.deepEqual(shown(rowsOf.all(mailbox_id)), WANTED)
})

test('mails of one id whose subjects differ behind an old character keep their rows when the folder is renumbered', async () => {
  const account = await world.addAccount()
  const imap = await account.other()
  const receivedAt = new Date('2001-02-03T04:05:06Z')
  const headers = { 'Message-ID': '<scan@x>', 'Content-Type': 'text/plain; charset=iso-8859-1' }
  // The digits give the order of appending. '123' and then '312' put the same mails under
  // different numbers, so position cannot tell which is which, and neither can the shared id or
  // time.
  const fill = async (numbers: string) => {
    await imap.mailboxCreate('Scans')
    for (const number of numbers) {
      const mail = testMail({ subject: `Pr\xfcfung ${number}`, headers })
      await account.append('Scans', Buffer.from(mail, 'latin1'), [], receivedAt)
    }
    await account.sync()
  }
  const rows = () => account.rows('Scans').map(({ pid, subject }) => `${pid} ${subject}`)
  await fill('123')
  const before = rows()
  await imap.mailboxClose()
  await imap.mailboxDelete('Scans')
  await fill('312')
  // Each pid must still go with its own subject; sorting undoes the new order.
  assert.deepEqual(rows().sort(), before)
  // The replacement character may stand for 'ü', but the digits after it still have to differ.
  assert.equal(sameSubject('Pr\ufffdfung 1', 'Prüfung 2'), false)
  // 'Ã¼' and 'ÃŸ' are the UTF-8 bytes of 'ü' and 'ß' read as Windows-1252, which must count as the
  // same subject.
  assert.ok(sameSubject('GrÃ¼ÃŸe', 'Grüße'))
})
