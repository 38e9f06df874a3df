import { createSocket, type RemoteInfo } from 'node:dgram'
import { once } from 'node:events'
import packet, { type Answer, type Question } from 'dns-packet'

export interface DnsServer {
  /** For `Resolver.setServers`. */
  readonly address: string
  readonly port: number
  /** What was asked so far, such as "MX example.test". */
  readonly queries: string[]
  /** Names that get no answer at all. */
  readonly silent: Set<string>
  /** Names whose questions fail at the server (SERVFAIL). */
  readonly failing: Set<string>
  stop(): Promise<void>
}

const NXDOMAIN = 3
const SERVFAIL = 2

/** Answers from the given records, which a test may change while it runs; other names do not exist. */
export async function startDnsServer(records: Answer[]): Promise<DnsServer> {
  const socket = createSocket('udp4')
  const queries: string[] = []
  const silent = new Set<string>()
  const failing = new Set<string>()

  const answer = (question: Question): { answers: Answer[]; flags: number } => {
    const name = question.name.toLowerCase()
    if (failing.has(name)) return { answers: [], flags: SERVFAIL }
    const named = records.filter(record => record.name.toLowerCase() === name)
    const answers = named.filter(record => record.type === question.type || record.type === 'CNAME')
    return { answers, flags: named.length ? 0 : NXDOMAIN }
  }

  socket.on('message', (message: Buffer, sender: RemoteInfo) => {
    const { id, questions = [] } = packet.decode(message)
    const question = questions[0]
    if (!question) return
    queries.push(`${question.type} ${question.name}`)
    if (silent.has(question.name.toLowerCase())) return
    const { answers, flags } = answer(question)
    const reply = packet.encode({
      type: 'response',
      id,
      flags: flags | packet.RECURSION_DESIRED | packet.RECURSION_AVAILABLE,
      questions,
      answers,
    })
    socket.send(reply, sender.port, sender.address)
  })
  socket.bind(0, '127.0.0.1')
  await once(socket, 'listening')
  socket.unref()
  const { port } = socket.address()
  return {
    address: `127.0.0.1:${port}`,
    port,
    queries,
    silent,
    failing,
    stop: () => new Promise(resolve => socket.close(() => resolve())),
  }
}
