import { connect } from 'node:net'

/** Resolves once the server takes a connection, over which nothing is sent. */
export async function reachServer(
  { host, port, localAddress }: { host: string; port: number; localAddress?: string },
  limitMs: number,
): Promise<void> {
  const socket = connect({ host, port, localAddress, timeout: limitMs })
  try {
    await new Promise<void>((resolve, reject) => {
      socket.once('connect', resolve)
      socket.once('timeout', () => reject(new Error('timeout')))
      socket.on('error', reject)
    })
  } finally {
    socket.destroy()
  }
}
