/*
 * Reads tags, and the mails that carry them, from the local database. The tag lookups run
 * synchronously on the main connection, while the mails of a tag, with whole bodies, are fetched
 * through the worker pool. A tag's origin is not in its row: it is worked out from the stored
 * keywords and labels when the full list is built.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { sortByText } from '#main/foundation/collation.ts'
import { wholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { MailTag } from '#main/foundation/records/MailTag.ts'
import { parseRows } from '#main/foundation/rowShaping.ts'
import { getLocale } from '#main/i18n/mainI18n.ts'
import { HAS_TAG_NAMED_SQL, TAGS_SELECT_SQL } from '#main/localCopy/columns/MailTagSql.ts'
import { NOTE_JOIN_SQL, NOTE_SELECT_SQL } from '#main/localCopy/columns/NoteSql.ts'
import type { TagRow } from './channels.ts'
import { keywordOriginOf, labelsOf } from './keywords/TagKeywordStore.ts'
import type { TagOrigin } from './keywords/tagSnapshot.ts'

const TAGS = 'SELECT id, name, color_hex FROM tags'

export function readTag(tagId: number): TagRow | undefined {
  return db.prepare<[number], TagRow>(`${TAGS} WHERE id = ?`).get(tagId)
}

/** In the one order of every tag list. */
export function getAllTags(): MailTag[] {
  const rows = db.prepare<[], TagRow>(`${TAGS} ORDER BY id`).all()
  const tags = rows.map(row => new MailTag({ ...row, origin: tagOrigin(row.id) }))
  return sortByText(tags, tag => tag.name, getLocale())
}

/** Tells whether the tag came from another program, so that deleting it here may mean hiding it. */
export function tagOrigin(tagId: number): TagOrigin {
  // A tag made here that also has a label is reported as 'gmail-label'; with no label, 'app' stays
  // 'app'. Other origins pass through unchanged, whatever labels the tag has.
  const origin = keywordOriginOf(tagId)
  const isOwn = origin === 'app' || origin === 'legacy'
  return isOwn && labelsOf(tagId).length > 0 ? 'gmail-label' : origin
}

/**
 * Matches anywhere in the name, whatever the case. With instr, unlike LIKE, a "%" or "_" in the
 * term stands for itself.
 */
export function searchTags(term: string, limit = 10): MailTag[] {
  return db
    .prepare<[string, number], TagRow>(`${TAGS} WHERE instr(zv_lower(name), zv_lower(?)) > 0 LIMIT ?`)
    .all(term, limit)
    .map(MailTag.fromDatabase)
}

/** Messages by tag id, not folder copies. */
export function getTagUsageCounts(): Record<number, number> {
  // A tag without any mail has no group and so is absent from the result, not 0.
  const counts = db.prepare<[], { tag_id: number; count: number }>(
    'SELECT tag_id, count(*) AS count FROM mail_tag_metadata GROUP BY tag_id',
  )
  return Object.fromEntries(counts.all().map(row => [row.tag_id, row.count]))
}

/** Every folder copy, the newest first. */
export async function getMailsForTag(tagName: string): Promise<Mail[]> {
  const sql = `
    SELECT m.*, ${wholeBodySql('m')} AS mail_body, ${NOTE_SELECT_SQL}, ${TAGS_SELECT_SQL} FROM mails m ${NOTE_JOIN_SQL}
    WHERE ${HAS_TAG_NAMED_SQL} ORDER BY m.date DESC`
  return parseRows(await dbAsync.all(sql, [{ tagName }], { lane: 'ui' })).map(row => new Mail(row))
}
