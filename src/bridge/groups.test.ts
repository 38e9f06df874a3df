/*
 * Runs the complete bridge without the app: an event emitter plays the pushing side of the main
 * process, and an array records what the page's side sends. The tests follow the data both ways,
 * from a method's arguments to the channel and from an answer or event back to the caller.
 */
import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { test } from 'node:test'
import { type AppBridge, createAppBridge } from './appBridge.ts'

function openBridge() {
  const main = new EventEmitter()
  const sent: unknown[][] = []
  const bridge = createAppBridge({
    platform: 'linux',
    byteUnits: undefined,
    pathOfFile: async () => '',
    invoke: async (...call) => sent.push(call),
    send: (...call) => void sent.push(call),
    on(channel, listener) {
      main.on(channel, listener)
      // Takes away one registration. `createCalls` wraps each callback in a function of its own,
      // so this is exactly the one that was added here, even if the page passed the same callback
      // twice.
      return () => main.off(channel, listener)
    },
  })
  return { bridge, main, sent }
}

test('methods that shape their arguments send what the main process reads', async () => {
  // Ten arguments. The method fills up the six that are left out, from `null, false` on.
  const mail = [1, '<p>Hi</p>', 'Hi', 'ben@example.org', 'me@example.org', '', '', '', null, '[]'] as const
  // Two of the cases show `deleteMessagesFromMailbox` taking two forms of arguments and sending
  // the same: with the list of message ids, that list is dropped, '3' becomes 3 and only the first
  // of the folders is sent. A `sealed` of 'true' is sent as false, since it is text and no
  // boolean.
  const cases: [(bridge: AppBridge) => unknown, unknown[]][] = [
    [
      ({ smtpAPI }) => smtpAPI.sendSMTPMail(...mail),
      ['send-smtp-mail', ...mail, null, false, undefined, null, null, null],
    ],
    [
      ({ emailAPI }) => emailAPI.getMailsByMailboxIdPaged('1-INBOX'),
      ['get-mails-for-mailboxid-paged', '1-INBOX', undefined, undefined, 'newest', 'all'],
    ],
    [
      ({ emailAPI }) => emailAPI.getAllMailsForSenderEmail('ben@example.org', null),
      ['get-all-mails-for-sender-email', 'ben@example.org', 100, 0],
    ],
    [
      ({ emailAPI }) => emailAPI.deleteMessagesFromMailbox([7], [70], ['<a@b>'], '3', ['Trash', 'Junk']),
      ['delete-messages-from-mailbox', [7], [70], 3, 'Trash'],
    ],
    [
      ({ emailAPI }) => emailAPI.deleteMessagesFromMailbox([7], [70], 3, 'Trash'),
      ['delete-messages-from-mailbox', [7], [70], 3, 'Trash'],
    ],
    [
      ({ automationRulesAPI }) => automationRulesAPI.runOnFolder('job', 'rule', '1-INBOX', 'preview'),
      [
        'automation-rules:run-on-folder',
        { jobId: 'job', ruleId: 'rule', mailboxId: '1-INBOX', previewId: 'preview' },
      ],
    ],
    [
      ({ windowAPI }) => windowAPI.resizeComposeImages([], 'small', 'true' as never),
      ['resize-compose-images', { files: [], preset: 'small', sealed: false }],
    ],
    [({ smimeAPI }) => smimeAPI.listCertificates(null), ['smime:list-certificates', {}]],
    [
      ({ imapMigrationAPI }) => imapMigrationAPI.start({ since: new Date(0), onDone() {} } as never),
      ['imap-migrate:start', { since: '1970-01-01T00:00:00.000Z' }],
    ],
  ]
  for (const [call, expected] of cases) {
    // A new bridge for each case, so that `sent` must hold exactly this one call.
    const { bridge, sent } = openBridge()
    await call(bridge)
    assert.deepEqual(sent, [expected])
  }
})

test('every method hands the answer of the main process on unread, since only the page can read it', async () => {
  // Compared by identity below: a method that copied or unwrapped the answer would fail.
  const answer = {}
  let hasAsked = false
  const bridge = createAppBridge({
    platform: 'linux',
    byteUnits: undefined,
    pathOfFile: async () => '',
    invoke: async () => {
      hasAsked = true
      return answer
    },
    send() {},
    on: () => () => {},
  })
  let asking = 0
  const check = async (api: object) => {
    for (const [name, member] of Object.entries(api)) {
      if (typeof member === 'object' && member) await check(member)
      if (typeof member !== 'function') continue
      hasAsked = false
      // The arguments fit hardly any method. The promise turns an immediate throw into a
      // rejection, which becomes null: a method that fails before it asks is passed over, one that
      // fails after asking does not return `answer` and fails the test.
      const result = await new Promise(resolve => resolve(member({}, [], {}))).catch(() => null)
      if (hasAsked) assert.equal(result, answer, name)
      asking += Number(hasAsked)
    }
  }
  await check(bridge)
  // Guards against a test that passes because too many methods were passed over.
  assert.ok(asking > 300, String(asking))
})

for (const [method, channel] of [
  ['onInitData', 'init-compose-mail-data'],
  ['onThreadWindowInit', 'init-thread-window-data'],
] as const) {
  test(`${method} gets the latest payload that came before it asked, or waits for one`, async () => {
    const { bridge, main } = openBridge()
    const received: unknown[] = []
    main.emit(channel, 'replaced')
    main.emit(channel, 'early')
    bridge.windowAPI[method](payload => received.push(payload))
    // Even a payload that is already there arrives after the call has returned, one microtask
    // later.
    assert.equal(received.length, 0)
    await Promise.resolve()

    // 'early' has been handed out, so this callback waits. 'late' then arrives once, although two
    // callbacks were passed in.
    bridge.windowAPI[method](payload => received.push(payload))
    main.emit(channel, 'late')
    await Promise.resolve()
    assert.deepEqual(received, ['early', 'late'])
  })
}

test('a callback that is subscribed twice runs twice, until each subscription has ended', t => {
  const { bridge, main } = openBridge()
  const callback = t.mock.fn()
  const stopFirst = bridge.automationRulesAPI.onUpdated(callback)
  bridge.automationRulesAPI.onUpdated(callback)
  main.emit('automation-rules-updated', [])
  stopFirst()
  main.emit('automation-rules-updated', [])
  // Two calls for the first event and one for the second, after one subscription has ended.
  assert.equal(callback.mock.callCount(), 3)
})
