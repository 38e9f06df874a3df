/**
 * A tag belongs to a message, not to one folder copy of it. These pieces expect `mails` under the alias `m`;
 * they test membership instead of joining the assignments, so a list keeps one row for each copy.
 */

/** Select-list item `tags`: a JSON list of `{id, name, color_hex}`, in no particular order. */
export const TAGS_SELECT_SQL = `(
  SELECT json_group_array(json_object('id', t.id, 'name', t.name, 'color_hex', t.color_hex))
  FROM mail_tag_metadata tmd JOIN tags t ON t.id = tmd.tag_id
  WHERE tmd.mail_account_id = m.mail_account_id AND tmd.identity = m.mail_identity
) AS tags`

/** Binds `@tagName`; case is ignored beyond ASCII too. */
export const HAS_TAG_NAMED_SQL = hasTagSql(name => `zv_lower(${name}) = zv_lower(@tagName)`)

/** Binds `@tagId`. */
export const HAS_TAG_ID_SQL = assignedSql('m', 'tmd.tag_id = @tagId')

export const HAS_ANY_TAG_SQL = assignedSql('m', '1')

/** The mail has a tag whose name passes the test. */
export function hasTagSql(isNamed: (name: string) => string): string {
  return assignedSql('m', `tmd.tag_id IN (SELECT t.id FROM tags t WHERE ${isNamed('t.name')})`)
}

/** `placeholderList` holds the caller's own named parameters, separated by commas. */
export function hasAnyOfTagIdsSql(placeholderList: string): string {
  return `m.pid IN ${pidsWithTagSql(placeholderList)}`
}

export function notMatchingTagIdsSql(placeholderList: string): string {
  return `m.pid NOT IN ${pidsWithTagSql(placeholderList)}`
}

/** False from the moment on when the tag is taken off its mails, which comes before its row goes. */
export function tagStaysSql(id: string): string {
  return `(EXISTS (SELECT 1 FROM tags WHERE id = ${id}) AND NOT EXISTS (
    SELECT 1 FROM begun_changes, json_each(ifnull(request ->> '$.tagIds', request ->> '$.sourceIds'))
    WHERE kind IN ('deleteTags', 'mergeTags') AND value = ${id}))`
}

/** By pid: IN over pairs is NULL for a mail without identity, and asking it of every mail would read them all. */
function pidsWithTagSql(placeholderList: string): string {
  const isTagged = assignedSql('m2', `tmd.tag_id IN (${placeholderList})`)
  return `(SELECT m2.pid FROM mails m2 WHERE ${isTagged})`
}

function assignedSql(alias: string, condition: string): string {
  return `(${alias}.mail_account_id, ${alias}.mail_identity) IN (
    SELECT tmd.mail_account_id, tmd.identity FROM mail_tag_metadata tmd WHERE ${condition})`
}
