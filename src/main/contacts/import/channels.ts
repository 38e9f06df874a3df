export type ImportFormat = 'csv' | 'vcf' | 'ldif'

/** One row of a file, by the file's own column names. */
export type SourceRow = Record<string, string>

/** For each column the field that it fills, such as "email", "link:github" or "ignore". The order counts. */
export type Mapping = Record<string, string>

export interface PreviewRow {
  sourceIndex: number
  cells: SourceRow
  existsInDb: boolean
  is_deleted: boolean
}

export interface ImportPreview {
  format: ImportFormat
  headers: string[]
  /** The first rows of the file. */
  rows: PreviewRow[]
  detectedMapping: Mapping
  detectedFormat: string
  totalRows: number
  photosSkipped: number
}

export interface CommitRequest {
  filePath: string
  format: ImportFormat
  mapping: Mapping
  /** Rows of the preview; none means all. */
  selectedIndexes?: number[]
  selectAllBeyondPreview?: boolean
  totalRowsHint?: number
  sessionId?: string
}

export interface SkippedRow {
  /** From 0. */
  rowIndex: number
  reason: 'deselected' | 'no_email' | 'invalid_email' | 'duplicate_in_file' | 'email_conflict_other_contact'
  detail?: string
  name?: string
  email?: string
}

export interface ImportResult {
  created: number
  updated: number
  undeleted: number
  skipped: SkippedRow[]
  notes: Record<
    'extraEmailsImported' | 'extraEmailsSkipped' | 'extraEmailsInvalid' | 'droppedPhones' | 'photosSkipped',
    number
  >
  /** What was written until then stays. */
  aborted?: true
}

export interface ImportProgress {
  sessionId: string
  phase: 'parse' | 'commit'
  processed: number
  total?: number
  done: boolean
  preview?: ImportPreview
  result?: ImportResult
  error?: string
}

/** A cloud address book as a temporary file, which is imported like any other. */
export interface FetchedBook {
  filePath: string
  written: number
  fetched: number
}

type OrError<T> = T | { error: string }

export interface ImportRequests {
  'contacts:choose-import-file': () => {
    filePath: string
    filename: string
    size: number
    ext: string
  } | null
  'contacts:parse-import-file': (request: {
    filePath: string
    sessionId?: string
  }) => OrError<{ preview: ImportPreview }>
  'contacts:commit-import': (request: CommitRequest) => OrError<{ result: ImportResult }>
  'contacts:abort-import': (request: { sessionId: string }) => { ok: boolean }
  'contacts:cloud:fetch-google': (request: { accessToken: string }) => OrError<FetchedBook>
  'contacts:cloud:fetch-microsoft': (request: { accessToken: string }) => OrError<FetchedBook>
  'contacts:cloud:fetch-icloud': (request: { appleId: string; appPassword: string }) => OrError<FetchedBook>
}

export interface ImportEvents {
  'contacts:import-progress': (progress: ImportProgress) => void
}
