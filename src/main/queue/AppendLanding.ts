import type { ImapFlow, SearchObject } from 'imapflow'
import { fieldsOf, textOf } from '#main/connections/errorFields.ts'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { isMailboxSelected, selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { usableUids } from '#main/connections/imapStoreOps.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import {
  type EnvelopeFingerprint,
  fingerprintOfEnvelope,
  sameEnvelope,
} from '#main/identity/envelopeFingerprint.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { idOf } from '#main/localCopy/queue/payloads.ts'

// Finds out whether an APPEND without an answer has stored its mail.

export const APPEND_UNVERIFIED_FAILURE =
  'append-unverified: an earlier APPEND may have landed and the target could not be searched'

const MAX_SEARCH_CANDIDATES = 200
const DAY_MS = 86_400_000

/** A folder's UIDNEXT before an APPEND: the copy lands at or above it. A stale one is only lower, which is safe. */
export interface AppendFloor {
  uidValidity: number
  uidNext: number
}

export interface Landed {
  state: 'landed'
  uid: number
  uidValidity: number
}

export type Landing = Landed | { state: 'absent' } | { state: 'unknown' }

interface LandingProbe {
  fingerprint: EnvelopeFingerprint
  floor?: AppendFloor | null
  /** Asked only without a floor, where an older mail can look the same. */
  isTaken?(uid: number): boolean
  /** Uids that are not the copy, even above the floor. */
  excluded?: ReadonlySet<number>
}

/** Null for a mail that cannot be searched for. */
function searchQueryOf({ messageId, subject, from, date }: EnvelopeFingerprint): SearchObject | null {
  if (messageId) return { header: { 'message-id': `<${messageId}>` } }
  if (subject) return { subject }
  if (from) return { from }
  if (date === null) return null
  // Servers compare the day of the Date header, which may differ from the UTC day by one.
  const midnight = Math.floor(date / DAY_MS) * DAY_MS
  return { sentSince: new Date(midnight - DAY_MS), sentBefore: new Date(midnight + 2 * DAY_MS) }
}

/** Null unless `path` is the selected folder, and when the server does not tell. */
export function appendFloorOf(client: ImapFlow, path: string): AppendFloor | null {
  const { mailbox } = client
  if (!mailbox || !isMailboxSelected(client, path)) return null
  const floor = { uidValidity: uidValidityOf(mailbox.uidValidity), uidNext: idOf(mailbox.uidNext) }
  return floor.uidValidity && floor.uidNext ? floor : null
}

/** The floor for the next APPEND after a copy landed under this uid. */
export function raiseAppendFloor(
  floor: AppendFloor | null,
  uid: unknown,
  uidValidity: unknown,
): AppendFloor | null {
  const generation = uidValidityOf(uidValidity)
  if (!idOf(uid) || !generation) return floor
  const before = floor?.uidValidity === generation ? floor.uidNext : 0
  return { uidValidity: generation, uidNext: Math.max(before, idOf(uid) + 1) }
}

/** False only when the APPEND was never sent, or the server refused that very command. */
export function appendMayHaveLanded(error: unknown): boolean {
  if (!error) return false
  const { name, serverResponseCode, responseStatus, executedCommand } = fieldsOf(error)
  if (name === 'ImapCommandRejectedError' || name === 'ImapCommandConnectionLostError') return false
  if (serverResponseCode === 'APPENDLIMIT' && !responseStatus) return false
  return !(/^(NO|BAD)$/i.test(textOf(responseStatus)) && /^\S+\s+APPEND\b/i.test(textOf(executedCommand)))
}

/**
 * Looks for the mail in `path`, which the caller holds selected. A refused command is "unknown" and a lost
 * connection throws: neither may ever read as "absent".
 */
export async function probeAppendLanding(
  client: ImapFlow,
  path: string,
  probe: LandingProbe,
): Promise<Landing> {
  const uidValidity = selectedValidityIfPath(client, path)
  let landing: Landing = { state: 'unknown' }
  try {
    if (isMailboxSelected(client, path)) {
      const floor = probe.floor?.uidValidity === uidValidity ? probe.floor : null
      const uids = floor
        ? await lookAboveFloor(client, floor, probe)
        : await lookBySearch(client, path, probe)
      const uid = uids.find(found => !probe.excluded?.has(found))
      if (uid) return { state: 'landed', uid, uidValidity }
      landing = { state: 'absent' }
    }
  } catch (error) {
    console.warn(`[append-landing] could not look for the copy in ${maskName(path)}:`, errorMessage(error))
  }
  if (isImapConnectionGone(client)) throw imapConnectionGoneError()
  return landing
}

async function lookAboveFloor(
  client: ImapFlow,
  { uidNext }: AppendFloor,
  probe: LandingProbe,
): Promise<number[]> {
  // The selected folder tells of mails that another connection stored only with the answer to a command.
  await client.noop()
  if (client.mailbox && client.mailbox.exists === 0) return []
  // A range that ends in * also yields the last mail when nothing arrived.
  return (await uidsOfSameMail(client, `${uidNext}:*`, probe)).filter(uid => uid >= uidNext)
}

async function lookBySearch(client: ImapFlow, path: string, probe: LandingProbe): Promise<number[]> {
  const query = searchQueryOf(probe.fingerprint)
  if (!query) {
    console.warn(
      `[append-landing] a mail without Message-ID, subject, sender and Date cannot be looked for in ${maskName(path)}, taking it for not there`,
    )
    return []
  }
  const found = await client.search(query, { uid: true })
  if (!Array.isArray(found)) throw new Error('the search was refused')
  const newest = usableUids(found)
    .sort((a, b) => b - a)
    .slice(0, MAX_SEARCH_CANDIDATES)
  const same = newest.length > 0 ? await uidsOfSameMail(client, newest.join(), probe) : []
  return same.reverse().filter(uid => !probe.isTaken?.(uid))
}

/** Lowest first. */
async function uidsOfSameMail(
  client: ImapFlow,
  range: string,
  { fingerprint }: LandingProbe,
): Promise<number[]> {
  const mails = await client.fetchAll(range, { uid: true, envelope: true }, { uid: true })
  return mails
    .filter(mail => sameEnvelope(fingerprint, fingerprintOfEnvelope(mail.envelope)))
    .map(mail => mail.uid)
    .sort((a, b) => a - b)
}
