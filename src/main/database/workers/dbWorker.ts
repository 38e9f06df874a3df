import { parentPort, workerData } from 'node:worker_threads'
import { errorMessage } from '#main/foundation/failures.ts'
import { configureConnection, openConnection } from '../connection.ts'
import { createMessageReader, type Message } from './messages.ts'
import { createTaskRunner } from './taskRunner.ts'
import type { Reply, WorkerStart } from './tasks.ts'

/** One scan fills the page cache, which nothing may need again for hours. */
const DROP_CACHE_AFTER_MS = 15_000

const port = parentPort!

function answer(id: number, work: () => unknown): boolean {
  const startedAt = performance.now()
  let reply: { result: unknown } | { error: string }
  try {
    reply = { result: work() }
  } catch (error) {
    reply = { error: errorMessage(error) }
  }
  const blobs = 'result' in reply ? blobsOf(reply.result) : []
  port.postMessage({ id, ms: performance.now() - startedAt, ...reply } satisfies Reply, blobs)
  return 'result' in reply
}

/** The blobs of rows are handed over: copying large ones would stop the main thread and hold them twice. */
function blobsOf(result: unknown): ArrayBuffer[] {
  const rows = Array.isArray(result) ? result : []
  const columns = Object.keys(rows[0] ?? {}).filter(column => Buffer.isBuffer(rows[0][column]))
  return columns.flatMap(column => rows.flatMap(row => row?.[column]?.buffer ?? []))
}

const { path, key, cacheKiB } = workerData as WorkerStart

answer(0, () => {
  const conn = openConnection(path, key, { fileMustExist: true })
  configureConnection(conn, cacheKiB)
  // A lane of its own writes the log back.
  conn.pragma('wal_autocheckpoint = 0')
  const runTask = createTaskRunner(conn)
  const readMessage = createMessageReader()
  const whenIdle = setTimeout(() => conn.pragma('shrink_memory'), DROP_CACHE_AFTER_MS).unref()

  port.on('message', (message: Message) => {
    const request = readMessage(message)
    if (!request) return
    const { id, ...task } = request
    if (task.type !== 'shutdown') {
      answer(id, () => runTask(task))
      whenIdle.refresh()
      return
    }
    clearTimeout(whenIdle)
    answer(id, () => {
      conn.close()
    })
    port.close()
  })
})
