/*
 * Finds the members of chosen groups within one view and returns them as rows. An untyped request
 * first becomes a checked one or null; the checked one drives a query for pids, then reads of the
 * wide rows in chunks. The pid query narrows the mails by plain columns and only then compares the
 * computed group key, so a candidate still has to match the key of the mode. Both steps take the
 * same mode and sender emails, so the key that a row reports is the key that was matched.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { SENDER_GROUP_KEY_PREFIX, SINGLE_GROUP_KEY_PREFIX } from '#main/foundation/mails/groupKeys.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import {
  GROUP_KEY_THREADS_JOIN,
  groupKeySql,
  groupKeySqlParams,
} from '#main/localCopy/columns/groupKeySql.ts'
import { TAGS_SELECT_SQL } from '#main/localCopy/columns/MailTagSql.ts'
import { PINNED_AT_SELECT_SQL } from '#main/localCopy/columns/PinSql.ts'
import type { GroupMemberRow, GroupMembers, GroupMembersRequest, ListView } from '../channels.ts'
import { smartFolderCondition } from '../smartFolders/smartFolderMails.ts'
import { buildVirtualMailboxWhere, virtualAccountJoin } from './virtualMailboxes.ts'

/**
 * A row of a grouped list stands for its whole group in the view, but the page holds only what
 * it has loaded and what its tab shows. Before it acts, it asks here for the rest.
 */

/** Every command on a grouped list waits for it. */
const UI = { lane: 'ui' } as const

/**
 * With each field present, the queries need no defaults of their own.
 */
type CheckedRequest = Required<GroupMembersRequest>

const GROUP_MEMBERS_DEFAULT_LIMIT = 5000
const MAX_KEYS = 10_000
const MAX_KEY_LENGTH = 2000
const MAX_ADDRESS_LENGTH = 320
const MAX_PIDS = 50_000
const ROWS_PER_QUERY = 500

/**
 * Object(raw) makes an empty object of null or undefined, so the destructuring can't throw. An
 * unusable view, mode or key list refuses the whole request, while a bad limit falls back: 0 or
 * 2.5 becomes 5000, and 60000 is cut to 50000.
 */
