import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { NAMED_PIDS, PIDS_IN_THREADS } from './changes/tagTargets.ts'
import type { TagsOfMail } from './channels.ts'

const TAGS = `
  SELECT m.pid, json_group_array(t.tag_id) FILTER (WHERE t.tag_id IS NOT NULL) AS tagIds
  FROM mails m LEFT JOIN mail_tag_metadata t ON t.mail_account_id = m.mail_account_id AND t.identity = m.mail_identity
  WHERE m.pid IN (${PIDS_IN_THREADS} UNION ${NAMED_PIDS}) GROUP BY m.pid`

/** The tags of all mails in the conversations of these, in every folder: what an undo must know. */
export async function readTagsOfConversations(pids: readonly number[]): Promise<TagsOfMail[]> {
  const rows = await dbAsync.all<{ pid: number; tagIds: string }>(TAGS, [{ pids: JSON.stringify(pids) }], {
    lane: 'ui',
  })
  return rows.map(({ pid, tagIds }) => [pid, JSON.parse(tagIds) as number[]])
}
