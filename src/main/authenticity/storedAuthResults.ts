/*
 * Reads the receiving server's verdicts out of a mail's header and writes them to its row in
 * mails.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { HeaderLine } from '#main/mime/parser/parsedMessage.ts'
import { AUTH_RESULT_COLUMN_NAMES, authResultColumns } from './AuthenticationResultsParser.ts'

/**
 * One list gives both the columns and their named parameters, so the two cannot drift apart.
 */
const WRITE = `UPDATE mails SET ${AUTH_RESULT_COLUMN_NAMES.map(name => `${name} = @${name}`).join(', ')} WHERE pid = @pid`

/** For a stored mail whose whole header has just been fetched. Never rejects. */
export function storeAuthResults(pid: number, headers: readonly HeaderLine[]): Promise<void> {
  return guarded(`[AuthResults] Could not store the verdicts of pid=${pid}:`, async () => {
    const mail = db
      .prepare<[number], { mail_account_id: number }>('SELECT mail_account_id FROM mails WHERE pid = ?')
      .get(pid)
    // The account id goes into the parsing, so the row is read first. If it is gone, nothing is
    // written.
    const columns = mail && authResultColumns(mail.mail_account_id, headers)
    if (columns) await dbAsync.run(WRITE, [{ ...columns, pid }])
  })
}
