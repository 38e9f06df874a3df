import { setTimeout as sleep } from 'node:timers/promises'
import type { CopyResponseObject, ImapFlow } from 'imapflow'
import { mayChangeFlag } from '#main/foundation/flags/imapFlagColors.ts'
import { buildSequenceString, chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import {
  describeRefusal,
  isMessagesGoneRefusal,
  isTransientRefusal,
  refusalMark,
  refusalSince,
} from './imapCommandRefusals.ts'
import { isImapConnectionClosed, isMissingMailboxError } from './imapErrors.ts'
import {
  isMailboxSelected,
  mailboxAllowsFlag,
  selectedValidityIfPath,
  serverSupportsUidPlus,
} from './imapMailbox.ts'
import {
  CopyLandedError,
  ImapCommandConnectionLostError,
  ImapCommandRejectedError,
} from './imapStoreErrors.ts'

/**
 * Everything that changes messages on a server. A refused command never passes for a success, and
 * no message that somebody else marked as deleted is expunged. The caller holds the mailbox lock
 * of the folder; messages are always addressed by UID.
 */

/** UIDs in one command. */
export const IMAP_UID_CHUNK_SIZE = 1_000

const TRANSIENT_REFUSAL_RETRY_MS = 1_000
const DELETED = '\\Deleted'

/**
 * The UIDs that this app marked as deleted on a server without UIDPLUS and that are still there.
 * Keyed by account, folder and UIDVALIDITY; a validity of 0 records and finds nothing.
 */
export interface FlaggedDeletionLedger {
  held(accountId: number, path: string, uidValidity: number): Set<number>
  record(accountId: number, path: string, uidValidity: number, uids: number[]): void
  forget(accountId: number, path: string, uidValidity: number, uids: number[]): void
  /** Drops the records made before `askedAt` whose UIDs are no longer marked. */
  prune(
    accountId: number,
    path: string,
    uidValidity: number,
    stillFlagged: Set<number>,
    askedAt: number,
  ): void
}

/** Where a delete happens: the folder as the caller opened it. */
export interface DeleteSource {
  accountId: number
  path: string
  ledger: FlaggedDeletionLedger
  /** Gmail's All Mail, where a message may stay whatever is deleted: that is no failure. */
  isAllMail?: boolean
}

/** "flagged-only": marked and recorded, but other marks in the folder forbid the EXPUNGE. A retry ends the same way. */
export type DeleteOutcome = 'expunged' | 'flagged-only' | 'not-permitted'
type FlagStoreOutcome = 'stored' | 'not-permitted'

/** The IMAP client answers a refused or unsent command with false or nothing. */
type Answer<T> = T | false | null | undefined

const BY_UID = { uid: true }

/** Runs a command and returns its result; an empty answer throws with what is known of the reason. */
export async function runImapCommandChecked<T>(
  client: ImapFlow,
  operation: string,
  detail: string | undefined,
  run: () => Promise<Answer<T>>,
): Promise<T> {
  const mark = refusalMark()
  const answer = await run()
  if (answer) return answer
  assertConnected(client, operation)
  throw new ImapCommandRejectedError(operation, detail, refusalSince(client, mark))
}

/** The same for commands whose answer is a bare success. */
export async function runImapCommandOrThrow(
  client: ImapFlow,
  operation: string,
  detail: string | undefined,
  run: () => Promise<Answer<unknown>>,
): Promise<void> {
  await runImapCommandChecked(client, operation, detail, () => answerOf(client, run))
}

/** A connection that the server ended counts as lost, so that the work is tried on the next one. */
function assertConnected(client: ImapFlow, operation: string): void {
  if (isImapConnectionClosed(client)) throw new ImapCommandConnectionLostError(operation)
}

/** UID COPY; use it in place of the client's own, which takes one kind of refusal for a success. */
export function copyMessages(
  client: ImapFlow,
  uids: readonly number[],
  destination: string,
): Promise<Answer<CopyResponseObject>> {
  return answerOf(client, () => client.messageCopy(buildSequenceString(uids), destination, { ...BY_UID }))
}

/** UID MOVE; likewise. Only for a server that has it (`serverSupportsMove`). */
export function moveMessages(
  client: ImapFlow,
  uids: readonly number[],
  destination: string,
): Promise<Answer<CopyResponseObject>> {
  return answerOf(client, () => client.messageMove(buildSequenceString(uids), destination, { ...BY_UID }))
}

async function answerOf<T>(client: ImapFlow, run: () => Promise<Answer<T>>): Promise<Answer<T>> {
  const mark = refusalMark()
  const answer = await run()
  return answer && isMessagesGoneRefusal(refusalSince(client, mark)) ? false : answer
}

/**
 * Moves. When the target turns out not to exist on the server, `replaceTarget` creates it or names another one.
 * `runMove` takes and gives back the lock that it needs, as this happens between two attempts.
 */
export async function moveOrThrowReplacingTarget(
  client: ImapFlow,
  targetPath: string,
  detail: string,
  runMove: (targetPath: string) => Promise<Answer<CopyResponseObject>>,
  replaceTarget: () => Promise<string>,
): Promise<CopyResponseObject> {
  const attempt = async () => {
    const mark = refusalMark()
    const answer = await runMove(targetPath)
    if (!answer) assertConnected(client, 'move')
    return { answer, refusal: refusalSince(client, mark) }
  }

  let { answer, refusal } = await attempt()
  if (answer) return answer
  const unsent = answer === undefined || answer === null
  if (unsent || isTransientRefusal(refusal)) {
    if (unsent) {
      console.warn('[imap] move was not sent, no folder selected; trying once more')
    } else {
      console.warn(`[imap] move refused for now: ${describeRefusal(refusal)}; trying once more`)
      await sleep(TRANSIENT_REFUSAL_RETRY_MS)
    }
    const second = await attempt()
    if (second.answer) return second.answer
    refusal = second.refusal ?? refusal
  }

  if (await targetMailboxIsMissing(client, targetPath)) {
    const path = await replaceTarget()
    return runImapCommandChecked(client, 'move', detail, () => runMove(path))
  }
  console.warn(`[imap] move refused: ${describeRefusal(refusal)}`)
  throw new ImapCommandRejectedError('move', detail, refusal)
}

/**
 * True only when the server says that the folder does not exist. Asked by STATUS, which leaves the
 * selected folder alone.
 */
export async function targetMailboxIsMissing(client: ImapFlow, path: string): Promise<boolean> {
  const mark = refusalMark()
  try {
    if (await client.status(path, { messages: true })) return false
    // So the client answers when only the folders below it are left: the name is still listed.
    const { code, text } = refusalSince(client, mark) ?? {}
    return isMissingMailboxError({ serverResponseCode: code, responseText: text })
  } catch (error) {
    return isMissingMailboxError(error)
  }
}

/**
 * A move on a server without MOVE: COPY, then delete. A refused COPY answers exactly false and
 * leaves the source alone; a delete that fails after the copy landed throws `CopyLandedError`.
 */
export async function moveViaCopy(
  client: ImapFlow,
  uids: readonly number[],
  destination: string,
  source: DeleteSource,
): Promise<CopyResponseObject | false> {
  // Where nothing can be deleted, the copy would end up in both folders.
  if (!mailboxAllowsFlag(client, DELETED)) throw new ImapCommandRejectedError('delete', countOf(uids))
  const copied = await copyMessages(client, uids, destination)
  if (!copied) {
    assertConnected(client, 'copy')
    return false
  }
  try {
    await deleteUidsChunkedOrThrow(client, uids, source)
  } catch (error) {
    throw new CopyLandedError(copied, error)
  }
  return copied
}

/**
 * Takes another program's deletion mark off mails that are about to be moved: the mark would travel
 * along, and the copy would vanish at the target's next EXPUNGE. Returns the UIDs that lost it.
 */
export async function clearForeignDeletedMarks(
  client: ImapFlow,
  uids: unknown,
  source: DeleteSource,
): Promise<number[]> {
  const valid = usableUids(uids)
  if (valid.length === 0 || !isMailboxSelected(client, source.path)) return []

  let own: Set<number>
  try {
    own = source.ledger.held(source.accountId, source.path, selectedValidityIfPath(client, source.path))
  } catch (error) {
    console.warn(
      '[ImapStore] could not read the recorded deletions, \\Deleted stays on these mails:',
      messageOf(error),
    )
    return []
  }
  const foreign = [...new Set(valid)].filter(uid => !own.has(uid))
  if (foreign.length === 0) return []

  try {
    if ((await storeFlagsChunkedOrThrow(client, foreign, [DELETED], 'remove')) !== 'stored') return []
  } catch (error) {
    console.warn(`[ImapStore] could not take \\Deleted off ${foreign.length} mail(s):`, messageOf(error))
    return []
  }
  console.info(`[ImapStore] took another program's \\Deleted off ${foreign.length} mail(s)`)
  return foreign
}

/** UID MOVE. Throws unless all of them have left the selected folder, be it before. */
export async function moveAwayChunkedOrThrow(
  client: ImapFlow,
  uids: readonly number[],
  destination: string,
): Promise<void> {
  for (const { range, detail, uids: chunk } of rangesOf(usableUids(uids))) {
    const mark = refusalMark()
    const before = existsIn(client)
    const answer = await moveMessages(client, chunk, destination)
    if (answer && before - existsIn(client) >= chunk.length) continue
    const refusal = refusalSince(client, mark)
    const left = await answerOf(client, () => client.search({ uid: range }, { ...BY_UID }))
    assertConnected(client, 'move')
    if (!Array.isArray(left) || left.length > 0) throw new ImapCommandRejectedError('move', detail, refusal)
  }
}

/** When a chunk is refused, the ones before it stay as they are and the rest is not sent. */
export async function storeFlagsChunkedOrThrow(
  client: ImapFlow,
  uids: unknown,
  flags: string[],
  operation: 'add' | 'remove',
): Promise<FlagStoreOutcome> {
  const valid = usableUids(uids)
  if (valid.length === 0 || !flags?.length) return 'stored'
  const permits = operation === 'add' ? mailboxAllowsFlag : mayChangeFlag
  if (!flags.every(flag => permits(client, flag))) {
    console.warn(
      `[ImapStore] mailbox does not permit ${flags.join(', ')}; skipping STORE for ${valid.length} uids`,
    )
    return 'not-permitted'
  }
  for (const { range, detail } of rangesOf(valid)) {
    await runImapCommandOrThrow(client, `store ${operation}`, detail, () =>
      operation === 'add'
        ? client.messageFlagsAdd(range, flags, { ...BY_UID })
        : client.messageFlagsRemove(range, flags, { ...BY_UID }),
    )
  }
  return 'stored'
}

/** Where the user lacks the right to an EXPUNGE, some servers answer OK and keep the mails. */
async function hasKept(client: ImapFlow, uids: number[], existedBefore: number): Promise<boolean> {
  if (existedBefore - existsIn(client) >= uids.length) return false
  const left = await answerOf(client, () => client.search({ uid: buildSequenceString(uids) }, { ...BY_UID }))
  return Array.isArray(left) && left.length > 0
}

/** How many mails the selected folder has, as far as the server has told. */
export function existsIn(client: ImapFlow): number {
  return client.mailbox ? client.mailbox.exists : 0
}

/** The client marks before it expunges. Left marked, a mail that stays would go with another program's EXPUNGE. */
async function takeDeletedMarkOff(client: ImapFlow, range: string): Promise<void> {
  try {
    await client.messageFlagsRemove(range, [DELETED], { ...BY_UID })
  } catch (error) {
    console.warn('[ImapStore] could not take \\Deleted off mails that stay:', messageOf(error))
  }
}

/** Deletes for good. Without UIDPLUS the mails may stay marked and recorded instead. */
export async function deleteUidsChunkedOrThrow(
  client: ImapFlow,
  uids: unknown,
  source: DeleteSource,
): Promise<DeleteOutcome> {
  const valid = usableUids(uids)
  if (valid.length === 0) return 'expunged'
  const ranges = rangesOf(valid)
  if (serverSupportsUidPlus(client)) {
    for (const range of ranges) await expungeRangeOrThrow(client, range, source)
    return 'expunged'
  }

  let uidValidity = 0
  let allRecorded = true
  for (const { range, detail, uids: chunk } of ranges) {
    if (!(await flagRangeDeleted(client, range, detail))) return 'not-permitted'
    const validity = recordFlagged(client, chunk, detail, source)
    if (validity === 0) allRecorded = false
    else uidValidity = validity
  }
  if (!allRecorded) return 'flagged-only'
  return expungeIfOnlyOurs(client, uidValidity, valid, source)
}

async function expungeRangeOrThrow(
  client: ImapFlow,
  { range, detail, uids }: UidRange,
  { isAllMail }: DeleteSource,
): Promise<void> {
  try {
    const before = existsIn(client)
    await runImapCommandOrThrow(client, 'expunge', detail, () => client.messageDelete(range, { ...BY_UID }))
    if (!(await hasKept(client, uids, before))) return
    if (!isAllMail) throw new ImapCommandRejectedError('delete', detail)
    await takeDeletedMarkOff(client, range)
  } catch (error) {
    if (error instanceof ImapCommandRejectedError) await takeDeletedMarkOff(client, range)
    throw error
  }
}

/** False when the folder does not permit the mark; nothing was sent then. */
async function flagRangeDeleted(client: ImapFlow, range: string, detail: string): Promise<boolean> {
  if (!mailboxAllowsFlag(client, DELETED)) {
    console.warn(`[ImapStore] mailbox does not permit \\Deleted; skipping delete for ${detail}`)
    return false
  }
  await runImapCommandOrThrow(client, 'store add', detail, () =>
    client.messageFlagsAdd(range, [DELETED], { ...BY_UID }),
  )
  return true
}

/** Only after the STORE went through: a record states a fact. Returns the UIDVALIDITY, 0 without a record. */
function recordFlagged(client: ImapFlow, uids: number[], detail: string, source: DeleteSource): number {
  const uidValidity = selectedValidityIfPath(client, source.path)
  if (uidValidity === 0 || uids.length === 0) {
    console.warn(
      `[ImapStore] no UIDPLUS, and the flagged mails could not be recorded (${detail}); the next sync lists them again`,
    )
    return 0
  }
  try {
    source.ledger.record(source.accountId, source.path, uidValidity, uids)
    return uidValidity
  } catch (error) {
    console.warn(
      `[ImapStore] no UIDPLUS, recording the flagged mails failed (${detail}); the next sync lists them again:`,
      messageOf(error),
    )
    return 0
  }
}

/**
 * Sends the folder-wide EXPUNGE when every marked message of the folder is one that this app
 * recorded. Never throws: the delete is done once the marks are set, and a mover that took a
 * failure here for its own would copy again. A mark that somebody sets between the SEARCH and the
 * EXPUNGE is taken along.
 */
async function expungeIfOnlyOurs(
  client: ImapFlow,
  uidValidity: number,
  uids: number[],
  { accountId, path, ledger }: DeleteSource,
): Promise<DeleteOutcome> {
  const detail = countOf(uids)
  let flagged: Set<number>
  try {
    if (!client.mailbox || client.mailbox.readOnly) return 'flagged-only'
    const askedAt = Date.now()
    const found = await answerOf(client, () => client.search({ deleted: true }, { ...BY_UID }))
    if (!Array.isArray(found)) return 'flagged-only'
    flagged = new Set(usableUids(found))
    ledger.prune(accountId, path, uidValidity, flagged, askedAt)
    const held = ledger.held(accountId, path, uidValidity)
    const foreign = [...flagged].filter(uid => !held.has(uid)).length
    if (foreign > 0) {
      console.info(
        `[ImapStore] no UIDPLUS: ${foreign} message(s) another client marked \\Deleted share the folder, ${detail} stay flagged`,
      )
      return 'flagged-only'
    }
    if (flagged.size === 0 || selectedValidityIfPath(client, path) !== uidValidity) return 'flagged-only'
    const before = existsIn(client)
    const expunged = await answerOf(client, () =>
      client.messageDelete(buildSequenceString([...flagged]), { ...BY_UID }),
    )
    if (!expunged || (await hasKept(client, [...flagged], before))) return 'flagged-only'
  } catch (error) {
    console.warn(
      `[ImapStore] no UIDPLUS: expunge for ${detail} skipped, the mails stay flagged:`,
      messageOf(error),
    )
    return 'flagged-only'
  }
  try {
    ledger.forget(accountId, path, uidValidity, [...flagged.union(new Set(uids))])
  } catch (error) {
    console.warn(`[ImapStore] expunged ${detail}, but the records could not be cleared:`, messageOf(error))
  }
  return 'expunged'
}

/**
 * For the user's confirmed purge of a folder alone: without UIDPLUS this removes every message that
 * is marked as deleted, whoever marked it. `flaggedUids` is what the confirmation showed.
 */
export async function expungeFlaggedOrThrow(
  client: ImapFlow,
  flaggedUids: unknown,
  detail: string,
): Promise<void> {
  const range = buildSequenceString(usableUids(flaggedUids))
  if (range === '') return
  await runImapCommandOrThrow(client, 'expunge', detail, () => client.messageDelete(range, { ...BY_UID }))
}

/** The positive whole numbers of a list, in its order. */
export function usableUids(uids: unknown): number[] {
  if (!Array.isArray(uids)) return []
  return uids.map(Number).filter(uid => Number.isSafeInteger(uid) && uid > 0)
}

interface UidRange {
  range: string
  detail: string
  uids: number[]
}

/** Folded into ranges: a long list of single UIDs would make one enormous command line. */
function rangesOf(uids: number[]): UidRange[] {
  return chunkArray(uids, IMAP_UID_CHUNK_SIZE).map(chunk => ({
    range: buildSequenceString(chunk),
    detail: countOf(chunk),
    uids: chunk,
  }))
}

function countOf(uids: readonly number[]): string {
  return `${uids.length} uids`
}

function messageOf(error: unknown): unknown {
  return error instanceof Error ? error.message : error
}
