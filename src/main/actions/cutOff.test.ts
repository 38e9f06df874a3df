/*
 * Checks that a bulk change made offline survives the app being killed halfway. Each entry of
 * CHANGES pairs a request with an SQL condition that recognises finished rows and with the state
 * expected on the server. The loop turns each entry into a test: it syncs 300 mails, goes offline,
 * kills the app once some rows are done and waits until all of them are. Only then does it go
 * online, drain the queues and look at the server through another client.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { ProcessRow } from '#test/processes/mailWorldProcess.ts'
import { App, addAccount } from '#test/randomRun.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { testMail, until } from '#test/syncedAccount.ts'

const MAILS = 300
/**
 * Computed once, because the snooze request and the SQL condition that looks for it must hold the
 * same number.
 */
const TOMORROW = Date.now() + 86_400_000

interface Change {
  ask(app: App, mails: ProcessRow[], otherAccountId: number): Promise<unknown>
  /** Holds for the rows that have it. */
  done: string
  /** Where the mails are on the server in the end, and what they carry. */
  folder?: string | null
  flag?: string
  isElsewhere?: boolean
}

/**
 * These lists run in parallel: position n in each belongs to the same mail, as long as all are
 * mapped from the same rows.
 */
const uidsOf = (mails: ProcessRow[]) => mails.map(mail => mail.uid)
const pidsOf = (mails: ProcessRow[]) => mails.map(mail => mail.pid)
const pathsOf = (mails: ProcessRow[]) => mails.map(mail => mail.path)
const accountsOf = (mails: ProcessRow[]) => mails.map(mail => mail.accountId)

const CHANGES: Record<string, Change> = {
  archived: {
    ask: (app, mails) =>
      app.run(
        'ask',
        'move-messages-to-archive-mailbox',
        pidsOf(mails),
        uidsOf(mails),
        [],
        mails[0]!.accountId,
        pathsOf(mails),
      ),
    done: `mailbox_id LIKE '%Archive%'`,
    folder: 'Archive',
  },
  'moved into another account': {
    ask: (app, mails, otherAccountId) =>
      app.run(
        'ask',
        'move-messages-to-mailbox',
        pidsOf(mails),
        uidsOf(mails),
        [],
        accountsOf(mails),
        pathsOf(mails),
        otherAccountId,
        'Archive',
      ),
    done: `mailbox_id LIKE '%Archive%'`,
    folder: 'Archive',
    isElsewhere: true,
  },
  deleted: {
    // A deleted mail leaves no row to match, so the condition stays empty and progress is counted
    // from the rows that are missing.
    ask: (app, mails) =>
      app.run(
        'ask',
        'delete-messages-from-mailbox',
        pidsOf(mails),
        uidsOf(mails),
        mails[0]!.accountId,
        'INBOX',
      ),
    done: '',
    folder: null,
  },
  tagged: {
    ask: (app, mails) => app.run('tagMails', 'Tax', pidsOf(mails)),
    done: `flags LIKE '%"tax"%'`,
    flag: 'Tax',
  },
  'marked as read': {
    ask: (app, mails) =>
      app.run(
        'ask',
        'set-mails-as-seen-or-unseen',
        'seen',
        uidsOf(mails),
        accountsOf(mails),
        pathsOf(mails),
        pidsOf(mails),
      ),
    done: 'is_seen = 1',
    flag: '\\Seen',
  },
  flagged: {
    ask: (app, mails) =>
      app.run(
        'ask',
        'set-flag-color-for-mails',
        'red',
        uidsOf(mails),
        pidsOf(mails),
        accountsOf(mails),
        pathsOf(mails),
        'add',
      ),
    done: `flag_color = 'red'`,
    flag: '\\Flagged',
  },
  snoozed: {
    ask: (app, mails) => app.run('scheduleSnoozes', { mailPids: pidsOf(mails), wake_at: TOMORROW }),
    // The server is asked first about those whose move was cut off.
    done: `pid IN (SELECT mail_pid FROM snoozed_mails WHERE wake_at = ${TOMORROW})`,
    folder: 'Snoozed',
  },
}

const names = Object.keys(CHANGES)
/**
 * Two accounts for each change, so no test meets the mails of another: seven changes make fourteen
 * users, and the change at index 1 gets mine1 and other1.
 */
const users = names.flatMap((_, index) => [`mine${index}@example.test`, `other${index}@example.test`])
const server = await startDovecot({ users: Object.fromEntries(users.map(user => [user, 'secret'])) })
after(server.stop)

for (const [index, [name, change]] of Object.entries(CHANGES).entries()) {
  test(`many mails that are being ${name} without a connection are all so after a crash in the middle`, async t => {
    const app = new App()
    t.after(() => app.remove())
    const mine = await addAccount(app, server, `mine${index}@example.test`)
    const other = await addAccount(app, server, `other${index}@example.test`)
    t.after(() => Promise.all([mine.close(), other.close()]))
    await mine.asOther('INBOX', async client => {
      for (let number = 0; number < MAILS; number++) await client.append('INBOX', testMail())
    })
    await app.run('sync', [mine.id, other.id])
    await app.run('setOnline', false)
    writeFileSync(join(app.folder, 'offline'), '')
    const mails = await app.insist('rows')
    assert.equal(mails.length, MAILS)

    // With 180 rows left after a delete, this gives 300 - 180 = 120 done.
    const done = async () =>
      change.done ? await app.run('count', change.done) : MAILS - (await app.run('count', 'TRUE'))!
    // Not awaited: the app has to be killed while this still runs.
    void change.ask(app, mails, other.id)
    await until(async () => (await done())! > 0)
    t.diagnostic(`${await done()} of ${MAILS} were done`)
    app.kill()

    // The change is not asked for again and the app has not been set online yet, so the remaining
    // rows must be finished from what was stored before the kill.
    await until(async () => (await done()) === MAILS)
    await app.run('setOnline', true)
    await until(async () => {
      for (const { id } of [mine, other]) await app.run('drainQueue', id)
      return (await app.insist('queue')).length === 0
    }, 60_000)
    const home = change.isElsewhere ? other : mine
    const folder = change.folder === undefined ? 'INBOX' : change.folder
    // Null differs from 'INBOX' too, so a delete also has to leave the inbox empty before the test
    // returns on the next line.
    if (folder !== 'INBOX') assert.equal((await mine.mailsIn('INBOX')).length, 0)
    if (!folder) return
    const messages = await home.asOther(folder, client => client.fetchAll('1:*', { flags: true }))
    const { flag } = change
    assert.equal(messages.filter(({ flags }) => !flag || flags!.has(flag)).length, MAILS)
  })
}
