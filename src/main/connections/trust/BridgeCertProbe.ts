/*
 * Makes one short connection to a loopback port and hands back the certificate found there, as PEM
 * with its SHA-256 fingerprint. The TLS handshake starts at once, or after a plain IMAP exchange
 * that ends in an accepted STARTTLS. Once a socket is open, success, error and timeout all end in
 * the same step, which stops the timer and destroys the socket before the promise settles. A
 * target that fails the first checks is rejected before a socket exists.
 */
import { X509Certificate } from 'node:crypto'
import { connect as connectTcp, type Socket } from 'node:net'
import { connect as connectTls, type TLSSocket } from 'node:tls'
import { isLoopbackHost } from '#main/foundation/LoopbackHost.ts'
import type { BridgeCertificate } from '../accountServices.ts'

interface ProbeTarget {
  host: string
  port: number
  /** TLS from the first byte. */
  secure: boolean
  starttls: boolean
  timeoutMs?: number
}

const PROBE_TIMEOUT_MS = 10_000
const MAX_PLAIN_REPLY_BYTES = 8_192

/**
 * Reads the certificate that a local mail bridge presents. This is the only handshake of the app
 * without validation: it goes to a loopback literal only, and nothing but the STARTTLS command is
 * ever sent over it.
 */
export function probeBridgeCertificate(target: ProbeTarget): Promise<BridgeCertificate> {
  const { host, port, secure, starttls } = target
  if (!isLoopbackHost(host)) return refuse('host is not a loopback literal')
  // A missing port arrives as NaN, which is no integer, and ends here.
  if (!Number.isInteger(port) || port < 1 || port > 65_535) return refuse('invalid port')
  if (!secure && !starttls) return refuse('the account uses no TLS')

  return new Promise((resolve, reject) => {
    let socket: Socket
    const timer = setTimeout(
      () => fail('Bridge certificate probe timed out'),
      target.timeoutMs && target.timeoutMs > 0 ? target.timeoutMs : PROBE_TIMEOUT_MS,
    )
    // The first outcome counts. Destroying the socket can lead here again through its close event,
    // but the promise is settled by then.
    const settle = (outcome: () => void) => {
      clearTimeout(timer)
      socket.destroy()
      outcome()
    }
    const fail = (reason: string | Error) =>
      settle(() => reject(typeof reason === 'string' ? new Error(reason) : reason))

    // With `over`, TLS runs on the socket already connected; without it, `connectTls` dials the
    // port itself.
    const handshake = (over?: Socket) => {
      const secured = connectTls({
        ...(over ? { socket: over } : { port }),
        host,
        minVersion: 'TLSv1.2',
        rejectUnauthorized: false,
      })
      socket = secured
      secured.on('error', fail)
      secured.on('secureConnect', () => {
        const certificate = presentedCertificate(secured)
        if (certificate) settle(() => resolve(certificate))
        else fail('Bridge presented no certificate')
      })
    }

    if (secure) {
      handshake()
      return
    }
    const plain = connectTcp({ host, port })
    socket = plain
    plain.on('error', fail)
    upgradeToTls(plain, fail, () => handshake(plain))
  })
}

function refuse(reason: string): Promise<never> {
  return Promise.reject(new Error(`Bridge certificate probe refused: ${reason}`))
}

function presentedCertificate(socket: TLSSocket): BridgeCertificate | null {
  // Node returns an empty object when the peer showed no certificate, so both fields are undefined
  // and the result is null.
  const { raw, fingerprint256 } = socket.getPeerCertificate()
  return raw && fingerprint256 ? { pem: new X509Certificate(raw).toString(), sha256: fingerprint256 } : null
}

/** Waits for the greeting, asks for STARTTLS and calls `upgraded` once the server agreed. */
function upgradeToTls(socket: Socket, fail: (reason: string) => void, upgraded: () => void): void {
  let received = ''
  let greeted = false
  const closed = () => fail('Bridge closed the connection before STARTTLS')

  const read = (chunk: Buffer) => {
    // Replies may come in pieces. The patterns below need the line's end, so half a line waits for
    // the next chunk. As latin1 gives one character per byte, the limit counts bytes.
    received += chunk.toString('latin1')
    if (received.length > MAX_PLAIN_REPLY_BYTES) {
      fail('Bridge sent an oversized reply before STARTTLS')
    } else if (!greeted) {
      if (/^\* (OK|PREAUTH)\b.*\r\n/im.test(received)) {
        greeted = true
        received = ''
        socket.write('P1 STARTTLS\r\n')
      } else if (/^\* BYE\b.*\r\n/im.test(received)) {
        fail('Bridge refused the connection')
      }
    } else if (/^P1 OK\b.*\r\n/im.test(received)) {
      // Without this, a close during the handshake would be reported as one before STARTTLS.
      socket.off('data', read)
      socket.off('close', closed)
      upgraded()
    } else if (/^P1 (NO|BAD)\b.*\r\n/im.test(received)) {
      fail('Bridge refused STARTTLS')
    }
  }
  socket.on('data', read)
  socket.on('close', closed)
}
