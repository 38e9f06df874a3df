import type { FetchMessageObject } from 'imapflow'
import type { ServerPlace } from '#main/attachments/reading/readRows.ts'
import { saveAttachments } from '#main/attachments/rows/attachmentRows.ts'
import { draftOwesServer } from '#main/compose/upload/DraftUploadDebt.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { scheduleCryptoFollowUp } from '#main/decryption/cryptoFollowUp.ts'
import { learnAnnouncedKey } from '#main/decryption/mailKeyImport.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isPlaceholderBody } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import type { Yielder } from '#main/foundation/timeBasedYielder.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { updateMailOnWorker } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import { type ExistingRow, existingRowOf } from '#main/localCopy/mails/rowLookups.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { noteBodyArrivals } from './bodyArrivals.ts'
import { enqueueBodyUpdate } from './hydration/bodyUpdateQueue.ts'
import { STILL_WANTS_BODY } from './hydration/placeholderQueries.ts'
import { recordDetectedKinds } from './mailKind.ts'
import {
  type PrepareOptions,
  type PrepareParams,
  prepareMailWrite,
  readContent,
  readMissingBody,
} from './pipeline/prepareMailWrite.ts'
import { createReactionThreadEvent } from './pipeline/reactions.ts'
import { findRowOfMail } from './pipeline/rowOfMail.ts'
import { buildContentPayload } from './pipeline/writePreparedMail.ts'

/** Only a row that nothing has claimed is marked, so a stored verdict is never reset. */
const UNCLAIMED_ROW =
  'pid = ? AND pgp_status IS NULL AND pgp_signature_state IS NULL AND smime_status IS NULL'
const MARK_PGP_SIGNED = `UPDATE mails SET pgp_status = 'signed', pgp_signature_state = 'pending' WHERE ${UNCLAIMED_ROW}`
const MARK_SMIME_SIGNED = `UPDATE mails SET smime_status = 'signed' WHERE ${UNCLAIMED_ROW}`

interface ContentOptions {
  /** The message's text parts, when the caller has put them together already. */
  assembled?: PrepareOptions['assembled']
  /** Also over a body that is there. A body that arrived meanwhile stays otherwise. */
  replacesBody?: boolean
}

/**
 * Stores the content of a mail, and all that goes with it: its files, its references, what kind of mail it is and who
 * wants a receipt. Null, with the row unchanged, for a content that cannot be read.
 */
export async function storeContent(
  row: Pick<ServerPlace, 'mail_account_id' | 'mailbox_id' | 'mailbox_path'> & { pid: number },
  message: FetchMessageObject,
  uidValidity: number,
  { assembled, replacesBody = false }: ContentOptions = {},
): Promise<{ html: string; parsed: ParsedMessage } | null> {
  const { pid } = row
  const mailAccount = findAccount(Number(row.mail_account_id))
  const existing = existingRowOf(pid)
  if (!mailAccount || !existing || draftOwesServer(pid)) return null
  const item = await prepareMailWrite(
    { message, mailAccount, mailbox: { path: row.mailbox_path! }, mailboxId: row.mailbox_id!, uidValidity },
    { body: await readContent(message, assembled) },
  )
  const html = item && String(item.row.mail_body)
  if (!item?.parsed || !html || isPlaceholderBody(html)) return null

  // The files first: after a crash in between, the missing body brings them again.
  const { parsed } = item
  const isLocal = mailAccount.account_type === 'local'
  const described = { ...message, bodyStructure: message.bodyStructure ?? parsed.structure }
  guarded(`[storeContent] the files of pid=${pid} could not be listed:`, () =>
    saveAttachments(described, pid, parsed, { cacheTnefChildren: !isLocal }),
  )
  const updates = buildContentPayload(item, existing)
  // Nobody can leave a newsletter or answer a receipt from Local Folders.
  if (isLocal) {
    updates.is_newsletter = item.row.is_newsletter
    delete updates.mdn_requested
  }
  const condition = replacesBody ? '' : `AND ${STILL_WANTS_BODY}`
  await withTransactionLock(() => updateMailOnWorker(pid, updates, condition))
  await markSignatureAsOwed(pid, item.row)
  if (!isLocal) await recordDetectedKinds(pid, item, mailAccount.id, false)
  noteBodyArrivals()
  return { html, parsed }
}

/**
 * The same for one of many mails whose bodies are fetched in the background: it waits in the queue of body updates.
 * False when no row is there for it.
 */
export async function queueContent(
  params: PrepareParams,
  {
    assembled,
    maybeYield,
    rowOnUid,
  }: Pick<ContentOptions, 'assembled'> & { maybeYield: Yielder; rowOnUid?: ExistingRow | undefined },
): Promise<boolean> {
  const accountId = params.mailAccount.id
  const item = await prepareMailWrite(params, { body: await readMissingBody(params.message, assembled) })
  await maybeYield()
  const isItsRow = rowOnUid && rowOnUid.message_id === item?.messageId
  const existing = isItsRow ? rowOnUid : item && findRowOfMail(item, accountId, params.mailboxId)
  if (!item || !existing) return false
  const { pid } = existing
  const { message, parsed, row } = item
  if (parsed) await learnAnnouncedKey(pid, accountId, message, parsed)
  await markSignatureAsOwed(pid, row)
  scheduleOwedCrypto(row)
  await recordDetectedKinds(pid, item, accountId, false)
  await maybeYield()
  // The row of a draft that is to go up lists the files of its newer text.
  if (!draftOwesServer(pid))
    guarded(`[queueContent] the files of pid=${pid} could not be listed:`, () =>
      saveAttachments(message, pid, parsed),
    )
  createReactionThreadEvent(pid, row, accountId)
  // The body last: after a crash in between, the missing one brings all this again.
  enqueueBodyUpdate(pid, buildContentPayload(item, existing))
  return true
}

export function scheduleOwedCrypto({ crypto_content_status, smime_status }: MailRow): void {
  if (crypto_content_status === 'pending' || smime_status === 'signed') scheduleCryptoFollowUp()
}

export async function markSignatureAsOwed(pid: number, row: MailRow): Promise<void> {
  if (row.pgp_signature_state === 'pending') {
    await guarded('[Sync] PGP pending mark failed:', () => dbAsync.run(MARK_PGP_SIGNED, [pid]))
  } else if (row.smime_status === 'signed') {
    await guarded('[Sync] S/MIME pending mark failed:', () => dbAsync.run(MARK_SMIME_SIGNED, [pid]))
  }
}
