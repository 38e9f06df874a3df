/*
 * Takes a mail that was read from a file to the place where it is to stay. A local folder stores
 * it at once, along with its tags. A server folder gets it through one appender that stays open
 * for the whole import, so the database learns of the mail only by the sync that finish starts.
 * That is why finish has to run after the last mail: it closes the appender and hands over the
 * tags that the server could not keep.
 */
import { requestAccountSync, syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { syncMessageIdInMailbox } from '#main/folders/singleMailSync.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { messageIdOf } from '#main/identity/storedId.ts'
import { parseEmailWithPostalMime } from '#main/mime/parser/parseMessage.ts'
import { forgetFolderSynced } from '#main/sync/FolderSyncStamps.ts'
import { assignImportedTagsIn, assignImportedTagsToPid, type ImportedTag } from '#main/tags/MboxTags.ts'
import { type AppendOutcome, openImportAppender } from './ImportAppender.ts'
import { importedMailDate } from './ImportedMailDate.ts'
import type { FileMail } from './importSources.ts'
import { importRawMessageToLocalFolder } from './LocalMailImport.ts'

export interface ImportTarget {
  store(mail: FileMail, tags: ImportedTag[]): Promise<AppendOutcome>
  /** Never rejects. */
  finish?(): Promise<void>
}

export function localTarget(accountId: number, path: string): ImportTarget {
  return {
    store: ({ raw, state, fallbackDate }, tags) =>
      importRawMessageToLocalFolder(raw, accountId, path, state?.flags, {
        fallbackDate,
        onImported: pid => assignImportedTagsToPid(pid, tags),
      }),
  }
}

/** The mails go to the server, and come into the database by a sync. A text says why there is no connection. */
export async function serverTarget(accountId: number, path: string): Promise<ImportTarget | string> {
  const appender = await openImportAppender(accountId, path).catch(error => {
    console.error('IMAP connection error during mail import:', error)
    return `IMAP error: ${errorMessage(error)}`
  })
  // Nothing and a text both end here as a text, which the caller tells from a target by its type.
  if (!appender || typeof appender === 'string') return appender ?? 'Could not connect to mail account'
  let importedCount = 0
  let lastMessageId: string | undefined
  const mailbox = formatMailboxId(path, accountId)
  const tagged = new Map<string, ImportedTag[]>()
  return {
    async store({ raw, state, fallbackDate }, tags) {
      const parsed = await parseEmailWithPostalMime(raw)
      // A mail without a state counts as read. An empty flag list is a state too, and leaves the
      // mail unread.
      const flags = [...(state?.flags ?? ['\\Seen']), ...tags.map(({ keyword }) => keyword)]
      const date = importedMailDate(parsed, fallbackDate)
      const outcome = await appender.importMessage(raw, flags, date, parsed)
      if (outcome === 'imported') {
        importedCount++
        lastMessageId = parsed.messageId
        // Kept by message ID, because the mail has no row here until a sync brings it.
        if (tags.length > 0 && !appender.keepsTags) tagged.set(messageIdOf(parsed), tags)
      }
      return outcome
    },
    async finish() {
      await appender.close()
      if (importedCount === 0) return
      const assignTags = () => assignImportedTagsIn(mailbox, tagged)
      // A single mail with a Message-ID is looked for alone; when that fails, the folder sync
      // below takes over.
      if (
        importedCount === 1 &&
        lastMessageId &&
        (await syncMessageIdInMailbox(accountId, path, lastMessageId))
      )
        return assignTags()
      forgetFolderSynced(mailbox)
      // Not awaited, so the import can report its result first; the tags wait for the rows that
      // the sync brings.
      if (tagged.size > 0) void syncWhenFree([accountId], { folders: [path] }).then(assignTags)
      else requestAccountSync(accountId, { folders: [path] })
    },
  }
}
