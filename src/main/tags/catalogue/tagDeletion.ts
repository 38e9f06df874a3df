import { followMergedTag } from '#main/automation/engine/deferredQueue.ts'
import { followTag, markRulesNamingTag } from '#main/automation/store/tagReferences.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { positiveIds } from '#main/foundation/positiveIds.ts'
import { asOneChange, type BegunChanges } from '#main/queue/begunChanges.ts'
import { renameInSearches } from '#main/search/saved/savedSearches.ts'
import { applyTagChanges, QUIETLY } from '../changes/applyTagChanges.ts'
import { forgetKeywords } from '../changes/localTagWrite.ts'
import type { ApplyTagResult } from '../changes/tagChangeResult.ts'
import { readTagChanges } from '../changes/tagTargets.ts'
import { wireTagFor } from '../changes/wireTags.ts'
import type { DeleteTagsResult, MergeTagsResult, TagRow } from '../channels.ts'
import { deleteTagLabels } from '../gmail/GmailLabelSync.ts'
import {
  addTagAlias,
  keywordsOf,
  labelsOf,
  primaryLabel,
  registerTagLabel,
  tagNameOf,
} from '../keywords/TagKeywordStore.ts'
import { inTagTransaction, invalidateTagKeywords } from '../keywords/tagSnapshot.ts'
import { readTag } from '../MailTagDAO.ts'
import { copiesOfPids, identityKey, type MessageRef, TAGGED_MAILS_SQL } from '../tagAssignments.ts'
import { writeTagDeletionEvents } from '../tagHistory.ts'
import { announceCatalogueChange, showTagToast } from './catalogueNews.ts'

/**
 * A tag leaves the servers before its rows go: the sync makes a tag of every keyword that it finds, so a keyword
 * left behind would undo the deletion. What cannot reach a server is queued, and the deletion goes ahead.
 */

interface ServerCounts {
  failedCount: number
  queuedCount: number
}

interface Deletion extends ServerCounts {
  /** False when some messages kept the tag. */
  tagRowDeleted: boolean
  /** Still on some Gmail account. */
  labelsLeft: string[]
}

type Carrier = MessageRef & { pid: number }

const CARRIERS = `
  SELECT m.pid, m.mail_account_id AS accountId, m.mail_identity AS identity FROM ${TAGGED_MAILS_SQL}
  WHERE tmd.tag_id = ?`

const DELETE_OTHER_ASSIGNMENTS = `
  DELETE FROM mail_tag_metadata
  WHERE tag_id = ? AND (mail_account_id, identity) NOT IN (
    SELECT value ->> 'accountId', value ->> 'identity' FROM json_each(?))`

export async function deleteTag(tagId: number): Promise<boolean> {
  const tag = readTag(tagId)
  const deletion = tag && (await asOneChange('deleteTags', { tagIds: [tagId] }, () => deleteEverywhere(tag)))
  if (!deletion) return false
  showOutcome('tagDeleted', deletion, { tag: tag.name })
  return true
}

export async function deleteTags(tagIds: unknown): Promise<DeleteTagsResult> {
  const result = { deleted: 0, failedCount: 0, queuedCount: 0 }
  const ids = positiveIds(tagIds)
  await asOneChange('deleteTags', { tagIds: ids }, async () => {
    for (const tagId of ids) {
      const tag = readTag(tagId)
      const deletion = tag && (await deleteEverywhere(tag))
      if (!deletion) continue
      result.deleted++
      addCounts(result, deletion)
    }
  })
  if (result.deleted > 0) showOutcome('tagsDeleted', result, { count: result.deleted })
  return result
}

/**
 * Adds the target first and deletes the sources then: a crash in between leaves a tag twice, and loses none.
 * Messages whose server refuses the target keep their source tag, which then stays in the catalogue.
 */
export function mergeTags(sourceIds: unknown, targetId: number): Promise<MergeTagsResult> {
  const request = { sourceIds: positiveIds(sourceIds), targetId }
  return asOneChange('mergeTags', request, () => mergeInSteps(request))
}

async function mergeInSteps({ sourceIds, targetId }: BegunChanges['mergeTags']): Promise<MergeTagsResult> {
  const nothing = { movedCount: 0, failedCount: 0, queuedCount: 0, deletedSourceCount: 0, keptCount: 0 }
  try {
    const target = readTag(targetId)
    if (!target) return { success: false, error: 'target_not_found', ...nothing }
    const ids = sourceIds.filter(id => id !== target.id)
    if (ids.length === 0) return { success: false, error: 'nothing_to_merge', ...nothing }
    const sources = ids.flatMap(id => readTag(id) ?? [])
    const replacesKeywords = sources.flatMap(tag => keywordsOf(tag.id))
    const toTarget = { tagId: target.id, add: true, replacesKeywords }
    const { carriers, result: added } = await changeCarriers(ids, toTarget)
    if (carriers.length > 0 && !added.localApplied) throw new Error('The target tag could not be assigned')
    const asked = new Set(carriers.map(keyOf))
    const kept = new Set(refusedIn(added))
    const result = { ...nothing, success: true, movedCount: added.changedPids.length }
    result.queuedCount = countsOf(added).queuedCount

    for (const tag of sources) {
      // A rule or a sync may have given it to more mails meanwhile.
      const late = await changeCarriers([tag.id], { ...toTarget, kept: asked })
      for (const message of refusedIn(late.result)) kept.add(message)
      result.movedCount += late.result.changedPids.length
      result.queuedCount += countsOf(late.result).queuedCount
      const deletion = await deleteEverywhere(tag, { kept, heirId: target.id })
      if (deletion) addCounts(result, deletion)
      if (!deletion?.tagRowDeleted) continue
      result.deletedSourceCount++
      // One that was never written on Gmail has no label of its own yet, and would take that of the source for it.
      if (deletion.labelsLeft.length > 0 && primaryLabel(target.id) === null)
        registerTagLabel(target.id, target.name, 'app')
      for (const label of deletion.labelsLeft) addTagAlias(target.id, 'label', label, 'rename')
    }

    result.keptCount = kept.size
    if (kept.size === 0) {
      showOutcome('tagsMerged', result, { target: target.name })
    } else {
      showTagToast('warning', 'tagsMergedTitle', 'tagsMergedKept', { target: target.name, count: kept.size })
      announceCatalogueChange()
    }
    return result
  } catch (error) {
    console.error('mergeTags failed:', error)
    return { success: false, error: 'unknown', ...nothing }
  }
}

