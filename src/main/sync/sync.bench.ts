/*
 * Measures first and idle syncs against a local Dovecot and reports them as ratios to work done on
 * the same machine, so that the speed of that machine matters less. Each sync runs in a child
 * process that sends back its figures. The runs for 10,000 and 50,000 mails serve several reports.
 * The one for 25,000 is made if mbsync and notmuch are installed, as their processor time is its
 * yardstick.
 */
import { execFileSync, fork, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { reportRatio } from '#test/bench.ts'
import { fillInbox } from '#test/mail/generatedMail.ts'
import type { FirstSyncFigures } from '#test/processes/measuredSync.ts'
import { startDovecot } from '#test/servers/dovecot.ts'

const SIZES = [10_000, 25_000, 50_000]
const LONGEST_TURN_MS = 50

const userOf = (count: number) => `mails${count}@example.test`
const server = await startDovecot({
  users: Object.fromEntries(SIZES.map(count => [userOf(count), 'secret'])),
  quota: '10G',
})

/** In a process of its own, so that its memory and processor time are its alone. */
async function firstSync(count: number): Promise<FirstSyncFigures> {
  // Filled before the child starts, so that making the mails is not part of its figures.
  await fillInbox(server, userOf(count), count)
  const child = fork(
    fileURLToPath(import.meta.resolve('#test/processes/measuredSync.ts')),
    [`${server.port}`, userOf(count)],
    // With the heap that `script/start` gives the app.
    { execArgv: ['--max-semi-space-size=16'], stdio: ['ignore', 'ignore', 'inherit', 'ipc'] },
  )
  // Both listeners are set before anything is awaited, so an early exit is not missed. The result
  // of once is an array of arguments, and the inner brackets take the first argument of the
  // message.
  const [[figures]] = await Promise.all([once(child, 'message'), once(child, 'exit')])
  return figures
}

/** The processor time that the two programs take to copy and index the mailbox. */
function copyAndIndexMs(user: string): number {
  const folder = mkdtempSync(join(tmpdir(), 'pendravell-'))
  const mail = join(folder, 'mail')
  mkdirSync(mail)
  writeFileSync(
    join(folder, 'mbsyncrc'),
    `FSync no\n\nIMAPStore far\nHost 127.0.0.1\nPort ${server.port}\nUser ${user}\nPass secret\nSSLType None\nAuthMechs LOGIN\n\n` +
      `MaildirStore near\nInbox ${mail}/INBOX\n\nChannel all\nFar :far:\nNear :near:\nCreate Near\nSync Pull\nSyncState *\n`,
  )
  writeFileSync(join(folder, 'notmuchrc'), `[database]\npath=${mail}\n`)
  // Joined with && so that a failure of either program ends the script with an error and gives no
  // figure that is too low.
  const script = 'mbsync -qq -c mbsyncrc -a && NOTMUCH_CONFIG=notmuchrc notmuch new --quiet && times'
  // The shell's times prints two lines, its own time and that of its children. The last one covers
  // mbsync and notmuch.
  const ofChildren = execFileSync('sh', ['-c', script], { cwd: folder, encoding: 'utf8' })
    .trim()
    .split('\n')
    .at(-1)!
  rmSync(folder, { recursive: true })
  // Adds user and system time: '0m1.50s 0m0.25s' gives 1500 + 250 = 1750 ms.
  return [...ofChildren.matchAll(/(\d+)m([\d.]+)s/g)].reduce(
    (ms, [, m, s]) => ms + (Number(m) * 60 + Number(s)) * 1000,
    0,
  )
}

/**
 * One after the other, so that the two runs do not compete for the processor.
 */
const small = await firstSync(10_000)
const large = await firstSync(50_000)
reportRatio(
  'the headers of 50,000 mails, against inserting their rows',
  large.headersMs,
  large.bareInsertMs,
  1.5,
)
reportRatio(
  'the longest turn of the event loop in that sync, against its bound',
  large.longestTurnMs,
  LONGEST_TURN_MS,
  1,
)
reportRatio(
  'peak memory with 50,000 mails, against 10,000',
  large.peakMb,
  small.peakMb,
  1.5,
  mb => `${mb} MB`,
)
for (const [count, { idleSyncMs, listAndStatusMs }] of [
  ['10,000', small],
  ['50,000', large],
] as const) {
  reportRatio(
    `a sync of ${count} mails with nothing to do, against LIST and STATUS`,
    idleSyncMs,
    listAndStatusMs,
    2,
  )
}
// The error is set when a program could not be started at all, as when it is not installed.
if (['mbsync', 'notmuch'].some(program => spawnSync(program, ['--version']).error)) {
  console.log('– processor time of a first sync: needs mbsync and notmuch (the packages isync and notmuch)')
} else {
  // This has to come before copyAndIndexMs, because it also fills the mailbox that the two
  // programs then copy.
  const { processorMs } = await firstSync(25_000)
  reportRatio(
    'processor time of a first sync of 25,000 mails, against mbsync and notmuch',
    processorMs,
    copyAndIndexMs(userOf(25_000)),
    1,
  )
}
await server.stop()
