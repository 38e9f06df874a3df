import { Worker } from 'node:worker_threads'

/**
 * Kills this process after that time. A thread of its own does it, at any moment, however busy
 * the process is. It also ends when its starter is gone.
 */
export function endSuddenly(lifetimeMs: number): void {
  process.on('disconnect', () => process.exit())
  new Worker(
    `const { workerData } = require('node:worker_threads')
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, workerData)
    process.kill(process.pid, 'SIGKILL')`,
    { eval: true, workerData: lifetimeMs },
  )
}
