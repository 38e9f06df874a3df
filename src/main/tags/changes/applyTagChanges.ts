import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isSqliteBusyError } from '#main/database/sqliteTransactions.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { atOnce, inPortions } from '#main/foundation/inPortions.ts'
import { accountLabelsAreTags } from '#main/localCopy/accounts/GmailAccount.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { withdrawSupersededTagActions } from '#main/localCopy/queue/overtaking.ts'
import {
  openUserFlagWrite,
  pidsInOnlineMoves,
  requestQueueRunAfterUserWrite,
} from '#main/localCopy/queue/UserFlagWrites.ts'
import { asOneChange } from '#main/queue/begunChanges.ts'
import { actionsInProgress, endClaimed } from '#main/queue/WorkInProgress.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { TagRow } from '../channels.ts'
import { beginTagWrites, pruneTagWrites } from '../keywords/RecentTagWrites.ts'
import { readTag } from '../MailTagDAO.ts'
import { identityKey, messagesOfPids } from '../tagAssignments.ts'
import { writeAssignmentEvents } from '../tagHistory.ts'
import { forgetKeywords, writeTagAssignments } from './localTagWrite.ts'
import { type ServerWriteOptions, type TagWrite, writeTagToServers } from './serverTagWrite.ts'
import {
  type ApplyTagResult,
  failedResult,
  type MailTagState,
  resultOf,
  tellOnceThatTagsStayHere,
  toastForLocalFailure,
  toastForMailsWithoutId,
  toastForResult,
} from './tagChangeResult.ts'
import { resolveTagTargetsForPids, type TagChanges, type TagTarget } from './tagTargets.ts'
import { claimTagAction, enqueueTagAction, type WireTag, wireTagFor } from './wireTags.ts'

interface ApplyTagOptions extends ServerWriteOptions {
  suppressEvents?: boolean
  suppressToast?: boolean
  suppressBroadcast?: boolean
  /** Every mail came with its conversation. */
  threadScoped?: boolean
  /** The windows get their turn between the mails. Only for callers that wait. */
  inPortions?: boolean
}

/** For work in the background, which reports by itself. */
export const QUIETLY: ApplyTagOptions = { suppressEvents: true, suppressToast: true, suppressBroadcast: true }

/** One call, from its local write to its end. */
interface Change {
  tag: WireTag
  /** The mails that the caller named. */
  named: TagWrite[]
  threadScopedPids?: ReadonlySet<number>
  /** Their other folder copies. */
  siblings: TagWrite[]
  /** Holds the named mails only. */
  states: Map<number, MailTagState>
  /** Accounts with folders that take no keywords. */
  withoutTags: Set<number>
  /** Mails in folders where the user may change nothing. */
  readOnly: number
}

/**
 * The one way in which mails gain or lose a tag: first in the database, then on the server, and through the offline
 * queue what cannot go out now. Unless it goes `inPortions`, the local change is committed, or refused, before this returns its
 * promise, which callers that do not wait rely on. Changes in portions are read and saved in the order of the calls:
 * what `changes` reads as a function is newer than all of before. Never rejects.
 */
export async function applyTagChanges(
  tagId: number,
  changes: TagChanges | (() => Promise<TagChanges>),
  options: ApplyTagOptions = {},
): Promise<ApplyTagResult> {
  const endTurn = options.inPortions ? await takeTurn() : () => {}
  try {
    const wanted = typeof changes === 'function' ? await changes() : changes
    const writes = writesOf(wanted)
    const pids = writes.map(write => write.pid)
    if (new Set(pids).size < pids.length) {
      console.warn('applyTagChanges: pid present in both directions, rejecting')
      return failedResult(pids)
    }
    if (pids.length === 0) return resultOf(new Map())
    const tag = readTag(tagId)
    if (tag) {
      const readMessages = (portion: number[]) => messagesOfPids(portion)
      const messages = options.inPortions ? await inPortions(pids, readMessages) : [readMessages(pids)]
      const messageOf = new Map(messages.flatMap(portion => [...portion]))
      const all = writes.map(write => ({ ...write, message: messageOf.get(write.pid) }))
      // No list would show the tag. One that an earlier version has put on the server comes off.
      const named = all.filter(({ add, message }) => !add || message)
      if (named.length < all.length && !options.suppressToast) toastForMailsWithoutId()
      const refused = all.filter(write => !named.includes(write)).map(write => write.pid)
      if (named.length === 0) return failedResult(refused)
      const result = await applyToMails(tag, named, wanted.threadScopedPids, options, endTurn)
      return { ...result, failedPids: [...result.failedPids, ...refused] }
    }
    console.error('applyTagChanges: tag not found', tagId)
    return failedResult(pids)
  } catch (error) {
    console.error('applyTagChanges: unexpected failure', error)
    return failedResult([])
  } finally {
    endTurn()
  }
}

