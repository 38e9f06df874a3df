import { leaseFailureToError } from '#main/connections/leaseErrors.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import {
  isWritableGmailLabel,
  labelTagAccountIds,
  writesGmailLabels,
} from '#main/localCopy/accounts/GmailAccount.ts'
import { invalidateMailboxListCache } from '#main/localCopy/folders/MailboxListCache.ts'
import type { Payload, QueuedAction } from '#main/localCopy/queue/actionTypes.ts'
import { idOf, textsIn } from '#main/localCopy/queue/payloads.ts'
import { readActions } from '#main/localCopy/queue/queueRows.ts'
import type { ReplayTarget } from '#main/localCopy/queue/uidHandover.ts'
import { forgetKeywords } from '#main/tags/changes/localTagWrite.ts'
import { applyTagAddBatch, applyTagRemoveBatch } from '#main/tags/changes/MailTagImapOps.ts'
import type { TagStoreOutcomes } from '#main/tags/changes/tagStore.ts'
import { type TagWireName, wireTagFor } from '#main/tags/changes/wireTags.ts'
import { deleteGmailLabel, renameOrMergeGmailLabel, withLabelClient } from '#main/tags/gmail/GmailLabelOps.ts'
import { noteLabelSet } from '#main/tags/gmail/GmailLabelSeen.ts'
import {
  dropLabelAliases,
  isHiddenServerKeyword,
  labelsOf,
  labelToWrite,
  mayWriteLabel,
  primaryKeyword,
  primaryLabel,
  tagIdForKeyword,
  tagIdForLabel,
  tagNameOf,
} from '#main/tags/keywords/TagKeywordStore.ts'
import { readTag } from '#main/tags/MailTagDAO.ts'
import { normalizeLabel } from '#main/tags/tagNameRules.ts'
import { identityOfPid } from '../IdentityMetadataCarry.ts'
import type { FlagWrite } from './replayAction.ts'
import { withReplayClient } from './replayConnection.ts'

// Both replays go by how things stand now, not by how they stood when the action was queued. Otherwise a late
// replay would write what the user has undone since, and the next sync would read it back as a change.

/** The mails are in one folder. Returns the uids that have left it, and what stopped the others. */
export async function replayTags(
  mails: readonly FlagWrite[],
): Promise<{ gone: Set<number>; failed: Map<FlagWrite, unknown> }> {
  const gone = new Set<number>()
  const failed = new Map<FlagWrite, unknown>()
  const named = mails.flatMap(mail => {
    const tag = isAdd(mail) ? wireNameToAdd(mail.action, mail) : wireNameToRemove(mail.action.payload, mail)
    if (typeof tag !== 'string') return { mail, tag }
    console.info(`[OfflineQueue] Action ${mail.action.id} (${mail.action.action_type}): ${tag}, skipped`)
    return []
  })
  for (const group of Map.groupBy(named, ({ mail, tag }) => JSON.stringify([isAdd(mail), tag])).values()) {
    const written = group.map(({ mail }) => mail)
    const outcomes = await storeTag(written, group[0]!.tag)
    for (const mail of written) {
      const outcome = outcomes.get(mail.uid)
      if (outcome?.state === 'missing') gone.add(mail.uid)
      else if (!outcome) failed.set(mail, new Error('tag replay: no outcome reported'))
      else if (outcome.state === 'failed' || outcome.state === 'network-error')
        failed.set(mail, outcome.error ?? new Error('tag replay failed'))
    }
  }
  return { gone, failed }
}

const isAdd = ({ action }: FlagWrite) => action.action_type === 'add_tag'

async function storeTag(mails: readonly FlagWrite[], tag: TagWireName): Promise<TagStoreOutcomes> {
  const { action, accountId, mailboxPath: path } = mails[0]!
  const isGmail = Boolean(action.payload.is_gmail)
  const uidValidities = new Map(mails.map(mail => [mail.uid, mail.uidValidity]))
  const items = mails.map(({ uid, mailPid }) => ({ uid, messageId: identityOfPid(db, mailPid) }))
  const outcomes = await withReplayClient(accountId, client =>
    isAdd(mails[0]!)
      ? applyTagAddBatch(client, [...uidValidities.keys()], path, tag, isGmail, { uidValidities })
      : applyTagRemoveBatch(client, items, path, tag, isGmail, { uidValidities }),
  )
  const labelled = items.flatMap(({ uid, messageId }) => {
    const outcome = outcomes.get(uid)
    return messageId && outcome?.state === 'success' && outcome.label === 'set' ? [messageId] : []
  })
  const tagId = idOf(action.payload.tag_id)
  guarded('[OfflineQueue] could not note the Gmail label', () =>
    noteLabelSet(accountId, tagId, tag.labelName, labelled),
  )
  const unstored = mails
    .filter(mail => isAdd(mail) && outcomes.get(mail.uid)?.state === 'noop')
    .map(mail => mail.mailPid)
  guarded('[OfflineQueue] could not forget a keyword', () => {
    const stored = unstored.length > 0 && readTag(tagId)
    if (stored) forgetKeywords(wireTagFor(stored), unstored)
  })
  return outcomes
}

/** Actions of earlier versions have only `tag_name`: the label on Gmail, the keyword elsewhere. */
function wireNameOf(payload: Payload): TagWireName {
  const name = String(payload.tag_name ?? '')
  const keywords = textsIn(payload.keywords)
  return {
    keywordName: keywords[0] ?? (payload.is_gmail ? `$${name}` : name),
    labelName: (payload.is_gmail ? labelToWrite(idOf(payload.tag_id)) : null) ?? name,
    removeKeywords: keywords,
  }
}

