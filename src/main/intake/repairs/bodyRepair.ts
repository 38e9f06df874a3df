import {
  PARSE_FAILED_PLACEHOLDER,
  UNAVAILABLE_MAIL_BODY,
} from '#main/foundation/mails/MailBodyPlaceholders.ts'
import {
  enqueueBackgroundHydration,
  triggerBackgroundHydrationIfIdle,
} from '../hydration/backgroundHydration.ts'
import { findServerMails, resetBodies } from './serverMails.ts'

/** Tested by length first, so that no large body is read. */
const HAS_BROKEN_BODY = `m.mail_body IS NULL OR octet_length(m.mail_body) <= ${PARSE_FAILED_PLACEHOLDER.length}
  AND m.mail_body IN ('${PARSE_FAILED_PLACEHOLDER}', '', '${UNAVAILABLE_MAIL_BODY}')`

/** Hands the bodies that failed or were given up to the hydration again; returns before any is fetched. */
export async function repairBrokenMailBodies(): Promise<{ candidateCount: number }> {
  const folders = await findServerMails(HAS_BROKEN_BODY)
  const pids = folders.flatMap(folder => [...folder.pidsByUid.values()])
  await resetBodies(pids, HAS_BROKEN_BODY)
  for (const { accountId, mailboxId, path, pidsByUid } of folders) {
    enqueueBackgroundHydration(accountId, mailboxId, path, pidsByUid.keys())
  }
  for (const { accountId } of folders) triggerBackgroundHydrationIfIdle(accountId)
  return { candidateCount: pids.length }
}
