/*
 * Compares the peak memory of importing a 1000 MB mbox with that of a 100 MB one. Run without an
 * argument, it starts itself twice as a child process with a size in megabytes. Each child writes
 * its mbox, imports it into an encrypted test database and prints its peak, which the parent reads
 * back and hands to the report.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { reportRatio } from '#test/bench.ts'
import { openTestDatabase } from '#test/database.ts'
import { filePart, mailFrom, mixed, textPart } from '#test/mail/cryptoMail.ts'
import { stopMailWork } from '#test/syncedAccount.ts'
import { importMailsFromFile } from './mailFileImport.ts'

const MAILS_IN_A_MEGABYTE = 2
const PEAK = /^peak (\d+)$/m

async function importMbox(megabytes: number): Promise<void> {
  const database = openTestDatabase({ encrypted: true })
  const filePath = join(database.folder, 'mbox')
  // Each mail carries 375,000 bytes before encoding. A line break goes in after every 76
  // characters without a space, so that the data does not stand as one long line.
  const file = filePart('data.bin', Buffer.alloc(750_000 / MAILS_IN_A_MEGABYTE, 7)).replace(
    /\S{76}/g,
    '$&\r\n',
  )
  const count = megabytes * MAILS_IN_A_MEGABYTE
  for (let n = 0; n < count; n++)
    appendFileSync(
      filePath,
      `From - Sun Oct  4 08:05:09 2026\r\n${mailFrom('bob@example.org', mixed(textPart(`Mail ${n}`), file))}\r\n`,
    )
  const folder = ensureLocalMailboxPath(['Old'])
  assert.ok(folder.ok)
  const result = await importMailsFromFile({
    format: 'mbox',
    filePath,
    mail_account_id: folder.accountId,
    mailbox_path: folder.path,
  })
  assert.equal(result.importedCount, count)
  // Node gives this in kilobytes, hence the division by 1024 in the report.
  console.log(`peak ${process.resourceUsage().maxRSS}`)
  await stopMailWork()
  await database.close()
}

/** In a process of its own, since a peak never goes down again. */
function peakOf(megabytes: number): number {
  // Throws if the child exits with an error, so a wrong import count ends the run without a ratio.
  const output = execFileSync(
    process.execPath,
    [...process.execArgv, import.meta.filename, String(megabytes)],
    { encoding: 'utf8', stdio: 'pipe' },
  )
  return Number(PEAK.exec(output)![1])
}

if (process.argv[2]) await importMbox(Number(process.argv[2]))
else
  reportRatio(
    'peak memory of importing a 1 GB mbox against 100 MB',
    peakOf(1000),
    peakOf(100),
    1.5,
    kb => `${Math.round(kb / 1024)} MB`,
  )
