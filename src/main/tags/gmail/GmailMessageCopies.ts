import { normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'

/** Gmail lists a message in every folder whose label it carries: those rows are one message, not copies. */

interface GmailCopyRow {
  mail_account_id?: number | null
  /** Gmail's own id of the message. */
  server_id?: unknown
  message_id?: string | null
  mailbox_path?: string | null
  special_use?: string | null
}

/** The keys that the row's message can be found by, the more reliable one first. */
export function gmailMessageKeys(row: GmailCopyRow): string[] {
  return [serverIdKey(row), identityKey(row)].filter(key => key !== null)
}

/** One group for each message, in the order in which they first occur; `keep` is the row that stands for it. */
export function groupGmailCopies<Row extends GmailCopyRow>(
  rows: readonly Row[],
): { keep: Row; copies: Row[] }[] {
  const serverIdKeys = new Map<string | null, string>()
  for (const row of rows) {
    const [byServerId, byIdentity] = [serverIdKey(row), identityKey(row)]
    if (byServerId && byIdentity) serverIdKeys.set(byIdentity, byServerId)
  }
  const messages = Map.groupBy(
    rows,
    (row, index) => serverIdKey(row) ?? serverIdKeys.get(identityKey(row)) ?? identityKey(row) ?? index,
  )
  return Array.from(messages.values(), members => {
    const keep = members.reduce((best, row) => (gmailCopyRank(row) < gmailCopyRank(best) ? row : best))
    return { keep, copies: members.filter(row => row !== keep) }
  })
}

function gmailCopyRank(row: GmailCopyRow): number {
  const role = normalizeImapflowValue(row.special_use)
  if (role === 'inbox' || row.mailbox_path?.toUpperCase() === 'INBOX') return 0
  if (role === 'all') return 3
  return role === 'flagged' || role === 'important' ? 2 : 1
}

function serverIdKey(row: GmailCopyRow): string | null {
  const serverId = typeof row.server_id === 'string' ? row.server_id.trim() : ''
  return serverId ? `${row.mail_account_id}|sid:${serverId}` : null
}

function identityKey(row: GmailCopyRow): string | null {
  const identity = (row.message_id ?? '').replace(/__dup_uid\d+$/, '')
  return identity.includes('@') && !identity.endsWith('@local')
    ? `${row.mail_account_id}|mid:${identity}`
    : null
}
