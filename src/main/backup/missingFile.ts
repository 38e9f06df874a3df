import { fieldsOf, textOf } from '#main/connections/errorFields.ts'

/** Whether the error says that there is no such file or folder; any other leaves that open. */
export function isGone(error: unknown): boolean {
  return ['ENOENT', 'ENOTDIR'].includes(textOf(fieldsOf(error).code))
}
