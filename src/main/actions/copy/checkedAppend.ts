import type { ImapFlow, MessageEnvelopeObject } from 'imapflow'
import {
  imapConnectionGoneError,
  isImapConnectionClosed,
  isImapConnectionGone,
  isMissingMailboxError,
} from '#main/connections/imapErrors.ts'
import type { LeaseFailureReason } from '#main/connections/leaseErrors.ts'
import { MailboxRoom } from '#main/connections/MailboxRoom.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { useImapflow } from '#main/connections/useImapflow.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { fingerprintOfEnvelope } from '#main/identity/envelopeFingerprint.ts'
import { noteAppendedMail } from '#main/identity/knownMails.ts'
import { ensureTargetFolder, inFolder } from '#main/localCopy/folders/serverFolders.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import type { Folder } from '#main/localCopy/mails/mailPlaces.ts'
import { withoutDeletedFlag } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import { uidsLeavingFolder } from '#main/localCopy/queue/PendingMoveActions.ts'
import {
  appendFloorOf,
  appendMayHaveLanded,
  probeAppendLanding,
  raiseAppendFloor,
} from '#main/queue/AppendLanding.ts'
import {
  clearPendingAppend,
  contentHashOf,
  notePendingAppend,
  pendingAppendsOf,
} from '#main/queue/PendingAppends.ts'

// An APPEND whose answer is lost may or may not have stored the mail, and sending it again could leave two copies. So
// each is noted before it goes out, and whoever finds such a note looks for the copy before appending.

/** The target folder with its account's pooled connection, which is replaced when it is lost. */
export interface AppendTarget extends Folder {
  client(): ImapFlow
  /** False when no new connection can be had. */
  reconnect(): Promise<boolean>
  release(): void
  /** The floor of the next copy, known from the one that landed before. */
  next: { floor: Floor; since: number } | null
  room: MailboxRoom
  /** It is not created again when another device has deleted it. */
  keepGone?: boolean | undefined
}

/** Under an older UIDNEXT, a twin that arrived since then would pass for the copy. */
const FRESH_FLOOR_MS = 1_000

export interface MailToAppend {
  source: Buffer
  flags: string[]
  internalDate: Date | string | undefined
  envelope: MessageEnvelopeObject | undefined
}

export interface Landed {
  kind: 'landed'
  uid: number
  uidValidity: number
}

/** "landed-unlocated": the server took the mail without naming a uid, and the look did not find it. */
export type Landing = Landed | { kind: 'landed-unlocated' }

type AppendResult =
  | Landing
  /** It may have landed, and there was no way to look. The note stays for the next try. */
  | { kind: 'unresolved'; error?: unknown }
  | { kind: 'not-landed'; network: boolean; error?: unknown }

type Floor = ReturnType<typeof appendFloorOf>
type Fingerprint = ReturnType<typeof fingerprintOfEnvelope>

/** The caller releases what it gets. */
export async function leaseAppendTarget(
  folder: Folder,
  leaseClient = useImapflow().leaseImapClientResult,
  room = new MailboxRoom(),
): Promise<AppendTarget | { cause: LeaseFailureReason }> {
  const { leaseImapClient, releaseImapClient } = useImapflow()
  const { accountId, path } = folder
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
  return { accountId, path, client: () => client, reconnect, release, next: null, room }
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
  const flags = [...(message.flags ?? [])].filter(flag => flag.toLowerCase() !== '\\recent')
  return { source: message.source, flags, internalDate: message.internalDate, envelope: message.envelope }
}

/** Sends at most two APPEND commands, and never puts the mail into the folder twice. */
export async function appendCheckingLanding(
  target: AppendTarget,
  mail: MailToAppend,
  origin: 'copy' | 'move',
): Promise<AppendResult> {
  const fingerprint = fingerprintOfEnvelope(mail.envelope)
  const contentHash = await contentHashOf(mail.source)
  const earlier = pendingAppendsOf(db, target.accountId, target.path, contentHash)
  if (earlier[0]) {
    const found = await lookForAppendedCopy(
      target,
      fingerprint,
      earlier.every(note => note.floor) ? earlier[0].floor : null,
    )
    if (found === 'unknown') return { kind: 'unresolved' }
    for (const { id } of earlier) clearPendingAppend(db, id)
    if (found !== 'absent') {
      console.info(
        `[append] an earlier try already put the mail into its target (uid ${found.uid}), not appended again`,
      )
      return found
    }
  }
  const note = (floor: Floor) =>
    notePendingAppend(db, {
      accountId: target.accountId,
      mailboxPath: target.path,
      contentHash,
      fingerprint,
      floor,
      origin,
    })
  const first = await appendOnce(target, mail, fingerprint, note)
  if (first.kind !== 'not-landed') return first
  if (isMissingMailboxError(first.error)) {
    // As long as it was selected, the server went on answering about it.
    try {
      await ensureAppendTarget(target)
    } catch (error) {
      return { ...first, error }
    }
    return appendOnce(target, mail, fingerprint, note)
  }
  if (!first.network) return first
  const isConnected = !isImapConnectionClosed(target.client()) || (await target.reconnect())
  return isConnected ? appendOnce(target, mail, fingerprint, note) : first
}

