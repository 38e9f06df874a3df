import type { ImapFlow } from 'imapflow'
import { fieldsOf } from '#main/connections/errorFields.ts'
import { isImapConnectionGone, isMissingMailboxError } from '#main/connections/imapErrors.ts'
import { leaseFailureToError } from '#main/connections/leaseErrors.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { serverSentCopyProvider } from '#main/connections/providerProfile.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { filterUidsByResentMessageId } from '#main/folders/ResentCopyVerify.ts'
import { getFullMessageId, getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { moveCopyToItsRow } from './moveCopyToItsRow.ts'
import type { SentCopyJob } from './SentCopyDAO.ts'

type WantedCopy = Pick<SentCopyJob, 'message_id' | 'resent_message_id' | 'created_at'>

/** The last three mean that nothing was learned. */
type Miss = 'absent' | 'mailbox busy' | 'connection lost' | 'search not answered'

const LOCK_TIMEOUT_MS = 20_000
const DAY_MS = 24 * 60 * 60_000
/** From this attempt on, a server that answers no search gets the copy all the same. */
const MAX_UNSEARCHABLE_ATTEMPTS = 4
const MAX_CANDIDATES = 50

/**
 * The folder that an earlier attempt or the server itself got the copy into: `target`, where it belongs, or Sent, if its row
 * was moved since. In doubt it is absent: a wrong "absent" costs a duplicate, a wrong find the mail. Without `isRetry` only
 * new mail is searched, which is quick on every server. Throws when there is no connection.
 */
export async function probeSentCopy(
  job: SentCopyJob,
  target: string | undefined,
  isRetry: boolean,
): Promise<Miss | { path: string }> {
  if (!target || !(job.message_id || job.resent_message_id)) return 'absent'
  const folders = new Set([target, findBySpecialUse(job.mail_account_id, 'sent')?.path ?? target])
  const search = async (client: ImapFlow) => {
    for (const path of folders) {
      const found = await searchFolder(client, path, target, job, isRetry)
      if (found !== 'absent') return found
    }
    return 'absent'
  }
  return withImapClient(job.mail_account_id, search, ({ cause, original }) => {
    throw leaseFailureToError(job.mail_account_id, cause, original)
  })
}

async function searchFolder(
  client: ImapFlow,
  path: string,
  target: string,
  job: SentCopyJob,
  isRetry: boolean,
): Promise<Miss | { path: string }> {
  let lock: { release(): void } | undefined
  try {
    lock = await client.getMailboxLock(path, {
      acquireTimeout: LOCK_TIMEOUT_MS,
      description: `sent-copy:probe:${job.id}`,
    })
    const found = await searchCopy(client, job, isRetry)
    if (found === 'search not answered' && job.attempts >= MAX_UNSEARCHABLE_ATTEMPTS) return 'absent'
    if (typeof found === 'string') return found
    // What a provider has filed by itself stays where it put it.
    const isMoved =
      path !== target &&
      !serverSentCopyProvider(job.mail_account_id) &&
      (await moveCopyToItsRow(client, job.id, { path, uids: found }, target))
    return { path: isMoved ? target : path }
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

/** In the selected folder. */
export async function searchCopy(
  client: ImapFlow,
  copy: WantedCopy,
  isRetry: boolean,
): Promise<Miss | number[]> {
  const since = isRetry ? undefined : new Date((await byServersClock(client, copy.created_at)) - DAY_MS)
  const header = copy.message_id ? 'Message-ID' : 'Resent-Message-ID'
  const id = copy.message_id ?? copy.resent_message_id!
  // A redirect shares its Message-ID with the redirected mail, which may lie in this folder itself.
  const resentId = copy.message_id && copy.resent_message_id
  let hits: number[] = []
  let unanswered = false
  for (const candidate of new Set([getFullMessageId(id), getSanitizedMessageId(id)])) {
    const answer = await client.search({ since, header: { [header]: candidate } }, { uid: true })
    if (Array.isArray(answer)) hits.push(...answer)
    else unanswered = true
    if (hits.length > 0 && !resentId) break
  }
  if (hits.length > 0)
    hits = resentId
      ? await filterUidsByResentMessageId(client, [...new Set(hits)], resentId)
      : await filterByMessageId(client, hits, copy.message_id)
  if (hits.length > 0) return hits
  // On a dead connection the client answers a search with nothing, not with an error.
  if (isImapConnectionGone(client)) return 'connection lost'
  return unanswered ? 'search not answered' : 'absent'
}

/** No later than the newest mail of the folder: the clock here may be days ahead. */
async function byServersClock(client: ImapFlow, moment: number): Promise<number> {
  const { internalDate = moment } = (await client.fetchOne('*', { internalDate: true })) || {}
  return Math.min(moment, Number(new Date(internalDate)))
}

/** Some servers do not look at the header that is asked for, and name other mails. */
async function filterByMessageId(
  client: ImapFlow,
  uids: readonly number[],
  messageId: string | null,
): Promise<number[]> {
  if (!messageId) return [...uids]
  const newest = uids.toSorted((a, b) => b - a).slice(0, MAX_CANDIDATES)
  const mails = await client.fetchAll(newest.join(), { uid: true, envelope: true }, { uid: true })
  const wanted = getFullMessageId(messageId)
  return mails
    .filter(({ envelope }) => getFullMessageId(envelope?.messageId) === wanted)
    .map(mail => mail.uid)
}
