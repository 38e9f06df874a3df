/*
 * Checks the thread build on tiny made-up mailboxes, where `inputOf` fills in whatever a case
 * leaves out. A table of cases covers the joining rules, and single tests cover the shape of a
 * thread, the repairs and the parsing of addresses. The last tests send jobs packed by `jobOf`
 * through worker pools, to see how these deal with builds that throw, are shut down or hang.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { addressesOf } from './addresses.ts'
import type { BuildJob } from './buildPlan.ts'
import { type BuildInput, type BuildMail, buildThreads } from './buildThreads.ts'
import { createThreadBuilderPool } from './threadBuilderPool.ts'

const HOUR = 3_600_000
const WEEK = 7 * 24 * HOUR

/** The pids count from 1; without more, mail N has the id N@x, is N ms old and goes from Bob to the user. */
function inputOf(mails: Partial<BuildMail>[], context: Partial<BuildInput> = {}): BuildInput {
  // The pids are given before the sorting below, so a case can name its mails by their position
  // whatever their dates. The mail's own fields come last and win over the defaults.
  const rows = mails.map((mail, index) => ({
    ...{
      pid: index + 1,
      uid: index + 101,
      message_id: `${index + 1}@x`,
      date: index + 1,
      subject: 'Big plan',
    },
    ...{
      in_reply_to: null,
      mail_references: null,
      mailbox_id: '1-INBOX',
      mail_from: 'bob@x',
      mail_to: 'me@x',
      mail_cc: null,
    },
    ...mail,
  }))
  // `buildThreads` relies on this order: newest first, equal dates by pid. The own address is
  // spelled Me@x while the mails carry me@x, so the comparison has to disregard case.
  return {
    mailAccountId: 1,
    mails: rows.sort((a, b) => b.date! - a.date! || a.pid - b.pid),
    ownAddresses: ['Me@x'],
    ...context,
  }
}

/**
 * No case contains missing@x. Two orphans with this default name the same missing mail and may be
 * joined for that alone; cases about other rules therefore use different ids, such as gone@x and
 * lost@x.
 */
const orphan = (mail: Partial<BuildMail>) => ({ in_reply_to: 'missing@x', ...mail })
/**
 * alias@x is not among the own addresses, so only the Sent folder tells that it is the user's.
 */
const fromAlias = { mail_from: 'alias@x', mailbox_id: '1-Sent' }

/**
 * The expected threads are lists of pids. Some neighbours stand on both sides of a limit: a gap of
 * exactly WEEK joins and WEEK + 1 does not; a longer subject joins after 1 ms but not after 30
 * hours, yet after 100 hours it does if the user answers that sender.
 */
const CASES: [
  name: string,
  mails: Partial<BuildMail>[],
  threads: number[][],
  context?: Partial<BuildInput>,
][] = [
  ['the same subject alone joins nothing', [{}, {}], [[1], [2]]],
  ['References link the mails in them', [{}, {}, { mail_references: '["1@x","gone@x","2@x"]' }], [[1, 2, 3]]],
  [
    'a shared made-up id names nobody',
    [{ message_id: 'abc' }, { message_id: 'abc' }, { in_reply_to: 'abc', mail_from: 'eve@x' }],
    [[1], [2], [3]],
  ],
  [
    'replies to one missing mail',
    [orphan({ mail_from: 'a@x' }), orphan({ mail_from: 'b@x' }), orphan({ subject: 'Lunch' })],
    [[1, 2], [3]],
  ],
  ['an orphan within the week', [{ date: 0 }, orphan({ date: WEEK, subject: 'Re: big plan' })], [[1, 2]]],
  ['an orphan after the week', [{ date: 0 }, orphan({ date: WEEK + 1 })], [[1], [2]]],
  [
    'orphans of two people who have written to one address of a shop, and what the user answers one of them',
    [
      orphan({ mail_from: 'ann@x', mail_to: 'orders@x' }),
      { in_reply_to: 'gone@x', mail_to: 'orders@x' },
      { in_reply_to: 'lost@x', mail_from: 'me@x', mail_to: 'ann@x' },
    ],
    [[1, 3], [2]],
  ],
  [
    'what others answer in a group that the user has written to',
    [
      { mail_from: 'me@x', mail_to: 'team@x' },
      orphan({ mail_cc: 'team@x' }),
      { in_reply_to: 'lost@x', mail_from: 'eve@x', mail_cc: 'team@x' },
    ],
    [[1, 2, 3]],
  ],
  [
    'an orphan of somebody else, after an answer of the user that went to all',
    [
      { mail_from: 'ann@x', mail_to: 'orders@x' },
      { in_reply_to: '1@x', mail_from: 'me@x', mail_to: 'ann@x', mail_cc: 'orders@x' },
      orphan({ mail_to: 'orders@x' }),
    ],
    [[1, 2], [3]],
  ],
  ['an orphan that shares only the user', [{}, orphan({ mail_from: 'eve@x' })], [[1], [2]]],
  [
    'an orphan that shares only a sender of the Sent folder',
    [fromAlias, orphan(fromAlias)],
    [[1], [2]],
    { sentMailboxIds: ['1-Sent'] },
  ],
  [
    'a longer subject from the same sender on the same day',
    [{}, orphan({ subject: 'Big plan, revised' })],
    [[1, 2]],
  ],
  ['the same 30 hours later', [{}, orphan({ subject: 'Big plan, revised', date: 30 * HOUR })], [[1], [2]]],
  [
    'the same as an answer to that sender',
    [{}, orphan({ subject: 'Big plan, revised', date: 100 * HOUR, mail_from: 'me@x', mail_to: 'bob@x' })],
    [[1, 2]],
  ],
]

