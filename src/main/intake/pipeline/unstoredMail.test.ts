/*
 * Checks what happens when the database refuses new mails: the user gets one notice with a fitting
 * title, and the mail is stored once writing works again. A trigger on the mails table plays the
 * broken disk, and dropping it mends the disk. Both tests use one mail world, so earlier notices
 * and the time of the last one carry over between cases.
 */
import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'

const world = await startMailWorld()
after(world.close)

/**
 * Only inserts into mails fail, with the given text as SQLite's message; other writes go on
 * working.
 */
const failWith = (error: string) =>
  db.exec(`CREATE TRIGGER bad_disk BEFORE INSERT ON mails BEGIN SELECT RAISE(ABORT, '${error}'); END`)
const mendDisk = () => db.exec('DROP TRIGGER bad_disk')

// The notice is held back for an hour after the last one. The second case runs two hours ahead, so
// the notice of the first does not silence it.
for (const [hours, error, title] of [
  [0, 'database or disk is full', 'No free space left on the disk'],
  [2, 'disk I/O error', 'New emails cannot be saved on this computer'],
] as const) {
  test(`the user hears once why new mail is not stored (${error}), and it arrives when it can be`, async t => {
    // Taken before the mock is set, since the mock would otherwise call itself.
    const { now } = Date
    t.mock.method(Date, 'now', () => now() + hours * 3_600_000)
    const account = await world.addAccount()
    await account.sync()
    mock.method(console, 'error', () => {})
    const toldBefore = world.sent('show-toast').length
    failWith(error)
    await account.append('INBOX', testMail({ subject: 'Late' }))
    // Two failing syncs, yet one toast is expected.
    await account.sync()
    await account.sync()
    assert.deepEqual(
      world
        .sent('show-toast')
        .slice(toldBefore)
        .map(toast => toast.title),
      [title],
    )
    assert.deepEqual(account.rows('INBOX'), [])

    mendDisk()
    await account.sync()
    assert.deepEqual(
      account.rows('INBOX').map(({ subject }) => subject),
      ['Late'],
    )
  })
}

test('live mail that a write-protected disk kept out is tried again at once', async () => {
  const account = await world.addAccount()
  await account.sync()
  await account.goLive()
  const errors = mock.method(console, 'error', () => {})
  failWith('attempt to write a readonly database')
  await account.append('INBOX', testMail({ subject: 'Live' }))
  // The disk is mended only after storing has failed once; otherwise the mail could get in at the
  // first attempt.
  await until(() => errors.mock.calls.some(call => String(call.arguments[0]).startsWith('[live] storing')))
  mendDisk()
  await until(() => account.rows('INBOX').length === 1)
})
