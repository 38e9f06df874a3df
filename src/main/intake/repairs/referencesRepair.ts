/*
 * Fills in References and In-Reply-To for those mails of one account that have a server UID but no
 * References. The rows come from the database grouped by folder, and one connection then visits
 * the folders in turn. In each, the fetched headers become parameter rows in an array that the
 * read and write steps share, and every write empties it. Progress counts the mails gone through,
 * not those that gained something.
 */
import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { isClientCurrent } from '#main/connections/AccountConnectionRevision.ts'
import { buildImapClientAsync } from '#main/connections/imapClientBuilder.ts'
import { closeQuietly, closeWithGrace, logClientErrors } from '#main/connections/imapOwnedClient.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import {
  answeredIdIn,
  buildMailReferencesValue,
  parseHeadersBuffer,
} from '#main/mime/content/headerValues.ts'
import { topLevelField } from '#main/mime/raw/boundedHeader.ts'
import { fetchMessagesInBatches } from '../fetchInBatches.ts'
import { findServerMails, type RepairFolder, writeRows } from './serverMails.ts'

// The IMAP envelope carries no References, so rows stored from it alone have none. Two header fields of each are
// enough to thread them properly.

const FETCH_CHUNK = 40
/**
 * Mails whose headers hold no References stay at '[]', so a later run picks them up again.
 */
const WITHOUT_REFERENCES = `ifnull(m.mail_references, '') IN ('', '[]')`
/** Only onto the mail that the uid named when its row was stored. */
const WRITE_REFERENCES = `
  UPDATE mails SET mail_references = ?, in_reply_to = ifnull(?, in_reply_to)
  WHERE pid = ? AND ifnull(nullif(uid_validity, 0), @uidValidity) = @uidValidity`

/**
 * Works on a connection of its own. An account or folder that cannot be reached is passed over and found again
 * next time; only a failed write is thrown.
 */
export async function repairMissingReferences(
  accountId: number,
  onProgress?: (done: number, total: number) => void,
): Promise<{ scanned: number; updated: number }> {
  const folders = await findServerMails(`${WITHOUT_REFERENCES} AND m.mail_account_id = ${Number(accountId)}`)
  const total = folders.reduce((sum, folder) => sum + folder.pidsByUid.size, 0)
  let done = 0
  let updated = 0
  onProgress?.(0, total)
  // With nothing to repair, no connection is opened.
  if (total === 0) return { scanned: 0, updated: 0 }
  const client = await connect(accountId)
  try {
    for (const folder of folders) {
      // Without a current client the remaining folders are skipped, yet they still count as done,
      // so the progress ends at the total.
      if (client && isClientCurrent(client)) {
        // The folder reports its own running count, to which the finished folders are added: after
        // one of 30 mails, 20 seen in the next give 50.
        updated += await repairFolder(client, folder, seen => onProgress?.(done + seen, total))
      }
      done += folder.pidsByUid.size
      onProgress?.(done, total)
    }
  } finally {
    if (client) await closeWithGrace(client)
  }
  console.info(
    `[ReferencesRepair] Account ${accountId}: ${updated}/${total} mails got References from headers`,
  )
  return { scanned: total, updated }
}

/**
 * Gives null instead of throwing, and closes a client that failed to connect, since the caller
 * never gets hold of it.
 */
async function connect(accountId: number): Promise<ImapFlow | null> {
  let client: ImapFlow | null = null
  try {
    client = await buildImapClientAsync(accountId)
    if (!client) throw new Error('no client')
    logClientErrors(client, 'ReferencesRepair')
    await client.connect()
    return client
  } catch (error) {
    console.error(`[ReferencesRepair] Could not open IMAP connection for account ${accountId}:`, error)
    if (client) closeQuietly(client)
    return null
  }
}

/** Returns how many mails got References. */
async function repairFolder(
  client: ImapFlow,
  folder: RepairFolder,
  onSeen: (count: number) => void,
): Promise<number> {
  const { accountId, path, pidsByUid } = folder
  const logText = `[ReferencesRepair] mailboxOpen failed for ${maskName(path)} (account ${accountId}):`
  const opened = await guarded(logText, () => client.mailboxOpen(path, { readOnly: true }))
  if (!opened) return 0
  const generation = { uidValidity: Number(opened.uidValidity) }
  const pending: unknown[][] = []
  let seen = 0
  let updated = 0

  const read = ({ uid, headers }: FetchMessageObject) => {
    if (!headers || !pidsByUid.has(uid)) return
    seen++
    const references = buildMailReferencesValue(null, parseHeadersBuffer(headers))
    const inReplyTo = answeredIdIn(topLevelField(headers, 'in-reply-to'))
    if (references !== '[]') updated++
    // An In-Reply-To alone is worth a write too; where it is missing, the SQL keeps the stored
    // one.
    if (references !== '[]' || inReplyTo)
      pending.push([references, inReplyTo, pidsByUid.get(uid), generation])
  }
  const write = async () => {
    // Taking the rows out while handing them over keeps the next write from repeating them.
    await writeRows(WRITE_REFERENCES, pending.splice(0))
    onSeen(seen)
  }
  const items = { uid: true, headers: ['references', 'in-reply-to'] }
  await fetchMessagesInBatches(client, pidsByUid.keys(), items, read, {
    batchSize: FETCH_CHUNK,
    afterChunk: write,
  })
  return updated
}