/** Its assignments, keywords and labels go with the row. Rules and smart folders that name it go on with its heir. */
export function deleteTagRow(tagId: number, heirId?: number): void {
  const name = tagNameOf(tagId) ?? ''
  if (heirId) {
    followTag(tagId, heirId)
    followMergedTag(tagId, heirId)
    renameInSearches('tagName', name, tagNameOf(heirId)!)
  } else markRulesNamingTag({ id: tagId, name })
  db.prepare('DELETE FROM tags WHERE id = ?').run(tagId)
  invalidateTagKeywords()
}

/** Spares the messages in `kept`, with all their copies. Null after an unexpected failure. */
async function deleteEverywhere(
  tag: TagRow,
  { kept = new Set(), heirId }: { kept?: ReadonlySet<string>; heirId?: number } = {},
): Promise<Deletion | null> {
  try {
    const wire = wireTagFor(tag)
    const labels = labelsOf(tag.id)
    const { carriers, result } = await changeCarriers([tag.id], { tagId: tag.id, add: false, kept })
    const counts = countsOf(result)
    const { spared = [], released = [] } = Object.groupBy(carriers, copy =>
      kept.has(keyOf(copy)) ? 'spared' : 'released',
    )
    const pids = released.map(copy => copy.pid)
    // A sync may have written the keyword into the flags again while the servers were asked.
    await writeInPortions(pids, portion => forgetKeywords(wire, portion))
    await writeTagDeletionEvents(tag, pids)

    if (spared.length > 0) {
      db.prepare(DELETE_OTHER_ASSIGNMENTS).run(tag.id, JSON.stringify(spared))
      return { ...counts, tagRowDeleted: false, labelsLeft: labels }
    }
    const keywords = heirId ? keywordsOf(tag.id) : []
    inTagTransaction(() => {
      deleteTagRow(tag.id, heirId)
      // A server may still have them, and a sync would make the tag anew.
      for (const keyword of keywords) addTagAlias(heirId!, 'keyword', keyword, 'rename')
    })
    const labelsLeft = await guarded(
      'deleteTag: could not delete the Gmail labels',
      () => deleteTagLabels(labels),
      labels,
    )
    return { ...counts, tagRowDeleted: true, labelsLeft }
  } catch (error) {
    console.error('deleteTag failed:', error)
    return null
  }
}

/** Changes the mails that carry one of the tags once all earlier changes are saved, and tells which those were. */
async function changeCarriers(
  carriedTagIds: readonly number[],
  change: { tagId: number; add: boolean; kept?: ReadonlySet<string>; replacesKeywords?: string[] },
): Promise<{ carriers: readonly Carrier[]; result: ApplyTagResult }> {
  const { tagId, add, kept, replacesKeywords } = change
  const found: { carriers?: readonly Carrier[] } = {}
  const read = async () => {
    const ofTags = carriedTagIds.map(id => dbAsync.all<Carrier>(CARRIERS, [id], { lane: 'ui' }))
    const carriers = (await Promise.all(ofTags)).flat()
    const pids = carriers.filter(copy => !kept?.has(keyOf(copy))).map(copy => copy.pid)
    const changes = await readTagChanges(add ? { add: pids } : { remove: pids })
    found.carriers = carriers
    return changes
  }
  const result = await applyTagChanges(tagId, read, { ...QUIETLY, inPortions: true, replacesKeywords })
  if (!found.carriers) throw new Error('The mails with the tag could not be read')
  return { carriers: found.carriers, result }
}

function keyOf({ accountId, identity }: MessageRef): string {
  return identityKey(accountId, identity)
}

/** The messages that did not get the tag. */
function refusedIn({ failedPids, notPermittedPids }: ApplyTagResult): string[] {
  return copiesOfPids([...failedPids, ...notPermittedPids]).map(keyOf)
}

function countsOf({ failedPids, enqueuedPids, localOnlyPids }: ApplyTagResult): ServerCounts {
  return { failedCount: failedPids.length, queuedCount: enqueuedPids.length + localOnlyPids.length }
}

function addCounts(sum: ServerCounts, { failedCount, queuedCount }: ServerCounts): void {
  sum.failedCount += failedCount
  sum.queuedCount += queuedCount
}

function showOutcome(
  done: 'tagDeleted' | 'tagsDeleted' | 'tagsMerged',
  { failedCount, queuedCount }: ServerCounts,
  params: { tag?: string; target?: string; count?: number },
): void {
  const title = `${done}Title` as const
  if (failedCount > 0) showTagToast('error', title, `${done}ServerFailed`, { ...params, count: failedCount })
  else if (queuedCount > 0) showTagToast('info', title, `${done}Queued`, { ...params, count: queuedCount })
  else showTagToast('success', title, done, params)
  announceCatalogueChange()
}
