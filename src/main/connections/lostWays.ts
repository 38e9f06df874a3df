import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { isIPv6, type Socket } from 'node:net'
import { networkInterfaces } from 'node:os'
import { reachServer } from './reachServer.ts'

// After a change of Wi-Fi or VPN, connections are dead without a word. It shows in that the system would now send to
// their server through another interface. A new address, such as one that a lease or IPv6's privacy brings, leaves
// that as it is.

const REACH_TIMEOUT_MS = 5_000

export interface Way {
  localAddress: string
  remoteAddress: string
  remotePort: number
  /** Ends the connection. */
  end(): void
}

/** Each with the address from which the system sends to its server, if there is a way at all. */
const followed = new Map<Way, string | null>()
let isLooking = false

export function followWay(socket: Socket): void {
  const { localAddress, remoteAddress, remotePort, destroyed } = socket
  if (destroyed || !localAddress || !remoteAddress || !remotePort) return
  const end = () => void socket.destroy()
  socket.once('close', followUntil({ localAddress, remoteAddress, remotePort, end }))
}

/** Until the returned function is called, the connection ends as soon as its way is lost. */
export function followUntil(way: Way): () => void {
  followed.set(way, way.localAddress)
  return () => void followed.delete(way)
}

/** Closes the connections whose way to the server is lost, and returns whether there were any, or may be others. */
export async function closeLostConnections(): Promise<boolean> {
  if (isLooking) return false
  isLooking = true
  try {
    const lost = await Promise.all([...followed.keys()].map(closeIfLost))
    return lost.includes(true)
  } finally {
    isLooking = false
  }
}

async function closeIfLost(way: Way): Promise<boolean> {
  const { localAddress, remoteAddress: host, remotePort: port } = way
  const address = await sourceAddress(host, port)
  const before = followed.get(way)
  if (before === undefined || address === before) return false
  if (address && interfaceOf(address) !== interfaceOf(localAddress)) {
    // Some systems leave open connections on their old way, and only new ones take the other.
    const isOpen = await reachServer({ host, port, localAddress }, REACH_TIMEOUT_MS).then(
      () => true,
      () => false,
    )
    if (!isOpen) {
      if (followed.delete(way)) way.end()
      return true
    }
  }
  if (followed.has(way)) followed.set(way, address)
  // After a time without any way, it lives on if the same network is back. Another one may give out the same address.
  return before === null
}

/** Sends nothing: connecting such a socket only has the system choose the way. */
async function sourceAddress(host: string, port: number): Promise<string | null> {
  const socket = createSocket(isIPv6(host) ? 'udp6' : 'udp4')
  try {
    socket.connect(port, host)
    await once(socket, 'connect')
    return socket.address().address
  } catch {
    return null
  } finally {
    socket.close()
  }
}

function interfaceOf(address: string): string | undefined {
  const interfaces = Object.entries(networkInterfaces())
  return interfaces.find(([, addresses]) => addresses?.some(one => one.address === address))?.[0]
}
