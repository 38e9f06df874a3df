import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'
import { createServer as createTlsServer } from 'node:tls'
import { type Certificate, serverCertificate } from './certificates.ts'

/** What happens to a line that a rule matches. */
type LineAction =
  /** The command does not reach the server: the client gets its tag and this text, such as "NO [LIMIT] Later". */
  | { refuse: string }
  | { edit: (line: string) => string }
  /** Holds the line and all that follows it in its direction. */
  | { delay: number }
  /** Cuts the connection instead of passing the line on, or once the server has carried the command out. */
  | { cut: 'before' | 'after' }

export interface LineProxy {
  readonly host: string
  /** Plain; STARTTLS and compression are hidden from the clients. */
  readonly port: number
  readonly tlsPort: number
  readonly ca: string
  /** Every command so far, without literals. */
  readonly commands: string[]
  /** Acts on the next commands that match: as many as `times` says, without it on all. */
  onCommand(pattern: RegExp, action: LineAction, times?: number): void
  /** The same for what the server says; `refuse` and `cut: 'after'` count for commands only. */
  onAnswer(pattern: RegExp, action: Exclude<LineAction, { refuse: string }>, times?: number): void
  /** No connection carries more than this in either direction, until `clear`. */
  slowDown(bytesPerSecond: number): void
  /** Drops all rules. */
  clear(): void
  /** Cuts every open connection. */
  cut(): void
  stop(): Promise<void>
}

/** Capabilities that would turn the lines into something the proxy cannot read. */
const unreadable = / (STARTTLS|COMPRESS=DEFLATE)\b/g

interface Rule {
  pattern: RegExp
  action: LineAction
  left: number
}

/** Stands between IMAP clients and the plain port of a server, and disturbs what they say to each other. */
export async function startLineProxy(serverPort: number, certificate?: Certificate): Promise<LineProxy> {
  const { cert, key, ca } = serverCertificate(certificate)
  const open = new Set<Socket>()
  const commands: string[] = []
  const commandRules: Rule[] = []
  const answerRules: Rule[] = []
  let bytesPerSecond = Infinity
  const pace = async (bytes: number) => {
    const dueAt = performance.now() + (1000 * bytes) / bytesPerSecond
    // Looked at again and again, since a line may get its speed back meanwhile.
    while (bytesPerSecond < Infinity && performance.now() < dueAt) await delay(20, undefined, { ref: false })
  }

  const serve = (client: Socket) => {
    const server = connect(serverPort, '127.0.0.1')
    const cut = () => {
      client.destroy()
      server.destroy()
      open.delete(client)
    }
    open.add(client)
    for (const socket of [client, server]) socket.setNoDelay().on('error', cut).on('close', cut)
    const cutAfter = new Set<string>()
    const refusedSelects = new Map<string, string>()

    relay(
      client,
      server,
      async line => {
        commands.push(line)
        const action = match(commandRules, line)
        if (!action) return line
        const tag = line.split(' ', 1)[0]!
        if ('refuse' in action) {
          // A server that refuses to open a folder has closed the one before.
          if (/^\S+ SELECT /.test(line)) {
            refusedSelects.set(tag, `${tag} ${action.refuse}`)
            return `${tag} SELECT "no such folder"`
          }
          client.write(`${tag} ${action.refuse}\r\n`)
          return null
        }
        if ('cut' in action && action.cut === 'after') {
          cutAfter.add(tag)
          return line
        }
        return disturb(action, line, cut)
      },
      pace,
    )
    relay(
      server,
      client,
      async line => {
        if (cutAfter.has(line.split(' ', 1)[0]!)) {
          cut()
          return null
        }
        const refusal = refusedSelects.get(line.split(' ', 1)[0]!)
        if (refusal) return refusal
        const action = match(answerRules, line)
        const shown = line.replace(unreadable, '')
        return action && !('refuse' in action) ? disturb(action, shown, cut) : shown
      },
      pace,
    )
  }

  const plain = createServer(serve)
  const secure = createTlsServer({ cert, key }, serve)
  secure.on('tlsClientError', () => {})
  const [port, tlsPort] = await Promise.all([listen(plain), listen(secure)])
  const cutAll = () => {
    for (const socket of open) socket.destroy()
  }
  return {
    host: '127.0.0.1',
    port,
    tlsPort,
    ca,
    commands,
    onCommand: (pattern, action, times = Infinity) => {
      commandRules.push({ pattern, action, left: times })
    },
    onAnswer: (pattern, action, times = Infinity) => {
      answerRules.push({ pattern, action, left: times })
    },
    slowDown: rate => {
      bytesPerSecond = rate
    },
    clear: () => {
      bytesPerSecond = Infinity
      commandRules.length = 0
      answerRules.length = 0
    },
    cut: cutAll,
    stop: async () => {
      const closed = [plain, secure].map(server => new Promise(resolve => server.close(resolve)))
      cutAll()
      await Promise.all(closed)
    },
  }
}

async function listen(server: Server): Promise<number> {
  server.listen(0, '127.0.0.1').unref()
  await once(server, 'listening')
  return (server.address() as AddressInfo).port
}

function match(rules: Rule[], line: string): LineAction | null {
  const rule = rules.find(({ pattern, left }) => left > 0 && pattern.test(line))
  if (!rule) return null
  rule.left--
  return rule.action
}

async function disturb(
  action: Exclude<LineAction, { refuse: string }>,
  line: string,
  cut: () => void,
): Promise<string | null> {
  if ('edit' in action) return action.edit(line)
  if ('delay' in action) {
    await delay(action.delay, undefined, { ref: false })
    return line
  }
  cut()
  return null
}

/**
 * Hands each line to `decide` and passes on what it returns. Literals follow
 * their line unseen, or are swallowed with it.
 */
function relay(
  from: Socket,
  to: Socket,
  decide: (line: string) => Promise<string | null>,
  pace: (bytes: number) => Promise<void>,
) {
  let rest = Buffer.alloc(0)
  let literal = 0
  let swallow = false
  let continued = false

  const take = async () => {
    while (rest.length) {
      if (literal) {
        const piece = rest.subarray(0, literal)
        rest = rest.subarray(piece.length)
        literal -= piece.length
        if (!swallow) to.write(piece)
        await pace(piece.length)
        continue
      }
      const end = rest.indexOf('\r\n')
      if (end < 0) return
      const line = rest.toString('latin1', 0, end)
      rest = rest.subarray(end + 2)
      const announced = /\{(\d+)(\+?)\}$/.exec(line)
      const passed = continued ? (swallow ? null : line) : await decide(line)
      swallow = passed === null
      if (passed !== null) to.write(`${passed}\r\n`, 'latin1')
      await pace(line.length + 2)
      // A refused client does not send the literal that it only announced.
      literal = announced && !(swallow && !announced[2]) ? Number(announced[1]) : 0
      continued = literal > 0
    }
  }
  let work = Promise.resolve()
  from.on('data', chunk => {
    work = work.then(() => {
      rest = Buffer.concat([rest, chunk as Buffer])
      return take()
    })
  })
  from.on('end', () => {
    work = work.then(() => void to.end())
  })
}
