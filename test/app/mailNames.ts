import dns from 'node:dns'
import { syncBuiltinESMExports } from 'node:module'
import { Socket } from 'node:net'

/**
 * Loaded before the app's own code: every host name leads to this computer, and the usual ports of
 * mail servers to those that `TEST_MAIL_PORTS` names, such as `{"993": 40001}`. Others refuse.
 */
const ports = JSON.parse(process.env.TEST_MAIL_PORTS ?? '{}') as Record<string, number>
const MAIL_HOST = '127.0.1.1'

type Lookup = (error: null, address: string | dns.LookupAddress[], family?: number) => void

const isName = (host: string) => /[a-z]/i.test(host) && host !== 'localhost'

const { lookup } = dns
dns.lookup = ((host: string, ...rest: unknown[]) => {
  if (!isName(host)) return (lookup as (...args: unknown[]) => void)(host, ...rest)
  const callback = rest.at(-1) as Lookup
  const wantsAll = Object(rest[0]).all
  process.nextTick(() =>
    wantsAll ? callback(null, [{ address: MAIL_HOST, family: 4 }]) : callback(null, MAIL_HOST, 4),
  )
}) as typeof dns.lookup
const lookupPromise = dns.promises.lookup
dns.promises.lookup = (async (host: string, options: dns.LookupOptions = {}) => {
  if (!isName(host)) return lookupPromise(host, options)
  const found = { address: MAIL_HOST, family: 4 }
  return options.all ? [found] : found
}) as typeof lookupPromise
dns.resolve4 = ((_host: string, ...rest: unknown[]) => {
  process.nextTick(rest.at(-1) as () => void, null, [MAIL_HOST])
}) as unknown as typeof dns.resolve4
syncBuiltinESMExports()

const { connect } = Socket.prototype
Socket.prototype.connect = function (this: Socket, ...args: unknown[]) {
  // TLS hands over its arguments in a list.
  const list = (Array.isArray(args[0]) ? args[0] : args) as [{ host?: string; port?: number }]
  const { host, port } = Object(list[0])
  if (host && (isName(host) || host === MAIL_HOST)) {
    list[0] = { ...list[0], host: '127.0.0.1', port: ports[String(port)] ?? 9 }
  }
  return connect.apply(this, args as never)
} as typeof connect
