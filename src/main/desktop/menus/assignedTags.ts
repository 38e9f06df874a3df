import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { tagSettings } from '#main/tags/settings.ts'

const ASSIGNED_TAGS = `
  SELECT m.pid, t.tag_id AS tagId FROM mails m
  JOIN mail_tag_metadata t ON t.mail_account_id = m.mail_account_id AND t.identity = m.mail_identity
  WHERE m.pid IN (SELECT value FROM json_each(?))`

/**
 * The ids of each mail's tags. A large selection lies all over the database file: to read that on the main thread
 * would hold up every window.
 */
export async function readAssignedTags(pids: readonly number[]): Promise<Map<number, number[]>> {
  if (!readSetting(tagSettings.enabled)) return new Map()
  const rows = await dbAsync.all<{ pid: number; tagId: number }>(ASSIGNED_TAGS, [JSON.stringify(pids)], {
    lane: 'ui',
  })
  const ofMail = Map.groupBy(rows, ({ pid }) => pid)
  return new Map(Array.from(ofMail, ([pid, tags]) => [pid, tags.map(({ tagId }) => tagId)]))
}
