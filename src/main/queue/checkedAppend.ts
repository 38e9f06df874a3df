import type { ImapFlow } from 'imapflow'
import {
  imapConnectionGoneError,
  isImapConnectionClosed,
  isImapConnectionGone,
  isMissingMailboxError,
} from '#main/connections/imapErrors.ts'
import { runImapCommandChecked } from '#main/connections/imapStoreOps.ts'
import type { LeaseFailureReason } from '#main/connections/leaseErrors.ts'
import { MailboxRoom } from '#main/connections/MailboxRoom.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { leaseImapClient, leaseImapClientResult, releaseImapClient } from '#main/connections/useImapflow.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { type EnvelopeFingerprint, fingerprintOfEnvelope } from '#main/identity/envelopeFingerprint.ts'
import { noteAppendedMail } from '#main/identity/knownMails.ts'
import { ensureTargetFolder } from '#main/localCopy/folders/serverFolders.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import type { Folder } from '#main/localCopy/mails/mailPlaces.ts'
import { withoutDeletedFlag } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import { uidsLeavingFolder } from '#main/localCopy/queue/PendingMoveActions.ts'
import {
  type AppendFloor,
  appendFloorOf,
  appendMayHaveLanded,
  type Landed,
  type Landing,
  probeAppendLanding,
  raiseAppendFloor,
} from './AppendLanding.ts'
import {
  clearPendingAppend,
  contentHashOf,
  floorOfNotes,
  notePendingAppend,
  type PendingAppend,
  pendingAppendsOf,
} from './PendingAppends.ts'

// An APPEND whose answer is lost may or may not have stored the mail, and sending it again could leave two copies. So
// each is noted before it goes out, and whoever finds such a note looks for the copy before appending.

/** The target folder with the connection that stores mails in it. */
export interface AppendTarget extends Folder {
  client(): ImapFlow
  /** After the connection was lost; false when no new one can be had. */
  reconnect(): Promise<boolean>
  lock<T>(client: ImapFlow, path: string, work: () => Promise<T>): Promise<T>
  /** Mails of the folder that are no copy of another one, or not for long. */
  uidsOfOthers(path: string): ReadonlySet<number>
  /** The floor of the next copy, known from the one that landed before. */
  next: { floor: AppendFloor | null; since: number } | null
  room: MailboxRoom
  /** It is not created again when another device has deleted it. */
  keepGone?: boolean | undefined
  /** With it, the notes of what has landed stay, and are named here for the caller to clear. */
  notesOfLanded?: number[]
}

/** Under an older UIDNEXT, a twin that arrived since then would pass for the copy. */
const FRESH_FLOOR_MS = 1_000

export interface MailToAppend {
  source: Buffer
  flags: string[]
  internalDate: Date | string | undefined
  envelope: Parameters<typeof fingerprintOfEnvelope>[0]
}

/** "landed-unlocated": the server took the mail without naming a uid, and the look did not find it. */
export type Arrival = Landed | { state: 'landed-unlocated' }

export type AppendResult =
  | Arrival
  /** It may have landed, and there was no way to look. The note stays for the next try. */
  | { state: 'unknown'; error?: unknown }
  | { state: 'absent'; network: boolean; error?: unknown }

/** The target with its account's pooled connection, which the caller releases. */
export async function leaseAppendTarget(
  { accountId, path }: Folder,
  leaseClient = leaseImapClientResult,
  room = new MailboxRoom(),
): Promise<(AppendTarget & { release(): void }) | { cause: LeaseFailureReason }> {
  const lease = await leaseClient(accountId)
  if (!lease.client) return lease
  let { client } = lease
  let isHeld = true
  const release = (forceClose = false) => {
    if (isHeld) releaseImapClient(accountId, client, { forceClose })
    isHeld = false
  }
  const reconnect = async () => {
    release(true)
    const fresh = await leaseImapClient(accountId)
    isHeld = fresh !== null
    client = fresh ?? client
    return isHeld
  }
  return {
    accountId,
    path,
    client: () => client,
    reconnect,
    release,
    lock: withMailboxLock,
    uidsOfOthers: path => uidsLeavingFolder(db, accountId, path),
    next: null,
    room,
  }
}

/** Has the target created when the server lacks it, or follows it to its new name. Throws `TargetGoneError`. */
export async function ensureAppendTarget(target: AppendTarget): Promise<void> {
  target.path = await ensureTargetFolder(target.client(), target, target.keepGone)
  target.next = null
}

/** The whole message from the selected folder; undefined when the folder no longer has it. */
export async function fetchForAppend(client: ImapFlow, uid: number): Promise<MailToAppend | undefined> {
  const query = { source: true, flags: true, internalDate: true, envelope: true }
  const message = (await client.fetchOne(String(uid), query, { uid: true })) || undefined
  if (isImapConnectionGone(client) && !message) throw imapConnectionGoneError()
  if (!message?.source) return undefined
  const { source, flags, internalDate, envelope } = message
  return { source, flags: withoutDeletedFlag(flags), internalDate, envelope }
}