export function normalizeGroupMembersRequest(raw: unknown): CheckedRequest | null {
  const { view, mode, keys, senderEmails, excludePids, limit } = Object(raw) as Record<string, unknown>
  if (!isValidView(view) || (mode !== 'thread' && mode !== 'hybrid' && mode !== 'sender')) return null
  const usableKeys = textsOf(keys, MAX_KEY_LENGTH)
  if (usableKeys.length === 0) return null
  return {
    view,
    mode,
    keys: usableKeys,
    senderEmails: textsOf(senderEmails, MAX_ADDRESS_LENGTH),
    excludePids: listOf(excludePids).map(Number).filter(isPositiveInteger).slice(0, MAX_PIDS),
    limit: isPositiveInteger(limit) ? Math.min(limit, MAX_PIDS) : GROUP_MEMBERS_DEFAULT_LIMIT,
  }
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const isPositiveInteger = (value: unknown): value is number => Number.isInteger(value) && Number(value) > 0

/**
 * Texts that are too long are dropped, not shortened, because a cut key could name another group.
 * Duplicates go before the cap, so they take no place from distinct texts.
 */
function textsOf(list: unknown, maxLength: number): string[] {
  const fits = (text: unknown): text is string =>
    typeof text === 'string' && text !== '' && text.length <= maxLength
  return [...new Set(listOf(list).filter(fits))].slice(0, MAX_KEYS)
}

function isValidView(view: unknown): view is ListView {
  const { kind, mailboxId, specialUse, folderId } = Object(view) as Record<string, unknown>
  // Only the id that belongs to the kind counts. An unknown kind finds undefined, and
  // 'constructor' finds an inherited function; the string check refuses both.
  const id = { mailbox: mailboxId, virtual: specialUse, smartFolder: folderId }[String(kind)]
  return typeof id === 'string' && id !== ''
}

export async function findGroupMemberRows(request: CheckedRequest): Promise<GroupMembers> {
  const pids = await memberPids(request)
  const rows: GroupMemberRow[] = []
  for (const chunk of chunkArray(pids.slice(0, request.limit), ROWS_PER_QUERY))
    rows.push(...(await memberRows(chunk, request)))
  // Compares the uncut pids: with a limit of 1 and two pids found, one row is returned and
  // truncated is true.
  return { rows, truncated: pids.length > request.limit }
}

/** Returns one pid more than the limit, so that an overflow shows. */
async function memberPids(request: CheckedRequest): Promise<number[]> {
  const { view, mode, keys, senderEmails, excludePids, limit } = request
  const inView = await conditionsOf(view)
  if (!inView) return []
  const candidates = prefilter(keys)
  // CROSS JOIN makes SQLite start from the candidates and look up each mail by its pid. Without an
  // ORDER BY, it is open which members an overflow leaves out.
  const rows = await dbAsync.all<{ pid: number }>(
    `SELECT m.pid FROM (${candidates.sql}) candidate CROSS JOIN mails m ON m.pid = candidate.pid
      ${GROUP_KEY_THREADS_JOIN} ${virtualAccountJoin(inView.whereParts)}
      WHERE ${inView.whereParts.join(' AND ')}
        AND ${groupKeySql(mode)} IN (SELECT value FROM json_each(@keys))
        AND m.pid NOT IN (SELECT value FROM json_each(@excludePids))
      LIMIT @limit`,
    [
      {
        ...inView.params,
        ...candidates.params,
        ...groupKeySqlParams(mode, senderEmails),
        keys: JSON.stringify(keys),
        excludePids: JSON.stringify(excludePids),
        limit: limit + 1,
      },
    ],
    UI,
  )
  return rows.map(({ pid }) => pid)
}

/** Null for a view without mails. */
async function conditionsOf(view: ListView): Promise<{ whereParts: string[]; params: object } | null> {
  if (view.kind === 'mailbox')
    return { whereParts: ['m.mailbox_id = @mailboxId'], params: { mailboxId: view.mailboxId } }
  if (view.kind === 'smartFolder') {
    const folder = await smartFolderCondition(view.folderId)
    return folder && { whereParts: [folder.condition], params: folder.params }
  }
  // The tab 'all' keeps the group whole, whichever tab the list shows.
  const where = await buildVirtualMailboxWhere(view.specialUse, 'all', UI)
  return where.empty ? null : where
}

/** The mails that may carry one of the keys, found through indexes before any key is computed. */
function prefilter(keys: readonly string[]): { sql: string; params: object } {
  const senders: string[] = []
  const singles: number[] = []
  const conversations: string[] = []
  // A key with neither prefix may be a thread id or a message id. 'single-5' gives the pid 5;
  // 'single-x' gives NaN, which the integer filter drops.
  for (const key of keys) {
    if (key.startsWith(SENDER_GROUP_KEY_PREFIX)) senders.push(key.slice(SENDER_GROUP_KEY_PREFIX.length))
    else if (key.startsWith(SINGLE_GROUP_KEY_PREFIX))
      singles.push(Number(key.slice(SINGLE_GROUP_KEY_PREFIX.length)))
    else conversations.push(key)
  }
  const lookups = {
    thread_id: 'conversations',
    message_id: 'conversations',
    pid: 'singles',
    sender_email: 'senders',
  }
  // UNION, unlike UNION ALL, yields a mail once even if both its thread_id and its message_id
  // match; twice, it would use up the limit.
  return {
    sql: Object.entries(lookups)
      .map(
        ([column, list]) =>
          `SELECT pid FROM mails WHERE ${column} IN (SELECT value FROM json_each(@${list}))`,
      )
      .join(' UNION '),
    params: {
      conversations: JSON.stringify(conversations),
      singles: JSON.stringify(singles.filter(Number.isInteger)),
      senders: JSON.stringify(senders),
    },
  }
}

/**
 * A mail whose folder row is missing still comes back, with null in the mb_ columns. The rows have
 * no set order, so gkey tells which group each belongs to.
 */
function memberRows(pids: number[], { mode, senderEmails }: CheckedRequest): Promise<GroupMemberRow[]> {
  return dbAsync.all(
    `SELECT m.pid, m.uid, m.subject, m.flag_color, m.date, m.mail_from, m.flags, m.message_id, m.mailbox_id,
        m.mail_account_id, m.amount_attachments, m.is_reaction,
        mb.id AS mb_id, mb.path AS mb_path, mb.name AS mb_name, mb.delimiter AS mb_delimiter,
        mb.special_use AS mb_special_use, mb.mail_account_id AS mb_mail_account_id,
        thr.thread_id, thr.root_uid AS thread_root_uid, thr.number_of_mails,
        ${groupKeySql(mode)} AS gkey, ${PINNED_AT_SELECT_SQL}, ${TAGS_SELECT_SQL}
      FROM mails m ${GROUP_KEY_THREADS_JOIN} LEFT JOIN mailboxes mb ON mb.id = m.mailbox_id
      WHERE m.pid IN (SELECT value FROM json_each(@pids))`,
    [{ ...groupKeySqlParams(mode, senderEmails), pids: JSON.stringify(pids) }],
    UI,
  )
}
