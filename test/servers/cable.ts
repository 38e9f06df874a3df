import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'

/** A way to a local port that can be pulled out: connections break, and new ones are refused. */
export async function startCable(serverPort: number) {
  const open = new Set<Socket>()
  const listener = createServer(client => {
    const server = connect(serverPort, '127.0.0.1')
    for (const [from, to] of [
      [client, server],
      [server, client],
    ] as const) {
      open.add(from)
      from.setNoDelay().pipe(to)
      from.on('error', () => to.destroy()).on('close', () => open.delete(from))
    }
  })
  const listen = (port: number) => once(listener.listen(port, '127.0.0.1'), 'listening')
  await listen(0)
  const { port } = listener.address() as AddressInfo
  return {
    port,
    plugIn: () => listen(port),
    pullOut(): void {
      listener.close()
      for (const socket of open) socket.destroy()
    },
  }
}
