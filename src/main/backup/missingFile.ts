import { codeOf } from '#main/foundation/failures.ts'

/** Whether the error says that there is no such file or folder; any other leaves that open. */
export function isGone(error: unknown): boolean {
  return ['ENOENT', 'ENOTDIR'].includes(codeOf(error))
}
