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
  const kept = new Map<string, { question: string; answer: unknown }>()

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

  /**
   * The last answer of its kind, when the question is the same and nobody has committed anything since.
   * For read lanes only: a connection does not see its own commits in the version.
   */
  function unlessChanged<Answer>(kind: string, asked: unknown[], find: () => Answer): Answer {
    const question = JSON.stringify([prepare('PRAGMA data_version').get(), ...asked])
    if (kept.get(kind)?.question !== question) kept.set(kind, { question, answer: find() })
    return kept.get(kind)!.answer as Answer
  }

  /** Scrolling through a list sorts it once. */
  function collatedPage(request: CollatedPageRequest) {
    const { keySql, params, locale, desc } = request
    return runCollatedPage(prepare, textCollator(locale), request, sort =>
      unlessChanged('order', [keySql, params, locale, desc], sort),
    )
  }

  return task => {
    switch (task.type) {
      case 'query':
        return task.isRepeated
          ? unlessChanged(task.sql, [task.params], () => execute(prepare(task.sql), task.method, task.params))
          : execute(prepare(task.sql), task.method, task.params)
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
