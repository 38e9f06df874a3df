/**
 * The groups of a grouped mail list, as SQL over `mails` under the alias `m`. The lists and "select all" share
 * these, so that a group means the same mails everywhere.
 */

type GroupingMode = 'thread' | 'sender' | 'hybrid'

/** Every group key needs this join. */
export const GROUP_KEY_THREADS_JOIN = 'LEFT JOIN threads thr ON thr.thread_id = m.thread_id'

const SINGLE_KEY = `'single-' || m.pid`
const THREAD_KEY = `COALESCE(NULLIF(thr.thread_id, ''), NULLIF(m.message_id, ''), ${SINGLE_KEY})`
const SENDER_KEY = `'sender:' || m.sender_email`

export function groupKeySql(mode: GroupingMode): string {
  if (mode === 'thread') return THREAD_KEY
  if (mode === 'sender') return `CASE WHEN m.sender_email <> '' THEN ${SENDER_KEY} ELSE ${SINGLE_KEY} END`
  return `CASE WHEN m.sender_email <> '' AND m.sender_email IN (SELECT value FROM json_each(@gsSenders))
    THEN ${SENDER_KEY} ELSE ${THREAD_KEY} END`
}

/** What `groupKeySql` binds: for a hybrid list, the senders that it shows as one row each. */
export function groupKeySqlParams(
  mode: GroupingMode,
  senderEmails: readonly string[] = [],
): { gsSenders?: string } {
  return mode === 'hybrid' ? { gsSenders: JSON.stringify([...new Set(senderEmails)].filter(Boolean)) } : {}
}