async function appendOnce(
  target: AppendTarget,
  mail: MailToAppend,
  fingerprint: Fingerprint,
  note: (floor: Floor) => number | null,
): Promise<AppendResult> {
  const client = target.client()
  let sent: { floor: Floor; noteId: number | null } | undefined
  const settled = (result: AppendResult) => {
    if (result.kind === 'not-landed') target.room.noteRefusal(result.error, mail.source.length)
    else target.room.noteLanding()
    clearPendingAppend(db, sent?.noteId ?? null)
    return result
  }
  try {
    const answer = await inFolder(client, target.path, [], async () => {
      const floor = await freshFloor(target, client)
      sent = { floor, noteId: note(floor) }
      noteAppendedMail(target.accountId, {
        messageId: fingerprint.messageId,
        size: mail.source.length,
        receivedAt: mail.internalDate,
      })
      return client.append(target.path, mail.source, withoutDeletedFlag(mail.flags), mail.internalDate)
    })
    if (!answer) return settled({ kind: 'not-landed', network: true })
    const uidValidity = uidValidityOf(answer.uidValidity) || (sent?.floor?.uidValidity ?? 0)
    if (answer.uid) {
      const floor = raiseAppendFloor(sent?.floor ?? null, answer.uid, uidValidity)
      target.next = { floor, since: performance.now() }
      return settled({ kind: 'landed', uid: answer.uid, uidValidity })
    }
    const found = await lookForAppendedCopy(target, fingerprint, sent?.floor ?? null)
    return settled(typeof found === 'string' ? { kind: 'landed-unlocated' } : found)
  } catch (error) {
    if (!sent || !appendMayHaveLanded(error)) {
      return settled({
        kind: 'not-landed',
        network: isNetworkError(error) || isImapConnectionClosed(client),
        error,
      })
    }
    console.warn('[append] the answer to an APPEND was lost, looking for the copy:', error)
    const found = await lookForAppendedCopy(target, fingerprint, sent.floor)
    if (found === 'unknown') return { kind: 'unresolved', error }
    return settled(found === 'absent' ? { kind: 'not-landed', network: true, error } : found)
  }
}

/** Selecting a large folder takes its server longer than storing a mail, so of many mails not each has it selected anew. */
async function freshFloor({ path, next }: AppendTarget, client: ImapFlow): Promise<Floor> {
  if (next?.floor && performance.now() - next.since < FRESH_FLOOR_MS) return next.floor
  await client.mailboxOpen(path)
  return appendFloorOf(client, path)
}

/** On the target's connection, and once more on a fresh one. */
async function lookForAppendedCopy(
  target: AppendTarget,
  fingerprint: Fingerprint,
  floor: Floor,
): Promise<Landed | 'absent' | 'unknown'> {
  for (let pass = 0; pass < 2; pass++) {
    const needsConnection = pass > 0 || isImapConnectionClosed(target.client())
    if (needsConnection && !(await target.reconnect())) break
    const client = target.client()
    try {
      const probe = await inFolder(client, target.path, [], async () => {
        // Selected again, so that the view holds what another connection has appended.
        await client.mailboxOpen(target.path)
        const excluded = uidsLeavingFolder(db, target.accountId, target.path)
        return probeAppendLanding(client, target.path, { fingerprint, floor, excluded })
      })
      return probe.state === 'landed'
        ? { kind: 'landed', uid: probe.uid, uidValidity: probe.uidValidity }
        : probe.state
    } catch (error) {
      if (isMissingMailboxError(error)) return 'absent'
      console.warn('[append] could not look for the copy:', error)
    }
  }
  return 'unknown'
}
