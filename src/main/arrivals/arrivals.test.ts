import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, mock, test } from 'node:test'
import { moveMessagesToMailboxWithOutcome } from '#main/actions/move/selectionMove.ts'
import { replaceAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { automationSubsystem } from '#main/automation/subsystem.ts'
import { holdRestoredQueues } from '#main/backup/full/heldQueues.ts'
import { importMailsFromFile } from '#main/backup/mailImport/mailFileImport.ts'
import { setContactBlocked } from '#main/contacts/blocking.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { setMailboxNotificationsEnabled } from '#main/folders/MailboxDAO.ts'
import { imapMigrationRequests } from '#main/migration/imap/imapMigrationRequests.ts'
import { scheduleSnooze } from '#main/triage/snooze/scheduleSnooze.ts'
import { processDueSnoozes } from '#main/triage/snooze/wakeUp.ts'
import { notifications } from '#platform/notifications.ts'
import { testRule } from '#test/rules.ts'
import { startMailWorld, type TestAccount, testMail, until } from '#test/syncedAccount.ts'
import { settleArrivals } from './arrivalSteps.ts'

const world = await startMailWorld()
after(world.close)
automationSubsystem.join?.()

const notified: string[] = []
mock.method(notifications, 'isSupported', () => true)
mock.method(notifications, 'create', ({ body = '' }: { body?: string }) => ({
  show: () => notified.push(body.split('\n')[0]!),
  on() {},
}))

const SPAMMER = 'spam@example.net'
await setContactBlocked(SPAMMER, true)

let roadNumber = 0

/** One mail for the rule, one of the blocked sender, and one for the notification. */
function threeMails() {
  const road = `road ${++roadNumber}`
  return {
    road,
    mails: [
      testMail({ subject: `Offer ${road}` }),
      testMail({ subject: `Spam ${road}`, headers: { From: SPAMMER } }),
      testMail({ subject: `News ${road}` }),
    ],
  }
}

type Mails = ReturnType<typeof threeMails>['mails']

const appendAll = async (account: TestAccount, path: string, mails: Mails, date?: Date) => {
  for (const mail of mails) await (await account.other()).append(path, mail, [], date)
}

/** Every way in which a mail can get a row, and who acts on it there. */
const ROADS: [
  name: string,
  actors: string,
  play: (account: TestAccount, mails: Mails) => Promise<unknown>,
][] = [
  [
    'it arrives while the folder is watched',
    'rule, block, notification',
    async (account, mails) => {
      await account.goLive()
      await appendAll(account, 'INBOX', mails)
      await until(() => account.rows('INBOX').length + account.rows('Trash').length >= 2)
    },
  ],
  [
    'it arrives between two syncs',
    'rule, block, notification',
    async (account, mails) => {
      await appendAll(account, 'INBOX', mails)
      await account.sync()
    },
  ],
]

for (const [name, actors, play] of ROADS) {
  test(`who acts when ${name}: ${actors || 'nobody'}`, async () => {
    const account = await world.addAccount()
    await account.sync()
    const { road, mails } = threeMails()
    replaceAutomationRules([testRule([['subject', 'contains', 'Offer']], [['move_to_trash']])])
    await play(account, mails)
    await settleArrivals()
    const isIn = async (path: string, subject: string) =>
      (await account.onServer(path)).some(mail => mail.subject === `${subject} ${road}`)
    const wantsRule = actors.includes('rule')
    if (actors) await until(() => notified.some(text => text === `News ${road}`))
    assert.deepEqual(
      {
        rule: await isIn('Trash', 'Offer'),
        block: await isIn('Junk', 'Spam'),
        notification: notified.filter(text => text.endsWith(road)),
      },
      { rule: wantsRule, block: actors.includes('block'), notification: actors ? [`News ${road}`] : [] },
    )
  })
}
