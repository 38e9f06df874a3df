import type { CopyResponseObject } from 'imapflow'
import { isTransientRefusal, type Refusal } from './imapCommandRefusals.ts'
import { isNetworkError } from './networkErrors.ts'

/** The server refused a command. Has no `code`, so that it never counts as a network failure. */
export class ImapCommandRejectedError extends Error {
  override readonly name = 'ImapCommandRejectedError'
  readonly operation: string
  /** False when the server refused only for the moment. */
  readonly permanent: boolean
  /** The server's own code and words, where it gave any. */
  declare readonly serverReason?: { code?: string; text?: string }

  constructor(operation: string, detail?: string, refusal?: Refusal) {
    super(`imap ${operation} rejected by server${detail ? ` (${detail})` : ''}`)
    this.operation = operation
    this.permanent = !isTransientRefusal(refusal)
    if (refusal) this.serverReason = { code: refusal.code, text: refusal.text }
  }
}

/** The connection ended before the command was answered; a network failure by its code. */
export class ImapCommandConnectionLostError extends Error {
  override readonly name = 'ImapCommandConnectionLostError'
  readonly code = 'NOCONNECTION'

  constructor(operation: string) {
    super(`imap ${operation} aborted: socket no longer usable`)
  }
}

/**
 * A move done as COPY and delete whose copy has landed while the delete failed. Place the mails as
 * moved and retry the delete alone: another COPY would leave a duplicate.
 */
export class CopyLandedError extends Error {
  override readonly name = 'CopyLandedError'
  readonly copyResult: CopyResponseObject
  readonly deleteError: unknown
  readonly network: boolean

  constructor(copyResult: CopyResponseObject, deleteError: unknown) {
    super('imap copy landed, source copy left')
    this.copyResult = copyResult
    this.deleteError = deleteError
    this.network = isNetworkError(deleteError)
  }
}
