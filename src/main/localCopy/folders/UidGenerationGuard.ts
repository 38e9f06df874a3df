import type { ImapFlow } from 'imapflow'
import { accountOfClient } from '#main/connections/AccountConnectionRevision.ts'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { isMailboxSwitchPending } from './MailboxSwitchPending.ts'

/** How a queued action names its uids, their mails and the UIDVALIDITY of each, parallel by index. */
interface PayloadShape {
  uids: string
  pids: string
  generations: string
  /** Lists, or single values. */
  list: boolean
}

const PAYLOAD_SHAPES: readonly PayloadShape[] = [
  { uids: 'mailUids', pids: 'mailPids', generations: 'mailUidValidities', list: true },
  { uids: 'mail_uids', pids: 'mailPids', generations: 'mail_uid_validities', list: true },
  { uids: 'mail_uid', pids: 'mail_pid', generations: 'mail_uid_validity', list: false },
]

export function shapeOf(payload: unknown): PayloadShape | null {
  if (typeof payload !== 'object' || payload === null) return null
  return PAYLOAD_SHAPES.find(shape => shape.uids in payload) ?? null
}

/** One value of a payload as a list, whatever its shape. */
export function listOf(value: unknown, list: boolean): unknown[] {
  if (!list) return [value]
  return Array.isArray(value) ? value : []
}

/** A UIDVALIDITY as it is stored; 0 means that none is known. */
export function uidValidityOf(value: unknown): number {
  try {
    const number = Number(value)
    return Number.isSafeInteger(number) && number > 0 ? number : 0
  } catch {
    return 0
  }
}

/** The folder was renumbered since the UIDs were read: they name other mails now, or none. */
export class UidGenerationChangedError extends Error {
  override name = 'UidGenerationChangedError'
  readonly path: string
  readonly expected: number
  readonly actual: number

  constructor(path: string, expected: number, actual: number) {
    super(
      `uidvalidity: folder renumbered on the server since the action was queued (${expected} -> ${actual})`,
    )
    this.path = path
    this.expected = expected
    this.actual = actual
  }
}

/** The UIDs are those of another mailbox, whose folder may even have the same UIDVALIDITY. */
export class MailboxSwitchedError extends UidGenerationChangedError {
  override name = 'MailboxSwitchedError'
  override message = 'uidvalidity: the account was pointed at another server or user since its uids were read'

  constructor(path: string) {
    super(path, 0, 0)
  }
}

export interface UidRef {
  uid: number | null | undefined
  /** 0 or none passes every check. */
  uidValidity?: unknown
}

/** Call it in the folder's lock, right before the first command that names a UID. */
export function assertUidGeneration(client: ImapFlow, path: string, refs: readonly UidRef[]): void {
  const accountId = accountOfClient(client)
  if (accountId && isMailboxSwitchPending(accountId, path) && refs.some(({ uid }) => Number(uid) > 0)) {
    throw new MailboxSwitchedError(path)
  }
  const actual = selectedValidityIfPath(client, path)
  if (actual === 0) return
  for (const ref of refs) {
    const expected = uidValidityOf(ref.uidValidity)
    if (expected > 0 && expected !== actual) throw new UidGenerationChangedError(path, expected, actual)
  }
}

/** Parallel to the lists; only the rows of those that are not `known` are read. One that has left the UID says nothing: 0. */
function uidGenerationsOf(
  db: Connection,
  pids: readonly unknown[],
  uids: readonly unknown[],
  known: readonly unknown[],
): number[] {
  try {
    const sql = 'SELECT uid_validity FROM mails WHERE pid = ? AND uid = ? AND uid > 0'
    const read = prepared<{ uid_validity: unknown }>(db, sql)
    return uids.map(
      (uid, index) =>
        uidValidityOf(known[index]) ||
        uidValidityOf(read.get(Number(pids[index]) || 0, Number(uid) || 0)?.uid_validity),
    )
  } catch (error) {
    console.warn('[UidGeneration] could not read the generations of queued uids:', errorMessage(error))
    return uids.map((_uid, index) => uidValidityOf(known[index]))
  }
}

/**
 * The payload with the generation of each UID; one that the writer brought along stays. They are
 * always its last key, because the queue finds duplicates by comparing the payloads' text.
 */
export function stampUidGenerations<Payload extends object>(db: Connection, payload: Payload): Payload {
  const shape = shapeOf(payload)
  if (!shape) return payload
  const { [shape.generations]: given, ...rest } = payload as Record<string, unknown>
  const [pids = [], uids = [], known = []] = [rest[shape.pids], rest[shape.uids], given].map(value =>
    listOf(value, shape.list),
  )
  const generations = uidGenerationsOf(db, pids, uids, known)
  if (generations.every(generation => generation === 0)) return rest as Payload
  return { ...rest, [shape.generations]: shape.list ? generations : generations[0] } as Payload
}

function valuesOf(payload: unknown, key: 'uids' | 'generations'): unknown[] {
  const shape = shapeOf(payload)
  return shape ? listOf((payload as Record<string, unknown>)[shape[key]], shape.list) : []
}

/** A payload without generations is well formed too. */
export function payloadUidGenerationsWellFormed(payload: unknown): boolean {
  const shape = shapeOf(payload)
  const given = shape && (payload as Record<string, unknown>)[shape.generations]
  if (!shape || given === undefined) return true
  if (shape.list && !(Array.isArray(given) && given.length === valuesOf(payload, 'uids').length)) return false
  return listOf(given, shape.list).every(value => Number.isSafeInteger(value) && Number(value) >= 0)
}

export function payloadUidValidity(payload: unknown, index: number): number {
  return uidValidityOf(valuesOf(payload, 'generations')[index])
}

export function payloadNamesUids(payload: unknown): boolean {
  return valuesOf(payload, 'uids').some(uid => Number(uid) > 0)
}
