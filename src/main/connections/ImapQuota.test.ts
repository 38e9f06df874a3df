/*
 * Asks two real Dovecot servers for their quota, one with its extensions and one without, and
 * records what the windows are sent. Both accounts are asked twice, then account 1 once more after
 * a mail has arrived, and at last over a line that is cut. The cache of the module carries over
 * from step to step, so their order matters.
 */
import assert from 'node:assert/strict'
import { after, before, mock, test } from 'node:test'
import type { AppWindow } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { provideTestAccounts } from '#test/mailAccounts.ts'
import { type Dovecot, startDovecot } from '#test/servers/dovecot.ts'
import { type LineProxy, startLineProxy } from '#test/servers/lineProxy.ts'
import { fetchQuotaForAccount, getAccountQuotaStatuses } from './ImapQuota.ts'
import { cleanupAllImapConnections } from './useImapflow.ts'

const accounts = provideTestAccounts()
const events: unknown[] = []
const servers: Dovecot[] = []
let proxy: LineProxy

before(async () => {
  for (const level of ['info', 'warn', 'error'] as const) mock.method(console, level, () => {})
  const page = { isDestroyed: () => false, send: (_channel: string, status: unknown) => events.push(status) }
  mock.method(windows, 'all', () => [{ isDestroyed: () => false, page }] as unknown as AppWindow[])
  for (const withoutExtensions of [false, true]) {
    servers.push(await startDovecot({ withoutExtensions, quota: '1M' }))
  }
  proxy = await startLineProxy(servers[0]!.port)
  // Account 1 goes through the proxy, so that its line can be cut later.
  accounts.save(1, { incoming_port: proxy.port })
  accounts.save(2, { incoming_port: servers[1]!.port })
})
after(async () => {
  await cleanupAllImapConnections()
  await Promise.all([proxy, ...servers].map(server => server.stop()))
})

test('windows hear of a quota when it changes', async () => {
  const unsupported = { usage: 0, limit: 0, supported: false }
  const empty = { usage: 0, limit: 1_048_576, supported: true }
  // The second round brings the same answers and must add no event.
  for (let i = 0; i < 2; i++) {
    assert.deepEqual(await fetchQuotaForAccount(1), empty)
    assert.deepEqual(await fetchQuotaForAccount(2), unsupported)
  }
  await servers[0]!.deliver('alice@example.test', `Subject: Hi\r\n\r\n${'x'.repeat(10_000)}\r\n`)
  const { usage = 0 } = (await fetchQuotaForAccount(1)) ?? {}
  assert.ok(usage >= 10_000 && usage < 20_000, `${usage}`)
  const last = { accountId: 1, ...empty, usage }
  // Five fetches, but three events: the first answer of each account and the changed usage.
  assert.deepEqual(events, [{ accountId: 1, ...empty }, { accountId: 2, ...unsupported }, last])

  const errors = mock.method(console, 'error', () => {})
  // The cut must give null rather than an unsupported quota, log no error and leave the last
  // answer in place.
  proxy.onCommand(/ GETQUOTAROOT /, { cut: 'before' }, 1)
  assert.equal(await fetchQuotaForAccount(1), null)
  assert.equal(errors.mock.callCount(), 0)
  assert.deepEqual(getAccountQuotaStatuses(), [last, { accountId: 2, ...unsupported }])
})
