/*
 * Sums up an import as translated lines: created 0 and updated 2, with all else 0, give two lines,
 * as only the created count is shown at zero.
 */
import type { ImportResult, SkippedRow } from '#main/contacts/import/channels.ts'
import { formatCount } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'

/**
 * Rows that were deselected do not count as refused.
 */
export const refusedRows = ({ skipped }: ImportResult): SkippedRow[] =>
  skipped.filter(({ reason }) => reason !== 'deselected')

/** How many contacts came in, and what else became of the rows. */
export function figuresOf(result: ImportResult): string[] {
  const { created, updated, undeleted, notes } = result
  const counts = { created, updated, undeleted, refused: refusedRows(result).length, ...notes }
  return (Object.keys(counts) as (keyof typeof counts)[])
    .filter(name => name === 'created' || counts[name] > 0)
    .map(name => t(`contactImport.counts.${name}`, { count: formatCount(counts[name]) }))
}
