import type { ImapFlow } from 'imapflow'
import {
  imapConnectionGoneError,
  isImapConnectionGone,
  isMissingMailboxError,
} from '#main/connections/imapErrors.ts'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { IMAP_UID_CHUNK_SIZE } from '#main/connections/imapStoreOps.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { buildSequenceString, chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { secondOf } from '#main/identity/compareMails.ts'
import {
  type EnvelopeFingerprint,
  fingerprintOfEnvelope,
  makeFingerprint,
  sameEnvelope,
  sameSubject,
} from '#main/identity/envelopeFingerprint.ts'
import { newNameOfTarget } from '#main/localCopy/folders/serverFolders.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import type { QueuedAction } from '#main/localCopy/queue/actionTypes.ts'
import { allPidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { actionMailPids } from '#main/localCopy/queue/PendingFlagActions.ts'
import { uidsLeavingFolder } from '#main/localCopy/queue/PendingMoveActions.ts'
import { crossAccountTargetOf, listIn } from '#main/localCopy/queue/payloads.ts'
import type { ReplayTarget } from '#main/localCopy/queue/uidHandover.ts'
import { APPEND_UNVERIFIED_FAILURE } from '../AppendLanding.ts'
import { identityOfMessageId } from '../IdentityMetadataCarry.ts'
import { readMessageStarts } from '../messageStarts.ts'
import { withReplayLock, withReplayUids } from './replayConnection.ts'
import type { Landed } from './replayResult.ts'

// Finds the copies that a move has made in its target: the server did not name them, or an earlier try was cut off.
// The source of a mail whose copy is found gets deleted, so a Message-ID is not proof enough. The target may hold
// another mail with that id, a copy that the user made before, or one that is itself about to be deleted.

/** A copy is among the newest mails of its folder, and among the newest of those that nothing else accounts for. */
const NEWEST_MAILS = 20_000
const SPARE_CANDIDATES = 1_000

export interface Description {
  fingerprint: EnvelopeFingerprint
  size: number | undefined
  /** The second, which a move keeps. */
  receivedAt: number | undefined
  /** Of its folder. */
  uidValidity: number
}

export interface MoveTarget {
  action: QueuedAction
  accountId: number
  path: string
  /** The uids that this replay has given to its mails so far. */
  taken: Set<number>
}

export function moveTargetOf(action: QueuedAction): MoveTarget {
  const { mail_account_id: accountId, payload } = action
  return {
    action,
    accountId: crossAccountTargetOf(payload, accountId) ?? accountId,
    path: String(payload.target_mailbox_path),
    taken: new Set(),
  }
}

/** By uid, for those that the selected folder has. */
export async function describeMails(
  client: ImapFlow,
  uids: readonly number[],
): Promise<Map<number, Description>> {
  const described = new Map<number, Description>()
  const uidValidity = client.mailbox ? uidValidityOf(client.mailbox.uidValidity) : 0
  for (const chunk of chunkArray(uids, IMAP_UID_CHUNK_SIZE)) {
    const mails = await client.fetchAll(
      buildSequenceString(chunk),
      { uid: true, envelope: true, size: true, internalDate: true },
      { uid: true },
    )
    for (const { uid, envelope, size, internalDate } of mails) {
      const receivedAt = secondOf(internalDate)
      if (envelope)
        described.set(uid, { fingerprint: fingerprintOfEnvelope(envelope), size, receivedAt, uidValidity })
    }
  }
  if (isImapConnectionGone(client)) throw imapConnectionGoneError()
  return described
}

/**
 * A mail that `inSource` describes matches only a copy with the same envelope and size, and the same bytes while
 * the `source` still has it: it is deleted there next. One that has left the source has nothing to lose, and is recognised
 * by what its row says. Throws when the target cannot be searched. All mails are of one folder.
 */
export async function locateMovedInTarget(
  client: ImapFlow,
  target: MoveTarget,
  mails: readonly ReplayTarget[],
  inSource: ReadonlyMap<number, Description>,
  source?: ImapFlow,
): Promise<Map<ReplayTarget, Landed>> {
  const found = new Map<ReplayTarget, Landed>()
  if (mails.length === 0) return found
  const { candidates, uidValidity, path } = await readCandidates(client, target, mails.length)
  const alike = Map.groupBy(
    [...candidates].sort(([a], [b]) => b - a),
    ([, copy]) => keyOf(copy.fingerprint),
  )
  const open = (mail: ReplayTarget, key: string) => {
    // Two accounts may show one folder, as with a shared one. What it holds there is then the mail itself.
    const isItself = ([uid, copy]: [number, Description]) =>
      uid === mail.uid &&
      copy.uidValidity === inSource.get(mail.uid)?.uidValidity &&
      mail.accountId !== target.accountId
    return (alike.get(key) ?? []).filter(copy => !target.taken.has(copy[0]) && !isItself(copy))
  }
  const copiesOf = (mail: ReplayTarget, { fingerprint, size }: Description) =>
    open(mail, keyOf(fingerprint)).filter(
      ([, copy]) => copy.size === size && sameEnvelope(copy.fingerprint, fingerprint),
    )

  const inDoubt = new Map(
    mails.flatMap(mail => {
      const original = source && inSource.get(mail.uid)
      const copies = original ? copiesOf(mail, original) : []
      return copies.length > 0 ? [[mail, copies.map(([uid]) => uid)] as const] : []
    }),
  )
  const areSame =
    source && inDoubt.size > 0
      ? await compareBytes(source, [...inDoubt.keys()], client, path, [...inDoubt.values()].flat())
      : () => true

  for (const mail of mails) {
    const original = inSource.get(mail.uid)
    const match = original
      ? copiesOf(mail, original).find(([uid]) => areSame(mail, uid))
      : copyOfRow(target.action, mail, key => open(mail, key))
    if (!match) continue
    target.taken.add(match[0])
    found.set(mail, { uid: match[0], uidValidity })
  }
  return found
}

/** Whether a mail of the source is to the byte one of the target. What a server does not give out is taken for another. */
async function compareBytes(
  source: ImapFlow,
  mails: readonly ReplayTarget[],
  client: ImapFlow,
  path: string,
  copies: readonly number[],
): Promise<(mail: ReplayTarget, copy: number) => boolean> {
  const here = await withReplayUids(source, mails[0]!.mailboxPath, 'move:compare', mails, uids =>
    readMessageStarts(source, uids),
  )
  const there = await withReplayLock(client, path, 'move:compare', () => readMessageStarts(client, copies))
  return ({ uid }, copy) => {
    const start = here.get(uid)
    return start !== undefined && start === there.get(copy)
  }
}

/** Without the subject: one in an old charset is read in several ways. */
function keyOf({ messageId, from, date }: EnvelopeFingerprint): string {
  return messageId ?? JSON.stringify([from, date])
}

async function readCandidates(client: ImapFlow, target: MoveTarget, count: number) {
  const read = async (path: string) => {
    // A folder that stays selected tells of what other connections did only with the answer to a command.
    await client.noop()
    const exists = client.mailbox ? client.mailbox.exists : 0
    const newest = { seq: `${Math.max(1, exists - NEWEST_MAILS)}:*`, deleted: false }
    const uids = exists === 0 ? [] : await client.search(newest, { uid: true })
    if (isImapConnectionGone(client)) throw imapConnectionGoneError()
    if (!Array.isArray(uids)) throw new Error(APPEND_UNVERIFIED_FAILURE)
    uids.sort((a, b) => a - b)
    const others = uidsOfOtherMails(target, uids[0] ?? Number.MAX_SAFE_INTEGER)
    const open = uids.filter(uid => !others.has(uid)).slice(-(count + SPARE_CANDIDATES))
    return {
      candidates: await describeMails(client, open),
      uidValidity: selectedValidityIfPath(client, path),
      path,
    }
  }
  const readIn = (path: string) => withReplayLock(client, path, 'move:locate', () => read(path))
  try {
    return await readIn(target.path)
  } catch (error) {
    if (!isMissingMailboxError(error)) throw error
    const renamed = await newNameOfTarget(client, target)
    return renamed
      ? readIn(renamed)
      : { candidates: new Map<number, Description>(), uidValidity: 0, path: target.path }
  }
}

/** The uids of the target, from `fromUid` on, that cannot be a copy made by this move. */
export function uidsOfOtherMails(
  { action, accountId, path, taken }: MoveTarget,
  fromUid: number,
): Set<number> {
  const moving = allPidsWithUnfinishedMoves(db)
  const newestPid =
    action.newest_mail_pid ?? actionMailPids(action.payload).reduce((a, b) => Math.max(a, b), 0)
  const knownBefore = prepared<{ pid: number; uid: number }>(
    db,
    `
    SELECT pid, uid FROM mails WHERE mailbox_id = ? AND uid >= ? AND +pid <= ?
  `,
  )
    .all(formatMailboxId(path, accountId), fromUid, newestPid)
    .filter(row => !moving.has(row.pid))
  return new Set(knownBefore.map(row => row.uid)).union(uidsLeavingFolder(db, accountId, path)).union(taken)
}

/** The copy of a mail that has left its source. Several mails may have come with its Message-ID. */
function copyOfRow(
  { payload }: QueuedAction,
  { mailPid, index }: ReplayTarget,
  copiesUnder: (key: string) => [number, Description][],
): [number, Description] | undefined {
  type Row = {
    messageId: string | null
    subject: string | null
    from: string | null
    date: number
    size: number
  }
  const row = prepared<Row>(
    db,
    'SELECT message_id AS messageId, subject, sender_email AS "from", date, size FROM mails WHERE pid = ?',
  ).get(mailPid)
  const messageId = identityOfMessageId(row?.messageId ?? listIn(payload.message_ids)[index])
  if (!row && !messageId) return undefined
  const copies = copiesUnder(keyOf(makeFingerprint({ ...row, messageId })))
  if (!row) return copies.length === 1 ? copies[0] : undefined
  const named = copies.filter(([, copy]) => sameSubject(copy.fingerprint.subject, row.subject))
  const cameThen = ([, copy]: [number, Description]) => copy.receivedAt === secondOf(row.date)
  const alike = named.filter(([, copy]) => copy.size === row.size)
  // With another size and another time it is another mail, which the row would hide. Some rows have no size.
  return alike.find(cameThen) ?? alike[0] ?? named.find(cameThen) ?? (row.size ? undefined : named[0])
}
