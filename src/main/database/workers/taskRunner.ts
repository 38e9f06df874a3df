import { statSync } from 'node:fs'
import { type CollatedPageRequest, runCollatedPage, textCollator } from '#main/foundation/collation.ts'
import { LRUCache } from '#main/foundation/LRUCache.ts'
import { type ContactTextCache, runRankedContactSearch } from '#main/foundation/suggestionRanking.ts'
import type { Connection, PreparedStatement } from '../connection.ts'
import { type CheckpointResult, hasWrite, type Method, type Params, type Query, type Task } from './tasks.ts'

/** Callers repeat their SQL; lists of placeholders in varying lengths must not pile up. */
const MAX_STATEMENTS = 200
const MAX_KEPT_ANSWERS = 50
const MOST_LOG_LEFT = 64 * 1024 * 1024

/** Carries out the tasks of one worker, on the connection that it owns. */
export function createTaskRunner(conn: Connection): (task: Exclude<Task, { type: 'shutdown' }>) => unknown {
  const statements = new LRUCache<string, PreparedStatement>(MAX_STATEMENTS)
  const contactTexts: ContactTextCache = new Map()
  const kept = new LRUCache<string, { version: unknown; answer: unknown }>(MAX_KEPT_ANSWERS)
  let lastOrder: { key: string; ids: number[] } | undefined

  function prepare(sql: string): PreparedStatement {
    let statement = statements.get(sql)
    if (!statement) {
      statement = conn.prepare(sql)
      statements.set(sql, statement)
    }
    return statement
  }

  function execute(statement: PreparedStatement, method: Method, params: Params = []): unknown {
    return statement[method](...params)
  }

  /** For read lanes, every commit changes it. A connection does not see its own in it. */
  const dataVersion = () => prepare('PRAGMA data_version').pluck().get()

  function repeatedQuery({ sql, method, params }: Query): unknown {
    const version = dataVersion()
    const question = JSON.stringify([sql, method, params])
    let last = kept.get(question)
    if (!last || last.version !== version) {
      last = { version, answer: execute(prepare(sql), method, params) }
      kept.set(question, last)
    }
    return last.answer
  }

  /** Scrolling through a list sorts it once. */
  function collatedPage(request: CollatedPageRequest) {
    const { keySql, params, locale, desc } = request
    const key = JSON.stringify([dataVersion(), keySql, params, locale, desc])
    return runCollatedPage(prepare, textCollator(locale), request, sort => {
      if (lastOrder?.key !== key) lastOrder = { key, ids: sort() }
      return lastOrder.ids
    })
  }

  /** Also cuts the log, which is larger than the database after a first sync. On the main thread a click would wait for it. */
  function writeBackLog() {
    const version = dataVersion()
    const results = conn.pragma('wal_checkpoint(PASSIVE)') as CheckpointResult[]
    const isWrittenBack = results.every(({ log, checkpointed }) => log === checkpointed)
    // All writes wait for the cut, and for the writing back of what came meanwhile: it is left for a quiet moment.
    const isQuiet = isWrittenBack && dataVersion() === version
    if (isQuiet && statSync(`${conn.name}-wal`).size > MOST_LOG_LEFT) {
      const patience = conn.pragma('busy_timeout', { simple: true })
      conn.pragma('busy_timeout = 0')
      conn.pragma('wal_checkpoint(TRUNCATE)')
      conn.pragma(`busy_timeout = ${patience}`)
    }
    return results
  }

  return task => {
    switch (task.type) {
      case 'query':
        return task.isRepeated ? repeatedQuery(task) : execute(prepare(task.sql), task.method, task.params)
      case 'batch': {
        const run = conn.transaction(() =>
          task.statements.map(({ sql, params, method = 'run' }) => execute(prepare(sql), method, params)),
        )
        return hasWrite(task.statements) ? run.immediate() : run.deferred()
      }
      case 'prepared-batch': {
        const statement = prepare(task.sql)
        const run = () => task.paramsList.map(params => execute(statement, task.method, params))
        return task.method === 'run' ? conn.transaction(run).immediate() : run()
      }
      case 'collated-page':
        return collatedPage(task.request)
      case 'ranked-contacts':
        return runRankedContactSearch(prepare, contactTexts, task.request)
      case 'checkpoint':
        return writeBackLog()
    }
  }
}
