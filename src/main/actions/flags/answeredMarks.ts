import type { ImapFlow } from 'imapflow'
import { serverKeywordSpelling } from '#main/connections/imapMailbox.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { cameTwiceSql } from '#main/identity/knownMails.ts'
import { referenceIsAmbiguous } from '#main/identity/MailIdentityDAO.ts'
import { NAMESAKE_MARKER, plainMessageId, stripDupUidSuffix } from '#main/identity/storedId.ts'
import { inFolder, remapIfRenumbered, withInteractiveClient } from '#main/localCopy/folders/serverFolders.ts'
import type { MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { pidsBehindQueuedMoves, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { pidsInOnlineMoves } from '#main/localCopy/queue/UserFlagWrites.ts'
import { asUserFlagWrite } from './flagWrites.ts'
import { changeRowFlags } from './rowFlags.ts'

/** Also what came of the mail to another address of the user's. */
const COPIES = `
  WITH named AS (
    SELECT pid FROM mails WHERE mail_account_id = @accountId AND mail_identity = @plainId
    UNION ALL
    SELECT pid FROM mails WHERE mail_account_id = @accountId
      AND mail_identity > @plainId || '${NAMESAKE_MARKER}' AND mail_identity < @plainId || '${NAMESAKE_MARKER}:')
  SELECT DISTINCT copy.pid FROM named CROSS JOIN mails copy USING (pid)
    CROSS JOIN mails meant ON meant.mail_account_id = @accountId AND meant.mail_identity = @identity
  WHERE copy.mail_identity = meant.mail_identity OR ${cameTwiceSql('copy', 'meant')}`

/** "later": a row is on its way to another folder, and the next try finds it there. */
type MarkResult = boolean | 'later'

/** Marks every copy that the account has of the answered or forwarded mail, on the server and in its rows. */
export async function markByMessageId(
  accountId: number,
  messageId: string,
  flag: '\\Answered' | '$Forwarded',
): Promise<MarkResult> {
  const reference = getSanitizedMessageId(messageId)
  // The mail that was meant cannot be told from its namesakes, and never will be.
  if (referenceIsAmbiguous(accountId, reference)) return true
  const pids = db
    .prepare<object, number>(COPIES)
    .pluck()
    .all({ accountId, identity: stripDupUidSuffix(reference), plainId: plainMessageId(reference) })
  if (pids.length === 0) return false

  return asUserFlagWrite(undefined, pids, async write => {
    const moving = pidsBehindQueuedMoves(pids, `mark ${flag}`).union(pidsInOnlineMoves(pids))
    let isStored = true
    for (const mail of readPlaces(pids)) {
      if (mail.uid > 0 && !moving.has(mail.pid) && !(await markMail(mail, flag))) isStored = false
    }
    return isStored && (moving.size > 0 || write.overtaken().size > 0) ? 'later' : isStored
  })
}

async function markMail(mail: MailPlace, flag: string): Promise<boolean> {
  const mark = async (client: ImapFlow) => {
    const store = () =>
      client.messageFlagsAdd(String(mail.uid), [serverKeywordSpelling(client, flag)], { uid: true })
    const isStored = await inFolder(client, mail.path, [mail], store)
    await changeRowFlags([mail.pid], { add: [flag] })
    return isStored
  }
  try {
    return await withInteractiveClient(mail.accountId, mark, () => false)
  } catch (error) {
    if (!remapIfRenumbered(error, mail, { notify: false })) console.error(`Setting ${flag} failed:`, error)
    return false
  }
}
