import type { ImapFlow } from 'imapflow'
import { fieldsOf } from '#main/connections/errorFields.ts'
import { isImapConnectionGone, isMissingMailboxError } from '#main/connections/imapErrors.ts'
import { leaseFailureToError } from '#main/connections/leaseErrors.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { filterUidsByResentMessageId } from '#main/folders/ResentCopyVerify.ts'
import { getFullMessageId, getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import type { SentCopyJob } from './SentCopyDAO.ts'

/** The last three mean that nothing was learned. */
type ProbeResult = 'present' | 'absent' | 'mailbox busy' | 'connection lost' | 'search not answered'

const LOCK_TIMEOUT_MS = 20_000
/** From this attempt on, a server that answers no search gets the copy all the same. */
const MAX_UNSEARCHABLE_ATTEMPTS = 4

/**
 * Whether an earlier attempt got the copy into the Sent folder after all. In doubt it is absent:
 * a wrong "absent" costs a duplicate, a wrong "present" the mail. Throws when there is no connection.
 */
export async function probeSentCopy(job: SentCopyJob): Promise<ProbeResult> {
  const folder = findBySpecialUse(job.mail_account_id, 'sent')
  if (!folder || !(job.message_id || job.resent_message_id)) return 'absent'
  return withImapClient(
    job.mail_account_id,
    client => searchFolder(client, folder.path, job),
    ({ cause, original }) => {
      throw leaseFailureToError(job.mail_account_id, cause, original)
    },
  )
}

async function searchFolder(client: ImapFlow, path: string, job: SentCopyJob): Promise<ProbeResult> {
  let lock: { release(): void } | undefined
  try {
    lock = await client.getMailboxLock(path, {
      acquireTimeout: LOCK_TIMEOUT_MS,
      description: `sent-copy:probe:${job.id}`,
    })
    return await searchCopy(client, job)
  } catch (error) {
    if (fieldsOf(error).code === 'LockTimeout') return 'mailbox busy'
    if (isNetworkError(error) && isImapConnectionGone(client)) return 'connection lost'
    if (!isMissingMailboxError(error))
      console.warn(`[SentCopy] Job ${job.id}: the search failed, uploading anyway:`, error)
    return 'absent'
  } finally {
    lock?.release()
  }
}

async function searchCopy(client: ImapFlow, job: SentCopyJob): Promise<ProbeResult> {
  const header = job.message_id ? 'Message-ID' : 'Resent-Message-ID'
  const id = job.message_id ?? job.resent_message_id!
  // A redirect shares its Message-ID with the redirected mail, which may lie in this folder itself.
  const resentId = job.message_id && job.resent_message_id
  let hits: number[] = []
  let unanswered = false
  for (const candidate of new Set([getFullMessageId(id), getSanitizedMessageId(id)])) {
    const answer = await client.search({ header: { [header]: candidate } }, { uid: true })
    if (Array.isArray(answer)) hits.push(...answer)
    else unanswered = true
    if (hits.length > 0 && !resentId) break
  }
  if (hits.length > 0 && resentId)
    hits = await filterUidsByResentMessageId(client, [...new Set(hits)], resentId)
  if (hits.length > 0) return 'present'
  // On a dead connection the client answers a search with nothing, not with an error.
  if (isImapConnectionGone(client)) return 'connection lost'
  return unanswered && job.attempts < MAX_UNSEARCHABLE_ATTEMPTS ? 'search not answered' : 'absent'
}
