import assert from 'node:assert/strict'
import { after, describe, test } from 'node:test'
import type { Mailbox } from '#main/foundation/records/Mailbox.ts'
import type { Folder } from '#main/localCopy/mails/mailPlaces.ts'
import {
  isIn,
  mailboxIdOf,
  moveItemsOf,
  partition,
  pidsOf,
  uidsOf,
} from '#main/localCopy/mails/mailPlaces.ts'
import type { ProcessRow } from '#test/processes/mailWorldProcess.ts'
import { App, addAccount, log, randomOf, seedsToRun } from '#test/randomRun.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { testMail } from '#test/syncedAccount.ts'

// Chains of actions on the same mails, over two accounts and Local Folders, while the line is cut, the app is killed,
// another client works and folders are renumbered. SEEDS="100-199" runs other seeds; SEED_LOG=1 shows what happens.

/** The default ones each found a fault once. */
const SEEDS = seedsToRun('4,7,13,14,23,35,9017,20039')
const STEPS = 30
/**
 * From this seed on the server also refuses, queued changes are retried and discarded, folders renamed and deleted, and
 * in every fourth run an account is removed.
 */
const FIRST_WITH_REFUSALS = 20_000
const OWN_FOLDERS = ['Work', 'Play']
const FOLDERS = ['INBOX', 'Archive', 'Trash', 'Junk']
const COMMANDS = [
  / UID (MOVE|COPY) /,
  / UID STORE /,
  / APPEND /,
  /EXPUNGE/,
  / UID FETCH /,
  / UID SEARCH /,
  / SELECT /,
]

const users = Object.fromEntries(
  SEEDS.flatMap(seed => ['a', 'b'].map(name => [`${name}${seed}@example.test`, 'secret'])),
)
const servers = await Promise.all(
  [false, true].map(withoutExtensions => startDovecot({ users, withoutExtensions })),
)
after(() => Promise.all(servers.map(server => server.stop())))

