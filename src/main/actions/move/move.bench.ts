/*
 * Measures what moving 5,000 mails from INBOX to Archive through the app's action costs, as a
 * ratio to a plain IMAP MOVE plus one row update per mail in a single transaction. Each round goes
 * there with the action and back with the bare variant, so both handle the same mails and the next
 * round finds INBOX full again. The medians of five rounds are compared.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { pidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { median, reportRatio, timeOf } from '#test/bench.ts'
import { ask, selection } from '#test/mailWorldActions.ts'
import { startMailWorld, testMail } from '#test/syncedAccount.ts'

const MAILS = 5_000
const ROUNDS = 5

const world = await startMailWorld({ encrypted: true })
try {
  const account = await world.addAccount()
  for (let count = 0; count < MAILS; count++) await account.append('INBOX', testMail())
  await account.sync()

  const bareMove = async () => {
    const pids = pidsOf(account.rows('Archive'))
    const moved = await (await account.other('Archive')).messageMove('1:*', 'INBOX', { uid: true })
    if (!moved) throw new Error('The bare move failed')
    const [uids, generation] = [[...moved.uidMap!.values()], moved.uidValidity]
    const update = db.prepare('UPDATE mails SET mailbox_id = ?, uid = ?, uid_validity = ? WHERE pid = ?')
    db.transaction(() => {
      for (const [index, pid] of pids.entries())
        update.run(account.mailboxId('INBOX'), uids[index], generation, pid)
    })()
  }
  const [ours, bare]: [number[], number[]] = [[], []]
  for (let round = 0; round < ROUNDS; round++) {
    const mails = selection(account, 'INBOX')
    ours.push(await timeOf(() => ask('move-messages-to-archive-mailbox', ...mails)))
    // Had some mails stayed behind, the bare move below would get fewer of them and the ratio
    // would mean nothing.
    if (account.rows('Archive').length !== MAILS) throw new Error('Not all mails were moved')
    bare.push(await timeOf(bareMove))
  }
  reportRatio(
    'moving 5,000 mails, against a bare MOVE and a bare update of their rows',
    median(ours),
    median(bare),
    3,
  )
} finally {
  await world.close()
}
