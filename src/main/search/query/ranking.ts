import { buildBm25Weights, type FTSConfig } from '../ftsIndexes.ts'

const REFERENCE_TIME = Date.UTC(2020, 0, 1)
const DAYS_SCALE = 110
const DAY_MS = 86_400_000

/** Negative, and the lower the better the match. */
export const bm25Sql = (config: FTSConfig): string =>
  `bm25(${config.ftsTableName}, ${buildBm25Weights(config)})`

/** The higher the better: a row that is 110 days newer than another gains the date's weight. */
export function recencyRankSql(bm25: string, date: string, dateWeight: number): string {
  const age = `(ifnull(${date}, 0) - ${REFERENCE_TIME}) / 86400000.0 / ${DAYS_SCALE}`
  return `((1 - ${dateWeight}) * -(${bm25}) + ${dateWeight} * (${age}))`
}

/**
 * What no row can score above for one phrase, when `found` rows of at most `all` hold it. FTS5 weighs a phrase by its
 * rarity, and the more often a row repeats it, the closer it comes to 2.2 times that weight.
 */
export function highestScore(found: number, all: number): number {
  return 2.2 * Math.max(Math.log((all - found + 0.5) / (found + 0.5)), 1e-6) + 1e-6
}

/** No row from before the returned time ranks above this one by `recencyRankSql`, whatever its words score. */
export function oldestRival(
  { score, date }: { score: number; date: number | null },
  most: number,
  dateWeight: number,
): number {
  const lead = ((1 - dateWeight) * (most + score)) / dateWeight
  return (date ?? 0) - lead * DAYS_SCALE * DAY_MS
}
