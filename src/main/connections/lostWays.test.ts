/*
 * Follows real loopback connections and checks which of them closeLostConnections destroys. The
 * steps build on each other, since every pass updates the address remembered for each way.
 */
import assert from 'node:assert/strict'
import { Socket } from 'node:dgram'
import { once } from 'node:events'
import { type AddressInfo, connect, createServer } from 'node:net'
import { test } from 'node:test'
import { closeLostConnections, followWay } from './lostWays.ts'

test('a connection from an address that no longer leads to its server is closed, one whose way is as before stays', async t => {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const connectFrom = async (localAddress: string) => {
    const socket = connect({ host: '127.0.0.1', port, localAddress })
    t.after(() => socket.destroy())
    await once(socket, 'connect')
    followWay(socket)
    return socket
  }
  // Linux answers to all of 127.0.0.0/8, but no interface bears the second address.
  const usual = await connectFrom('127.0.0.1')
  const elsewhere = await connectFrom('127.0.0.2')
  assert.equal(await closeLostConnections(), false, 'new connections still get through from there')
  assert.equal(elsewhere.destroyed, false)

  // With no way at all, null is remembered and nothing is closed; the next pass reports true
  // because of that null.
  const { mock } = t.mock.method(Socket.prototype, 'connect', () => {
    throw new Error('ENETUNREACH')
  })
  assert.equal(await closeLostConnections(), false)
  mock.restore()
  assert.equal(await closeLostConnections(), true, 'the network that is back may be another one')

  const late = await connectFrom('127.0.0.2')
  server.close()
  assert.deepEqual([await closeLostConnections(), await closeLostConnections()], [true, false])
  assert.deepEqual([usual.destroyed, elsewhere.destroyed, late.destroyed], [false, false, true])
})
