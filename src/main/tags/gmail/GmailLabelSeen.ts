import { db } from '#main/database/sqliteDatabase.ts'
import { registerTagLabel } from '../keywords/TagKeywordStore.ts'

/** `label_seen` tells a tag whose label was taken off in Gmail from one that only ever was a keyword. */

const OF_IDENTITIES = `
  tag_id = @tagId AND mail_account_id = @accountId AND identity IN (SELECT value FROM json_each(@identities))`

/** Changes existing assignments only. */
export function markLabelSeen(accountId: number, tagId: number, identities: string[]): void {
  db.prepare(`UPDATE mail_tag_metadata SET label_seen = 1 WHERE label_seen = 0 AND ${OF_IDENTITIES}`).run({
    accountId,
    tagId,
    identities: JSON.stringify(identities),
  })
}

/** After the app set the label on these messages: it stands for the tag from now on. */
export function noteLabelSet(accountId: number, tagId: number, label: string, identities: string[]): void {
  if (identities.length === 0) return
  registerTagLabel(tagId, label, 'app')
  markLabelSeen(accountId, tagId, identities)
}

/** Those of the messages that still carry the tag. */
export function assignedIdentities(
  accountId: number,
  tagId: number,
  identities: string[],
  { labelUnseenOnly = false } = {},
): Set<string> {
  const assigned = db.prepare<object, string>(
    `SELECT identity FROM mail_tag_metadata WHERE ${OF_IDENTITIES} ${labelUnseenOnly ? 'AND label_seen = 0' : ''}`,
  )
  return new Set(assigned.pluck().all({ accountId, tagId, identities: JSON.stringify(identities) }))
}
