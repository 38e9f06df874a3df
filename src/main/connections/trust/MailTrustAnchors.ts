import { execFile } from 'node:child_process'
import { createSecureContext, getCACertificates, type SecureContext } from 'node:tls'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { Worker } from 'node:worker_threads'
import { workerEntry } from '#platform/workerEntry.ts'

/**
 * The roots that mail connections trust: the built-in public ones and whatever the operating
 * system trusts, so that a mail server under a private authority connects once the user trusts
 * that authority there. Every other connection of the app keeps the built-in list.
 */

/** The longest that connections wait for the worker. */
const WARM_UP_LIMIT_MS = 3_000

export const MAIL_TLS_VERSION = 'TLSv1.2'

const REFRESH_LIMIT_MS = 10_000
const MAX_STORE_BYTES = 64 * 1024 * 1024

const TAG = '[MailTrustAnchors]'

let anchors: string[] | null | undefined
let warmUp: Promise<void> | undefined

/**
 * The list for a connection, or null when the system adds nothing: the default then applies,
 * which spares the connection a TLS context of its own. Read once, and again by `refreshMailTrustAnchors`.
 */
export function mailTrustAnchors(): string[] | null {
  if (anchors === undefined) anchors = buildTrustAnchors()
  return anchors
}

let built: { anchors: string[]; context: SecureContext } | null = null

/** For every connection that trusts the list: hundreds of certificates take long to read, and as long to forget. */
export function mailSecureContext(): SecureContext | undefined {
  const trusted = mailTrustAnchors()
  if (!trusted) return undefined
  if (built?.anchors !== trusted)
    built = { anchors: trusted, context: createSecureContext({ ca: trusted, minVersion: MAIL_TLS_VERSION }) }
  return built.context
}

function buildTrustAnchors(readSystem = () => getCACertificates('system')): string[] | null {
  const started = performance.now()
  try {
    const builtIn = getCACertificates('default')
    const seen = new Set(builtIn.map(comparable))
    const system = readSystem()
    const added = system.filter(pem => {
      const key = comparable(pem)
      if (seen.has(key)) return false
      seen.add(key)
      return true
    })
    const elapsed = Math.round(performance.now() - started)
    console.info(
      `${TAG} ${added.length} certificates of the system beside ${builtIn.length} built in (${elapsed} ms)`,
    )
    return added.length > 0 ? [...builtIn, ...added] : null
  } catch (error) {
    const { message } = error as Error
    console.warn(
      `${TAG} the system certificate store is not readable, mail connections use the built-in list only:`,
      message,
    )
    return null
  }
}

/**
 * Looks at the system's store again, for a user who has just trusted an issuer there. True when the list changed.
 */
export async function refreshMailTrustAnchors(): Promise<boolean> {
  const before = JSON.stringify(mailTrustAnchors())
  try {
    const script = fileURLToPath(workerEntry('./systemRootsProcess.ts', import.meta.url))
    const options = { timeout: REFRESH_LIMIT_MS, maxBuffer: MAX_STORE_BYTES, windowsHide: true }
    const { stdout } = await promisify(execFile)(process.execPath, [script], options)
    anchors = buildTrustAnchors(() => JSON.parse(stdout))
  } catch (error) {
    console.warn(`${TAG} the system certificate store could not be read again:`, (error as Error).message)
  }
  return JSON.stringify(anchors) !== before
}

/** The two sources break their lines differently. */
function comparable(pem: string): string {
  return pem.replace(/\s/g, '')
}

/**
 * Has a worker read the system's store, whose first read is slow, and settles once that is done or its time is up. Await
 * it before a mail connection, so that the main thread need not read the store itself.
 */
export function mailTrustAnchorsSettled(startWorker = startReader): Promise<void> {
  warmUp ??= new Promise(resolve => {
    setTimeout(resolve, WARM_UP_LIMIT_MS).unref()
    const worker = startWorker()
    worker.on('error', error =>
      console.warn(
        `${TAG} certificate store worker failed, the first mail connection reads the store:`,
        String(error),
      ),
    )
    worker.on('exit', code => {
      if (code === 0) mailTrustAnchors()
      resolve()
    })
  })
  return warmUp
}

function startReader(): Worker {
  return new Worker(workerEntry('./systemRootsReader.ts', import.meta.url))
}