export function applyTagToMailItems(
  tagId: number,
  add: boolean,
  items: readonly TagTarget[],
  options?: ApplyTagOptions,
): Promise<ApplyTagResult> {
  return applyTagChanges(tagId, add ? { addItems: items } : { removeItems: items }, options)
}

async function applyToMails(
  tag: TagRow,
  named: TagWrite[],
  threadScopedPids: ReadonlySet<number> | undefined,
  options: ApplyTagOptions,
  endTurn: () => void,
): Promise<ApplyTagResult> {
  const change: Change = {
    tag: wireTagFor(tag),
    named,
    threadScopedPids,
    siblings: siblingWrites(named),
    states: new Map(named.map(write => [write.pid, initialState(write.item)])),
    withoutTags: new Set(),
    readOnly: 0,
  }
  pruneTagWrites()
  const endTagWrites = beginTagWrites(
    named.flatMap(({ message }) => (message ? [{ ...message, tagId: tag.id }] : [])),
  )
  const userWrite = openUserFlagWrite()
  try {
    userWrite.add([...named, ...change.siblings].map(write => write.pid))
    return await writeChange(tag, change, options, { endTurn, overtaken: () => userWrite.overtaken() })
  } finally {
    userWrite.end()
    endTagWrites()
  }
}

/** First here, and then on the servers. */
async function writeChange(
  tag: TagRow,
  change: Change,
  options: ApplyTagOptions,
  { endTurn, overtaken }: { endTurn: () => void; overtaken: () => ReadonlySet<number> },
): Promise<ApplyTagResult> {
  const { named, siblings } = change
  const { queued = [], stored: going = [] } = splitByRoad(
    [...named, ...siblings].filter(({ item }) => isRoutable(item) && item.uid > 0),
  )
  const run = options.inPortions ? writeInPortions : atOnce
  const { saved, changed, claimed, error } = await saveLocally(change, { queued, going }, save => {
    const saveAll = () => run(named, save)
    const isLong = options.inPortions && named.length > 1
    return isLong ? asOneChange('tag', requestOf(tag, named), saveAll) : saveAll()
  })
  if (error) {
    const unsaved = named.filter(write => !saved.has(write.pid))
    for (const write of unsaved) setState(change, write, 'failed')
    if (!options.suppressToast) toastForLocalFailure(tag.name, unsaved.length)
    if (saved.size === 0) {
      const localFailure = isSqliteBusyError(error) ? 'busy' : 'error'
      return { ...failedResult(change.states.keys()), localFailure }
    }
  }
  for (const write of queued) if (saved.has(write.pid)) setState(change, write, 'queued')
  const stored = going.filter(write => saved.has(write.pid))

  // A contrary row that is being replayed right now could land after this write, so one more row follows it.
  const inFlight = await withdrawOvertakenRows(change, run)
  for (const write of stored) if (inFlight.has(write.pid)) safeEnqueue(change, write)
  endTurn()
  const missed = await storeOnServers(change, stored, options)
  queueBehindOvertakingMoves(change, stored, overtaken())
  await endClaimed(claimed, missed)
  return finalize(tag, change, changed, options)
}

/**
 * Saves each portion together with its queued changes. What goes out now is in the queue, too, until it has arrived:
 * the app may end in between. After an `error` the portions before it stand.
 */
