import type { ImapFlow } from 'imapflow'
import { appearanceOf } from '#main/arrivals/appearance.ts'
import { actOnNewRow } from '#main/arrivals/arrivalSteps.ts'
import { copyAttachmentRows, saveAttachments } from '#main/attachments/rows/attachmentRows.ts'
import { draftOwesServer, draftRevision } from '#main/compose/upload/DraftUploadDebt.ts'
import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { learnAnnouncedKey, learnEnclosedKeys } from '#main/decryption/mailKeyImport.ts'
import { decryptOrVerify } from '#main/decryption/onDemandCrypto.ts'
import { guarded } from '#main/foundation/failures.ts'
import { createTimeBasedYielder, type Yielder } from '#main/foundation/timeBasedYielder.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { copyLongBody, storeLongBody } from '#main/localCopy/mails/longBodies.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { adoptServerTags } from '#main/tags/ServerTagAdoption.ts'
import { recordDetectedKinds } from '../mailKind.ts'
import { markSignatureAsOwed, scheduleOwedCrypto } from '../storeContent.ts'
import { applyLabelsAsTags } from './gmailLabels.ts'
import {
  type FolderContext,
  type PreparedMailItem,
  type PrepareOptions,
  type PrepareParams,
  prepareMailWrite,
} from './prepareMailWrite.ts'
import { createReactionThreadEvent } from './reactions.ts'
import { type WriteResult, writePreparedMail } from './writePreparedMail.ts'

// The third step: everything that needs the row's pid and must not run inside the batch transaction. Each
// piece logs its own failure, and none undoes the write.

const REFRESH_THROTTLE_MS = 2_000

interface PostWriteContext extends FolderContext {
  maybeYield?: Yielder
}

let lastRefreshAt = 0

export async function runPostWriteWorkSingle(
  result: WriteResult,
  item: PreparedMailItem,
  context: PostWriteContext,
): Promise<void> {
  const { pid, action } = result
  if (action === 'ignored') return
  const { mailAccount, maybeYield = createTimeBasedYielder() } = context
  const { message, parsed } = item
  const isNew = action !== 'updated' && !result.wasThere
  // Asked first: once a sync has ended, a mail of an earlier day would pass for one that was there before.
  const asked = isNew
    ? guarded('[arrivals] whether a mail arrived could not be told yet:', () => appearanceOf(pid))
    : undefined
  const hasArrived = () => (asked ?? appearanceOf(pid)) === 'arrived'

  // First, since the windows can show the mail by now: who answers it needs this key.
  if (parsed && action !== 'dup-inserted') await learnAnnouncedKey(pid, mailAccount.id, message, parsed)
  await storeLongBody(pid, result.longBody)
  if (item.longBodyFrom) await copyLongBody(item.longBodyFrom, pid)
  if (item.innerFilesFrom) copyAttachmentRows(item.innerFilesFrom, pid)
  if (action === 'updated') await markSignatureAsOwed(pid, item.row)
  scheduleOwedCrypto(item.row)
  await recordDetectedKinds(pid, item, mailAccount.id, action !== 'updated')
  await maybeYield()
  if (action === 'updated' && !isDraftAheadOfCopy(result)) {
    guarded('saveAttachments (updated) failed:', () => saveAttachments(message, pid, parsed))
    await maybeYield()
  }
  // The batch writer has dropped the source: its mails are decrypted later (`scheduleOwedCrypto`).
  if (message.source && parsed) await decryptOrVerify(pid, message.source, parsed)
  applyLabelsAsTags(pid, message.labels)
  if (hasKeywords(message.flags)) adoptServerTags(pid, message.flags)
  // Not for a second copy in the folder, or another mail with the Message-ID of the first.
  if (action !== 'dup-inserted') {
    // The user is asked about every enclosed key, which would be a flood for years of old mail.
    if (parsed) await learnEnclosedKeys(pid, message, parsed, hasArrived)
    createReactionThreadEvent(pid, item.row, mailAccount.id)
  }
  if (isNew) await actOnNewRow(pid, item, context, hasArrived)
}

/** System flags are never tags, and most mails have nothing else. */
function hasKeywords(flags: Set<string> | undefined): flags is Set<string> {
  return flags?.values().some(flag => !flag.startsWith('\\')) ?? false
}

/** Its row lists the files of the newer text. */
function isDraftAheadOfCopy({ pid, draftContentKept, draftRevision: revision }: WriteResult): boolean {
  return draftContentKept || draftOwesServer(pid) || draftRevision(pid) !== revision
}

/** All three steps for one message. Null when it has no envelope or uid; throws on a database error. */
export async function applyFetchedMessage(
  params: PrepareParams & { client?: ImapFlow },
  options: PrepareOptions & { maybeYield?: Yielder } = {},
): Promise<WriteResult['action'] | null> {
  const { mailAccount, mailbox, mailboxId } = params
  const { maybeYield = createTimeBasedYielder() } = options
  const item = await prepareMailWrite(params, options)
  if (!item) return null
  await maybeYield()
  const result = await withTransactionLock(() => writePreparedMail(item, params))
  await runPostWriteWorkSingle(result, item, { mailAccount, mailbox, mailboxId, maybeYield })
  return result.action
}

/** Lets the lists fill while a sync is still running. */
export function notifyPipelineBatchWritten(): void {
  if (wallAgeMs(lastRefreshAt) < REFRESH_THROTTLE_MS) return
  lastRefreshAt = Date.now()
  broadcast('refresh-all-mail-data-from-db')
}
