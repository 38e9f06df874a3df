/*
 * Reads a contact file for an import in two passes. parseImportFile counts all rows, keeps the
 * first 500 and works out which column feeds which field; commitImport reads the file again from
 * its start, hands the selected rows in batches to a row writer built from the request's mapping,
 * and returns that writer's result. The passes share no state: rows are matched by their position,
 * so the file must not change in between. Both broadcast progress under the session id, by which
 * abortImport finds a running commit.
 */
import { extname } from 'node:path'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { getContactByEmail } from '../store/ContactDAO.ts'
import type {
  CommitRequest,
  ImportFormat,
  ImportPreview,
  ImportProgress,
  ImportResult,
  SourceRow,
} from './channels.ts'
import { applyMapping, detectMapping } from './headerMapping.ts'
import { createRowWriter, type NumberedRow } from './importRows.ts'
import type { ContactFileReader, FileFacts } from './readers/contactFile.ts'
import { readCsvRows } from './readers/csv.ts'
import { readLdifEntries } from './readers/ldif.ts'
import { readVcfCards } from './readers/vcard.ts'

// An import reads its file twice, for the preview and for the commit, and never holds all of it.

const PREVIEW_LIMIT = 500
const COMMIT_BATCH_SIZE = 100
const PROGRESS_EVERY = 50

const READERS: Record<ImportFormat, ContactFileReader> = {
  csv: readCsvRows,
  vcf: readVcfCards,
  ldif: readLdifEntries,
}
const FORMATS: Record<string, ImportFormat> = {
  '.csv': 'csv',
  '.tsv': 'csv',
  '.txt': 'csv',
  '.vcf': 'vcf',
  '.vcard': 'vcf',
  '.ldif': 'ldif',
  '.ldf': 'ldif',
}

/** The running commits, by session. */
const activeImports = new Map<string, AbortController>()

const sendProgress = (progress: ImportProgress) => broadcast('contacts:import-progress', progress)

export async function parseImportFile(filePath: string, sessionId: string): Promise<ImportPreview> {
  const format = FORMATS[extname(filePath).toLowerCase()]
  if (!format) throw new Error(`Unsupported file extension: ${extname(filePath)}`)
  sendProgress({ sessionId, phase: 'parse', processed: 0, done: false })
  const facts: FileFacts = { headers: [], photosSkipped: 0 }
  const first: SourceRow[] = []
  let totalRows = 0
  // The reader fills `facts` as it goes, so the headers are used only after this loop.
  for await (const cells of READERS[format](filePath, facts))
    if (totalRows++ < PREVIEW_LIMIT) first.push(cells)

  const { mapping, detectedFormat } = detectMapping(facts.headers)
  if (!Object.values(mapping).includes('email')) {
    // Takes the first header under which some kept row has a valid address, and overrides what was
    // detected for that column. If there is none, the mapping stays without an email.
    const column = facts.headers.find(header => first.some(cells => isValidEmail(cells[header] ?? '')))
    if (column) mapping[column] = 'email'
  }
  const rows = first.map((cells, sourceIndex) => {
    const owner = getContactByEmail(applyMapping(cells, mapping).primaryEmail, { includeDeleted: true })
    return { sourceIndex, cells, existsInDb: owner !== null, is_deleted: owner?.is_deleted ?? false }
  })
  const preview = { ...facts, format, rows, detectedMapping: mapping, detectedFormat, totalRows }
  sendProgress({ sessionId, phase: 'parse', processed: totalRows, total: totalRows, done: true, preview })
  return preview
}

/** What was written before an abort or a failure stays. */
export async function commitImport(request: CommitRequest, sessionId: string): Promise<ImportResult> {
  const { result, skip, writeBatch } = createRowWriter(request.mapping)
  const selection = new Set(request.selectedIndexes)
  // An empty selection takes every row. With 0 and 2 selected, row 1 is left out, while row 500,
  // the first one beyond the preview, is taken unless `selectAllBeyondPreview` is false.
  const isSelected = (index: number) =>
    selection.size === 0 ||
    selection.has(index) ||
    (index >= PREVIEW_LIMIT && request.selectAllBeyondPreview !== false)
  const facts: FileFacts = { headers: [], photosSkipped: 0 }
  const queue: NumberedRow[] = []
  let processed = 0
  const report = (more?: Partial<ImportProgress>) =>
    sendProgress({
      sessionId,
      phase: 'commit',
      processed,
      total: request.totalRowsHint || undefined,
      done: false,
      ...more,
    })

  const control = new AbortController()
  activeImports.set(sessionId, control)
  try {
    report()
    for await (const cells of READERS[request.format](request.filePath, facts)) {
      if (control.signal.aborted) break
      const row = { rowIndex: processed++, cells }
      if (isSelected(row.rowIndex)) queue.push(row)
      else skip(row, 'deselected')
      // `splice(0)` empties the queue as it hands over the rows, and awaiting the write holds back
      // the reading, so no more than 100 rows wait here.
      if (queue.length === COMMIT_BATCH_SIZE) await writeBatch(queue.splice(0))
      if (processed % PROGRESS_EVERY === 0) report()
    }
    // The remainder, up to 99 rows. An abort only ends the loop, so rows queued before it are
    // still written.
    await writeBatch(queue)
    result.notes.photosSkipped = facts.photosSkipped
    if (control.signal.aborted) result.aborted = true
    report({ total: processed, done: true, result })
    return result
  } catch (error) {
    report({ done: true, error: errorMessage(error) })
    throw error
  } finally {
    activeImports.delete(sessionId)
  }
}

/**
 * Only sets the signal, which the commit checks at its next row. False for a session with no
 * running commit, since commitImport removes its entry however it ends.
 */
export function abortImport(sessionId: string): boolean {
  activeImports.get(sessionId)?.abort()
  return activeImports.has(sessionId)
}
