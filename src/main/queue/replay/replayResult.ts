import type { ReplayTarget, UidTransition } from '#main/localCopy/queue/uidHandover.ts'

export interface ReplayedMail extends UidTransition {
  /** Where the move took it from. */
  source: Pick<ReplayTarget, 'accountId' | 'mailboxPath' | 'uid'>
}

/** What a replay changed on the server. A replay that changed nothing it was asked to throws instead. */
export interface ReplayResult {
  moved: ReplayedMail[]
  /** Mails of a move that are no longer in the source, and whose uid in the target nobody knows. */
  lostPids: number[]
  /** Places in the source account that still hold mails which are in the target. */
  leftInSource: ReplayTarget[]
  /** Accounts whose rows do not show what the server has now. */
  staleAccounts: number[]
  /** What got through only in part: the payload indexes still to do, and what stopped it, if not the time. */
  rest?: { indexes: number[]; error?: unknown }
}

/** The mails have left their folder, and no row says where they are. */
export class MailsNotFoundError extends Error {
  override readonly name = 'MailsNotFoundError'
  override readonly message = 'The mails are no longer in their folder, and could not be found elsewhere'
}

export function emptyReplayResult(): ReplayResult {
  return { moved: [], lostPids: [], leftInSource: [], staleAccounts: [] }
}

/** What became of some mails of one source folder. */
export interface MoveStep {
  /** The mails that are dealt with, each with its place in the target when that is known. */
  done: Map<ReplayTarget, Landed | undefined>
  leftInSource: ReplayTarget[]
  /** Time to report what is done. */
  isLate(): boolean
}

export interface Landed {
  uid: number
  uidValidity: number
}