async function saveLocally(
  change: Change,
  { queued, going }: { queued: TagWrite[]; going: TagWrite[] },
  runPortions: (save: (portion: TagWrite[]) => void) => Promise<unknown>,
) {
  const saved = new Set<number>()
  const changed = new Map<number, boolean>()
  const claimed: number[] = []
  const waiting = new Map(queued.map(write => [write.pid, write]))
  const leaving = new Map(going.map(write => [write.pid, write]))
  const save = db.transaction((portion: TagWrite[]) => {
    const pids = portion.flatMap(({ pid, message }) => message?.pids ?? [pid])
    const written = writeTagAssignments(change.tag, portion)
    const pidsToSend = [...new Set(pids)].filter(pid => !saved.has(pid))
    for (const write of pidsToSend.flatMap(pid => waiting.get(pid) ?? [])) enqueue(change, write)
    const claims = pidsToSend.flatMap(pid => leaving.get(pid) ?? []).map(write => claim(change, write))
    return { pids, written, claims }
  })
  let error: unknown
  try {
    await runPortions(portion => {
      const { pids, written, claims } = save(portion)
      for (const pid of pids) saved.add(pid)
      for (const id of claims) actionsInProgress.add(id)
      claimed.push(...claims)
      for (const [pid, isAdded] of written) changed.set(pid, isAdded)
    })
  } catch (failure) {
    console.error('applyTagChanges: DB transaction failed', failure)
    error = failure
  }
  return { saved, changed, claimed, error }
}

function requestOf({ id }: TagRow, writes: readonly TagWrite[]) {
  const pidsOf = (added: boolean) => writes.filter(({ add }) => add === added).map(({ pid }) => pid)
  return { tagId: id, add: pidsOf(true), remove: pidsOf(false) }
}

let lastTurn: Promise<void> = Promise.resolve()

/** What the user does next must not get ahead of a portion that is still to come. Returns how to end the turn. */
async function takeTurn(): Promise<() => void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  const before = lastTurn
  lastTurn = promise
  await before
  return resolve
}

/** The additions first; each mail once in each direction. */
function writesOf({ addItems = [], removeItems = [] }: TagChanges): TagWrite[] {
  const inDirection = (items: readonly TagTarget[], add: boolean): TagWrite[] => {
    const byPid = Map.groupBy(items, item => item?.pid)
    return [...byPid].filter(([pid]) => pid > 0).map(([pid, [item]]) => ({ add, pid, item: item! }))
  }
  return [...inDirection(addItems, true), ...inDirection(removeItems, false)]
}

/**
 * Every copy on the server gets the change, or one that kept the keyword would bring a removed tag back. Not on
 * Gmail, where the copies are one message, and not for a message whose copies were named in both directions.
 */
function siblingWrites(named: TagWrite[]): TagWrite[] {
  const namedPids = new Set(named.map(write => write.pid))
  const directions = new Map<number, boolean>()
  const withCopies = named.filter(({ message }) => message && message.pids.length > 1)
  const messages = Map.groupBy(withCopies, ({ message }) =>
    identityKey(message!.accountId, message!.identity),
  )
  for (const writes of messages.values()) {
    const { add, message } = writes[0]!
    if (writes.some(write => write.add !== add) || accountLabelsAreTags(db, message!.accountId)) continue
    for (const pid of message!.pids) if (!namedPids.has(pid)) directions.set(pid, add)
  }
  return resolveTagTargetsForPids(directions.keys()).map(item => ({
    add: directions.get(item.pid)!,
    pid: item.pid,
    item,
  }))
}

function isRoutable(item: TagTarget): boolean {
  return item.mailAccountId > 0 && Boolean(item.mailboxPath)
}

/** A mail on a server counts as failed until its write is done or queued. */
function initialState(item: TagTarget): MailTagState {
  if (isRoutable(item)) return item.uid > 0 ? 'failed' : 'local-only'
  console.warn('applyTagChanges: no account/mailbox for pid, applying locally only', item.pid)
  return 'not-routable'
}

/** A row that is being moved names its new folder with the UID of the old one: its change follows the move. */
function splitByRoad(writes: TagWrite[]): { queued?: TagWrite[]; stored?: TagWrite[] } {
  if (!networkMonitor.isOnline) return { queued: writes }
  const pids = writes.map(write => write.pid)
  const behindQueuedMove = guarded(
    'applyTagChanges: could not check queued moves, queueing these mails:',
    () => pidsWithUnfinishedMoves(db, pids),
    new Set(pids),
  )
  const moving = pidsInOnlineMoves(pids)
  if (moving.size > 0) requestQueueRunAfterUserWrite()
  return Object.groupBy(writes, ({ pid }) =>
    behindQueuedMove.has(pid) || moving.has(pid) ? 'queued' : 'stored',
  )
}

