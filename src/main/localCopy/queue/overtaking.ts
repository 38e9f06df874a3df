import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { atOnce } from '#main/foundation/inPortions.ts'
import {
  type ActionType,
  FLAG_REMOVE_ACTION_TYPES,
  FLAG_SET_ACTION_TYPES,
  type Payload,
  type QueuedAction,
  SEEN_ADD_ACTION_TYPES,
  SEEN_REMOVE_ACTION_TYPES,
  sqlListOf,
  TAG_ACTION_TYPES,
} from './actionTypes.ts'
import { broadcastQueueStatus, withdrawUnstartedRows } from './OfflineQueueDAO.ts'
import { actionMailPids } from './PendingFlagActions.ts'
import { idOf, listIn, usablePids } from './payloads.ts'
import { readActions, readActionsFor } from './queueRows.ts'
import { extractUidReplayTargets } from './uidHandover.ts'

// What the user does now overtakes the contrary changes that the queue still holds. One that is being sent cannot
// be stopped: its mails come back as `inFlight`, and the caller queues its own change for them. So do all mails of a
// change when the queue cannot be read or written. Nothing here throws.

interface FlagChange {
  family: 'seen' | 'flag'
  /** Marked as read, or given a colour. */
  add: boolean
  pids: Iterable<number>
  /** For queued actions from before payloads had pids. */
  uidsByPath?: ReadonlyMap<string, Iterable<number>>
}

interface TagIntent {
  pid: number
  add: boolean
  /** Every copy of the message; with these it also reaches the actions for the others. */
  copies?: readonly number[]
}

/** The mails that a replay of this action leaves out. */
export function overtakenPidsOf(payload: Payload): Set<number> {
  return new Set(usablePids(listIn(payload.overtakenPids)))
}

/** Withdraws the actions that the change covers, and narrows those that it covers in part. */
export function withdrawSupersededFlagActions(
  accountId: number,
  change: FlagChange,
): { withdrawn: number; marked: number; inFlight: number[] } {
  const { covered, partly, inFlight } = opposingFlagRows(accountId, change)
  if (covered.length + partly.length === 0) return { withdrawn: 0, marked: 0, inFlight }
  const takeBack = () => {
    withdrawUnstartedRows(covered)
    for (const { id, payload } of partly)
      prepared(db, 'UPDATE pending_actions SET payload = ?, revision = revision + 1 WHERE id = ?').run(
        JSON.stringify(payload),
        id,
      )
    return { withdrawn: covered.length, marked: partly.length }
  }
  const failure = '[OfflineQueue] could not take back overtaken read-state/flag rows:'
  const counts = guarded(failure, () => db.transaction(takeBack)(), null)
  if (!counts) return { withdrawn: 0, marked: 0, inFlight: [...change.pids] }
  const kind = change.family === 'seen' ? 'read-state' : 'flag colour'
  console.info(
    `[OfflineQueue] queued ${kind} changes overtaken by a newer one: ${counts.withdrawn} withdrawn, ${counts.marked} narrowed`,
  )
  broadcastQueueStatus()
  return { ...counts, inFlight }
}

/** Changes nothing: for a writer that takes queued actions back only once the server has accepted its own. */
export function inFlightFlagPids(accountId: number, change: FlagChange): Set<number> {
  return new Set(opposingFlagRows(accountId, change).inFlight)
}

function opposingActionTypes({ family, add }: FlagChange): readonly ActionType[] {
  if (family === 'seen') return add ? SEEN_REMOVE_ACTION_TYPES : SEEN_ADD_ACTION_TYPES
  return add ? [...FLAG_SET_ACTION_TYPES, ...FLAG_REMOVE_ACTION_TYPES] : FLAG_SET_ACTION_TYPES
}

