import assert from 'node:assert/strict'
import { after, describe, test } from 'node:test'
import type { ImapFlow } from 'imapflow'
import { describeMail } from '#test/describeMail.ts'
import { App, addAccount, log, randomOf, seedsToRun } from '#test/randomRun.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { testMail } from '#test/syncedAccount.ts'

// Other programs deliver, delete, flag and move mails, and renumber, rename and delete folders, while commands of the
// sync are refused or cut and the app is killed. One sync without a fault then makes the copy here equal the mailbox.
// SEEDS="100-199" runs other seeds; SEED_LOG=1 shows what happens.

/** The first once lost a mail for good. */
const SEEDS = seedsToRun('18,1,2,3,4')
const ROUNDS = 8
/** From this seed on the user also tags and flags mails. */
const FIRST_WITH_TAGS = 1_000
const FOLDERS = ['INBOX', 'Archive', 'Trash']
const OWN_FOLDERS = ['Work', 'Home', 'Lists']
const EXTENSIONS = ['CONDSTORE', 'MOVE', 'UIDPLUS']
const FAULTS = [
  { refuse: 'NO [LIMIT] Later' },
  { refuse: 'NO Later' },
  { refuse: 'BAD Later' },
  { cut: 'before' },
  { cut: 'after' },
] as const
const COMMANDS = [
  'UID SEARCH',
  'UID SEARCH',
  'UID FETCH',
  'UID FETCH',
  'FETCH',
  'STATUS',
  'SELECT',
  'LIST',
  'STORE',
  'NOOP',
].map(name => new RegExp(`^\\S+ ${name} `))

const users = Object.fromEntries(SEEDS.map(seed => [`s${seed}@example.test`, 'secret']))
const server = await startDovecot({ users })
after(server.stop)

