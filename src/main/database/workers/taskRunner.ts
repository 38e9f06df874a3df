import { type CollatedPageRequest, runCollatedPage, textCollator } from '#main/foundation/collation.ts'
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

  /** Scrolling through a list sorts it once. Only read lanes sort, and for them every commit changes the version. */
  function collatedPage(request: CollatedPageRequest) {
    const { keySql, params, locale, desc } = request
    const key = JSON.stringify([prepare('PRAGMA data_version').get(), keySql, params, locale, desc])
    return runCollatedPage(prepare, textCollator(locale), request, sort => {
      if (lastOrder?.key !== key) lastOrder = { key, ids: sort() }
      return lastOrder.ids
    })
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
        return collatedPage(task.request)
      case 'ranked-contacts':
        return runRankedContactSearch(prepare, contactTexts, task.request)
      case 'checkpoint':
        return conn.pragma('wal_checkpoint(PASSIVE)')
    }
  }
}