/** Sends at most two APPEND commands, and never puts the mail into the folder twice. */
export async function appendCheckingLanding(
  target: AppendTarget,
  mail: MailToAppend,
  origin: PendingAppend['origin'],
): Promise<AppendResult> {
  const fingerprint = fingerprintOfEnvelope(mail.envelope)
  const contentHash = await contentHashOf(mail.source)
  const earlier = pendingAppendsOf(db, target.accountId, target.path, contentHash)
  if (earlier.length > 0) {
    const found = await lookForAppendedCopy(target, fingerprint, floorOfNotes(earlier))
    if (found.state === 'unknown') return found
    for (const { id } of earlier) settleNote(target, id, found.state === 'landed')
    if (found.state === 'landed') {
      console.info(
        `[append] an earlier try already put the mail into its target (uid ${found.uid}), not appended again`,
      )
      return found
    }
  }
  const append = () => appendOnce(target, mail, { contentHash, fingerprint, origin })
  const first = await append()
  if (first.state !== 'absent') return first
  if (isMissingMailboxError(first.error)) {
    // As long as it was selected, the server went on answering about it.
    try {
      await ensureAppendTarget(target)
    } catch (error) {
      return { ...first, error }
    }
    return append()
  }
  if (!first.network) return first
  const isConnected = !isImapConnectionClosed(target.client()) || (await target.reconnect())
  return isConnected ? append() : first
}

async function appendOnce(
  target: AppendTarget,
  mail: MailToAppend,
  note: Pick<PendingAppend, 'contentHash' | 'fingerprint' | 'origin'>,
): Promise<AppendResult> {
  const client = target.client()
  const { accountId, path } = target
  const { fingerprint } = note
  let sent: { floor: AppendFloor | null; noteId: number | null } | undefined
  const settled = (result: AppendResult) => {
    if (result.state === 'absent') target.room.noteRefusal(result.error, mail.source.length)
    else target.room.noteLanding()
    settleNote(target, sent?.noteId, result.state !== 'absent')
    return result
  }
  try {
    const answer = await target.lock(client, path, async () => {
      const floor = await freshFloor(target, client)
      sent = { floor, noteId: notePendingAppend(db, { ...note, accountId, mailboxPath: path, floor }) }
      noteAppendedMail(accountId, {
        messageId: fingerprint.messageId,
        size: mail.source.length,
        receivedAt: mail.internalDate,
      })
      return runImapCommandChecked(client, 'append', undefined, () =>
        client.append(path, mail.source, mail.flags, mail.internalDate),
      )
    })
    const uidValidity = uidValidityOf(answer.uidValidity) || (sent?.floor?.uidValidity ?? 0)
    if (answer.uid) {
      const floor = raiseAppendFloor(sent?.floor ?? null, answer.uid, uidValidity)
      target.next = { floor, since: performance.now() }
      return settled({ state: 'landed', uid: answer.uid, uidValidity })
    }
    const found = await lookForAppendedCopy(target, fingerprint, sent?.floor ?? null)
    return settled(found.state === 'landed' ? found : { state: 'landed-unlocated' })
  } catch (error) {
    if (!sent || !appendMayHaveLanded(error)) {
      const network = isNetworkError(error) || isImapConnectionClosed(client)
      return settled({ state: 'absent', network, error })
    }
    console.warn('[append] the answer to an APPEND was lost, looking for the copy:', error)
    const found = await lookForAppendedCopy(target, fingerprint, sent.floor)
    if (found.state === 'unknown') return { state: 'unknown', error }
    return settled(found.state === 'landed' ? found : { state: 'absent', network: true, error })
  }
}

function settleNote(
  { notesOfLanded }: AppendTarget,
  id: number | null | undefined,
  hasLanded: boolean,
): void {
  if (id && hasLanded && notesOfLanded) notesOfLanded.push(id)
  else clearPendingAppend(db, id)
}

/** Selecting a large folder takes its server longer than storing a mail, so of many mails not each has it selected anew. */
async function freshFloor({ path, next }: AppendTarget, client: ImapFlow): Promise<AppendFloor | null> {
  if (next?.floor && performance.now() - next.since < FRESH_FLOOR_MS) return next.floor
  await client.mailboxOpen(path)
  return appendFloorOf(client, path)
}

/** On the target's connection, and once more on a fresh one. */
async function lookForAppendedCopy(
  target: AppendTarget,
  fingerprint: EnvelopeFingerprint,
  floor: AppendFloor | null,
): Promise<Landing & { error?: unknown }> {
  let failure: unknown
  for (let pass = 0; pass < 2; pass++) {
    const needsConnection = pass > 0 || isImapConnectionClosed(target.client())
    if (needsConnection && !(await target.reconnect())) {
      failure ??= imapConnectionGoneError()
      break
    }
    const [client, path] = [target.client(), target.path]
    try {
      return await target.lock(client, path, async () => {
        // Selected again, so that the view holds what another connection has appended.
        await client.mailboxOpen(path)
        return probeAppendLanding(client, path, { fingerprint, floor, excluded: target.uidsOfOthers(path) })
      })
    } catch (error) {
      if (isMissingMailboxError(error)) return { state: 'absent' }
      console.warn('[append] could not look for the copy:', error)
      failure = error
    }
  }
  return { state: 'unknown', error: failure }
}
