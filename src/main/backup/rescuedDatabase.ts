import { openConnection } from '#main/database/connection.ts'
import { tableExists } from '#main/database/schemaProbes.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { rescueDatabaseFile } from '#main/database/upkeep/rescue.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { deleteMailsSql } from '#main/localCopy/mails/deletions.ts'
import { expectNewerFiles } from '#main/localCopy/mails/LocalMailStore.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { countAsCopied } from './copiedProfile.ts'

/** In the rescued database until the user has heard of it. */
const NOTICE_DUE = 'rescued_database_notice'

/** The server has them whole; those here would go up without their text. */
const DRAFTS_WITHOUT_TEXT = `
  SELECT pid FROM mails WHERE mail_body IS NULL AND uid IS NOT NULL AND flags LIKE '%draft%'`

/** For a damaged database that nothing has open, the app's own or that of a backup. False leaves it as it was. */
export async function rescueDatabase(path: string, key: string | null): Promise<boolean> {
  if (!(await rescueDatabaseFile(path, key))) return false
  const conn = openConnection(path, key, { fileMustExist: true })
  try {
    // Very old ones have no place for notes.
    if (!tableExists(conn, 'tag_keyword_meta')) return true
    conn.prepare('INSERT OR REPLACE INTO tag_keyword_meta (key, value) VALUES (?, ?)').run(NOTICE_DUE, '1')
    conn.exec(deleteMailsSql(DRAFTS_WITHOUT_TEXT))
    countAsCopied(conn)
    expectNewerFiles(0, conn)
  } finally {
    conn.close()
  }
  return true
}

export function tellOfRescuedDatabase(): void {
  if (db.prepare('DELETE FROM tag_keyword_meta WHERE key = ?').run(NOTICE_DUE).changes === 0) return
  broadcast('show-toast', {
    type: 'warning',
    title: t('mainProcess.rescuedDatabase.title'),
    message: t('mainProcess.rescuedDatabase.message'),
    timeoutMs: 0,
  })
}
