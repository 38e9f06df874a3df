import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { realIdSql } from '#main/identity/knownMails.ts'
import { resolveMailIdentity } from '#main/identity/storedId.ts'
import { installedThunderbirdTags } from '#main/migration/thunderbird/ThunderbirdTagList.ts'
import { keywordsIn } from './keywords/KeywordTagReconcile.ts'
import { primaryKeyword, tagIdForKeyword, tagNameOf } from './keywords/TagKeywordStore.ts'
import { resolveOrAdoptKeyword } from './keywords/tagAdoption.ts'
import { classifyServerKeyword, readSpelledOutKeyword, spelledOutKeyword } from './TagKeywordCodec.ts'
import { announceTagsUpdated } from './TagsUpdatedBroadcast.ts'
import { assignTag, copiesOfPids } from './tagAssignments.ts'
import { normalizeLabel } from './tagNameRules.ts'

/** Tags travel in mail files as keywords. None of these throws: a mail is worth more than its tags. */

export interface ImportedTag {
  tagId: number
  /** What the tag is stored under on a server. */
  keyword: string
}

/** The tags of a Thunderbird profile, by their key in lower case. */
export type ThunderbirdTagList = ReadonlyMap<string, { key: string; name: string; color: string }>

const HEADER_SAFE_KEYWORD = /^[!-~]+$/

/** The keywords of the tags that the server's flags name, and of those that the message carries here. */
export function exportTagKeywordsOf(
  accountId: number,
  source: { serverFlags?: unknown; messageId?: string | null },
): string[] {
  const read = () => {
    const identity = resolveMailIdentity({ message_id: source.messageId })?.value ?? null
    const assigned = db
      .prepare<unknown[], number>(
        'SELECT tag_id FROM mail_tag_metadata WHERE mail_account_id = ? AND identity = ?',
      )
      .pluck()
      .all(accountId, identity)
    const tagIds = [...keywordsIn(source.serverFlags).map(keyword => tagIdForKeyword(keyword)), ...assigned]
    const keywords = tagIds.flatMap(tagId => {
      const keyword = tagId === null ? null : primaryKeyword(tagId)
      return keyword ? [keyword, spelledOutKeyword(keyword, tagNameOf(tagId!)) ?? ''] : []
    })
    return keywordsIn(keywords.filter(keyword => HEADER_SAFE_KEYWORD.test(keyword))).sort()
  }
  return guarded('[mbox] reading the tags of an exported mail failed:', read, [])
}

/** A keyword that is no tag yet becomes one, named and colored as `definedBy` has it, or else the installed Thunderbird. */
export async function importedTagsOf(
  keywords: readonly string[] | null | undefined,
  definedBy?: ThunderbirdTagList,
): Promise<ImportedTag[]> {
  const adopt = () => {
    const tags = new Map<number, ImportedTag>()
    const spelledOut = (keywords ?? []).flatMap(keyword => {
      const named = readSpelledOutKeyword(keyword)
      return named && keywords!.includes(named.key) ? { ...named, keyword } : []
    })
    for (const keyword of keywords ?? []) {
      if (spelledOut.some(other => other.keyword === keyword)) continue
      const isNew = classifyServerKeyword(keyword) === 'candidate' && tagIdForKeyword(keyword) === null
      const defined = isNew
        ? (spelledOut.find(({ key }) => key === keyword) ??
          (definedBy ?? installedThunderbirdTags()).get(normalizeLabel(keyword)))
        : undefined
      const tag = resolveOrAdoptKeyword(defined?.key ?? keyword, defined)
      if (!tag) continue
      if (tag.created) announceTagsUpdated()
      tags.set(tag.tagId, { tagId: tag.tagId, keyword: primaryKeyword(tag.tagId) ?? keyword.trim() })
    }
    return [...tags.values()]
  }
  return guarded('[mbox] reading the tags of an imported mail failed:', adopt, [])
}

const PIDS_IN_FOLDER = `
  SELECT m.pid FROM mails m
  WHERE m.mail_account_id = @accountId AND m.mail_identity BETWEEN @id AND @id || '__namesake~'
    AND ${realIdSql('m')} = @id AND +m.mailbox_id = @mailboxId`

/**
 * For mails on a server that keeps no tags, by their Message-ID. Where several in the folder share one, nobody can tell
 * whose tags they are.
 */
export async function assignImportedTagsIn(
  mailboxId: string,
  tagsOf: ReadonlyMap<string, readonly ImportedTag[]>,
): Promise<void> {
  const { accountId } = parseMailboxId(mailboxId) ?? {}
  const assign = (portion: [string, readonly ImportedTag[]][]) => {
    for (const [id, tags] of portion) {
      const [mail, other] = prepared<{ pid: number }>(db, PIDS_IN_FOLDER).all({ accountId, mailboxId, id })
      if (mail && !other) assignImportedTagsToPid(mail.pid, tags)
    }
  }
  await guarded('[mbox] assigning the tags of imported mails failed:', () =>
    writeInPortions([...tagsOf], assign),
  )
}

/** For a mail in Local Folders; one imported into a server folder gets its tags from the sync. */
export function assignImportedTagsToPid(pid: number, tags: readonly ImportedTag[]): void {
  guarded('[mbox] assigning the tags of an imported mail failed:', () => {
    const [copy] = tags.length > 0 ? copiesOfPids([pid]) : []
    for (const { tagId } of tags) {
      if (copy && assignTag({ ...copy, tagId })) announceTagsUpdated()
    }
  })
}
