import { getCACertificates } from 'node:tls'
import { Worker } from 'node:worker_threads'
import { workerEntry } from '#main/database/workerEntry.ts'
import type { SystemRootsAnswer } from './systemRootsReader.ts'

/**
 * The roots that mail connections trust: the built-in public ones and whatever the operating
 * system trusts, so that a mail server under a private authority connects once the user trusts
 * that authority there. Every other connection of the app keeps the built-in list.
 */

/** The longest that connections wait for the worker. */
const WARM_UP_LIMIT_MS = 3_000

const TAG = '[MailTrustAnchors]'

let anchors: string[] | null | undefined
let warmUp: Promise<void> | undefined
let workerReadMs: number | undefined

/**
 * The list for a connection, or null when the system adds nothing: the default then applies,
 * which spares the connection a TLS context of its own. Read once for the life of the process.
 */
export function mailTrustAnchors(): string[] | null {
  if (anchors === undefined) anchors = buildTrustAnchors()
  return anchors && [...anchors]
}

function buildTrustAnchors(): string[] | null {
  const started = performance.now()
  try {
    const builtIn = getCACertificates('default')
    const seen = new Set(builtIn.map(comparable))
    const added = getCACertificates('system').filter(pem => {
      const key = comparable(pem)
      if (seen.has(key)) return false
      seen.add(key)
      return true
    })
    const elapsed = Math.round(performance.now() - started)
    const offThread = workerReadMs === undefined ? '' : `, read off the main thread in ${workerReadMs} ms`
    console.info(
      `${TAG} ${added.length} certificates of the system beside ${builtIn.length} built in (${elapsed} ms${offThread})`,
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

/** The two sources break their lines differently. */
function comparable(pem: string): string {
  return pem.replace(/\s/g, '')
}

/**
 * Has a worker read the system's store, whose first read is slow. Start-up calls this first thing
 * and does not wait for it.
 */
export function warmMailTrustAnchors(startWorker = startReader): Promise<void> {
  warmUp ??= new Promise(resolve => {
    setTimeout(resolve, WARM_UP_LIMIT_MS).unref()
    const failed = (what: string, reason: unknown) => {
      console.warn(`${TAG} ${what}:`, reason)
      resolve()
    }
    try {
      const worker = startWorker()
      worker.unref()
      worker.on('message', (answer: SystemRootsAnswer) => {
        if (!answer.ok) {
          failed(
            'reading the system certificate store in a worker failed, the first mail connection reads it',
            answer.error,
          )
          return
        }
        workerReadMs = Math.round(answer.elapsed)
        mailTrustAnchors()
        resolve()
      })
      worker.on('error', error =>
        failed('certificate store worker failed, the first mail connection reads the store', String(error)),
      )
      worker.on('exit', () => resolve())
    } catch (error) {
      failed(
        'could not start the certificate store worker, the first mail connection reads the store',
        String(error),
      )
    }
  })
  return warmUp
}

function startReader(): Worker {
  return new Worker(workerEntry('./systemRootsReader.ts', import.meta.url))
}

/** Settles once the worker is done or its time is up; at once when it never started. */
export function mailTrustAnchorsSettled(): Promise<void> {
  return warmUp ?? Promise.resolve()
}
