import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { enqueueAction, insertClaimedAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { keywordsOf, labelsOf, labelToWrite, tagIdForLabel } from '../keywords/TagKeywordStore.ts'
import { normalizeLabel } from '../tagNameRules.ts'
import type { TagTarget } from './tagTargets.ts'

/** The forms in which a tag travels to a server. */
export interface WireTag {
  id: number
  name: string
  /** The primary one first. */
  keywords: string[]
  /** What it is written as on Gmail. */
  label: string
  /** `label` first. */
  labels: string[]
}

/** What the IMAP operations are told to write. */
export interface TagWireName {
  keywordName: string
  labelName: string
  removeKeywords?: readonly string[]
  /** What a remove clears on Gmail besides the keywords. */
  removeLabels?: readonly string[]
  /** An add on Gmail sets the label as well as the keyword. */
  writeLabel?: boolean
}

export function wireTagFor({ id, name }: { id: number; name: string }): WireTag {
  const keywords = keywordsOf(id)
  const label = labelToWrite(id) ?? name
  const others = labelsOf(id).filter(other => normalizeLabel(other) !== normalizeLabel(label))
  return {
    id,
    name,
    keywords: keywords.length > 0 ? keywords : [`$${name}`],
    label,
    labels: [label, ...others],
  }
}

export function wireNameFor({ id, label, labels, keywords }: WireTag): TagWireName {
  // A tag that was renamed may still be written under its former name, which this one has now.
  const removeLabels = labels.filter(name => (tagIdForLabel(name) ?? id) === id)
  const [keywordName] = keywords as [string]
  return { labelName: label, keywordName, removeKeywords: keywords, removeLabels }
}

export function enqueueTagAction(
  add: boolean,
  accountId: number,
  item: TagTarget,
  tag: WireTag,
  isGmail: boolean,
): void {
  enqueueAction(add ? 'add_tag' : 'remove_tag', accountId, tagPayload(item, tag, isGmail))
}

/** The same action for a change that is about to be sent. Returns its id. */
export function claimTagAction(add: boolean, item: TagTarget, tag: WireTag, isGmail: boolean): number {
  const payload = tagPayload(item, tag, isGmail)
  const { sql, params } = insertClaimedAction(add ? 'add_tag' : 'remove_tag', item.mailAccountId, payload)
  return Number(prepared(db, sql).run(params).lastInsertRowid)
}

/** The queue finds duplicates by the payload's text, so the order of its keys is part of the format. */
function tagPayload(item: TagTarget, tag: WireTag, isGmail: boolean) {
  return {
    mail_uid: item.uid,
    mail_pid: item.pid,
    ...(item.uidValidity > 0 && { mail_uid_validity: item.uidValidity }),
    mailbox_path: item.mailboxPath,
    tag_name: isGmail ? tag.label : `$${tag.name}`,
    is_gmail: isGmail,
    tag_id: tag.id,
    keywords: tag.keywords,
    ...(isGmail && { labels: tag.labels }),
  }
}
