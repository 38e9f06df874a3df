import type { Failure } from '#main/foundation/failures.ts'

export interface HydrationStatus {
  isRunning: boolean
  totalMailCount: number
  /** Mails on a server whose body has not been fetched yet. */
  totalPendingInDB: number
  accountDetails: { accountId: number; isRunning: boolean; queuedInMemory: number }[]
  largeEmailPhases: { accountId: number; mailboxName: string; processed: number; total: number }[]
}

/** All null when the mail has no note; the times are ISO texts. */
export interface MailNote {
  note: string | null
  note_created_at: string | null
  note_updated_at: string | null
}

/** A mail without a Message-ID cannot have a note; the refusal then carries no error. */
export type SetNoteAnswer = ({ success: true } & MailNote) | { success: false; note: string | null } | Failure

export interface IntakeRequests {
  'hydration:get-status': () => HydrationStatus
  'hydration:repair-bodies': () => { candidateCount: number }
  /** An empty note removes the one that is there. */
  'mail:set-note': (payload: { mailPid: number; note: string | null }) => SetNoteAnswer
}

export interface IntakeEvents {
  /** `mailPids` are all copies of the message, `mailPid` the first of them. */
  'mail-note-updated': (change: { mailPid: number; mailPids: number[] } & MailNote) => void
}
