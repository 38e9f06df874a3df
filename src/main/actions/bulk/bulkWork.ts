import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { APP_MAILBOX_ID, formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import { pidsOf, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { groupGmailCopies } from '#main/tags/gmail/GmailMessageCopies.ts'
import type { BulkAction, BulkOrigin, BulkTarget } from '#main/triage/channels.ts'
import type { LocalTransferSkip } from '../channels.ts'
import { deleteMails } from '../delete/deleteMails.ts'
import { writeReadState } from '../flags/readState.ts'
import { moveMessagesToInboxMailbox } from '../move/inboxMove.ts'
import {
  moveBlockedContactMessagesToConfiguredFolder,
  moveMessagesToArchiveMailbox,
  moveMessagesToJunkMailbox,
  moveMessagesToTrashMailbox,
} from '../move/roleMoves.ts'
import { keptInPlaceByArchive } from '../move/roleTargets.ts'
import { moveMessagesToMailbox } from '../move/selectionMove.ts'
import { liesInTarget, moveItemOf, type ScopeMailRef } from './scopeRefs.ts'

/** The built-in actions of a bulk job, as chunks for the ordinary mail actions. */

const CHUNK_SIZE = 500
/** A move into another account goes mail by mail. */
const CROSS_ACCOUNT_CHUNK_SIZE = 50
const SEEN_CHUNK_SIZE = 2_000

/** The rest of the chunk is done. */
export interface ChunkCounts {
  notRun?: number
  queued?: number
  failed?: number
  /** Why mails did not go into Local Folders. */
  localSkips?: LocalTransferSkip[]
}

/** A boolean speaks for the whole chunk. */
export type ChunkOutcome = boolean | ChunkCounts
export type ChunkWork = (chunk: ScopeMailRef[], context: { signal: AbortSignal }) => Promise<ChunkOutcome>

/** Mails of one account, which a failed sign-in skips together. */
export interface BulkJobGroup {
  accountId: number
  refs: ScopeMailRef[]
  chunkSize: number
  /** Whether the job deletes for good. */
  deletes?: boolean
  run: ChunkWork
}

export interface BuiltInWork {
  action: BulkAction
  /** For "move". */
  target?: BulkTarget | null
  origin?: BulkOrigin
  deleteInTrash?: boolean
  markAsReadFirst?: boolean
  /** The mails return to where they were, unread if they were. */
  isUndo?: boolean
}

/** Drops the mails that are where the action would put them, and those that Gmail's archive leaves in place. */
export async function mailsToChange(
  { action, target, deleteInTrash }: BuiltInWork,
  collected: ScopeMailRef[],
): Promise<{ refs: ScopeMailRef[]; keptInPlace: number }> {
  const goesTo =
    action === 'move' && target ? formatMailboxId(target.toMailboxPath, target.toMailAccountId) : action
  const isThereAlready = (ref: ScopeMailRef) =>
    liesInTarget(ref, goesTo) && !(action === 'trash' && deleteInTrash)
  // The mails that the app writes itself have no folder to go to.
  const staysAnyway = (ref: ScopeMailRef) =>
    ref.mailbox_id === APP_MAILBOX_ID && !['trash', 'seen', 'unseen'].includes(action)
  const refs = collected.filter(ref => !isThereAlready(ref) && !staysAnyway(ref))
  if (action !== 'archive') return { refs, keptInPlace: 0 }

  const kept = new Set<ScopeMailRef>()
  for (const [accountId, ofAccount] of Map.groupBy(refs, ref => ref.mail_account_id)) {
    for (const ref of await keptInPlaceByArchive(accountId, ofAccount)) kept.add(ref)
  }
  return { refs: refs.filter(ref => !kept.has(ref)), keptInPlace: kept.size }
}

export function groupsBy(
  key: 'mail_account_id' | 'mailbox_id',
  refs: ScopeMailRef[],
  work: Pick<BulkJobGroup, 'chunkSize' | 'run' | 'deletes'>,
): BulkJobGroup[] {
  const groups = Map.groupBy(refs, ref => ref[key])
  return Array.from(groups.values(), members => ({
    ...work,
    accountId: members[0]!.mail_account_id,
    refs: members,
  }))
}

export function buildGroups(work: BuiltInWork & { jobId: string }, refs: ScopeMailRef[]): BulkJobGroup[] {
  const { jobId, action, target, origin, markAsReadFirst, isUndo } = work
  if (action === 'seen' || action === 'unseen') {
    const run: ChunkWork = chunk => writeReadState(pidsOf(chunk), action === 'seen')
    return groupsBy('mailbox_id', refs, { chunkSize: SEEN_CHUNK_SIZE, run })
  }

  // One entry of the move history for the whole job, by which its undo finds the mails, and no event for each mail: a page
  // would stall on thousands.
  const history = {
    actionId: jobId,
    ...(origin === 'blockedSender' && { reason: 'blocked_sender' as const }),
    ...(isUndo && { reason: 'undo' as const }),
  }
  const options = { history, skipMoveBroadcast: true }
  if (action === 'move') {
    if (!target) return []
    const run: ChunkWork = (chunk, { signal }) => moveChunk(chunk, target, { ...options, signal })
    return groupsBy('mail_account_id', refs, { chunkSize: CHUNK_SIZE, run }).map(group =>
      group.accountId === target.toMailAccountId ? group : { ...group, chunkSize: CROSS_ACCOUNT_CHUNK_SIZE },
    )
  }

  const moveOfAction = {
    inbox: moveMessagesToInboxMailbox,
    trash: moveMessagesToTrashMailbox,
    archive: moveMessagesToArchiveMailbox,
    junk: moveMessagesToJunkMailbox,
  }[action]
  const move = origin === 'blockedSender' ? moveBlockedContactMessagesToConfiguredFolder : moveOfAction
  const run: ChunkWork = async chunk => {
    const { queuedPids, failedPids } = await move(chunk.map(moveItemOf), { ...options, markAsReadFirst })
    return { queued: queuedPids?.length, failed: failedPids?.length }
  }
  const { deleted = [], moved = [] } = Object.groupBy(refs, ref =>
    action === 'trash' && work.deleteInTrash && folderRoleOf(ref.special_use) === 'trash'
      ? 'deleted'
      : 'moved',
  )
  return [
    ...groupsBy('mailbox_id', deleted, { chunkSize: CHUNK_SIZE, run: deleteChunk, deletes: true }),
    ...groupsBy('mail_account_id', moved, { chunkSize: CHUNK_SIZE, run }),
  ]
}

/** What Gmail shows under several labels is one message, and goes as one. */
export function chunksOf({ accountId, chunkSize, refs }: BulkJobGroup): ScopeMailRef[][] {
  if (!isGmailAccount(accountId)) return chunkArray(refs, chunkSize)
  const messages = groupGmailCopies(refs).map(({ keep, copies }) => [keep, ...copies])
  return chunkArray(messages, chunkSize).map(chunk => chunk.flat())
}

async function deleteChunk(chunk: ScopeMailRef[]): Promise<ChunkOutcome> {
  const outcome = await deleteMails(chunk.map(moveItemOf), { suppressDeletedEvent: true })
  if (outcome === 'deleted') return true
  // Perhaps just one of the mails was gone or elsewhere by then.
  const stillThere = readPlaces(pidsOf(chunk)).filter(mail => mail.mailboxId === chunk[0]!.mailbox_id)
  return { failed: stillThere.length }
}

async function moveChunk(
  chunk: ScopeMailRef[],
  { toMailAccountId, toMailboxPath }: BulkTarget,
  options: Parameters<typeof moveMessagesToMailbox>[3],
): Promise<ChunkCounts> {
  const move = (refs: ScopeMailRef[]) =>
    moveMessagesToMailbox(refs.map(moveItemOf), toMailAccountId, toMailboxPath, options)
  let outcome = await move(chunk)
  // After a closed lid, the line is found dead in the middle of a chunk.
  const lost = new Set(outcome.partial?.keptPids)
  if (lost.size > 0 && !options?.signal?.aborted)
    outcome = await move(chunk.filter(({ pid }) => lost.has(pid)))
  const { partial, notRunPids, queuedPids, failedPids } = outcome
  const failed = partial?.keptPids ?? failedPids
  return {
    notRun: notRunPids?.length,
    queued: queuedPids?.length,
    failed: outcome.ok || partial ? failed?.length : chunk.length,
    localSkips: partial?.skipped,
  }
}
