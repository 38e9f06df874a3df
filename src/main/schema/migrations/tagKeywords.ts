/*
 * Gives tags from before the keyword table their entries in it, then repairs entries and tags in
 * small jobs, each of which runs until it has succeeded once. The backfill comes first and works
 * from the stored tag names, so a later job can rename a tag without touching its keyword. The
 * jobs build on each other: two of them write labels as not primary, and a later one picks the
 * primary among them. Rows are inserted through one shared writer, which leaves a value with the
 * tag that already has it.
 */
import type { Connection } from '#main/database/connection.ts'
import { readNote, writeNote } from '#main/database/notebook.ts'
import { migrationLog, repairRows, tryStep } from '#main/schema/migrationLog.ts'
import { setupTagKeywordTables } from '#main/schema/tables/tags.ts'
import { dropOrphanedHiddenAssignments } from '#main/tags/keywords/HiddenTagAssignments.ts'
import { mainTagNamer } from '#main/tags/MainTagNamer.ts'
import {
  canonicalTagName,
  keywordsForExistingTag,
  legacyTagKeyword,
  THUNDERBIRD_DEFAULT_TAG_COLORS,
} from '#main/tags/TagKeywordCodec.ts'

interface Tag {
  id: number
  name: string
  color_hex: string
}

/**
 * Runs from top to bottom, as string keys keep their order. primary_labels_v1 has to follow the
 * two jobs that write labels, or theirs would stay without a primary one. The keys are stored as
 * markers: under a changed key a job would run again on databases that are done with it.
 */
const ONCE: Record<string, { description: string; job: (db: Connection) => number }> = {
  gmail_label_tags_v1: { description: 'Gmail labels mapped to their tags', job: mapGmailLabelTags },
  rename_aliases_v1: { description: 'Old keywords kept for renamed tags', job: aliasRenamedTags },
  thunderbird_default_names_v1: {
    description: 'Thunderbird default tags named',
    job: nameThunderbirdDefaultTags,
  },
  primary_labels_v1: { description: 'Primary labels chosen', job: choosePrimaryLabels },
  snoozed_folder_label_v1: {
    description: 'Snoozed folder label taken off its tag',
    job: dropSnoozedFolderLabel,
  },
}

/** Gives the tags of earlier versions their server keywords and labels. Nothing on a server changes. */
export function migrateTagKeywords(db: Connection): void {
  tryStep('[Migration] tag_keywords failed', () => {
    setupTagKeywordTables(db)
    backfillTagKeywords(db)
    for (const [marker, { description, job }] of Object.entries(ONCE)) {
      if (readNote(marker, db) !== undefined) continue
      // The job and its marker commit together. If the job throws, both roll back and the next
      // call tries again; written apart, a marker could be missing after a finished job.
      const run = db.transaction(() => {
        const count = job(db)
        writeNote(marker, String(Date.now()), db)
        return count
      })
      repairRows(`[Migration] ${description} failed`, run, count => `[Migration] ${description}: ${count}`)
    }
    dropOrphanedHiddenAssignments(db)
  })
}

type Origin = 'legacy' | 'app' | 'gmail-label' | 'rename'

/** Stores a keyword or label for a tag, unless it stands for another one; returns the number of rows written. */
function keywordWriter(db: Connection) {
  // A value held by another tag stays there and counts 0. The same tag's value becomes primary if
  // the new row is primary, and counts 1. A row that isn't primary changes nothing on a conflict,
  // so it can't demote a primary one. The stored origin is kept in each case.
  const insert = db.prepare(`
    INSERT INTO tag_keywords (kind, value, tag_id, is_primary, origin)
    VALUES (@kind, @value, @tagId, @isPrimary, @origin)
    ON CONFLICT (kind, value) DO UPDATE SET is_primary = 1
      WHERE tag_id = excluded.tag_id AND excluded.is_primary = 1
  `)
  return (row: {
    kind: 'keyword' | 'label'
    value: string
    tagId: number
    isPrimary: 0 | 1
    origin: Origin
  }) => insert.run(row).changes
}

