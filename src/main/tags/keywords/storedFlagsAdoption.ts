import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { readNote, writeNote } from '#main/database/notebook.ts'
import { announceTagsUpdated } from '../TagsUpdatedBroadcast.ts'
import { HAS_USABLE_IDENTITY_SQL } from '../tagAssignments.ts'
import { pendingFlagPids } from './queuedFlagWrites.ts'
import { tagCandidatesIn } from './ServerKeywordSync.ts'
import { resolveOrAdoptKeyword } from './tagAdoption.ts'

const LOCAL_SCAN_MARKER = 'local_scan_v1'

const STORED_FLAGS = `mails m, json_each(CASE WHEN json_valid(m.flags) THEN m.flags ELSE '[]' END) flag`

const STORED_KEYWORDS = `
  SELECT DISTINCT flag.value AS keyword FROM ${STORED_FLAGS} WHERE m.uid > 0 AND flag.type = 'text'`

// The stored flags of mails with queued changes are not what the server will have once the queue has run.
const ASSIGN_TO_CARRIERS = `
  INSERT OR IGNORE INTO mail_tag_metadata (tag_id, mail_account_id, identity, identity_kind)
  SELECT DISTINCT @tagId, m.mail_account_id, m.mail_identity, 'message-id' FROM ${STORED_FLAGS}
  WHERE m.uid > 0 AND lower(flag.value) = lower(@keyword) AND ${HAS_USABLE_IDENTITY_SQL}
    AND m.mail_account_id || char(10) || m.mail_identity NOT IN (
      SELECT ifnull(copy.mail_account_id || char(10) || copy.mail_identity, '')
      FROM json_each(@queued) wanted CROSS JOIN mails copy ON copy.pid = wanted.value)`

/**
 * Gives stored mails the tags of the keywords in their stored flags, without fetching them again: for the given
 * keywords, or for all of them once in the life of a database. Never throws.
 */
export async function adoptTagsFromStoredFlags(only?: readonly string[]): Promise<void> {
  try {
    const adopted = only?.length ? await adoptKeywords(only) : await scanOnce()
    if (adopted === 0) return
    console.log(`[tags] adopted ${adopted} tag keyword(s) from stored flags`)
    announceTagsUpdated()
  } catch (error) {
    console.error('[tags] adopting tags from stored flags failed:', error)
  }
}

async function scanOnce(): Promise<number> {
  if (readNote(LOCAL_SCAN_MARKER)) return 0
  const stored = await dbAsync.all<{ keyword: string }>(STORED_KEYWORDS)
  const adopted = await adoptKeywords(stored.map(row => row.keyword))
  writeNote(LOCAL_SCAN_MARKER, String(Date.now()))
  return adopted
}

async function adoptKeywords(keywords: readonly string[]): Promise<number> {
  const queued = JSON.stringify([...pendingFlagPids()])
  let adopted = 0
  for (const keyword of tagCandidatesIn(keywords)) {
    const tag = resolveOrAdoptKeyword(keyword)
    if (!tag) continue
    await dbAsync.run(ASSIGN_TO_CARRIERS, [{ tagId: tag.tagId, keyword, queued }])
    adopted++
  }
  return adopted
}
