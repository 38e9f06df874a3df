import { db } from '#main/database/sqliteDatabase.ts'
import { pidsSharingIdentity, referenceIsAmbiguous } from '#main/identity/MailIdentityDAO.ts'
import { stripDupUidSuffix } from '#main/identity/storedId.ts'
import type { Notice } from './noticeBursts.ts'

/** Another device may have filed the mail since, which gave it a new row. */
export function presentPidOf({ pid, accountId, messageId }: Notice): number {
  const isThere = db.prepare<[number], unknown>('SELECT 1 FROM mails WHERE pid = ?').get(pid)
  if (isThere || referenceIsAmbiguous(accountId, messageId)) return pid
  return pidsSharingIdentity(accountId, stripDupUidSuffix(messageId))[0] ?? pid
}