/** Gives every tag without a primary keyword its keywords. No two tags get the same, and none gets a hidden one. */
function backfillTagKeywords(db: Connection): number {
  const tags = db
    .prepare(`
      SELECT id, name FROM tags WHERE id NOT IN (
        SELECT tag_id FROM tag_keywords WHERE kind = 'keyword' AND is_primary = 1
      ) ORDER BY id
    `)
    .all() as Tag[]
  if (tags.length === 0) return 0

  // Maps a keyword in lower case to the tag that holds it; the first reservation wins. 'hidden'
  // equals no tag id, so such a keyword is taken for every tag.
  const ownerOf = new Map<string, number | 'hidden'>()
  const reserve = (keyword: string, owner: number | 'hidden') => {
    const key = keyword.toLowerCase()
    if (!ownerOf.has(key)) ownerOf.set(key, owner)
  }
  const stored = db.prepare("SELECT value, tag_id AS tagId FROM tag_keywords WHERE kind = 'keyword'").all()
  for (const { value, tagId } of stored as { value: string; tagId: number }[]) reserve(value, tagId)
  const hidden = db.prepare("SELECT value FROM ignored_tag_keywords WHERE kind = 'keyword'").pluck().all()
  for (const value of hidden as string[]) reserve(value, 'hidden')
  // First every tag's old keyword: the mails carry it already, so no other tag's new one may take it.
  for (const { id, name } of tags) {
    const legacy = legacyTagKeyword(name)
    if (legacy) reserve(legacy, id)
  }

  const write = keywordWriter(db)
  // The query above passes over a tag that has a primary keyword, so a stop between that keyword
  // and the aliases would lose the aliases for good. The transaction stores all or nothing.
  db.transaction(() => {
    for (const { id, name } of tags) {
      // A free keyword falls back to the asking tag's own id and so isn't taken. With '$work'
      // reserved for tag 2, '$Work' is free to tag 2 but taken for tag 5.
      const isTaken = (keyword: string) => (ownerOf.get(keyword.toLowerCase()) ?? id) !== id
      const { primary, aliases } = keywordsForExistingTag(name, isTaken)
      const isLegacy = primary.toLowerCase() === legacyTagKeyword(name)?.toLowerCase()
      write({ kind: 'keyword', value: primary, tagId: id, isPrimary: 1, origin: isLegacy ? 'legacy' : 'app' })
      // A keyword made just now wasn't reserved in the first pass; later tags in this loop must
      // see it as taken.
      reserve(primary, id)
      for (const alias of aliases) {
        write({ kind: 'keyword', value: alias, tagId: id, isPrimary: 0, origin: 'legacy' })
      }
    }
  })()
  migrationLog.info(`[Migration] Stored the server keyword of ${tags.length} tag(s)`)
  return tags.length
}

const SNOOZED_LABEL = 'snoozed'

/** The user's labels on Gmail, by their path in lower case. */
function gmailLabelPaths(db: Connection): Map<string, string> {
  // The bracket is an ordinary character for LIKE, so '[%' leaves out paths such as '[Gmail]/All
  // Mail'. Of paths that differ only in case the Map keeps one.
  const paths = db
    .prepare(`
      SELECT path FROM mailboxes
      JOIN mail_account_credentials USING (mail_account_id)
      WHERE lower(trim(provider)) = 'gmail' AND path != '' AND path NOT LIKE '[%' AND lower(path) != 'inbox'
        AND lower(trim(path)) != '${SNOOZED_LABEL}'
    `)
    .pluck()
    .all() as string[]
  return new Map(paths.map(path => [path.toLowerCase(), path]))
}

/** The tags by their canonical name in lower case; of several the first counts. */
function tagsByName(db: Connection): Map<string, Tag> {
  // A later entry replaces an earlier one in the Map, so the descending order leaves the tag with
  // the lowest id: of 5 'work' and 2 'Work', tag 2 stays.
  const tags = db.prepare('SELECT id, name, color_hex FROM tags ORDER BY id DESC').all() as Tag[]
  return new Map(tags.map(tag => [canonicalTagName(tag.name).toLowerCase(), tag]))
}

function mapGmailLabelTags(db: Connection): number {
  const labels = gmailLabelPaths(db)
  const write = keywordWriter(db)
  let mapped = 0
  for (const [name, { id }] of tagsByName(db)) {
    const path = labels.get(name)
    if (path) mapped += write({ kind: 'label', value: path, tagId: id, isPrimary: 0, origin: 'gmail-label' })
  }
  return mapped
}

/** A tag that got a new name still stands for the keyword and the label of its old one. */
function aliasRenamedTags(db: Connection): number {
  const renames = db
    .prepare(`
      SELECT DISTINCT tag_id AS tagId, json_extract(data, '$.old_name') AS oldName FROM thread_events
      WHERE event_type = 'tag_renamed' AND tag_id IS NOT NULL AND json_valid(data)
    `)
    .all() as { tagId: number; oldName: unknown }[]
  const tags = tagsByName(db)
  const ids = new Set([...tags.values()].map(tag => tag.id))
  const labels = gmailLabelPaths(db)
  const write = keywordWriter(db)
  let kept = 0
  for (const { tagId, oldName } of renames) {
    const name = canonicalTagName(typeof oldName === 'string' ? oldName : '')
    // An old name that some tag bears today belongs to that tag. If tag 11 was once 'Old' and once
    // 'Work' while tag 2 is 'Work' now, tag 11 gets '$Old' and nothing for 'Work'. Renames of tags
    // deleted since are passed over too.
    if (!ids.has(tagId) || name === '' || tags.has(name.toLowerCase())) continue
    const keyword = legacyTagKeyword(name)
    const label = labels.get(name.toLowerCase())
    if (keyword) kept += write({ kind: 'keyword', value: keyword, tagId, isPrimary: 0, origin: 'rename' })
    if (label) kept += write({ kind: 'label', value: label, tagId, isPrimary: 0, origin: 'rename' })
  }
  return kept
}

