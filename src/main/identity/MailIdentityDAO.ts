import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { isFallbackMessageId, stripDupUidSuffix } from './storedId.ts'

/**
 * From a message to its copies, and from a reference to the account that
 * holds its mail: a reply may leave from another account than the one with the answered mail.
 */

type Reference = string | null | undefined

const COPIES = 'FROM mails WHERE mail_account_id = @accountId AND mail_identity = @identity'

const OTHER_HOLDERS = `
  SELECT a.id FROM mail_accounts a
  WHERE a.id != @accountId AND a.account_type IS NOT 'local'
    AND EXISTS (SELECT 1 FROM mails WHERE mail_account_id = a.id AND mail_identity = @identity)`

export function pidsSharingIdentity(accountId: number, identity: string): number[] {
  return prepared<{ pid: number }>(db, `SELECT pid ${COPIES}`)
    .all({ accountId, identity })
    .map(({ pid }) => pid)
}

/** A made-up id on several rows may name several mails; the caller then acts on none. */
export function referenceIsAmbiguous(accountId: number, reference: Reference): boolean {
  const identity = identityOf(reference)
  return isFallbackMessageId(identity) && pidsSharingIdentity(accountId, identity).length > 1
}

/** Another account than the given one counts only when it is the only holder. */
export function findOriginalAccountId(accountId: number, reference: Reference): number | null {
  const identity = identityOf(reference)
  const find = () => {
    if (pidsSharingIdentity(accountId, identity).length > 0) return accountId
    if (isFallbackMessageId(identity)) return null
    const others = db.prepare<object, { id: number }>(OTHER_HOLDERS).all({ accountId, identity })
    return others.length === 1 ? others[0]!.id : null
  }
  return identity ? guarded('findOriginalAccountId failed:', find, null) : null
}

/**
 * The account to record when the user presses Send. One that is recorded already is binding: once its copy is gone, a
 * copy elsewhere is not the mail that the user acted on.
 */
export function originalAccountForSend(
  accountId: number,
  reference: Reference,
  recorded?: unknown,
): number | null {
  return positiveInt(recorded) ?? findOriginalAccountId(accountId, reference)
}

/** The References of the answered mail. Never throws: In-Reply-To alone threads in most programs. */
export function loadReferenceContext(
  sendingAccountId: number,
  inReplyTo: string,
  recorded?: unknown,
): { mail_references: unknown } | null {
  const load = () => {
    const accountId = originalAccountForSend(sendingAccountId, inReplyTo, recorded) ?? sendingAccountId
    if (referenceIsAmbiguous(accountId, inReplyTo)) return null
    const statement = db.prepare<object, { mail_references: unknown }>(
      `SELECT mail_references ${COPIES} LIMIT 1`,
    )
    return statement.get({ accountId, identity: identityOf(inReplyTo) }) ?? null
  }
  return guarded('Failed to load reference chain for threading headers:', load, null)
}

function identityOf(reference: Reference): string {
  return stripDupUidSuffix(getSanitizedMessageId(reference ?? '').trim())
}