/** `partly` has the actions with their narrowed payloads. */
function opposingFlagRows(accountId: number, change: FlagChange) {
  const found = { covered: [] as QueuedAction[], partly: [] as QueuedAction[], inFlight: [] as number[] }
  const changed = new Set(change.pids)
  const condition = `mail_account_id = ? AND action_type IN (${sqlListOf(opposingActionTypes(change))})`
  const read = () => readActions(db, condition, accountId)
  const actions = guarded('[OfflineQueue] could not read the queued flag changes:', read, null)
  if (!actions) return { ...found, inFlight: [...changed] }
  for (const action of actions) {
    const named = new Set(actionMailPids(action.payload))
    const overtaken = overtakenPidsOf(action.payload)
    const open = named.difference(overtaken)
    const overlap = open.intersection(changed)
    if (action.status === 'processing') {
      found.inFlight = [...overlap.union(new Set(found.inFlight))]
    } else if (named.size > 0 ? overlap.size === open.size : coversUidsOf(action, change)) {
      found.covered.push(action)
    } else if (overlap.size > 0) {
      const overtakenPids = [...overtaken.union(overlap)].sort((a, b) => a - b)
      found.partly.push({ ...action, payload: { ...action.payload, overtakenPids } })
    }
  }
  return found
}

function coversUidsOf(action: QueuedAction, { uidsByPath }: FlagChange): boolean {
  const targets = extractUidReplayTargets(action)
  const written = new Set(uidsByPath?.get(targets[0]?.mailboxPath ?? ''))
  return targets.length > 0 && targets.every(target => written.has(target.uid))
}

/**
 * `legacyNames` are what actions from before tags had ids call this one; `run` goes through the mails. Returns those
 * that are `inFlight`.
 */
export async function withdrawSupersededTagActions(
  tag: { id: number; legacyNames: readonly string[] },
  intents: readonly TagIntent[],
  run: typeof atOnce,
): Promise<Set<number>> {
  const inFlight = new Set<number>()
  const intentFor = createIntentFinder(intents)
  const contraryTypes = TAG_ACTION_TYPES.filter(type =>
    intents.some(({ add }) => add !== (type === 'add_tag')),
  )
  const isContrary = `action_type IN (${sqlListOf(contraryTypes)})`
  const withdraw = (pids: number[]) => {
    const contrary: QueuedAction[] = []
    for (const action of readActionsFor(db, pids, isContrary)) {
      const { tag_id, tag_name, mail_pid } = action.payload
      if (idOf(tag_id) ? idOf(tag_id) !== tag.id : !tag.legacyNames.includes(String(tag_name))) continue
      const intent = intentFor(idOf(mail_pid))
      if (!intent || intent.add === (action.action_type === 'add_tag')) continue
      if (action.status === 'processing') inFlight.add(intent.pid)
      else contrary.push(action)
    }
    withdrawUnstartedRows(contrary)
    return contrary.length
  }
  const pids = new Set(intents.flatMap(({ pid, copies = [] }) => [pid, ...copies]))
  const failure = '[OfflineQueue] could not take back overtaken tag changes:'
  const counts = await guarded(failure, () => run([...pids], withdraw), null)
  if (!counts) return new Set(intents.map(({ pid }) => pid))
  const withdrawn = counts.reduce((sum, count) => sum + count, 0)
  if (withdrawn > 0) {
    console.info(`[OfflineQueue] ${withdrawn} queued tag change(s) overtaken by a newer one, withdrawn`)
    broadcastQueueStatus()
  }
  return inFlight
}

/** The intent for a row itself, else that for the other copies of its message, unless those disagree. */
function createIntentFinder(intents: readonly TagIntent[]): (pid: number) => TagIntent | undefined {
  const byPid = new Map(intents.map(intent => [intent.pid, intent]))
  const ofCopies = intents.flatMap(intent =>
    (intent.copies ?? []).flatMap(copy => (byPid.has(copy) ? [] : { copy, intent })),
  )
  const byCopy = Map.groupBy(ofCopies, ({ copy }) => copy)
  return pid => {
    if (byPid.has(pid)) return byPid.get(pid)
    const [first, ...others] = byCopy.get(pid) ?? []
    return others.every(({ intent }) => intent.add === first?.intent.add) ? first?.intent : undefined
  }
}
