import type { AddressInfo } from 'node:net'
import { SMTPServer } from 'smtp-server'
import { type Certificate, serverCertificate } from './certificates.ts'

type SmtpStage = 'connect' | 'auth' | 'sender' | 'recipient' | 'data'

interface SmtpOptions {
  /** Secrets by user name: the password or, for XOAUTH2, the access token. */
  users?: Record<string, string>
  /** TLS from the first byte on; otherwise STARTTLS. */
  secure?: boolean
  /** No TLS at all. */
  withoutTls?: boolean
  /** Largest message that the server announces, in bytes. */
  size?: number
  certificate?: Certificate
}

interface ReceivedMail {
  user: string
  from: string
  to: string[]
  raw: Buffer
}

export interface SmtpPeer {
  readonly host: string
  readonly port: number
  /** The authority to trust, as PEM text. */
  readonly ca: string
  /** What was accepted so far. */
  readonly received: ReceivedMail[]
  /** Refuses everything that reaches the stage until `accept` is called; `only` narrows it to an address, or to several. */
  refuse(stage: SmtpStage, code: number, text: string, only?: string | RegExp): void
  /** Refuses all recipients of a mail beyond so many, as if it wanted the mail once more for them. */
  takeAtOnce(recipients: number, code?: number, text?: string): void
  /** Hangs up on whoever names another recipient after so many that it refused. */
  hangUpAfter(refusals: number): void
  accept(): void
  stop(): Promise<void>
}

/** An SMTP server in the test's own process; without users for alice@example.test with "secret". */
export async function startSmtpServer(options: SmtpOptions = {}): Promise<SmtpPeer> {
  const { users = { 'alice@example.test': 'secret' }, secure = false, withoutTls = false, size } = options
  const { cert, key, ca } = serverCertificate(options.certificate)
  const received: ReceivedMail[] = []
  let mostRecipients = Infinity
  let oneTooMany = { code: 0, text: '' }
  let mostRefusals = Infinity
  const refusedTo = new WeakMap<object, number>()
  const refusals = new Map<SmtpStage, { code: number; text: string; only?: string | RegExp }>()

  const check = (stage: SmtpStage, subject = ''): Error | null => {
    const refusal = refusals.get(stage)
    const { only } = refusal ?? {}
    const isOther = only instanceof RegExp ? !only.test(subject) : only && only !== subject
    if (!refusal || isOther) return null
    return Object.assign(new Error(refusal.text), { responseCode: refusal.code })
  }

  const server = new SMTPServer({
    secure,
    cert,
    key,
    size,
    authMethods: ['PLAIN', 'LOGIN', 'XOAUTH2'],
    allowInsecureAuth: withoutTls,
    disabledCommands: withoutTls ? ['STARTTLS'] : [],
    disableReverseLookup: true,
    logger: false,
    onConnect: (_session, done) => done(check('connect')),
    onAuth: ({ username, password, accessToken }, _session, done) => {
      const refusal = check('auth', username)
      if (refusal) return done(refusal)
      const secret = username ? users[username] : undefined
      if (secret && secret === (password ?? accessToken)) return done(null, { user: username })
      done(Object.assign(new Error('Wrong user name or secret'), { responseCode: 535 }))
    },
    onMailFrom: (address, _session, done) => done(check('sender', address.address)),
    onRcptTo: (address, session, done) => {
      const { rcptTo } = session.envelope
      const refused = refusedTo.get(session) ?? 0
      const refusal =
        refused >= mostRefusals
          ? Object.assign(new Error('Too many errors'), { responseCode: 421 })
          : rcptTo.length < mostRecipients
            ? check('recipient', address.address)
            : Object.assign(new Error(oneTooMany.text), { responseCode: oneTooMany.code })
      if (refusal) refusedTo.set(session, refused + 1)
      done(refusal)
    },
    onData: (stream, session, done) => {
      const chunks: Buffer[] = []
      stream.on('data', chunk => chunks.push(chunk))
      stream.on('end', () => {
        const tooBig = stream.sizeExceeded
          ? Object.assign(new Error('Message too big'), { responseCode: 552 })
          : null
        const refusal = tooBig ?? check('data')
        if (refusal) return done(refusal)
        const { mailFrom, rcptTo } = session.envelope
        received.push({
          user: String(session.user ?? ''),
          from: mailFrom ? mailFrom.address : '',
          to: rcptTo.map(recipient => recipient.address),
          raw: Buffer.concat(chunks),
        })
        done()
      })
    },
  })
  // Clients that a test cuts off or that refuse the certificate are no fault of the server.
  server.on('error', () => {})
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  server.server.unref()

  return {
    host: '127.0.0.1',
    port: (server.server.address() as AddressInfo).port,
    ca,
    received,
    refuse: (stage, code, text, only) => {
      refusals.set(stage, { code, text, only })
    },
    takeAtOnce: (recipients, code = 452, text = 'Too many recipients') => {
      mostRecipients = recipients
      oneTooMany = { code, text }
    },
    hangUpAfter: refusals => {
      mostRefusals = refusals
    },
    accept: () => refusals.clear(),
    stop: () => new Promise(resolve => server.close(() => resolve())),
  }
}
