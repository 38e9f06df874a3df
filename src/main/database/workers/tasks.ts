import type { CollatedPageRequest } from '#main/foundation/collation.ts'
import type { RankedContactsRequest } from '#main/foundation/suggestionRanking.ts'

/** Positional values, or one object of named ones. */
export type Params = unknown[]

export type Method = 'all' | 'get' | 'run'

export interface Statement {
  sql: string
  params?: Params
  /** 'run' when missing. */
  method?: Method
}

export function hasWrite(statements: Statement[]): boolean {
  return statements.some(({ method = 'run' }) => method === 'run')
}

export interface RunResult {
  changes: number
  lastInsertRowid: number | bigint
}

export interface CheckpointResult {
  /** 1 when other connections kept it from finishing. */
  busy: number
  /** Pages in the write-ahead log. */
  log: number
  checkpointed: number
}

export interface Query {
  type: 'query'
  sql: string
  params?: Params
  method: Method
  isRepeated?: boolean
}

/** What a lane's worker carries out, one at a time in the order of arrival. */
export type Task =
  | Query
  | { type: 'batch'; statements: Statement[] }
  | { type: 'prepared-batch'; sql: string; paramsList: Params[]; method: Method }
  | { type: 'collated-page'; request: CollatedPageRequest }
  | { type: 'ranked-contacts'; request: RankedContactsRequest }
  | { type: 'checkpoint' }
  | { type: 'shutdown' }

export interface WorkerStart {
  path: string
  key: string | null
  cacheKiB: number
}

export type Request = Task & { id: number }

/** The first answer of a worker has the id 0 and tells whether its connection is open. */
export type Reply = { id: number; ms: number } & ({ result: unknown } | { error: string })
