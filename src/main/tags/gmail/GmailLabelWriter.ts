/*
 * Turns a list of mails with tags into one label write per tag, so that mails sharing a tag go to
 * the server in one batch. Each batch checks the database for what is still wanted, writes, and
 * then records which assignments had their label set. Results collect in a map of UID to tag id to
 * state, which can be condensed to one state per mail. The tags run one after another on the
 * caller's client, and an offline result ends the run.
 */
import type { ImapFlow } from 'imapflow'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { writesGmailLabels } from '#main/localCopy/accounts/GmailAccount.ts'
import { UidGenerationChangedError } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { requestUidRemapSync } from '#main/localCopy/folders/UidRemapSync.ts'
import { applyTagAddBatch } from '../changes/MailTagImapOps.ts'
import { failureOf, sameOutcome, type TagStoreOutcome, type TagStoreOutcomes } from '../changes/tagStore.ts'
import { beginTagWrites } from '../keywords/RecentTagWrites.ts'
import { labelToWrite, mayWriteLabel, primaryKeyword, tagNameOf } from '../keywords/TagKeywordStore.ts'
import { assignedIdentities, noteLabelSet } from './GmailLabelSeen.ts'

/** Gives mails that carry tags already the Gmail labels of those tags. */

export interface LabelWriteTarget {
  uid: number
  uidValidity?: number
  /**
   * A target with an empty identity, or with a UID of 0 or below, gets no entry in the result.
   */
  identity: string
  tags: readonly { id: number }[]
}

/** In the order in which they speak for a mail with several tags. */
const LABEL_WRITE_STATES = ['offline', 'failed', 'not-run', 'labelled', 'skipped'] as const
type LabelWriteState = (typeof LABEL_WRITE_STATES)[number]

interface Folder {
  client: ImapFlow
  accountId: number
  path: string
  /**
   * Limits the write to assignments whose label was never seen on the mail; the others come out as
   * "skipped", so a label taken off in Gmail is not put back.
   */
  labelUnseenOnly?: boolean
}

/** Returns a state for each UID and tag id. Never throws. */
export async function writeTagLabels(
  client: ImapFlow,
  accountId: number,
  path: string,
  targets: readonly LabelWriteTarget[],
  { signal, labelUnseenOnly }: { signal?: AbortSignal; labelUnseenOnly?: boolean } = {},
): Promise<Map<number, Map<number, LabelWriteState>>> {
  const mails = targets.filter(target => target.uid > 0 && target.identity)
  const isWriting = path !== '' && writesGmailLabels(db, accountId)
  // Tags that the loop does not reach keep this value, so after an abort or a lost connection they
  // read "not-run".
  const initial: LabelWriteState = isWriting ? 'not-run' : 'skipped'
  const states = new Map(
    mails.map(({ uid, tags }) => [uid, new Map<number, LabelWriteState>(tags.map(tag => [tag.id, initial]))]),
  )
  if (!isWriting) return states

  const pairs = mails.flatMap(mail => mail.tags.map(tag => ({ ...mail, tagId: tag.id })))
  for (const [tagId, ofTag] of Map.groupBy(pairs, pair => pair.tagId)) {
    // Checked between tags only: a batch that has begun is finished and its result kept.
    if (signal?.aborted) break
    const written = await guarded(
      `[gmail-labels] could not set the labels of tags in account ${accountId}`,
      () => writeLabelOfTag({ client, accountId, path, labelUnseenOnly }, tagId, ofTag),
    )
    // Without a result for the tag, all its mails count as failed, and the next tag still gets its
    // turn.
    for (const { uid } of ofTag) states.get(uid)!.set(tagId, written?.get(uid) ?? 'failed')
    if (written?.values().some(state => state === 'offline')) break
  }
  return states
}

/** A mail counts as labelled only when every tag that may be written got its label. */
export function mailLabelState(states: ReadonlyMap<number, LabelWriteState> | undefined): LabelWriteState {
  const present = new Set(states?.values())
  // The first state in the list's order wins: "labelled" with "failed" gives "failed", "labelled"
  // with "skipped" gives "labelled". No tags at all give "skipped".
  return LABEL_WRITE_STATES.find(state => present.has(state)) ?? 'skipped'
}

/** The label that the tag is written as; null when it may not be written as one and stays a keyword. */
export function writableLabelOf(tagId: number): string | null {
  const label = labelToWrite(tagId) ?? tagNameOf(tagId)
  return label !== null && mayWriteLabel(tagId, label) ? label : null
}

async function writeLabelOfTag(
  folder: Folder,
  tagId: number,
  mails: LabelWriteTarget[],
): Promise<Map<number, LabelWriteState>> {
  const { client, accountId, path, labelUnseenOnly } = folder
  const label = writableLabelOf(tagId)
  if (label === null) return new Map(mails.map(mail => [mail.uid, 'skipped']))
  const identities = new Map(mails.map(mail => [mail.uid, mail.identity]))
  const identitiesOf = (uids: number[]) => uids.map(uid => identities.get(uid)!)
  const states = new Map<number, LabelWriteState>()

  // Asked again under the folder's lock: the user or the sync may have changed the tag while that was waited for.
  const stillWanted = (uids: number[]): number[] => {
    const isSameLabel = writableLabelOf(tagId) === label
    const assigned = assignedIdentities(accountId, tagId, identitiesOf(uids), { labelUnseenOnly })
    for (const uid of uids) {
      // A state set here is final: the UID drops out of this and later checks, and the outcome
      // loop below leaves it alone. A label renamed meanwhile gives "not-run", a tag no longer
      // assigned gives "skipped".
      if (!isSameLabel) states.set(uid, 'not-run')
      else if (!assigned.has(identities.get(uid)!)) states.set(uid, 'skipped')
    }
    return uids.filter(uid => !states.has(uid))
  }

  const uids = stillWanted([...identities.keys()])
  // Announced before the first command and ended in the finally block, so that a failed write does
  // not leave the mark standing.
  const endTagWrites = beginTagWrites(identitiesOf(uids).map(identity => ({ accountId, identity, tagId })))
  let outcomes: TagStoreOutcomes
  try {
    const name = { labelName: label, keywordName: primaryKeyword(tagId)!, writeLabel: true }
    const uidValidities = new Map(mails.map(mail => [mail.uid, mail.uidValidity ?? 0]))
    outcomes = await applyTagAddBatch(client, uids, path, name, true, {
      uidValidities,
      stillWanted,
    })
  } catch (error) {
    if (error instanceof UidGenerationChangedError) requestUidRemapSync(accountId, path, { notify: false })
    console.warn(`[gmail-labels] could not set label of tag ${tagId} in account ${accountId}:`, error)
    outcomes = sameOutcome(uids, failureOf(error))
  } finally {
    endTagWrites()
  }

  // UIDs that the check under the lock dropped already have their state; a UID without an outcome
  // becomes "failed".
  for (const uid of uids) if (!states.has(uid)) states.set(uid, stateOf(outcomes.get(uid)))
  noteLabelSet(accountId, tagId, label, identitiesOf(uids.filter(uid => states.get(uid) === 'labelled')))
  return states
}

function stateOf(outcome: TagStoreOutcome | undefined): LabelWriteState {
  // Success alone is not enough: unless the outcome says that the label was set, the mail counts
  // as failed and is not recorded as having had its label.
  if (outcome?.state === 'success' && outcome.label === 'set') return 'labelled'
  return outcome?.state === 'network-error' ? 'offline' : 'failed'
}