async function runSeed(
  seed: number,
  app: App,
  accounts: Awaited<ReturnType<typeof addAccount>>[],
): Promise<void> {
  const { below, pick } = randomOf(seed)
  /** Those that the app still has. */
  let ids = accounts.map(account => account.id)
  const withRefusals = seed >= FIRST_WITH_REFUSALS
  const folders = withRefusals ? [...FOLDERS, ...OWN_FOLDERS] : FOLDERS
  const local = (await app.run('createLocalMailbox', 'Kept')) as { mailbox: Mailbox }
  let targets = [
    ...ids.flatMap(accountId => folders.map(path => ({ accountId, path }))),
    { accountId: local.mailbox.mail_account_id, path: 'Kept' },
  ]
  /** How many copies of each mail there may be in the end. */
  const allowed = new Map<string, { least: number; most: number }>()
  let lastMoved: ProcessRow[] = []
  let renumberings = 0
  let isCopyTaken = false

  const deliver = (account = pick(accounts)) => {
    const subject = `m${allowed.size}`
    allowed.set(subject, { least: 1, most: 1 })
    return account.asOther('INBOX', client => client.append('INBOX', testMail({ subject })))
  }
  const listsOf = (rows: ProcessRow[]) =>
    [pidsOf(rows), uidsOf(rows), rows.map(row => row.messageId)] as const
  const pathsOf = (rows: ProcessRow[]) => rows.map(row => row.path)
  const move = (rows: ProcessRow[], { accountId, path }: Folder, reason?: 'undo') =>
    app.run(
      'ask',
      'move-messages-to-mailbox',
      ...listsOf(rows),
      rows.map(row => row.accountId),
      pathsOf(rows),
      accountId,
      path,
      { reason },
    )

  /** Each gets some mails of one folder. */
  const steps: Record<string, (rows: ProcessRow[], from: Folder, all: ProcessRow[]) => unknown> = {
    move(rows) {
      lastMoved = rows
      return move(rows, pick(targets))
    },
    moveToRole(rows, { accountId }) {
      lastMoved = rows
      const channel = `move-messages-to-${pick(['trash', 'archive', 'junk'] as const)}-mailbox` as const
      return app.run('ask', channel, ...listsOf(rows), accountId, pathsOf(rows), below(2) === 0)
    },
    undo: (_rows, _from, all) =>
      lastMoved[0] &&
      move(
        all.filter(row => pidsOf(lastMoved).includes(row.pid)),
        lastMoved[0],
        'undo',
      ),
    copy([row], { accountId, path }) {
      if (!ids.includes(accountId)) return
      allowed.get(row!.subject)!.most++
      return app.run(
        'copyMessagesToMailboxOnce',
        moveItemsOf([row!.pid], [row!.uid], accountId, path),
        pick(ids),
        pick(FOLDERS),
      )
    },
    delete([row], { accountId, path }) {
      allowed.get(row!.subject)!.least = 0
      return app.run('ask', 'delete-messages-from-mailbox', [row!.pid], [row!.uid], accountId, path)
    },
    read: (rows, { accountId, path }) =>
      app.run(
        'ask',
        'set-mails-as-seen-or-unseen',
        pick(['seen', 'unseen'] as const),
        uidsOf(rows),
        accountId,
        path,
        pidsOf(rows),
      ),
    flag: rows =>
      app.run(
        'ask',
        'set-flag-color-for-mails',
        pick(['blue', 'none']),
        uidsOf(rows),
        pidsOf(rows),
        rows.map(row => row.accountId),
        pathsOf(rows),
        'add',
      ),
    network: () => app.run('setOnline', below(2) === 0),
    queue: () => app.run('processQueue'),
    sync: () => app.run('sync', ids),
    async otherClient() {
      const [account, path] = [pick(accounts), pick(FOLDERS)]
      const mail = (await account.mailsIn(path))[0]
      if (!mail) return deliver()
      // It may take a source copy out of the reach of the delete that waits for it, or the copy of a move that was cut off.
      if ((await app.insist('queue')).length > 0) {
        allowed.get(mail.subject)!.most++
        isCopyTaken = true
      }
      await account.asOther(path, async client => {
        await client.messageCopy(String(mail.uid), pick(FOLDERS.filter(other => other !== path)), {
          uid: true,
        })
        await client.messageDelete(String(mail.uid), { uid: true })
      })
    },
    renumber() {
      const { server, user } = pick(accounts)
      return seed % 3 === 0 && server.setUidValidity(user, pick(FOLDERS), 1000 + ++renumberings)
    },
  }
  const furtherSteps: typeof steps = {
    retry: () => app.run('retryFailed'),
    discard: () => app.run('discardFailed'),
    renameFolder: () =>
      app.run(
        'renameMailboxFolder',
        mailboxIdOf({ accountId: pick(ids), path: pick(OWN_FOLDERS) }),
        pick(OWN_FOLDERS),
      ),
    /** One that looks empty to the user, perhaps since its mails are on their way out of it. */
    async moveAndDeleteFolder(rows, from) {
      const isOwn = OWN_FOLDERS.includes(from.path)
      const source = isOwn ? from : { accountId: pick(ids), path: pick(OWN_FOLDERS) }
      const others = targets.filter(target => mailboxIdOf(target) !== mailboxIdOf(source))
      const moving = isOwn && move(rows, pick(others))
      const left = (await app.insist('rows')).filter(
        row => isIn(row, source) && !(isOwn && pidsOf(rows).includes(row.pid)),
      )
      if (left.length === 0) await app.run('deleteMailboxFolder', mailboxIdOf(source))
      await moving
    },
  }
  if (withRefusals) Object.assign(steps, furtherSteps)
  if (withRefusals && seed % 4 === 0)
    steps.removeAccount = async () => {
      // A move into it may have put its copy there.
      if ((await app.insist('queue')).length > 0) for (const limits of allowed.values()) limits.most++
      await app.run('removeMailAccountInSteps', accounts[1]!.id)
      const left = new Set(await app.insist('accountIds'))
      ids = ids.filter(id => left.has(id))
      targets = targets.filter(({ accountId }) => left.has(accountId))
    }

  /** After a renumbering the app no longer knows its own \Deleted marks. Such a mail shows again, and a move saves it. */
  const allowSavedMails = async (rows: ProcessRow[]) => {
    const { accountId, path } = rows[0]!
    const account = renumberings > 0 && accounts.find(({ id }) => id === accountId)
    for (const { uid, subject } of account ? await account.mailsIn(path, true) : [])
      if (rows.some(row => row.uid === uid && row.subject === subject)) allowed.get(subject)!.most++
  }
  const names = [...Object.keys(steps), 'move', 'move', 'move', 'moveToRole', 'undo']

  if (withRefusals)
    for (const { asOther } of accounts)
      for (const path of OWN_FOLDERS) await asOther('INBOX', client => client.mailboxCreate(path))
  for (const account of [...accounts, ...accounts, ...accounts]) await deliver(account)
  await app.run('sync', ids)
  for (let step = 0; step < STEPS; step++) {
    const all = await app.insist('rows')
    if (all.length === 0) break
    const one = pick(all)
    const rows = [one, ...all.filter(row => row !== one && isIn(row, one) && below(2) === 0)]
    const [name, command, fault] = [pick(names), pick(COMMANDS), below(10)]
    const kill = (line: string) => {
      app.kill()
      return line
    }
    const action = (
      [
        { cut: 'before' },
        { cut: 'after' },
        { cut: 'before' },
        { cut: 'after' },
        { edit: kill },
        withRefusals && { refuse: 'NO [CANNOT] No' },
      ] as const
    )[fault]
    if (action) for (const { proxy } of accounts) proxy.onCommand(command, action, 1)
    log(
      `${name}:`,
      rows.map(row => `${row.subject} (pid ${row.pid}, ${row.mailboxId} uid ${row.uid})`).join(),
      action ? [command, action] : '',
    )
    if (name.startsWith('move')) await allowSavedMails(rows)
    await steps[name]!(rows, one, all)
    for (const { id, proxy } of accounts) {
      proxy.clear()
      for (const line of proxy.commands.splice(0))
        if (/MOVE|COPY|APPEND|Deleted/.test(line)) log(`account ${id}`, line)
    }
  }

  await app.insist('rows')
  await app.run('setOnline', true)
  await app.run('movesForgotten')
  // What the queue does during the last sync would only show with the next one.
  for (let round = 0, isDrained = false; round < 2 || !isDrained; round++) {
    assert.ok(round < 12, `The queue does not drain: ${JSON.stringify(await app.insist('queue'))}`)
    await app.run('processQueue')
    isDrained = (await app.insist('queue')).every(({ status }) => status === 'failed')
    await app.run('sync', ids)
  }

  const mailsOf = async ({ asOther, mailsIn }: (typeof accounts)[number], deleted: boolean) => {
    const listed = new Set((await asOther('INBOX', client => client.list())).map(({ path }) => path))
    const found = folders.filter(path => listed.has(path)).map(path => mailsIn(path, deleted))
    return (await Promise.all(found)).flat()
  }
  const serverMails = async (deleted: boolean) =>
    (await Promise.all(accounts.map(account => mailsOf(account, deleted)))).flat()
  const onServers = await serverMails(false)
  const [synced, kept] = partition(await app.insist('rows'), row => ids.includes(row.accountId))
  const shown = await app.insist('queue')
  const describeAll = (mails: typeof onServers) =>
    mails.map(mail => `${mailboxIdOf(mail)} ${mail.uid} ${mail.subject}`).sort()
  for (const [subject, { least, most }] of allowed) {
    const copies = [...onServers, ...kept].filter(mail => mail.subject === subject)
    assert.ok(copies.length >= least, `${subject} is lost`)
    // A renumbering may take a source copy out of reach, which the user is then shown.
    assert.ok(
      copies.length <= most + (renumberings > 0 ? shown.length : 0),
      `${subject} is doubled: ${describeAll(copies)}`,
    )
  }
  // After one of these, or an action that was given up, a mail that is only marked for deletion may have a row.
  const mayShowMarked = renumberings > 0 || isCopyTaken || shown.length > 0
  const marked = mayShowMarked ? describeAll(await serverMails(true)) : []
  assert.deepEqual(
    describeAll(synced).filter(row => !marked.includes(row)),
    describeAll(onServers.filter(mail => ids.includes(mail.accountId))),
    `App and servers differ; failed: ${shown.map(action => action.last_error)}`,
  )
}

describe('a random run loses and doubles no mail', { concurrency: 4 }, () => {
  for (const seed of SEEDS) {
    test(`seed ${seed}`, async t => {
      const app = new App()
      t.after(() => app.remove())
      const accounts = [
        await addAccount(app, servers[seed % 2]!, `a${seed}@example.test`),
        await addAccount(app, servers[(seed >> 1) % 2]!, `b${seed}@example.test`),
      ]
      t.after(() => Promise.all(accounts.map(account => account.close())))
      await runSeed(seed, app, accounts)
    })
  }
})
