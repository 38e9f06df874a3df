import { execFile, spawn } from 'node:child_process'
import { createHmac, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { chownSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type Certificate, serverCertificate } from './certificates.ts'
import { configurationFiles } from './dovecotConfiguration.ts'
import { freePorts, privateFolder, startProcess, unprivileged, untilListening } from './process.ts'

interface DovecotOptions {
  /** Passwords by user name, with a quota of the user's own such as "20K". */
  users?: Record<string, string | { password: string; quota?: string }>
  /** For every other user. */
  quota?: string
  /** A server that offers no MOVE, UIDPLUS or CONDSTORE. */
  withoutExtensions?: boolean
  /** Every folder lies below the inbox, as in "INBOX.Sent". */
  dottedPaths?: boolean
  /** `doveadm acl set` then takes rights from a user, as in a folder that somebody else shares. */
  withRights?: boolean
  /** Folders of everybody below "Public"; the users begin with an inbox alone. */
  publicFolders?: boolean
  /** How many connections each user may have open; 100 without it. */
  connections?: number
  /** Instead of a valid certificate for localhost. */
  certificate?: Certificate
}

export interface Dovecot {
  readonly host: string
  /** Plain, with STARTTLS. */
  readonly port: number
  readonly tlsPort: number
  /** The authority to trust, as PEM text. */
  readonly ca: string
  /** Delivers as from outside: the sessions that idle hear of it after about half a second. */
  deliver(user: string, message: string | Uint8Array, mailbox?: string): Promise<void>
  /** The UIDs stay; sessions that have the folder open are dropped. */
  setUidValidity(user: string, mailbox: string, value: number): Promise<void>
  /** Cuts all connections of the user. */
  kick(user: string): Promise<void>
  /** Successful sign-ins since the start. */
  logins(user?: string): number
  /** For XOAUTH2 and OAUTHBEARER; a negative life gives an expired one. */
  accessToken(user: string, secondsToLive?: number): string
  /** Runs the server's own administration tool and returns what it prints. */
  doveadm(...args: string[]): Promise<string>
  stop(): Promise<void>
}

/** An IMAP server of its own on the loopback address; without users for alice@example.test with "secret". */
export async function startDovecot(options: DovecotOptions = {}): Promise<Dovecot> {
  const { users = { 'alice@example.test': 'secret' } } = options
  const { cert, key, ca } = serverCertificate(options.certificate)
  const tokenSecret = randomBytes(32)
  const folder = privateFolder()
  const [port, tlsPort] = (await freePorts(2)) as [number, number]
  const configuration = join(folder, 'dovecot.conf')

  const write = (name: string, text: string) => {
    const path = join(folder, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
  }
  write('server.pem', cert)
  write('server.key', key)
  write('keys/default/HS256/default', tokenSecret.toString('base64'))
  const files = configurationFiles({ folder, port, tlsPort, users, ...options })
  for (const [name, text] of Object.entries(files)) write(name, text)
  for (const name of ['run', 'state', 'mail']) {
    mkdirSync(join(folder, name))
    chownSync(join(folder, name), unprivileged.uid, unprivileged.gid)
  }

  const server = startProcess('dovecot', ['-F', '-c', configuration], { folder, asTester: true })
  await untilListening(server, tlsPort)

  const doveadm = (...args: string[]) =>
    new Promise<string>((resolve, reject) => {
      execFile('doveadm', ['-c', configuration, ...args], (error, stdout, stderr) => {
        if (error) reject(new Error(`doveadm ${args.join(' ')}: ${stderr || error.message}`))
        else resolve(stdout)
      })
    })

  return {
    host: '127.0.0.1',
    port,
    tlsPort,
    ca,
    doveadm,
    deliver: async (user, message, mailbox = 'INBOX') => {
      const args = ['-c', configuration, '-d', user, '-m', mailbox, '-o', 'lda_mailbox_autocreate=yes']
      const agent = spawn(lda, args, { ...unprivileged, cwd: folder, stdio: ['pipe', 'ignore', 'pipe'] })
      let complaints = ''
      agent.stderr.on('data', text => {
        complaints += text
      })
      agent.stdin.end(message)
      const [code] = await once(agent, 'close')
      if (code !== 0) throw new Error(`Delivery to ${user} failed: ${complaints || server.output()}`)
    },
    setUidValidity: async (user, mailbox, value) => {
      await doveadm('mailbox', 'update', '-u', user, '--uid-validity', String(value), mailbox)
    },
    kick: async user => {
      await doveadm('kick', user)
    },
    logins: user => {
      const lines = server.output().match(/imap-login: Info: Log(?:in|ged in): user=<[^>]*>/g) ?? []
      return lines.filter(line => !user || line.endsWith(`<${user}>`)).length
    },
    accessToken: (user, secondsToLive = 3600) => {
      const now = Math.floor(Date.now() / 1000)
      const claims = {
        email: user,
        sub: user,
        // The server's clock may still be in the second before.
        iat: Math.min(now, now + secondsToLive) - 60,
        exp: now + secondsToLive,
      }
      const signed = [{ alg: 'HS256', typ: 'JWT' }, claims]
        .map(part => Buffer.from(JSON.stringify(part)).toString('base64url'))
        .join('.')
      return `${signed}.${createHmac('sha256', tokenSecret).update(signed).digest('base64url')}`
    },
    stop: server.stop,
  }
}

const lda = '/usr/lib/dovecot/dovecot-lda'
