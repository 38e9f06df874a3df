/*
 * Measures what 50 rules add to the first sync of 10,000 mails, in processor time and as a ratio
 * to the same sync without rules. Each sync gets an account of its own in one shared world. The
 * mails of the second are then judged once more, one by one, for the cost without the limit to the
 * newest.
 */
import { isBackgroundHydrationRunning } from '#main/connections/SyncState.ts'
import { reportRatio } from '#test/bench.ts'
import { fillInbox } from '#test/mail/generatedMail.ts'
import { testRule } from '#test/rules.ts'
import { startMailWorld, until } from '#test/syncedAccount.ts'
import { actOn, judgeMail } from './engine/ruleRun.ts'
import { replaceAutomationRules } from './store/AutomationRuleDAO.ts'

const MAILS = 10_000
const RULES = 50
const FIELDS = ['subject', 'from', 'recipient', 'body', 'attachment_name']
const LIMIT_MS = 10 * 60_000

const world = await startMailWorld({ encrypted: true })
world.database.settings.set('appSettings.logging.enableDebugLogs', false)

/** Processor time, of all threads: on a busy machine it is steadier than the clock. */
async function costMs(work: () => Promise<unknown>): Promise<number> {
  const before = process.cpuUsage()
  await work()
  // Given the earlier reading, cpuUsage returns the difference in microseconds, hence the division
  // by 1000.
  const { user, system } = process.cpuUsage(before)
  return (user + system) / 1000
}

async function firstSync(ruleCount: number) {
  const account = await world.addAccount()
  await fillInbox(await world.server(), account.user, MAILS)
  replaceAutomationRules(
    Array.from({ length: ruleCount }, (_, number) =>
      testRule(
        [[FIELDS[number % FIELDS.length]!, 'contains', `nowhere ${number}`]],
        [['move_to_mailbox', account.mailboxId('Archive')]],
      ),
    ),
  )
  const ms = await costMs(async () => {
    await account.sync()
    // Background work goes on after the sync has returned; without this wait its cost would be
    // left out.
    await until(() => !isBackgroundHydrationRunning(), LIMIT_MS)
  })
  return { account, ms }
}

const bare = await firstSync(0)
const ruled = await firstSync(RULES)
reportRatio(
  'a sync of 10,000 mails with 50 rules that match nothing, against one without rules',
  ruled.ms,
  bare.ms,
  1.3,
)

// A sync runs rules on its newest mails only. This is what it would cost if every mail met them.
const pids = ruled.account.rows('INBOX').map(row => row.pid)
const allMs = await costMs(async () => {
  for (const pid of pids) {
    const judgement = judgeMail(pid, () => undefined)
    if (judgement) await actOn(judgement)
  }
})
// The judging was measured alone, so the bare sync is added to make the two sides comparable.
reportRatio('the same with the rules judging every mail', bare.ms + allMs, bare.ms, 1.3)
await world.close()
