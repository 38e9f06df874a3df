import { buildBm25Weights, type FTSConfig } from '../ftsIndexes.ts'

const REFERENCE_TIME = Date.UTC(2020, 0, 1)
const DAYS_SCALE = 110

/** Negative, and the lower the better the match. */
export const bm25Sql = (config: FTSConfig): string =>
  `bm25(${config.ftsTableName}, ${buildBm25Weights(config)})`

/** The higher the better: a row that is 110 days newer than another gains the date's weight. */
export function recencyRankSql(bm25: string, date: string, dateWeight: number): string {
  const age = `(ifnull(${date}, 0) - ${REFERENCE_TIME}) / 86400000.0 / ${DAYS_SCALE}`
  return `((1 - ${dateWeight}) * -(${bm25}) + ${dateWeight} * (${age}))`
}
