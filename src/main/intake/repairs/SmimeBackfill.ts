/*
 * Marks stored mails that turn out to be signed or encrypted with S/MIME. It picks folders that
 * hold unmarked rows and were not yet searched under their present UIDVALIDITY, then visits them
 * account by account over a client of its own. In each folder a server search gives the hits,
 * their body structures decide the mark, and the finished folder is noted in the store. If
 * anything was marked, a crypto follow-up is scheduled and the windows are told to reload.
 */
import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import { isObject } from '#main/connections/errorFields.ts'
import { selectedUidValidity } from '#main/connections/imapMailbox.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isBatchSyncingFolder } from '#main/connections/SyncState.ts'
import { withOwnClient } from '#main/connections/useImapflow.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { scheduleCryptoFollowUp } from '#main/decryption/cryptoFollowUp.ts'
import { guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import {
  isEncryptedContainerStructure,
  smimeSignedKindOfStructure,
} from '#main/mime/parts/cryptoStructure.ts'
import { store } from '#main/runtime/Store.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'

// A row that was written from metadata alone may be an S/MIME mail without any mark. The server finds those by
// a search, once for each folder and UIDVALIDITY.

/** Belongs to the database's state, so a full backup carries it. */
const SMIME_BACKFILL_KEY = 'smimeBackfill'

const FETCH_CHUNK = 200
const FOLLOW_UP_DELAY_MS = 2_000

/**
 * A row with any S/MIME or PGP status is left as it is. The marks repeat this test in their own
 * WHERE, because the row may change between being read and being written.
 */
const UNCLAIMED = 'smime_status IS NULL AND pgp_status IS NULL AND pgp_signature_state IS NULL'
/**
 * A detached signature leaves the text readable, so only the status is set. An opaque one wraps
 * the content, which therefore becomes pending too. A container gets no signed status, as its
 * structure tells only that it is encrypted.
 */
const MARKS = {
  detached: `UPDATE mails SET smime_status = 'signed' WHERE pid = ? AND ${UNCLAIMED}`,
  opaque: `UPDATE mails SET smime_status = 'signed', crypto_content_status = 'pending'
    WHERE pid = ? AND ${UNCLAIMED} AND ifnull(crypto_content_status, 'pending') = 'pending'`,
  container: `UPDATE mails SET crypto_content_status = 'pending' WHERE pid = ? AND crypto_content_status IS NULL`,
}

/**
 * IS NOT also lets NULL through: a folder whose is_exists is unknown is still searched.
 */
const FOLDERS_WITH_CANDIDATES = `
  SELECT folder.id, folder.path, folder.uid_validity, folder.mail_account_id AS accountId
  FROM mailboxes AS folder JOIN mail_accounts AS account ON account.id = folder.mail_account_id
  WHERE account.account_type IS NOT 'local' AND folder.is_exists IS NOT 0 AND ifnull(folder.flags, '') NOT LIKE '%noselect%'
    AND EXISTS (SELECT 1 FROM mails WHERE mailbox_id = folder.id AND uid > 0 AND ${UNCLAIMED})`

/**
 * The UIDs travel as one JSON array in a single parameter. A row noted under another UIDVALIDITY
 * is passed over, since its uid may now belong to a different mail.
 */
const ROWS_OF_HITS = `
  SELECT uid, pid FROM mails
  WHERE mailbox_id = ? AND uid IN (SELECT value FROM json_each(?)) AND ${UNCLAIMED} AND (uid_validity IS NULL OR uid_validity = ?)`

interface Folder {
  id: string
  path: string
  uid_validity: number | null
  accountId: number
}

/**
 * The account id is a number, so the first colon ends it even when the path contains colons.
 */
const keyOf = ({ accountId, path }: Folder) => `${accountId}:${path}`

/** The UIDVALIDITY under which each folder was searched. */
function readProgress(): Record<string, unknown> {
  // Anything of another version or shape counts as no progress, and the folders are searched
  // again.
  const stored = store.get(SMIME_BACKFILL_KEY)
  return isObject(stored) && stored.version === 1 && isObject(stored.done) ? stored.done : {}
}

/** Returns the number of marks written. What it does not get through is tried again at the next start. */
export async function runSmimeBackfill(): Promise<number> {
  if (!networkMonitor.isOnline) return 0
  const done = readProgress()
  // With 7 noted and 7 in the row the folder is skipped; once the row says 8 it is searched again.
  const folders = (await dbAsync.all<Folder>(FOLDERS_WITH_CANDIDATES)).filter(
    folder => done[keyOf(folder)] !== folder.uid_validity,
  )
  let marked = 0
  for (const [accountId, ofAccount] of Map.groupBy(folders, folder => folder.accountId)) {
    if (isSignInPaused(accountId)) continue
    const visit = async (client: ImapFlow) => {
      for (const folder of ofAccount) {
        // A folder skipped here is not noted as done, so a later run takes it up.
        if (!client.usable || isBatchSyncingFolder(accountId, folder.path)) continue
        const backfill = () => withMailboxLock(client, folder.path, () => backfillFolder(client, folder))
        // A folder that fails adds 0 and does not stop the next one.
        marked += await guarded(`[SmimeBackfill] a folder of account ${accountId} failed:`, backfill, 0)
      }
    }
    await guarded(`[SmimeBackfill] account ${accountId}: no connection:`, () =>
      withOwnClient(accountId, visit, () => {}),
    )
  }
  if (marked > 0) {
    console.info(`[SmimeBackfill] ${marked} S/MIME mails marked`)
    scheduleCryptoFollowUp(FOLLOW_UP_DELAY_MS)
    broadcast('refresh-all-mail-data-from-db')
  }
  return marked
}

async function backfillFolder(client: ImapFlow, folder: Folder): Promise<number> {
  // Made a plain number, because it is stored in the progress and later compared strictly with the
  // folder's column.
  const uidValidity = Number(selectedUidValidity(client) ?? 0)
  // Servers with Gmail's extension are asked by attachment name, others by the Content-Type
  // header. Either way the hits are only a first guess that the body structure has to confirm.
  const query = client.capabilities.has('X-GM-EXT-1')
    ? { gmraw: 'filename:p7s OR filename:p7m' }
    : { header: { 'content-type': 'pkcs7' } }
  const hits = await client.search(query, { uid: true })
  // Without a result list the folder stays unnoted and is searched again another time.
  if (!Array.isArray(hits)) return 0
  let marked = 0
  // 450 hits make chunks of 200, 200 and 50.
  for (const chunk of chunkArray(hits, FETCH_CHUNK)) {
    const rows = await dbAsync.all<{ uid: number; pid: number }>(ROWS_OF_HITS, [
      folder.id,
      JSON.stringify(chunk),
      uidValidity,
    ])
    if (rows.length === 0) continue
    const pids = new Map(rows.map(({ uid, pid }) => [uid, pid]))
    // Asks only for hits that have an unmarked row here, which spares fetching structures nobody
    // needs.
    const messages = await client.fetchAll([...pids.keys()].join(), { bodyStructure: true }, { uid: true })
    const marks = messages.flatMap(message => {
      const sql = markOf(message)
      // The server may also send data for mails that were not asked for; those have no pid here.
      return sql && pids.has(message.uid) ? { sql, params: [pids.get(message.uid)] } : []
    })
    if (marks.length > 0) await dbAsync.batch(marks)
    marked += marks.length
  }
  // Reached only after every chunk went through, so an error midway leaves the folder open. The
  // progress is read afresh to keep what other folders have noted meanwhile.
  store.set(SMIME_BACKFILL_KEY, { version: 1, done: { ...readProgress(), [keyOf(folder)]: uidValidity } })
  return marked
}

/**
 * The signed kinds are tried first; only a structure that is neither of them is tested for
 * encryption. Null means the hit gets no mark.
 */
function markOf({ bodyStructure }: FetchMessageObject): string | null {
  const kind = smimeSignedKindOfStructure(bodyStructure)
  if (kind) return MARKS[kind]
  return isEncryptedContainerStructure(bodyStructure) ? MARKS.container : null
}
