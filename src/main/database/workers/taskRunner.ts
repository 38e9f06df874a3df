import { runCollatedPage, textCollator } from '#main/foundation/collation.ts'
import { LRUCache } from '#main/foundation/LRUCache.ts'
import { type ContactTextCache, runRankedContactSearch } from '#main/foundation/suggestionRanking.ts'
import type { Connection, PreparedStatement } from '../connection.ts'
import { hasWrite, type Method, type Params, type Task } from './tasks.ts'

/** Callers repeat their SQL; lists of placeholders in varying lengths must not pile up. */
const MAX_STATEMENTS = 200

/** Carries out the tasks of one worker, on the connection that it owns. */
export function createTaskRunner(conn: Connection): (task: Exclude<Task, { type: 'shutdown' }>) => unknown {
  const statements = new LRUCache<string, PreparedStatement>(MAX_STATEMENTS)
  const contactTexts: ContactTextCache = new Map()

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

  return task => {
    switch (task.type) {
      case 'query':
        return execute(prepare(task.sql), task.method, task.params)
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
        return runCollatedPage(prepare, textCollator(task.request.locale), task.request)
      case 'ranked-contacts':
        return runRankedContactSearch(prepare, contactTexts, task.request)
      case 'checkpoint':
        return conn.pragma('wal_checkpoint(PASSIVE)')
    }
  }
}