for (const [name, mails, expected, context] of CASES) {
  test(name, () => {
    const { threads } = buildThreads(inputOf(mails, context))
    // Both sorts compare as text, which is enough for pids of one digit; a pid of 10 would come
    // before 2.
    assert.deepEqual(threads.map(thread => thread.mail_pids.toSorted()).sort(), expected)
  })
}

test('copies share a node; the id comes from the root, the date from the earliest mail', () => {
  // Mails 1 and 2 are one message once the suffix is stripped, and mail 1 comes first in the
  // input, so the tree names pid 1. Reply 3 has the earliest date, so it gives `root_uid` 103 and
  // `created_at` 10, although the id is that of mail 1. Two messages are counted, but all three
  // rows are in `mail_pids`.
  const mails = [{ date: 50 }, { message_id: '1@x__dup_uid7', date: 50 }, { in_reply_to: '1@x', date: 10 }]
  assert.deepEqual(buildThreads(inputOf(mails)).threads, [
    {
      thread_id: '1:1@x',
      root_uid: 103,
      number_of_mails: 2,
      created_at: 10,
      mail_pids: [3, 1, 2],
      thread_messages: [
        { mail_pid: 1, parent_mail_pid: null, depth: 0, sort_order: 0 },
        { mail_pid: 3, parent_mail_pid: 1, depth: 1, sort_order: 1 },
      ],
    },
  ])
})

test('missing ids are made, and References cleaned', () => {
  const built = buildThreads(
    inputOf([{ message_id: '' }, { mail_references: '["2@x","a@x","a@x"]' }, { mail_references: '["3@x"]' }]),
  )
  // The made-up id contains the pid and the date, both 1 here, and then a hash in hex.
  assert.match(
    built.generatedMessageIds[0]!.generated_message_id,
    /^synthetic-1-1-[0-9a-f]+@synthetic\.invalid$/,
  )
  // Mail 3 names only itself, which leaves null; mail 2 loses its own id and the repeated one.
  // Mail 3 is listed first because the rows are read newest first.
  assert.deepEqual(built.cleanedReferences, [
    { pid: 3, cleaned_refs: null },
    { pid: 2, cleaned_refs: ['a@x'] },
  ])
})

test('the addresses of a field, and never its names', () => {
  // The comma within the quotes does not split the first piece, and the part in angle brackets
  // wins over the a@b in the name. "nobody" has no @ and gives nothing.
  assert.deepEqual(addressesOf('"Doe, a@b" <Jane@X.org>; bob@x.org (Bob), nobody'), [
    'jane@x.org',
    'bob@x.org',
  ])
  // The text starts with a bracket and so is read as JSON. The group is searched too, and its c@d
  // equals the C@d before it once in lower case.
  assert.deepEqual(
    addressesOf('[{"name":"a@b","address":"C@d"},{"group":[{"address":"e@f"},{"address":"c@d"}]}]'),
    ['c@d', 'e@f'],
  )
})

/**
 * Packs the mails as `loadBuildJob` does, for an account with no threads stored yet. Each build
 * needs a job of its own, because `planBuild` uses it up.
 */
function jobOf(...given: Parameters<typeof inputOf>): BuildJob {
  const { mails, ...context } = inputOf(...given)
  const stored = { threads: [], nodes: [], threadsOfMails: [] }
  return {
    ...context,
    mails: [new TextEncoder().encode(JSON.stringify(mails))],
    mailCount: mails.length,
    stored,
    now: 0,
  }
}

test('the worker survives a build that throws', async () => {
  const pool = createThreadBuilderPool()
  // A number as subject survives the JSON and makes the first build fail in the worker; the
  // second, given to the same pool, must still succeed.
  const builds = [pool.build(jobOf([{ subject: 5 as never }])), pool.build(jobOf([{}]))]
  assert.deepEqual(
    (await Promise.allSettled(builds)).map(build => build.status),
    ['rejected', 'fulfilled'],
  )
  // The rejections are awaited from before the shutdown begins, so that none of them goes
  // unhandled.
  const running = [pool.build(jobOf([{}])), pool.build(jobOf([{}]))].map(build =>
    assert.rejects(build, /shut down/),
  )
  await Promise.all([pool.shutdown(), ...running])
})

test('the watchdog ends a build that stands still, and one that never ends', async () => {
  // The loop never returns, so no reply ever comes. For account 2 it keeps raising the counter at
  // `PROGRESS_ROUNDS` and seems to move; for any other account it leaves the counters alone.
  const program = `import { parentPort } from 'node:worker_threads'
    parentPort.on('message', ({ job, progress }) => { for (;;) if (job.mailAccountId === 2) Atomics.add(progress, 0, 1) })`
  // A data URL lets the worker load the program without a file of its own.
  const entry = new URL(`data:text/javascript,${encodeURIComponent(program)}`)
  // Account 1 shows no progress, so 50 ms are enough to end it. The program reports no step, and
  // the error says -1.
  const stalling = createThreadBuilderPool({ entry, stallMs: 50, checkMs: 10 })
  await Promise.all(
    [1, 1].map(() => assert.rejects(stalling.build(jobOf([])), { reason: 'stalled', step: -1 })),
  )
  // The rising counter keeps this build from counting as stalled, so only the limit of 200 ms on
  // the whole build can end it.
  const endless = createThreadBuilderPool({ entry, hardMs: 200, checkMs: 10 })
  await assert.rejects(endless.build(jobOf([], { mailAccountId: 2 })), { reason: 'hard-limit' })
})