async function runSeed(seed: number, app: App, account: Awaited<ReturnType<typeof addAccount>>) {
  const { below, pick } = randomOf(seed)
  const { id, user, proxy, asOther } = account
  const hidden = EXTENSIONS.filter((_, index) => (seed >> index) & 1)
  const unknownWords = new RegExp(
    ` (${[...hidden, ...(hidden.includes('CONDSTORE') ? ['QRESYNC'] : []), 'NONE'].join('|')})\\b`,
    'g',
  )
  const hideExtensions = () => {
    proxy.clear()
    proxy.onAnswer(/CAPABILITY/, { edit: line => line.replace(unknownWords, '') })
  }
  const isLive = below(2) === 0
  let mails = 0
  let validity = 1_000

  const own = async () => {
    const folders = await asOther('INBOX', client => client.list())
    return folders
      .map(({ path }) => path)
      .filter(path => path !== 'INBOX' && !/^(Drafts|Sent|Junk|Archive|Trash)$/.test(path))
  }
  const inSome = async (work: (client: ImapFlow, uids: number[], path: string) => Promise<unknown>) => {
    const path = pick(['INBOX', 'INBOX', 'INBOX', ...FOLDERS, ...(await own())])
    await asOther(path, async client => {
      const all =
        client.mailbox && client.mailbox.exists > 0 ? await client.search({ all: true }, { uid: true }) : []
      const uids = (all || []).filter(() => below(3) === 0)
      log(path, uids.join())
      await work(client, uids, path)
    })
  }
  const withSome = (work: (client: ImapFlow, range: string, path: string) => Promise<unknown>) =>
    inSome(async (client, uids, path) => uids.length > 0 && work(client, uids.join(), path))
  const onUids = { uid: true }

  const changes: Record<string, () => Promise<unknown>> = {
    deliver: () =>
      inSome(async (client, _uids, path) => {
        for (let left = 1 + below(3); left > 0; left--)
          await client.append(
            path,
            testMail({ subject: `m${++mails}` }),
            pick([[], ['\\Seen'], ['\\Flagged']]),
          )
      }),
    /** As many come as go. */
    replace: () =>
      withSome(async (client, range, path) => {
        await client.messageDelete(range, onUids)
        for (const _uid of range.split(',')) await client.append(path, testMail({ subject: `m${++mails}` }))
      }),
    delete: () => withSome((client, range) => client.messageDelete(range, onUids)),
    flag: () =>
      withSome((client, range) =>
        client[pick(['messageFlagsAdd', 'messageFlagsRemove'] as const)](
          range,
          [pick(['\\Seen', '\\Flagged', '\\Answered'])],
          onUids,
        ),
      ),
    move: () =>
      withSome((client, range, path) =>
        client.messageMove(range, pick(FOLDERS.filter(other => other !== path)), onUids),
      ),
    copy: () =>
      withSome((client, range, path) =>
        client.messageCopy(range, pick(FOLDERS.filter(other => other !== path)), onUids),
      ),
    renumber: async () => {
      const path = pick([...FOLDERS, ...(await own())])
      // The server drops whoever has the folder open.
      if (below(2) === 0) await asOther('Drafts', () => server.setUidValidity(user, path, ++validity))
    },
    create: () => asOther('INBOX', client => client.mailboxCreate(pick(OWN_FOLDERS))),
    rename: async () => {
      const [from] = await own()
      const to = OWN_FOLDERS.find(name => name !== from)!
      if (from) await asOther('INBOX', client => client.mailboxRename(from, to)).catch(() => {})
    },
    remove: async () => {
      const [path] = await own()
      if (!path) return
      await asOther('INBOX', async client => {
        await client.mailboxDelete(path)
        if (below(2) === 0) await client.mailboxCreate(path)
      }).catch(() => {})
    },
  }
  const names = [
    ...Object.keys(changes),
    'deliver',
    'deliver',
    'replace',
    'replace',
    'replace',
    'delete',
    'flag',
    'move',
  ]
  const change = async () => {
    for (let left = below(4); left > 0; left--) {
      const name = pick(names)
      log('on the server:', name)
      await changes[name]!()
    }
  }
  const markSome = async () => {
    const rows = (await app.insist('rows')).filter(row => row.accountId === id && row.uid > 0)
    const row = rows.length > 0 && pick(rows)
    if (!row) return
    const { pid, uid, path } = row
    const kind = seed < FIRST_WITH_TAGS ? 0 : below(3)
    if (kind === 1) return app.run('tagMail', pick(['Tax', 'Family']), below(3) > 0, pid)
    if (kind === 2) {
      const color = pick(['blue', 'red', 'none'])
      return app.run('ask', 'set-flag-color-for-mails', color, [uid], [pid], [id], [path], 'add')
    }
    const state = pick(['seen', 'unseen'] as const)
    await app.run('ask', 'set-mails-as-seen-or-unseen', state, [uid], id, path, [pid])
  }

  hideExtensions()
  await changes.deliver!()
  await app.run('sync', [id])
  for (let round = 0; round < ROUNDS; round++) {
    await app.run('hurry', 100)
    if (isLive) await app.run('goLive', [id])
    await change()
    const [command, fault, times] = [pick(COMMANDS), below(40), pick([1, 2, Infinity, Infinity])]
    const kill = (line: string) => {
      app.kill()
      return line
    }
    // A kill hits all accounts of the app.
    const action = fault === 0 ? { edit: kill } : FAULTS[fault % 8]
    if (action) proxy.onCommand(command, action, times)
    log('sync', action ? [command, action, times] : 'without a fault')
    const ask = pick([{ forceFreshList: true }, { forceFreshList: true }, {}, {}, { userRequested: true }])
    await Promise.all([app.run('sync', [id], ask), below(2) === 0 && change(), below(3) === 0 && markSome()])
    hideExtensions()
    if (below(20) === 0) app.kill()
  }

  await app.insist('rows')
  await app.run('hurry', 100)
  if (isLive) await app.run('goLive', [id])
  const waits = async () =>
    (await app.insist('queue')).some(action => action.mail_account_id === id && action.status !== 'failed')
  for (let left = 20; left > 0 && (await waits()); left--) {
    await app.run('drainQueue', id)
    // Where the mail of a change is by now, a sync tells. The server hears of the change after that.
    if (await waits()) await app.run('sync', [id])
  }
  await app.run('discardFailed')
  log('the last sync')
  proxy.commands.length = 0
  let synced: boolean | undefined
  while (synced === undefined) synced = await app.run('sync', [id])
  const folders = await asOther('INBOX', client => client.list())
  const onServer: string[] = []
  for (const { path } of folders)
    await asOther(path, async client => {
      if (!client.mailbox || client.mailbox.exists === 0) return
      for (const { uid, envelope, flags } of await client.fetchAll('1:*', {
        uid: true,
        envelope: true,
        flags: true,
      }))
        onServer.push(
          describeMail(path, uid, envelope!.subject!, flags!, `The text of ${envelope!.subject}.`),
        )
    })
  let here: string[] | undefined
  while (!here) here = await app.run('mails', id)
  const commands = () => proxy.commands.slice(0, 80).join('\n')
  assert.deepEqual(
    here.sort(),
    onServer.sort(),
    `without ${hidden}${isLive ? ', live' : ''}\n${process.env.SEED_LOG ? commands() : ''}`,
  )
  assert.ok(synced, 'the last sync failed')
}

/** So many accounts share an app, which takes far longer to start than to sync. */
const ACCOUNTS_OF_APP = 12

describe('after a random run, one sync makes the copy equal the mailbox', {
  concurrency: ACCOUNTS_OF_APP,
}, () => {
  const apps = new Map<number, App>()
  after(() => {
    for (const app of apps.values()) app.remove()
  })
  for (const [index, seed] of SEEDS.entries()) {
    test(`seed ${seed}`, async () => {
      const number = Math.floor(index / ACCOUNTS_OF_APP)
      if (!apps.has(number)) apps.set(number, new App())
      const app = apps.get(number)!
      const account = await addAccount(app, server, `s${seed}@example.test`)
      try {
        await runSeed(seed, app, account)
      } finally {
        await app.run('stopLive', account.id)
        await account.close()
      }
    })
  }
})
