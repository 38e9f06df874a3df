import { parentPort, workerData } from 'node:worker_threads'
import { configureConnection, openConnection } from '../connection.ts'
import { createMessageReader, type Message } from './messages.ts'
import { createTaskRunner } from './taskRunner.ts'
import type { Reply, WorkerStart } from './tasks.ts'

const port = parentPort!

function answer(id: number, work: () => unknown): boolean {
  const startedAt = performance.now()
  let reply: { result: unknown } | { error: string }
  try {
    reply = { result: work() }
  } catch (error) {
    reply = { error: error instanceof Error ? error.message : String(error) }
  }
  port.postMessage({ id, ms: performance.now() - startedAt, ...reply } satisfies Reply)
  return 'result' in reply
}

const { path, key, cacheKiB } = workerData as WorkerStart

answer(0, () => {
  const conn = openConnection(path, key, { fileMustExist: true })
  configureConnection(conn, cacheKiB)
  const runTask = createTaskRunner(conn)
  const readMessage = createMessageReader()

  port.on('message', (message: Message) => {
    const request = readMessage(message)
    if (!request) return
    const { id, ...task } = request
    if (task.type !== 'shutdown') {
      answer(id, () => runTask(task))
      return
    }
    answer(id, () => {
      conn.close()
    })
    port.close()
  })
})
