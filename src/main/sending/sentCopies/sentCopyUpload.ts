import { appendRawMailToSentFolderDetailed } from '#main/actions/sentCopy.ts'
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import {
  type AppendRefusal,
  classifyAppendRefusal,
  describeImapRefusal,
} from '#main/connections/imapErrors.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { syncSentByMessageId } from '#main/folders/MailSingleSyncDAO.ts'
import { guarded } from '#main/foundation/failures.ts'
import { probeSentCopy } from './probeSentCopy.ts'
import { deleteRawMail, readRawMail } from './rawCopies.ts'
import { type SentCopyJob, updateJob } from './SentCopyDAO.ts'

const RETRY_BASE_MS = 60_000
const RETRY_MAX_MS = 3_600_000
/** Runs that wait for the copy which a provider files itself. After them a mail is uploaded; a redirect is not. */
const MAX_SERVER_COPY_SYNC_ATTEMPTS = 20
const MAX_SERVER_COPY_SYNC_ATTEMPTS_REDIRECT = 4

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

/** Gets the copy into the server's Sent folder, once, and from there into the database. Throws network failures. */
export async function fileSentCopy(job: SentCopyJob, quotaRefusals: QuotaRefusals): Promise<UploadOutcome> {
  const outcome = job.append_done ? {} : await upload(job, quotaRefusals)
  if (outcome === 'server-copy') return awaitProviderCopy(job)
  if (job.append_done) await storeCopyLocally(job)
  return outcome
}

async function upload(
  job: SentCopyJob,
  quotaRefusals: QuotaRefusals,
): Promise<UploadOutcome | 'server-copy'> {
  const accountId = job.mail_account_id
  const file = job.raw_file
  if (!file) return { park: 'raw file missing' }
  if (quotaRefusals.has(accountId)) return noteAppendRefusal(job, 'over-quota', quotaRefusals.get(accountId))
  if (job.append_retry_at > Date.now()) return {}

  // The very first attempt cannot have been preceded by an upload.
  if (job.attempts > 1 || job.probe_first) {
    const found = await probeSentCopy(job)
    if (found === 'present') return markAppendDone(job)
    if (found !== 'absent') return { again: `sent copy probe: ${found}` }
  }
  const raw = guarded(`[SentCopy] Job ${job.id}: the raw copy cannot be read:`, () => readRawMail(file))
  if (!raw) return { park: 'raw file missing' }

  const result = await appendRawMailToSentFolderDetailed(raw, accountId, {
    ignoreServerCopy: !job.resent_message_id && job.sync_attempts >= MAX_SERVER_COPY_SYNC_ATTEMPTS,
    sentAt: job.created_at,
  })
  switch (result.outcome) {
    case 'appended':
      return markAppendDone(job)
    case 'skipped-server-copy':
      return 'server-copy'
    case 'no-sent-folder':
      return { park: 'no sent folder' }
    case 'failed':
      return handleAppendFailure(job, quotaRefusals, result.error)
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

async function awaitProviderCopy(job: SentCopyJob): Promise<UploadOutcome> {
  if (await storeCopyLocally(job)) return markAppendDone(job)
  updateJob(job, { sync_attempts: job.sync_attempts + 1 })
  const limit = job.resent_message_id ? MAX_SERVER_COPY_SYNC_ATTEMPTS_REDIRECT : MAX_SERVER_COPY_SYNC_ATTEMPTS
  if (job.sync_attempts < limit) return { again: 'awaiting server sent copy' }
  if (!job.resent_message_id) return { again: 'uploading own sent copy' }
  console.warn(`[SentCopy] Job ${job.id}: the server's own Sent copy could not be located`)
  return markAppendDone(job)
}

async function storeCopyLocally({
  id,
  mail_account_id,
  message_id,
  resent_message_id,
}: SentCopyJob): Promise<boolean> {
  if (!message_id) return false
  const store = () =>
    syncSentByMessageId(mail_account_id, message_id, { resentMessageId: resent_message_id ?? undefined })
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
