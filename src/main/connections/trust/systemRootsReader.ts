import { getCACertificates } from 'node:tls'
import { parentPort } from 'node:worker_threads'

/**
 * Runs in a worker: the first read of the operating system's trust store takes up to a fifth of a
 * second and serves the whole process.
 */

export type SystemRootsAnswer = { ok: true; count: number; elapsed: number } | { ok: false; error: string }

function readSystemRoots(): SystemRootsAnswer {
  const started = performance.now()
  try {
    return { ok: true, count: getCACertificates('system').length, elapsed: performance.now() - started }
  } catch (error) {
    return { ok: false, error: String(error) }
  }
}

parentPort?.postMessage(readSystemRoots())
