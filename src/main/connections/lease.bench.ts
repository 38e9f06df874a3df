/*
 * Times leasing and releasing a client that is already connected against one NOOP round trip to a
 * local Dovecot. The lease before the measurement opens the connection, so no round pays for
 * connecting.
 */
import { ratio } from '#test/bench.ts'
import { provideTestAccounts } from '#test/mailAccounts.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { cleanupAllImapConnections, leaseImapClient, releaseImapClient } from './useImapflow.ts'

const ROUNDS = 200

const server = await startDovecot()
provideTestAccounts().save(1, { incoming_port: server.port })
const client = (await leaseImapClient(1))!
releaseImapClient(1, client)

await ratio(
  'a lease of a connected client, against a NOOP to a server on this computer',
  async () => releaseImapClient(1, await leaseImapClient(1)),
  () => client.noop(),
  0.1,
  ROUNDS,
)

await cleanupAllImapConnections()
await server.stop()
