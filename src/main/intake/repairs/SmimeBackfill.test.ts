/*
 * Runs the S/MIME backfill against a mailbox with three S/MIME mails and a plain one, after wiping
 * the marks that the sync had set. The first run must restore the marks, and the second must leave
 * the folder alone.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { mailFrom, textPart } from '#test/mail/cryptoMail.ts'
import { startMailWorld, until } from '#test/syncedAccount.ts'
import { runSmimeBackfill } from './SmimeBackfill.ts'

const world = await startMailWorld()
after(world.close)

test('S/MIME mails that were stored without a mark get theirs, and a folder is searched once', async () => {
  const account = await world.addAccount()
  const signature = 'Content-Type: application/pkcs7-signature\r\n\r\nAAAA'
  // In order: a detached signature, an opaque signature, an encrypted mail, and a plain text that
  // merely contains the word pkcs7 and must stay unmarked.
  for (const content of [
    `Content-Type: multipart/signed; protocol="application/pkcs7-signature"; boundary=b\r\n\r\n--b\r\n${textPart('Hi')}\r\n--b\r\n${signature}\r\n--b--\r\n`,
    'Content-Type: application/pkcs7-mime; smime-type=signed-data\r\n\r\nAAAA',
    'Content-Type: application/pkcs7-mime; smime-type=enveloped-data\r\n\r\nAAAA',
    textPart('pkcs7'),
  ])
    await account.append('INBOX', mailFrom('bob@example.org', content))
  await account.sync()
  // The pass that opens them after a sync would mark them again.
  await until(() => world.sent('mail-crypto-content-updated').flatMap(({ pids }) => pids).length === 3)
  const unmark = () => db.exec('UPDATE mails SET smime_status = NULL, crypto_content_status = NULL')
  unmark()
  assert.equal(await runSmimeBackfill(), 3)
  assert.deepEqual(
    db.prepare('SELECT smime_status, crypto_content_status FROM mails ORDER BY uid').raw().all(),
    [
      ['signed', null],
      ['signed', 'pending'],
      [null, 'pending'],
      [null, null],
    ],
  )
  // The rows are candidates again, so a result of 0 shows that the remembered UIDVALIDITY kept the
  // folder from being searched.
  unmark()
  assert.equal(await runSmimeBackfill(), 0)
})
