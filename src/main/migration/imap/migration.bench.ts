/*
 * Times a whole server migration against a bare loop that fetches each mail and appends it. Both
 * read the same INBOX on a local Dovecot and write to different folders of the second user, so
 * neither meets the other's copies. The INBOX must be full before the first timing, and the two
 * run one after the other.
 */
import assert from 'node:assert/strict'
import { reportRatio, timeOf } from '#test/bench.ts'
import { openTestDatabase } from '#test/database.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { connectOtherProgram } from '#test/servers/otherProgram.ts'
import { testMail } from '#test/syncedAccount.ts'
import type { MigrationEndpoint } from './imapModel.ts'
import { MigrationSession } from './MigrationSession.ts'
import { runMigration } from './runMigration.ts'

const MAILS = 5_000
const DISTINCT = 100

const database = openTestDatabase()
const { host, port, stop } = await startDovecot({ users: { from: 'secret', to: 'secret' }, quota: '1G' })
const endpoint = (username: string): MigrationEndpoint => ({
  mode: 'manual',
  host,
  port,
  secure: false,
  username,
  password: 'secret',
})

async function migrate(): Promise<void> {
  const mapping = {
    sourcePath: 'INBOX',
    destinationPath: 'Migrated',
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
  // A run that left mails out would look fast, so the timing counts only if all 5,000 were copied.
  assert.equal((await runMigration(new MigrationSession(config))).totalMigrated, MAILS)
}

async function fetchAndAppend(): Promise<void> {
  // Two connections, because the appends happen while the fetch is still streaming.
  const [from, to] = [await connectOtherProgram(port, 'from'), await connectOtherProgram(port, 'to')]
  const { path } = await to.mailboxCreate('Appended')
  // Read-only, so that this pass cannot change flags that the migration reads afterwards.
  await from.mailboxOpen('INBOX', { readOnly: true })
  for await (const { source, flags, internalDate } of from.fetch('1:*', {
    source: true,
    flags: true,
    internalDate: true,
  }))
    await to.append(path, source!, [...flags!], internalDate)
  await Promise.all([from.logout(), to.logout()])
}

const filler = await connectOtherProgram(port, 'from')
for (let count = 0; count < DISTINCT; count++)
  await filler.append('INBOX', testMail({ body: 'Some words. '.repeat(60) }))
await filler.mailboxOpen('INBOX')
// Copies land at the end, so 1:100 stays the appended mails: 49 passes bring 100 to 5,000. MAILS
// must be a multiple of DISTINCT, or the last pass overshoots.
for (let count = DISTINCT; count < MAILS; count += DISTINCT)
  await filler.messageCopy(`1:${DISTINCT}`, 'INBOX')
await filler.logout()

// Once each: thousands of commands are their own average.
const [bare, migrated] = [await timeOf(fetchAndAppend), await timeOf(migrate)]
reportRatio('migrating 5,000 mails against a bare fetch and append', migrated, bare, 1.5)
await stop()
await database.close()