/** Returns the mails for which a contrary row is on its way to the server already. */
async function withdrawOvertakenRows(
  { tag, named, siblings }: Change,
  run: typeof atOnce,
): Promise<ReadonlySet<number>> {
  const intents = [...named, ...siblings].map(({ pid, add, message }) => ({
    pid,
    add,
    copies: message?.pids,
  }))
  const legacyNames = [`$${tag.name}`, tag.label, tag.name]
  return withdrawSupersededTagActions({ id: tag.id, legacyNames }, intents, run)
}

/** Returns the mails that are no longer where their rows were: the queue looks where they are now. */
async function storeOnServers(
  change: Change,
  writes: TagWrite[],
  options: ApplyTagOptions,
): Promise<Set<number>> {
  const outcomes = await writeTagToServers(change.tag, writes, options)
  const missed = new Set<number>()
  const unsent: TagWrite[] = []
  const unstored: number[] = []
  for (const write of writes) {
    const outcome = outcomes.get(write)
    const state = outcome?.state ?? 'network-error'
    if (write.add && ['failed', 'noop', 'not-permitted'].includes(state)) unstored.push(write.pid)
    if (state === 'network-error') {
      unsent.push(write)
    } else if (state === 'missing') {
      missed.add(write.pid)
      setState(change, write, 'queued')
    } else if (state === 'success' || state === 'noop') {
      setState(change, write, 'synced')
      if (outcome?.state !== 'noop' || !change.states.has(write.pid)) continue
      if (outcome.isReadOnly) change.readOnly++
      else if (write.add) change.withoutTags.add(write.item.mailAccountId)
    } else if (state === 'not-permitted') {
      setState(change, write, state)
    }
  }
  // One commit for each mail would hold the windows up for seconds.
  const enqueuePortion = db.transaction((portion: TagWrite[]) =>
    portion.filter(write => safeEnqueue(change, write)),
  )
  await writeInPortions(unsent, portion => {
    const queued = guarded('applyTagChanges: enqueue failed', () => enqueuePortion(portion), [])
    for (const write of queued) setState(change, write, 'queued')
  })
  await writeInPortions(unstored, portion => forgetKeywords(change.tag, portion))
  if (missed.size > 0) requestQueueRunAfterUserWrite()
  return missed
}

/** A move that stopped waiting for this write may have left with the mail before the keyword was on it. */
function queueBehindOvertakingMoves(
  change: Change,
  writes: TagWrite[],
  overtaken: ReadonlySet<number>,
): void {
  if (overtaken.size === 0) return
  for (const write of writes) {
    if (overtaken.has(write.pid) && change.states.get(write.pid) !== 'failed') safeEnqueue(change, write)
  }
  requestQueueRunAfterUserWrite()
}

async function finalize(
  tag: TagRow,
  change: Change,
  changed: Map<number, boolean>,
  options: ApplyTagOptions,
): Promise<ApplyTagResult> {
  const result = { ...resultOf(change.states), localApplied: true, changedPids: [...changed.keys()] }
  if (!options.suppressEvents) {
    await writeAssignmentEvents(
      tag,
      changed,
      pid => Boolean(options.threadScoped || change.threadScopedPids?.has(pid)),
      { inPortions: options.inPortions },
    )
  }
  if (!options.suppressToast) {
    toastForResult(tag.name, result, change.named.length, change.readOnly)
    for (const accountId of change.withoutTags) tellOnceThatTagsStayHere(accountId)
  }
  if (!options.suppressBroadcast) {
    broadcast('refresh-all-mail-data-from-db')
    broadcast('mail-tags-updated')
  }
  return result
}

function setState(change: Change, { pid }: TagWrite, state: MailTagState): void {
  if (change.states.has(pid)) change.states.set(pid, state)
}

function enqueue(change: Change, { add, item }: TagWrite): true {
  const isGmail = accountLabelsAreTags(db, item.mailAccountId)
  enqueueTagAction(add, item.mailAccountId, item, change.tag, isGmail)
  return true
}

function claim({ tag }: Change, { add, item }: TagWrite): number {
  return claimTagAction(add, item, tag, accountLabelsAreTags(db, item.mailAccountId))
}

function safeEnqueue(change: Change, write: TagWrite): boolean {
  return guarded('applyTagChanges: enqueue failed', () => enqueue(change, write), false)
}
