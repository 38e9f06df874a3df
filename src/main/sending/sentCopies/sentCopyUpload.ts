import type { ImapFlow } from 'imapflow'
import { requestAccountSync, syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import {
  type AppendRefusal,
  classifyAppendRefusal,
  describeImapRefusal,
  isPassingRefusal,
} from '#main/connections/imapErrors.ts'
import { runImapCommandChecked } from '#main/connections/imapStoreOps.ts'
import { leaseFailureToError } from '#main/connections/leaseErrors.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { serverSentCopyProvider } from '#main/connections/providerProfile.ts'
import { withOwnClient } from '#main/connections/useImapflow.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { storeSentCopy, syncSentByMessageId } from '#main/folders/singleMailSync.ts'
import { guarded } from '#main/foundation/failures.ts'
import { getFullMessageId } from '#main/foundation/mails/messageIds.ts'
import { deadlinePassed } from '#main/foundation/wallClock.ts'
import { findBySpecialUse, wereFoldersListed } from '#main/localCopy/folders/MailboxDAO.ts'
import { topLevelField } from '#main/mime/raw/boundedHeader.ts'
import { moveCopyToItsRow } from './moveCopyToItsRow.ts'
import { probeSentCopy } from './probeSentCopy.ts'
import { deleteRawMail, rawMailExists, readRawMail } from './rawCopies.ts'
import { type SentCopyJob, updateJob } from './SentCopyDAO.ts'

const RETRY_BASE_MS = 60_000
const RETRY_MAX_MS = 3_600_000
/** More often, the copy is the reason, as when it is too long for the line or damaged. */
const FAILURES_BY_CHANCE = 3
/** No wait is so long: one that seems to be was stored while the clock was ahead. */
export const TOO_LONG_A_WAIT_MS = 2 * RETRY_MAX_MS
/** Runs that wait for the copy which a provider files itself. After them a mail is uploaded; a redirect is not. */
const MAX_SERVER_COPY_SYNC_ATTEMPTS = 20
const MAX_SERVER_COPY_SYNC_ATTEMPTS_REDIRECT = 4

const FOLDER_OF_WAITING_ROW = `
  SELECT mb.path FROM mails m JOIN mailboxes mb ON mb.id = m.mailbox_id
  WHERE m.pid = @pid AND m.mail_account_id = @accountId AND COALESCE(m.uid, 0) = 0`

/** The server's reason by account: one refusal of a full folder speaks for the other jobs of a run. */
export type QuotaRefusals = Map<number, string | null>

/** `again`: nothing else is done in this attempt. `park`: only a change in the world can help. */
interface UploadOutcome {
  again?: string
  park?: string
}

/** One to sixty minutes. The jitter keeps jobs that failed together from coming back together. */
export function sentCopyRetryDelayMs(streak: number): number {
  const base = Math.min(RETRY_MAX_MS, RETRY_BASE_MS * 2 ** (Math.max(1, streak) - 1))
  return Math.round(base * (0.9 + Math.random() * 0.2))
}

/** Gets the copy onto the server, once, and from there into the database. Throws what another attempt may get past. */
export async function fileSentCopy(job: SentCopyJob, quotaRefusals: QuotaRefusals): Promise<UploadOutcome> {
  const { mail_account_id: accountId, raw_file: file } = job
  if (job.append_done) return {}
  if (!file) return { park: 'raw file missing' }
  if (quotaRefusals.has(accountId)) return noteAppendRefusal(job, 'over-quota', quotaRefusals.get(accountId))
  if (!deadlinePassed(job.append_retry_at, TOO_LONG_A_WAIT_MS)) return {}
  const isProviders = serverSentCopyProvider(accountId)
  // Before the very first attempt there was no upload, but some servers file by themselves what they send.
  const isRetry = job.attempts > 1 || Boolean(job.probe_first)
  if (isRetry || !isProviders) {
    const found = await probeSentCopy(job, folderForCopy(job), isRetry)
    if (typeof found === 'object') {
      markAppendDone(job)
      await fetchCopy(job, found.path)
      return {}
    }
    if (isRetry && found !== 'absent') return { again: `sent copy probe: ${found}` }
  }
  if (!rawMailExists(file)) return { park: 'raw file missing' }
  const isOverdue = !job.resent_message_id && job.sync_attempts >= MAX_SERVER_COPY_SYNC_ATTEMPTS
  if (isProviders && !isOverdue) return awaitProviderCopy(job)
  const path = folderForCopy(job)
  if (!path) {
    if (wereFoldersListed(accountId)) return { park: 'no sent folder' }
    requestAccountSync(accountId)
    return { again: 'folders not listed yet' }
  }
  const raw = await readRawMail(file).catch(error => {
    if (job.failure_streak < FAILURES_BY_CHANCE) throw error
    console.error(`[SentCopy] Job ${job.id}: the copy cannot be read:`, error)
  })
  return raw ? upload(job, underItsId(raw, job), path, quotaRefusals) : { park: 'raw file missing' }
}

/** Some servers give a mail another Message-ID as they take it, and answers name that one. */
function underItsId(raw: Buffer, { message_id, resent_message_id }: SentCopyJob): Buffer {
  const written = topLevelField(raw, 'message-id')
  const given = getFullMessageId(message_id)
  const at = written ? raw.indexOf(written) : -1
  if (resent_message_id || !written || !given || written === given || at < 0) return raw
  return Buffer.concat([raw.subarray(0, at), Buffer.from(given), raw.subarray(at + written.length)])
}

/** Sent, unless the user has deleted or filed the mail meanwhile: its row waits for the copy where it lies. */
function folderForCopy({ mail_account_id: accountId, local_mail_pid: pid }: SentCopyJob): string | undefined {
  const rowPath = prepared<{ path: string }>(db, FOLDER_OF_WAITING_ROW).get({ accountId, pid })?.path
  return rowPath ?? findBySpecialUse(accountId, 'sent')?.path
}

/** Over a connection of its own: a long mail holds up no sync. */
async function upload(
  job: SentCopyJob,
  raw: Buffer,
  path: string,
  quotaRefusals: QuotaRefusals,
): Promise<UploadOutcome> {
  const { mail_account_id: accountId } = job
  // A retry hours later still files the copy under the time when the mail left.
  const receivedAt = new Date(job.created_at)
  let isConnected = false
  const append = async (client: ImapFlow) => {
    isConnected = true
    const { uid, uidValidity } = await runImapCommandChecked(client, 'append', undefined, () =>
      client.append(path, raw, ['\\Seen'], receivedAt),
    )
    const copy = { path, uid, uidValidity: Number(uidValidity) }
    const rowPath = folderForCopy(job)
    if (!uid || !rowPath || rowPath === path) return copy
    // Its row was moved during the upload.
    const moved = await moveCopyToItsRow(client, job.id, { path, uids: [uid] }, rowPath)
    return moved
      ? { path: rowPath, uid: moved.uidMap?.get(uid), uidValidity: Number(moved.uidValidity) }
      : copy
  }
  try {
    const { uid, ...place } = await withOwnClient(accountId, append, ({ cause, original }) => {
      throw leaseFailureToError(accountId, cause, original)
    })
    markAppendDone(job)
    if (uid)
      await guarded(`[SentCopy] Job ${job.id}: storing the copy locally failed:`, () =>
        storeSentCopy(accountId, raw, { uid, ...place, receivedAt }),
      )
    else await fetchCopy(job, place.path)
    return {}
  } catch (error) {
    if (isConnected && isNetworkError(error)) return noteCutOff(job, error)
    const sent = findBySpecialUse(accountId, 'sent')
    const isForGood = !isNetworkError(error) && !isPassingRefusal(error)
    // The folder that the row was moved to may be here alone, or take no mail from this user.
    const isOfFolder = isForGood && ['missing-folder', 'rejected'].includes(classifyAppendRefusal(error))
    if (isOfFolder && sent && sent.path !== path) return upload(job, raw, sent.path, quotaRefusals)
    return handleAppendFailure(job, quotaRefusals, error)
  }
}

function handleAppendFailure(job: SentCopyJob, quotaRefusals: QuotaRefusals, error: unknown): UploadOutcome {
  if (isNetworkError(error)) throw error
  const refusal = classifyAppendRefusal(error)
  const reason = describeImapRefusal(error)
  console.warn(`[SentCopy] Job ${job.id}: the server refused the copy (${refusal}): ${reason}`)
  if (refusal === 'over-quota') quotaRefusals.set(job.mail_account_id, reason)
  if (refusal === 'missing-folder')
    void guarded('[SentCopy] Listing the folders again failed:', () =>
      syncWhenFree([job.mail_account_id], { forceFreshList: true }),
    )
  return noteAppendRefusal(job, refusal, reason)
}

/** Its account waits for the line, but not without end. */
function noteCutOff(job: SentCopyJob, error: unknown): UploadOutcome {
  const failure_streak = job.failure_streak + 1
  updateJob(job, { failure_streak })
  if (failure_streak <= FAILURES_BY_CHANCE) throw error
  updateJob(job, { append_retry_at: Date.now() + sentCopyRetryDelayMs(failure_streak) })
  return {}
}

async function awaitProviderCopy(job: SentCopyJob): Promise<UploadOutcome> {
  if (await fetchCopy(job)) return markAppendDone(job)
  updateJob(job, { sync_attempts: job.sync_attempts + 1 })
  const limit = job.resent_message_id ? MAX_SERVER_COPY_SYNC_ATTEMPTS_REDIRECT : MAX_SERVER_COPY_SYNC_ATTEMPTS
  if (job.sync_attempts < limit) return { again: 'awaiting server sent copy' }
  if (!job.resent_message_id) return { again: 'uploading own sent copy' }
  console.warn(`[SentCopy] Job ${job.id}: the server's own Sent copy could not be located`)
  return markAppendDone(job)
}

async function fetchCopy(
  { id, mail_account_id, message_id, resent_message_id }: SentCopyJob,
  path?: string,
): Promise<boolean> {
  if (!message_id) return false
  const store = () =>
    syncSentByMessageId(mail_account_id, message_id, {
      resentMessageId: resent_message_id ?? undefined,
      path,
    })
  return guarded(`[SentCopy] Job ${id}: storing the copy locally failed:`, store, false)
}

function markAppendDone(job: SentCopyJob): UploadOutcome {
  const file = job.raw_file
  updateJob(job, {
    append_done: 1,
    raw_file: null,
    failure_streak: 0,
    append_retry_at: 0,
    append_refusal: null,
    server_reason: null,
  })
  deleteRawMail(file)
  return {}
}

function noteAppendRefusal(job: SentCopyJob, refusal: AppendRefusal, reason?: string | null): UploadOutcome {
  const streak = job.failure_streak + 1
  updateJob(job, {
    failure_streak: streak,
    append_retry_at: Date.now() + sentCopyRetryDelayMs(streak),
    append_refusal: refusal,
    server_reason: reason || null,
  })
  return {}
}