const UNCHOSEN_COLOR = '000000'

function nameThunderbirdDefaultTags(db: Connection): number {
  const tags = tagsByName(db)
  const update = db.prepare('UPDATE tags SET name = ?, color_hex = ? WHERE id = ?')
  let named = 0
  for (const [position, color] of THUNDERBIRD_DEFAULT_TAG_COLORS.entries()) {
    const tag = tags.get(`label${position + 1}`)
    const name = canonicalTagName(mainTagNamer.thunderbirdDefault(position + 1))
    // A missing tag gives undefined here and is skipped like one with another colour. The check of
    // the name keeps two tags from ending up with the same one.
    if (tag?.color_hex !== UNCHOSEN_COLOR || name === '' || tags.has(name.toLowerCase())) continue
    update.run(name, color, tag.id)
    tags.set(name.toLowerCase(), tag)
    named++
  }
  return named
}

/** The label of the tag's own name becomes the one it is written under, else the first in the alphabet. */
function choosePrimaryLabels(db: Connection): number {
  const labels = db
    .prepare(`
      SELECT tag.id AS tagId, tag.name, label.value FROM tag_keywords label
      JOIN tags tag ON tag.id = label.tag_id
      WHERE label.kind = 'label' AND tag.id NOT IN (
        SELECT tag_id FROM tag_keywords WHERE kind = 'label' AND is_primary = 1
      ) ORDER BY tag.id, label.value COLLATE NOCASE
    `)
    .all() as { tagId: number; name: string; value: string }[]
  const update = db.prepare("UPDATE tag_keywords SET is_primary = 1 WHERE kind = 'label' AND value = ?")
  const byTag = Map.groupBy(labels, label => label.tagId)
  for (const candidates of byTag.values()) {
    const comparable = (text: string) => canonicalTagName(text).toLowerCase()
    // For a tag 'clients' with the labels 'Archive' and 'Clients' this finds 'Clients'. Without a
    // match candidates[0] is the first by the query's order, which groupBy keeps.
    const own = candidates.find(label => comparable(label.value) === comparable(label.name))
    update.run((own ?? candidates[0]!).value)
  }
  return byTag.size
}

/**
 * The folder snoozed mails wait in is a label on Gmail, and was once taken for a tag. Takes the label off, with the
 * assignments it made: those of mails that don't carry the tag's keyword too. A tag that only the label made goes.
 */
function dropSnoozedFolderLabel(db: Connection): number {
  const tagIds = db
    .prepare(
      `SELECT DISTINCT tag_id FROM tag_keywords WHERE kind = 'label' AND lower(value) = '${SNOOZED_LABEL}'`,
    )
    .pluck()
    .all() as number[]
  // Null or unreadable flags count as an empty list, which keeps json_each from failing on them.
  // An assignment survives if any mail of that account and identity carries one of the tag's
  // keywords.
  const unassign = db.prepare(`
    DELETE FROM mail_tag_metadata WHERE tag_id = @tagId AND label_seen = 1 AND NOT EXISTS (
      SELECT 1 FROM mails mail, json_each(CASE WHEN json_valid(mail.flags) THEN mail.flags ELSE '[]' END) flag
      JOIN tag_keywords keyword ON keyword.value = flag.value
      WHERE mail.mail_account_id = mail_tag_metadata.mail_account_id
        AND mail.mail_identity = mail_tag_metadata.identity
        AND keyword.kind = 'keyword' AND keyword.tag_id = @tagId
    )
  `)
  const dropLabel = db.prepare(`
    DELETE FROM tag_keywords WHERE kind = 'label' AND tag_id = @tagId AND lower(value) = '${SNOOZED_LABEL}'
  `)
  // Spares a tag whose primary keyword has another origin, one with a further label and one still
  // assigned to a mail. It has to run after the other two statements, whose rows would hold it
  // back.
  const dropTag = db.prepare(`
    DELETE FROM tags WHERE id = @tagId
      AND EXISTS (
        SELECT 1 FROM tag_keywords
        WHERE tag_id = @tagId AND kind = 'keyword' AND is_primary = 1 AND origin = 'gmail-label'
      )
      AND NOT EXISTS (SELECT 1 FROM tag_keywords WHERE tag_id = @tagId AND kind = 'label')
      AND NOT EXISTS (SELECT 1 FROM mail_tag_metadata WHERE tag_id = @tagId)
  `)
  for (const tagId of tagIds) {
    for (const statement of [unassign, dropLabel, dropTag]) statement.run({ tagId })
  }
  return tagIds.length
}
