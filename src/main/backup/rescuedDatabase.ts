import { linkSync, rmSync, statSync } from 'node:fs'
import { IS_ONLY_HERE } from '#main/compose/upload/draftsOnlyHere.ts'
import { damagedFileOf, getDatabasePath, removeFile } from '#main/database/databaseFile.ts'
import { readNote, takeNote, writeNote } from '#main/database/notebook.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { rescueDatabaseFile } from '#main/database/upkeep/rescue.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId, mailboxPathSql, needsNoFolderRowSql } from '#main/foundation/mailboxIds.ts'
import { Mailbox } from '#main/foundation/records/Mailbox.ts'
import { settings } from '#main/foundation/settings.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { LOST_PARTS, LOST_PARTS_KEY } from '#main/intake/repairs/wrongBodies.ts'
import { createOrUpdateMailbox, findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import { deleteMailsSql } from '#main/localCopy/mails/deletions.ts'
import { expectNewerFiles } from '#main/localCopy/mails/LocalMailStore.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { expectNewerServer } from './full/heldQueues.ts'

const KEPT_MS = 7 * 24 * 3_600_000
/** In the rescued database until the user has heard of it. */
const NOTICE_DUE = 'rescued_database_notice'

/** The server has them whole; those here would go up without their files or pictures. */
const CUT_DRAFTS = `
  SELECT pid FROM mails AS m
  WHERE uid IS NOT NULL AND flags LIKE '%draft%' AND (${LOST_PARTS}) AND NOT ${IS_ONLY_HERE}`

/** Only those on this computer have no sign-in. */
const LOST_ACCOUNTS = `
  INSERT OR IGNORE INTO mail_accounts (id, name, email_address, account_type, hide_from_compose)
  SELECT lost.id, ifnull(email_address, 'Local Folders'), ifnull(email_address, ''),
    iif(login.id IS NULL, 'local', 'imap'), login.id IS NULL
  FROM (SELECT mail_account_id AS id FROM mailboxes UNION SELECT mail_account_id FROM mails) AS lost
  LEFT JOIN mail_account_credentials AS login ON login.mail_account_id = lost.id
  WHERE lost.id > 0 AND lost.id NOT IN (SELECT id FROM mail_accounts)`

const LOST_FOLDERS = `
  SELECT DISTINCT account.id AS accountId, ${mailboxPathSql('mailbox_id')} AS path, account_type IS 'local' AS isLocal,
    ifnull((SELECT delimiter FROM mailboxes WHERE mail_account_id = account.id AND delimiter <> '' LIMIT 1), '/') AS delimiter
  FROM mails JOIN mail_accounts AS account ON account.id = mail_account_id
  WHERE mailbox_id = account.id || '-' || ${mailboxPathSql('mailbox_id')}
    AND mailbox_id NOT IN (SELECT id FROM mailboxes) AND NOT ${needsNoFolderRowSql(mailboxPathSql('mailbox_id'))}`

/** For a damaged database that nothing has open, the app's own or that of a backup. False leaves it as it was. */
export function rescueDatabase(path: string, key: string | null): Promise<boolean> {
  return rescueDatabaseFile(path, key, (conn, isWhole) => {
    if (isWhole) return
    // Very old ones lack it, and those whose schema is damaged may.
    conn.exec('CREATE TABLE IF NOT EXISTS tag_keyword_meta (key TEXT PRIMARY KEY, value TEXT)')
    writeNote(NOTICE_DUE, '1', conn)
    guarded('[DB] the schema is too old to tell which drafts are cut:', () =>
      conn.exec(deleteMailsSql(CUT_DRAFTS)),
    )
    expectNewerFiles(0, conn)
    if (path === getDatabasePath()) keepDamagedFile(path)
  })
}

/** A second name takes no room. Where a disk has none, the file goes. */
function keepDamagedFile(path: string): void {
  const kept = damagedFileOf(path)
  guarded('[DB] the damaged file is not kept:', () => {
    rmSync(kept, { force: true })
    linkSync(path, kept)
    console.warn(`[DB] the damaged file is kept for a week as ${kept}`)
  })
}

/** After a rescue and at each start, so that it never fills the disk. */
export function removeOldDamagedFile(freeBytes: number): void {
  const kept = damagedFileOf(getDatabasePath())
  const file = statSync(kept, { throwIfNoEntry: false })
  if (file && (wallAgeMs(file.ctimeMs) > KEPT_MS || file.size > freeBytes)) removeFile(kept)
}

/** The next clean-up takes mails without an account or a folder for left over. */
export function makeUpForLostRows(): void {
  if (!readNote(NOTICE_DUE)) return
  settings().set(LOST_PARTS_KEY, 0)
  db.prepare(LOST_ACCOUNTS).run()
  const lost = db.prepare<[], { accountId: number; path: string; isLocal: number; delimiter: string }>(
    LOST_FOLDERS,
  )
  for (const { accountId, path, isLocal, delimiter } of lost.all()) {
    const levels = path.split(delimiter)
    // A server lists those above by itself.
    for (let depth = isLocal ? 1 : levels.length; depth <= levels.length; depth++) {
      const [name, parents] = [levels[depth - 1]!, levels.slice(0, depth - 1)]
      const folderPath = levels.slice(0, depth).join(delimiter)
      const role = folderPath.toUpperCase() === 'INBOX' ? 'inbox' : ''
      const parentPath = parents.join(delimiter)
      if (!findFolder(formatMailboxId(folderPath, accountId)))
        createOrUpdateMailbox(
          new Mailbox(
            folderPath,
            name,
            delimiter,
            [],
            [],
            role,
            1,
            accountId,
            0,
            0,
            parentPath,
            parents,
            0,
            null,
          ),
          accountId,
        )
    }
  }
  guarded('[DB] mails that were lost may count as new ones:', () =>
    db.transaction(() => expectNewerServer(db))(),
  )
}

export function tellOfRescuedDatabase(): void {
  if (!takeNote(NOTICE_DUE)) return
  broadcast('show-toast', {
    type: 'warning',
    title: t('mainProcess.rescuedDatabase.title'),
    message: t('mainProcess.rescuedDatabase.message'),
    timeoutMs: 0,
  })
}
