/*
 * Analyses mails on a worker thread, over a database connection of its own that opens on load and
 * lasts until the shutdown message. Failures become error answers, so a mail that cannot be
 * analysed does not end the thread.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { configureConnection, openConnection } from '#main/database/connection.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import type { PhishingAnalysisResult } from '../channels.ts'
import { type AnalysisTask, analyzeMail } from './analyzeMail.ts'

export type WorkerAnswer = { result: PhishingAnalysisResult } | { error: string }

const CACHE_KIB = 4096

const port = parentPort!
const conn = openConnection(workerData.dbPath, workerData.encryptionKey, { fileMustExist: true })
configureConnection(conn, CACHE_KIB)

function answer(task: AnalysisTask): WorkerAnswer {
  try {
    return { result: analyzeMail(conn, task) }
  } catch (error) {
    return { error: errorMessage(error) }
  }
}

port.on('message', (task: AnalysisTask | 'shutdown') => {
  if (task !== 'shutdown') return port.postMessage(answer(task))
  // Without an open port nothing here keeps the thread alive.
  conn.close()
  port.close()
})
