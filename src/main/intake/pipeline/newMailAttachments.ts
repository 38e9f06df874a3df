import type { FetchMessageObject } from 'imapflow'
import { newMailAttachmentStatements } from '#main/attachments/rows/attachmentRows.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { createTimeBasedYielder } from './timeBasedYielder.ts'

export interface NewMail {
  pid: number
  message: FetchMessageObject
  parsed: ParsedMessage | null
}

/**
 * Stores the attachment rows of new mails in one batch on the write worker. Returns the pids that are done;
 * the post-write work stores the rows of the others on the main connection.
 */
export async function storeNewMailAttachments(mails: readonly NewMail[]): Promise<Set<number>> {
  const maybeYield = createTimeBasedYielder()
  const decided = new Map<number, Statement[]>()
  for (const { pid, message, parsed } of mails) {
    const statements = guarded(
      `[NewMailAttachments] could not decide the rows of pid=${pid}, the main connection stores them:`,
      () => newMailAttachmentStatements(message, pid, parsed),
    )
    if (statements) decided.set(pid, statements)
    await maybeYield()
  }
  const batch = [...decided.values()].flat()
  try {
    if (batch.length > 0) await withTransactionLock(() => dbAsync.batch(batch))
    return new Set(decided.keys())
  } catch (error) {
    const logText = `the worker batch for ${decided.size} mail(s) failed, the main connection stores their rows:`
    console.error(`[NewMailAttachments] ${logText}`, error)
    return new Set()
  }
}
