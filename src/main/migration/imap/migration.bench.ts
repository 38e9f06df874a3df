import assert from 'node:assert/strict'
import { ImapFlow } from 'imapflow'
import { ratio } from '#test/bench.ts'
import { createTestProfile } from '#test/profile.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { testMail } from '#test/syncedAccount.ts'
import type { MigrationEndpoint } from './imapModel.ts'
import { MigrationSession } from './MigrationSession.ts'
import { runMigration } from './runMigration.ts'

const MAILS = 5_000

const profile = createTestProfile()
const { host, port, stop } = await startDovecot({ users: { from: 'secret', to: 'secret' }, quota: '1G' })
const endpoint = (username: string): MigrationEndpoint => ({
  mode: 'manual',
  host,
  port,
  secure: false,
  username,
  password: 'secret',
})
let folders = 0

async function connect(user: string): Promise<ImapFlow> {
  const client = new ImapFlow({
    host,
    port,
    secure: false,
    doSTARTTLS: false,
    auth: { user, pass: 'secret' },
    logger: false,
  })
  await client.connect()
  return client
}

async function migrate(): Promise<void> {
  const mapping = {
    sourcePath: 'INBOX',
    destinationPath: `Copy ${++folders}`,
    enabled: true,
    sourceMessageCount: MAILS,
  }
  const config = {
    source: endpoint('from'),
    destination: endpoint('to'),
    folderMappings: [mapping],
    deltaMode: true,
    maxRetries: 3,
  }
  assert.equal((await runMigration(new MigrationSession(config))).totalMigrated, MAILS)
}

async function fetchAndAppend(): Promise<void> {
  const [from, to] = [await connect('from'), await connect('to')]
  const { path } = await to.mailboxCreate(`Copy ${++folders}`)
  await from.mailboxOpen('INBOX', { readOnly: true })
  for await (const { source, flags, internalDate } of from.fetch('1:*', {
    source: true,
    flags: true,
    internalDate: true,
  }))
    await to.append(path, source!, [...flags!], internalDate)
  await Promise.all([from.logout(), to.logout()])
}

const filler = await connect('from')
for (let count = 0; count < MAILS; count++)
  await filler.append('INBOX', testMail({ body: 'Some words. '.repeat(60) }))
await filler.logout()

await ratio('migrating 5,000 mails against a bare fetch and append', migrate, fetchAndAppend, 1.5, 1)
await stop()
profile.remove()
