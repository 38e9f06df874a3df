import assert from 'node:assert/strict'
import { after, afterEach, before, test } from 'node:test'
import { type Dovecot, startDovecot } from '#test/servers/dovecot.ts'
import { type LineProxy, startLineProxy } from '#test/servers/lineProxy.ts'
import { provideTestAccounts } from '#test/mailAccounts.ts'
import { useImapflow } from './useImapflow.ts'

let server: Dovecot
let proxy: LineProxy
before(async () => {
  server = await startDovecot()
  proxy = await startLineProxy(server.port)
})
const accounts = provideTestAccounts()
const pool = useImapflow()
after(async () => {
  await pool.cleanupAllImapConnections()
  await proxy.stop()
  await server.stop()
})

test('twenty', async () => {
  accounts.save(1, { incoming_port: proxy.port })
  const clients = await Promise.all(Array.from({ length: 20 }, () => pool.leaseImapClient(1)))
  assert.equal(new Set(clients).size, 1)
  console.log(proxy.commands)
  for (const client of clients) pool.releaseImapClient(1, client)
})