/** Or the reason why the add must not go out any more. */
function wireNameToAdd(
  { payload, mail_account_id: accountId }: QueuedAction,
  mail: ReplayTarget,
): TagWireName | string {
  const tagId = idOf(payload.tag_id)
  const stale = guarded('[OfflineQueue] could not check a queued tag add, replaying it:', () =>
    staleTagAdd(mail.mailPid, tagId, textsIn(payload.keywords)),
  )
  if (stale) return stale
  const tag = wireNameOf(payload)
  const writeLabel =
    Boolean(payload.is_gmail) && writesGmailLabels(db, accountId) && mayWriteLabel(tagId, tag.labelName)
  return { ...tag, writeLabel }
}

function staleTagAdd(pid: number, tagId: number, keywords: string[]): string | null {
  if (!tagId || !pid) return null
  // A tag that was hidden and shown again has a new id. Hiding acts on this device only.
  const current =
    tagNameOf(tagId) === null ? keywords.map(keyword => tagIdForKeyword(keyword)).find(Boolean) : tagId
  if (!current) return keywords.some(keyword => isHiddenServerKeyword('keyword', keyword)) ? null : 'tag gone'
  return identityOfPid(db, pid) && !tagIdsOfMail(pid).includes(current) ? 'not on the mail' : null
}

/** Leaves the keywords and labels that the mail's other tags are written as. */
function wireNameToRemove(payload: Payload, mail: ReplayTarget): TagWireName | string {
  const tagId = idOf(payload.tag_id)
  const { keywordName, labelName, removeKeywords = [] } = wireNameOf(payload)
  const labels = payload.is_gmail
    ? textsIn([labelName, ...textsIn(payload.labels), ...labelsOf(tagId), payload.tag_name])
    : []
  // When they can't be read, the action fails and is tried again: one of them might lose its keyword.
  const others = tagId ? tagIdsOfMail(mail.mailPid).filter(id => id !== tagId) : []

  const keywordsLeft = distinctExcept(
    removeKeywords.length > 0 ? removeKeywords : [keywordName],
    others.map(id => primaryKeyword(id)),
  )
  const labelsLeft = distinctExcept(
    labels,
    others.map(id => primaryLabel(id)),
  )
  if (keywordsLeft.length + labelsLeft.length === 0) return 'another tag on the mail is written so'
  return { keywordName, labelName, removeKeywords: keywordsLeft, removeLabels: labelsLeft }
}

function distinctExcept(names: readonly string[], excepted: (string | null)[]): string[] {
  const met = new Set(textsIn(excepted).map(normalizeLabel))
  return names.filter(name => !met.has(normalizeLabel(name)) && met.add(normalizeLabel(name)))
}

function tagIdsOfMail(pid: number): number[] {
  return prepared<{ id: number }>(
    db,
    `
    SELECT tag_id AS id FROM mails AS m
    JOIN mail_tag_metadata AS tagged ON tagged.mail_account_id = m.mail_account_id AND identity = m.mail_identity
    WHERE m.pid = ?
  `,
  )
    .all(pid)
    .map(row => row.id)
}

/** A label that the account does not have counts as done. */
export async function replayLabelAction(action: QueuedAction): Promise<void> {
  const { id, action_type: type, mail_account_id: accountId, payload } = action
  const isRename = type === 'rename_label'
  const from = oldLabelOf(action)
  const to = String(payload.to ?? '').trim()
  const leave = (why: string) => console.info(`[OfflineQueue] Action ${id} (${type}): ${why}`)
  if (!writesGmailLabels(db, accountId)) return
  if (!isWritableGmailLabel(from) || (isRename && !isWritableGmailLabel(to)))
    return leave('not a label the app writes, left alone')

  const isNeededAgain = () => !isRename && labelWrittenByTagAgain(from) && !renameOntoQueued(action, from)
  if (isNeededAgain()) return leave('a tag writes the label again, kept')
  const sent = await withLabelClient(accountId, async client => {
    if (isRename) return renameOrMergeGmailLabel(client, from, to)
    return isNeededAgain() ? null : deleteGmailLabel(client, from)
  })
  if (!sent.ok) throw leaseFailureToError(accountId, sent.cause, sent.original)
  const outcome = sent.value
  if (!outcome) return leave('a tag writes the label again, kept')
  if (outcome.state === 'exists') throw new Error(`${type}: Gmail has the label already`)
  if (outcome.state === 'failed' || outcome.state === 'network-error')
    throw outcome.error ?? new Error(`${type} failed`)

  invalidateMailboxListCache(accountId)
  // The old names stand for the tag until no account has them any more.
  const isStillQueued = readActions(db, 'action_type = ? AND id <> ?', type, id).some(
    other => normalizeLabel(oldLabelOf(other)) === normalizeLabel(from),
  )
  if (isStillQueued || !labelTagAccountIds(db).every(other => writesGmailLabels(db, other))) return
  dropLabelAliases(isRename ? textsIn(payload.aliases) : [from])
}

function oldLabelOf({ action_type, payload }: QueuedAction): string {
  return String((action_type === 'rename_label' ? payload.from : payload.label) ?? '').trim()
}

/** Deleting a label that has become some tag's own again would take that tag off its mails. */
function labelWrittenByTagAgain(label: string): boolean {
  const tagId = tagIdForLabel(label)
  return tagId !== null && normalizeLabel(primaryLabel(tagId)) === normalizeLabel(label)
}

/** A later rename will bring the name back, so the deletion has to make room for it. */
function renameOntoQueued({ id, mail_account_id }: QueuedAction, label: string): boolean {
  return readActions(
    db,
    `action_type = 'rename_label' AND mail_account_id = ? AND id > ?`,
    mail_account_id,
    id,
  ).some(({ payload }) => `${normalizeLabel(label)}/`.startsWith(`${normalizeLabel(payload.to)}/`))
}
