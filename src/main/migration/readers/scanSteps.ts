import { errorMessage } from '#main/foundation/failures.ts'
import type { ProfileScanResult } from '../importModel.ts'

type ScannedList = 'accounts' | 'rules' | 'signatures' | 'tags'

export function emptyScan(): ProfileScanResult {
  return { accounts: [], rules: [], signatures: [], tags: [], errors: [], warnings: [] }
}

/** Fills one list of the result. A failure is an error for the accounts and a warning for the rest. */
export function scanStep<List extends ScannedList>(
  result: ProfileScanResult,
  list: List,
  read: () => ProfileScanResult[List],
): void {
  try {
    result[list] = read()
  } catch (error) {
    const messages = list === 'accounts' ? result.errors : result.warnings
    messages.push(`Failed to parse ${list}: ${errorMessage(error, `Unknown error parsing ${list}`)}`)
  }
}
