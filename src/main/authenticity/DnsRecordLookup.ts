import { randomInt } from 'node:crypto'
import { createSocket } from 'node:dgram'
import dns, { type MxRecord, type SrvRecord } from 'node:dns'
import { isIP } from 'node:net'
import packet, { type Answer, type DecodedPacket } from 'dns-packet'
import { fieldsOf } from '#main/connections/errorFields.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'

// A long TXT record does not fit a plain UDP reply, and many home routers never answer the retry over TCP. So the
// system's first resolver is asked with EDNS, and the system's own lookup only when that gives no clear answer.
// No other resolver is ever asked: it would learn whom the user corresponds with.

const EDNS_UDP_SIZE = 1232
const UDP_TIMEOUT_MS = 2000
const DNS_TIMEOUT_MS = 5000
const MAX_NAME_LENGTH = 253
const RCODE_MASK = 0xf
const NXDOMAIN = 3

type RecordType = 'TXT' | 'MX' | 'SRV'

/** Node.js reads the system's resolvers only once, and another network has others. */
export function followSystemResolvers(): void {
  const present = new dns.Resolver().getServers()
  if (String(present) !== String(dns.getServers())) dns.setServers(present)
}

/** This one and the next two reject with the codes of `node:dns`. */
export async function resolveTxt(name: string): Promise<string[][]> {
  const strings = (data: unknown) => (data as Buffer[]).map(text => text.toString('latin1'))
  const answers = await askDirectly(name, 'TXT', 'queryTxt')
  return (
    answers?.flatMap(answer => (answer.type === 'TXT' ? [strings(answer.data)] : [])) ??
    dns.promises.resolveTxt(name)
  )
}

export async function resolveMx(name: string): Promise<MxRecord[]> {
  const answers = await askDirectly(name, 'MX', 'queryMx')
  const records = answers?.flatMap(answer => (answer.type === 'MX' ? answer.data : []))
  return (
    records?.map(({ exchange, preference = 0 }) => ({ exchange: hostOf(exchange), priority: preference })) ??
    dns.promises.resolveMx(name)
  )
}

export async function resolveSrv(name: string): Promise<SrvRecord[]> {
  const answers = await askDirectly(name, 'SRV', 'querySrv')
  const records = answers?.flatMap(answer => (answer.type === 'SRV' ? answer.data : []))
  return (
    records?.map(({ target, port, priority = 0, weight = 0 }) => ({
      name: hostOf(target),
      port,
      priority,
      weight,
    })) ?? dns.promises.resolveSrv(name)
  )
}

/** Each record as one text; none where the name has none. Rejects when that is not known within five seconds. */
export async function publishedTexts(name: string): Promise<string[]> {
  try {
    const records = await withTimeout(resolveTxt(name), DNS_TIMEOUT_MS, () => {
      throw new Error('DNS timeout')
    })
    return records.map(strings => strings.join('').trim())
  } catch (error) {
    const { code } = fieldsOf(error)
    if (code === 'ENOTFOUND' || code === 'ENODATA') return []
    throw error
  }
}

/** The system's lookup writes the root, which says "no such service", as an empty name. */
const hostOf = (name: string) => (name === '.' ? '' : name)

/** Undefined when there is no clear answer. */
async function askDirectly(
  hostname: string,
  type: RecordType,
  syscall: string,
): Promise<Answer[] | undefined> {
  const name = hostname.replace(/\.$/, '')
  const isEncodable =
    name.length <= MAX_NAME_LENGTH && name.split('.').every(label => /^[!-~]{1,63}$/.test(label))
  const resolver = firstResolver()
  const reply = isEncodable && resolver ? await exchange(name, type, resolver) : undefined
  const rcode = (reply?.flags ?? 0) & RCODE_MASK
  if (!reply || reply.flag_tc || (rcode !== 0 && rcode !== NXDOMAIN)) return undefined
  const answers = reply.answers?.filter(answer => answer.type === type && answer.class === 'IN') ?? []
  if (rcode === 0 && answers.length > 0) return answers
  const code = rcode === NXDOMAIN ? 'ENOTFOUND' : 'ENODATA'
  throw Object.assign(new Error(`${syscall} ${code} ${hostname}`), { code, hostname, syscall })
}

function firstResolver(): { address: string; port: number } | undefined {
  const [entry = ''] = dns.promises.getServers()
  if (isIP(entry)) return { address: entry, port: 53 }
  const [, address = '', port] = /^\[?(.+?)\]?:(\d+)$/.exec(entry) ?? []
  return isIP(address) ? { address, port: Number(port) } : undefined
}

/** The socket is connected, so only the resolver's datagrams reach it; one with another id or question is ignored. */
async function exchange(
  name: string,
  type: RecordType,
  resolver: { address: string; port: number },
): Promise<DecodedPacket | undefined> {
  const id = randomInt(0x10000)
  const query = packet.encode({
    type: 'query',
    id,
    flags: packet.RECURSION_DESIRED,
    questions: [{ type, name }],
    additionals: [{ type: 'OPT', name: '.', udpPayloadSize: EDNS_UDP_SIZE } as Answer],
  })
  const socket = createSocket(isIP(resolver.address) === 6 ? 'udp6' : 'udp4')
  const reply = new Promise<DecodedPacket | undefined>(resolve => {
    socket.on('error', () => resolve(undefined))
    socket.on('connect', () => socket.send(query))
    socket.on('message', datagram => {
      if (datagram.length < 12 || datagram.readUInt16BE(0) !== id) return
      try {
        const decoded = packet.decode(datagram)
        const [question, second] = decoded.questions ?? []
        const isAsked =
          question?.name.toLowerCase() === name.toLowerCase() &&
          question.type === type &&
          question.class === 'IN'
        if (decoded.type === 'response' && isAsked && !second) resolve(decoded)
      } catch {
        resolve(undefined)
      }
    })
    socket.connect(resolver.port, resolver.address)
  })
  try {
    return await withTimeout(reply, UDP_TIMEOUT_MS, () => undefined)
  } finally {
    socket.close()
  }
}
