import { setTimeout as sleep } from 'node:timers/promises'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { messageIdOf } from '#main/identity/storedId.ts'
import { readRawForPid } from '#main/localCopy/mails/LocalMailStore.ts'
import { readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { extractHeaderField } from '#main/mime/raw/RawMessageHeaders.ts'
import { nameOfLocalCopy, renameRows } from '#main/queue/namesApart.ts'

const PAUSE_MS = 5

/**
 * Earlier versions made up an id for each copy in Local Folders. Answers named it, and the mail came a second time when it
 * was moved or imported there. A copy gets the Message-ID that its file has.
 */
export async function nameLocalCopies(): Promise<void> {
  const copies = await dbAsync.all<{ pid: number }>(
    "SELECT pid FROM mails WHERE message_id GLOB 'local-copy-*@local'",
  )
  const rename = db.transaction((pid: number, messageId: string) => {
    for (const place of readPlaces([pid])) {
      const name = nameOfLocalCopy(db, pid, place, { message_id: messageId })
      renameRows(db, place.accountId, place.messageId, name, [pid])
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
