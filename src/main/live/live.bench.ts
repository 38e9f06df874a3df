/*
 * Measures how long a new mail takes until it is stored, and how much processor time is used while
 * nothing happens. The first part runs the live sync of three accounts in this process; its world
 * is closed before the second part starts the whole app and compares its idle time before and
 * after reading five mails. The order matters, as each idle span must follow a pause in which
 * earlier work dies down.
 */
import { once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { startAppWithMail } from '#test/appWithMail.ts'
import { median, reportRatio } from '#test/bench.ts'
import { familyOf, readOfProcess } from '#test/processTree.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { liveInboxClient } from './monitors/runningMonitors.ts'

const ROUNDS = 7
/** The live sync waits this long for more mail before it fetches. */
const QUIET_TIME_MS = 500
const IDLE_MS = 20_000
const GARBAGE_MS = 20_000
/** What follows the set-up of an account is done by then. */
const SETTLE_MS = 60_000

const world = await startMailWorld({ encrypted: true })
const server = await world.server()
const accounts = [await world.addAccount(), await world.addAccount(), await world.addAccount()] as const
for (const account of accounts) {
  await account.sync()
  await account.goLive()
}

const [account] = accounts
/**
 * A plain connection without the app behind it, which shows how soon the server itself reports a
 * mail.
 */
const bare = await account.other('INBOX')
const stored: number[] = []
const reported: number[] = []
for (let round = 0; round < ROUNDS; round++) {
  void bare.idle()
  // Both must be idling before the delivery, or the time to get there would be measured too.
  await until(() => liveInboxClient(account.id)?.idling && bare.idling)
  await server.deliver(account.user, testMail())
  const deliveredAt = performance.now()
  await once(bare, 'exists')
  // A report after 20 ms gives a reference of 520 ms.
  reported.push(performance.now() - deliveredAt + QUIET_TIME_MS)
  await until(() => account.rows('INBOX').length > round)
  stored.push(performance.now() - deliveredAt)
}
reportRatio(
  'new mail until it is stored, against its report and the quiet time',
  median(stored),
  median(reported),
  1.15,
)

// The engine collects its garbage for some seconds after work.
await delay(GARBAGE_MS)
const usedBefore = process.cpuUsage()
await delay(IDLE_MS)
const { user, system } = process.cpuUsage(usedBefore)
// `cpuUsage` counts microseconds, hence the division by 1000. A hundredth of a core over 20,000 ms
// is 200 ms.
reportRatio(
  'processor time of three idle accounts, against a hundredth of a core',
  (user + system) / 1000,
  IDLE_MS / 100,
  1,
)
await world.close()

const read = ['One', 'Two', 'Three', 'Four', 'Five']
const { app, openMail, shows, close } = await startAppWithMail({
  mails: read.map(subject => testMail({ subject })),
})
for (const subject of read) await shows(subject)

/** Of all its processes. */
async function idleMilliseconds(): Promise<number> {
  // The process name in `stat` may contain spaces, so counting starts behind its closing bracket.
  // From there 11 and 12 are the user and system time in ticks, taken as 10 ms each: 12 and 8
  // ticks make 200 ms.
  const used = () =>
    familyOf(app.pid())
      .flatMap(pid => readOfProcess(pid, 'stat').split(') ').at(-1)!.split(' ').slice(11, 13))
      .reduce((sum, ticks) => sum + Number(ticks) * 10, 0)
  const before = used()
  await delay(IDLE_MS)
  return used() - before
}

await delay(SETTLE_MS)
const unread = await idleMilliseconds()
for (const subject of read) await openMail(subject)
await delay(GARBAGE_MS)
reportRatio(
  'processor time of the idle app once five mails were read, against before',
  await idleMilliseconds(),
  unread,
  2,
)
await close()
