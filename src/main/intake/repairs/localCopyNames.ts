import { setTimeout as sleep } from 'node:timers/promises'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { messageIdOf, stripDupUidSuffix } from '#main/identity/storedId.ts'
import { readRawForPid } from '#main/localCopy/mails/LocalMailStore.ts'
import { readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { extractHeaderField } from '#main/mime/raw/RawMessageHeaders.ts'
import { nameOfLocalCopy, renameRows } from '#main/queue/namesApart.ts'
import { requestLocalThreadBuild } from '#main/threads/build/buildSchedule.ts'

const PAUSE_MS = 5

/** A draft that was copied and then written on is on its server under that id. */
const COPIES = `
  SELECT pid FROM mails WHERE message_id GLOB 'local-copy-*@local'
    AND mail_account_id IN (SELECT id FROM mail_accounts WHERE account_type = 'local')`

const HAVE_TWO_NOTES = `
  SELECT count(DISTINCT note) > 1 FROM mail_note_metadata WHERE mail_account_id = ? AND identity IN (?, ?)`

/**
 * Earlier versions made up an id for each copy in Local Folders. Answers named it, and the mail came a second time when it
 * was moved or imported there. A copy gets the Message-ID that its file has, unless its note would make way for another.
 */
export async function nameLocalCopies(): Promise<void> {
  const copies = await dbAsync.all<{ pid: number }>(COPIES)
  const rename = db.transaction((pid: number, messageId: string) => {
    for (const { accountId, path, messageId: identity } of readPlaces([pid])) {
      const name = nameOfLocalCopy(db, pid, { accountId, path }, { message_id: messageId })
      if (db.prepare(HAVE_TWO_NOTES).pluck().get(accountId, identity, stripDupUidSuffix(name))) continue
      renameRows(db, accountId, identity, name, [pid])
      requestLocalThreadBuild(accountId)
    }
  })
  for (const { pid } of copies) {
    const source = await readRawForPid(pid).catch(() => null)
    const messageId = messageIdOf({ messageId: extractHeaderField(source, 'message-id') })
    if (/^[^\s@]+@\S+$/.test(messageId)) rename(pid, messageId)
    await sleep(PAUSE_MS)
  }
  if (copies.length > 0)
    console.info(`[LocalCopyNames] ${copies.length} copies in Local Folders looked at for their Message-IDs`)
}
