import { randomUUID } from 'node:crypto'
import { runBulkRefsJob, whenMailsAreFree } from '#main/actions/bulk/bulkJob.ts'
import {
  REF_COLUMNS_SQL,
  type ScopeMailRef,
  type ScopeMailRow,
  toScopeMailRef,
} from '#main/actions/bulk/scopeRefs.ts'
import { actionSettings } from '#main/actions/settings.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { guarded } from '#main/foundation/failures.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { ownAddressesJson } from '#main/localCopy/accounts/OwnAddresses.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { groupGmailCopies } from '#main/tags/gmail/GmailMessageCopies.ts'
import type { BlockedSenderMoveFinished } from '#main/triage/channels.ts'
import { triageSettings } from '#main/triage/settings.ts'
import {
  ensureBlockedCacheLoaded,
  isEmailBlocked,
  isNotOwnSql,
  NEVER_EMPTIED_BY_BLOCKS,
} from './blockedCache.ts'
import { blockedPatternWhere } from './blockedPatternWhere.ts'

/** Moves away the stored mails of a sender who was just blocked. New mail of that sender is the sync's business. */

/** Beyond this many, the list learns of the move only from the reload at the end. */
const MAX_ROWS_REMOVED_AHEAD = 5_000

type BlockedSenderSelector =
  | { kind: 'addresses'; addresses: readonly string[] }
  | { kind: 'pattern'; pattern: string; matchType: string }

const MOVABLE_MAILS = `
  SELECT ${REF_COLUMNS_SQL}, m.server_id, mb.path AS mailbox_path, mb.special_use
  FROM mails m JOIN mailboxes mb ON mb.id = m.mailbox_id JOIN mail_accounts ma ON ma.id = m.mail_account_id
  WHERE m.uid > 0 AND ma.account_type IS NOT 'local' AND mb.is_of_others = 0
    AND ifnull(mb.special_use, '') NOT IN (${NEVER_EMPTIED_BY_BLOCKS.map(role => `'${role}'`).join()})
    AND ${isNotOwnSql('m.sender_email')}`

let moves: Promise<unknown> = Promise.resolve()

/** Returns at once. The mails are collected when the move's turn comes, so a second block finds the first one's gone. */
export function scheduleBlockedSenderMove(selector: BlockedSenderSelector): void {
  if (readSetting(triageSettings.moveBlockedWhen) !== 'new_and_immediate' || !senderWhere(selector)) return
  moves = moves.then(() => guarded('scheduleBlockedSenderMove failed:', () => runBlockedSenderMove(selector)))
}

export async function countBlockedSenderMails(selector: BlockedSenderSelector): Promise<number> {
  return (await collectBlockedSenderRefs(selector)).length
}

/** Null when there was nothing to move. */
async function runBlockedSenderMove(
  selector: BlockedSenderSelector,
): Promise<BlockedSenderMoveFinished | null> {
  // For the events. Where the mails of each account go is up to the move.
  const action = readSetting(actionSettings.blockedSendersFolder) === 'trash' ? 'trash' : 'junk'
  const jobId = `blocked-${randomUUID()}`
  let pids: number[] = []
  let removedFromList: number[] = []

  const result = await whenMailsAreFree(jobId, async () => {
    const refs = await collectBlockedSenderRefs(stillBlocked(selector))
    if (refs.length === 0) return null
    pids = refs.map(ref => ref.pid)
    if (pids.length <= MAX_ROWS_REMOVED_AHEAD) {
      removedFromList = pids
      broadcast('message-items-removing', { pids, force: true, removeFromList: true })
    }
    return runBulkRefsJob({
      jobId,
      action,
      markAsReadFirst: true,
      origin: 'blockedSender',
      collect: async () => refs,
    })
  })
  const isClean =
    result && !('error' in result) && result.failed === 0 && !result.cancelled && !result.stoppedOffline
  if (!isClean && removedFromList.length > 0) broadcast('mail-move-failed', { pids: removedFromList })
  if (!result) return null
  const finished = { jobId, action, result, pids } as const
  broadcast('blocked-sender-move-finished', finished)
  return finished
}

/** The user may have taken the block back while the move waited. */
function stillBlocked(selector: BlockedSenderSelector): BlockedSenderSelector {
  if (selector.kind === 'addresses')
    return { ...selector, addresses: selector.addresses.filter(isEmailBlocked) }
  const { pattern, matchType } = selector
  const isStored = ensureBlockedCacheLoaded().patterns.some(
    rule => rule.pattern === pattern && rule.match_type === matchType,
  )
  return isStored ? selector : { kind: 'addresses', addresses: [] }
}

async function collectBlockedSenderRefs(selector: BlockedSenderSelector): Promise<ScopeMailRef[]> {
  const sender = senderWhere(selector)
  if (!sender) return []
  // By themselves, the senders come from an index, and not from the row of every mail.
  const sql = `${MOVABLE_MAILS} AND m.pid IN (SELECT m.pid FROM mails m WHERE ${sender.sql})`
  const rows = await dbAsync.all<ScopeMailRow>(sql, [{ ...sender.params, own: ownAddressesJson() }], {
    lane: 'ui',
  })
  // On Gmail a move to Spam or Trash drops all labels at once; the moves of the message's other rows would fail.
  return [...Map.groupBy(rows, row => row.mail_account_id)]
    .flatMap(([accountId, ofAccount]) =>
      isGmailAccount(accountId) ? groupGmailCopies(ofAccount).map(group => group.keep) : ofAccount,
    )
    .map(toScopeMailRef)
}

/** Null for a selector that selects nothing. */
function senderWhere(selector: BlockedSenderSelector): { sql: string; params: object } | null {
  if (selector.kind !== 'addresses') {
    const pattern = selector.pattern.trim()
    return pattern ? blockedPatternWhere(selector.matchType, pattern, 'm.sender_email') : null
  }
  const addresses = selector.addresses.map(address => address.trim().toLowerCase()).filter(Boolean)
  return addresses.length > 0
    ? {
        sql: 'm.sender_email IN (SELECT value FROM json_each(@addresses))',
        params: { addresses: JSON.stringify(addresses) },
      }
    : null
}
