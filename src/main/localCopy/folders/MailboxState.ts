import type { ImapFlow } from 'imapflow'
import { isClientCurrent } from '#main/connections/AccountConnectionRevision.ts'
import { isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'

/**
 * What is known of a folder's copy here. It lasts, so a restart knows of a gap too. The batch sync and the
 * live sync both write it, so an advance never lowers the last UID and is refused for another UIDVALIDITY.
 * No function here throws.
 */

export interface MailboxState {
  /** New mail begins above it. Below it, mails may still be missing. */
  last_uid: number | null
  /**
   * Up to this UID every mail of the server had its row when the batch sync last looked, and only deletions
   * can have changed that. 0 when a mail was missing or nobody has looked: then all UIDs are compared.
   */
  complete_uid: number
  uid_validity: number | null
  /**
   * Up to it, the flags of all rows are the server's. Below 0 it has stood still while the folder changed, and proves
   * nothing until it moves.
   */
  highest_modseq: string | null
}

interface CursorWrite {
  mailboxId: string
  accountId: number
  path: string
  lastUid?: number
  uidValidity: number
  /** Left out, the stored one stays; so does the MODSEQ. */
  completeUid?: number
  highestModseq?: string | null
}

type CursorOutcome = 'written' | 'stale' | 'connection-gone' | 'settings-changed'

/** A folder that outlived its account would never be removed. */
const INSERT = `
  INSERT INTO mailbox_state
    (id, mail_account_id, mailbox_path, last_uid, last_metadata_uid, uid_validity, highest_modseq)
  SELECT @mailboxId, id, @path, @lastUid, ifnull(@completeUid, 0), @uidValidity, @highestModseq FROM mail_accounts WHERE id = @accountId`

const ADVANCE = `${INSERT}
  ON CONFLICT (id) DO UPDATE SET
    last_uid = max(ifnull(last_uid, 0), @lastUid),
    last_metadata_uid = ifnull(@completeUid, last_metadata_uid),
    uid_validity = iif(@uidValidity > 0, @uidValidity, uid_validity),
    highest_modseq = iif(@keepsModseq, highest_modseq, @highestModseq)
  WHERE @uidValidity = 0 OR ifnull(uid_validity, 0) IN (0, @uidValidity)`

const RESET = `${INSERT}
  ON CONFLICT (id) DO UPDATE SET
    last_uid = @lastUid, last_metadata_uid = ifnull(@completeUid, 0),
    uid_validity = @uidValidity, highest_modseq = @highestModseq`

/** As text: a MODSEQ has 63 bits. */
const READ = `
  SELECT last_uid, ifnull(last_metadata_uid, 0) AS complete_uid, uid_validity,
    CAST(highest_modseq AS TEXT) AS highest_modseq
  FROM mailbox_state WHERE id = ?`

export function readMailboxState(mailboxId: string): MailboxState | undefined {
  return prepared<MailboxState>(db, READ).get(mailboxId)
}

/** False when the stored cursor belongs to another UIDVALIDITY. */
export function advanceMailboxState(write: CursorWrite): boolean {
  return run('advanceMailboxState', ADVANCE, write)
}

/**
 * The advance at the end of a pass over `client`. On a lost connection searches and fetches come back
 * empty without an error, so such a pass proves nothing and moves nothing.
 */
export function advanceMailboxStateAfterPass(
  client: ImapFlow,
  write: CursorWrite,
  { flagChangesComplete = true } = {},
): CursorOutcome {
  if (isImapConnectionGone(client)) return 'connection-gone'
  if (!isClientCurrent(client)) return 'settings-changed'
  const highestModseq = flagChangesComplete ? write.highestModseq : undefined
  return advanceMailboxState({ ...write, highestModseq }) ? 'written' : 'stale'
}

/** Only where the old cursor means nothing: after a new UIDVALIDITY, and for an empty folder. */
export function resetMailboxState(write: CursorWrite): void {
  run('resetMailboxState', RESET, write)
}

/** Gives a folder its first cursor. Reads first, so that new mail does not wait for the write lock. */
export function seedMailboxState(write: CursorWrite): void {
  if (!readMailboxState(write.mailboxId)) run('seedMailboxState', `${INSERT} ON CONFLICT DO NOTHING`, write)
}

/** The next sync reads the flags and labels of every mail, not only of those that changed. */
export function forgetModseqs(accountId: number): void {
  prepared(db, 'UPDATE mailbox_state SET highest_modseq = NULL WHERE mail_account_id = ?').run(accountId)
}

/** The same for one folder. */
export function forgetModseq(mailboxId: string): void {
  prepared(db, 'UPDATE mailbox_state SET highest_modseq = NULL WHERE id = ?').run(mailboxId)
}

/** For a server that hands out new mail under its old MODSEQ: none of the account's folders may be passed over for it. */
export function distrustModseqs(accountId: number): void {
  const sql =
    'UPDATE mailbox_state SET highest_modseq = -highest_modseq WHERE mail_account_id = ? AND highest_modseq > 0'
  prepared(db, sql).run(accountId)
}

function run(name: string, sql: string, write: CursorWrite): boolean {
  const clamped = (value: number | undefined) => Math.max(0, Number(value) || 0)
  try {
    const { changes } = db.prepare(sql).run({
      ...write,
      lastUid: clamped(write.lastUid),
      completeUid: write.completeUid ?? null,
      uidValidity: clamped(write.uidValidity),
      highestModseq: write.highestModseq ?? null,
      keepsModseq: write.highestModseq === undefined ? 1 : 0,
    })
    return changes > 0
  } catch (error) {
    console.error(`${name} failed:`, error)
    return false
  }
}

export function toModseqString(value: unknown): string | null {
  if (typeof value === 'number') return Number.isFinite(value) && value > 0 ? String(Math.trunc(value)) : null
  const text = String(value ?? '').trim()
  return /^\d+$/.test(text) ? text : null
}

interface MailboxStatus {
  messages?: number
  uidNext?: number
  uidValidity?: bigint | number
  highestModseq?: bigint
}

type StatusVerdict =
  | { skip: true; reason: 'empty-stable' | 'unchanged' }
  | {
      skip: false
      reason:
        | 'status-failed'
        | 'no-state'
        | 'incomplete'
        | 'uidvalidity-mismatch'
        | 'no-condstore'
        | 'uidnext-changed'
        | 'modseq-changed'
        | 'count-mismatch'
    }

/**
 * Whether a STATUS proves the folder unchanged. Only an equal MODSEQ rules out changed flags. Some servers keep theirs
 * whatever happens, so the caller compares the unread mails too.
 */
export function evaluateMailboxStatusSkip(
  status: MailboxStatus | null | undefined,
  state: MailboxState | undefined,
  localCount: number,
  hiddenFlaggedCount = 0,
): StatusVerdict {
  if (!status) return { skip: false, reason: 'status-failed' }
  if (!state) return { skip: false, reason: 'no-state' }
  if (!state.uid_validity || String(state.uid_validity) !== String(status.uidValidity)) {
    return { skip: false, reason: 'uidvalidity-mismatch' }
  }
  const visible = status.messages === undefined ? -1 : status.messages - Math.max(0, hiddenFlaggedCount)
  const isUidNextKnown = (status.uidNext ?? 0) - 1 === (state.last_uid ?? -1)
  // Another client may have expunged a hidden mail, whose record would then cancel out a new one.
  const isEmpty = status.messages === 0 || (visible === 0 && isUidNextKnown)
  if (isEmpty && localCount === 0) return { skip: true, reason: 'empty-stable' }
  if (status.highestModseq === undefined || (state.highest_modseq ?? '0') === '0') {
    return { skip: false, reason: 'no-condstore' }
  }
  if (!isUidNextKnown) return { skip: false, reason: 'uidnext-changed' }
  if (state.complete_uid !== state.last_uid) return { skip: false, reason: 'incomplete' }
  if (String(status.highestModseq) !== state.highest_modseq) return { skip: false, reason: 'modseq-changed' }
  if (visible !== localCount) return { skip: false, reason: 'count-mismatch' }
  return { skip: true, reason: 'unchanged' }
}
