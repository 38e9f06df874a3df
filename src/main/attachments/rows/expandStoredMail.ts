/*
 * Takes a mail id of unknown type, loads the stored row and fetches the mail's raw source, then
 * parses it for what its TNEF container held. Attachments are saved first, and the body and the
 * "expanded" status follow in one update, after which the windows are told. Failures past the row
 * check mostly go through one helper, which notes a status on the mail and builds the error
 * answer.
 */
import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { checkedBodyColumns } from '#main/decryption/cryptoMailRow.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { updateMailOnWorker } from '#main/localCopy/mails/MailWriteDAO.ts'
import { fetchSourceForUnlock, loadStoredMailRow } from '#main/localCopy/mails/storedMessage.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { shownBodyOf } from '#main/mime/shownBody.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { TnefExpandAnswer } from '../channels.ts'
import { saveAttachments } from './attachmentRows.ts'

type StoredRow = NonNullable<ReturnType<typeof loadStoredMailRow>>

/**
 * Unpacks the winmail.dat of a stored mail: its files become the mail's attachments, and its body replaces a
 * stub. Never throws; whatever did not end as "expanded" may be tried again.
 */
export async function handleExpandTnefMail(mailPid: unknown): Promise<TnefExpandAnswer> {
  const pid = Number(mailPid)
  // NaN, 0, null and an empty string all end here, before any row is touched.
  if (!pid) return { ok: false, error: 'Missing mail id.' }
  try {
    const row = loadStoredMailRow(pid)
    if (!row?.mail_account_id || !row.mailbox_path)
      return { ok: false, error: 'Mail metadata not available.' }
    // The await matters: without it a rejection from expand would bypass the catch below.
    return row.tnef_status === 'expanded' ? { ok: true, alreadyExpanded: true } : await expand(row)
  } catch (error) {
    console.error('tnef:expand-mail failed', error)
    return refuse(pid, 'failed', errorMessage(error))
  }
}

async function expand(row: StoredRow): Promise<TnefExpandAnswer> {
  const { pid } = row
  const isLocal = row.account_type === 'local'
  const answer = await fetchSourceForUnlock(row, { bodyStructure: true })
  // For a server account the failed answer goes back as it is and the stored status stays
  // unchanged.
  if (!answer.ok) return isLocal ? refuse(pid, 'no-source', answer.error) : answer
  if (!answer.fetched?.source) return refuse(pid, 'no-source', 'Unable to fetch raw message from server.')

  const parsed = await parseMessage(answer.fetched.source)
  const shown = shownBodyOf(parsed)
  const files = parsed.attachments.filter(({ isTNEFChild }) => isTNEFChild)
  // Either a body or one file is enough to go on.
  if (!shown.isFromTnef && files.length === 0)
    return refuse(pid, 'failed', 'No readable TNEF container in this message.')
  saveAttachments(answer.fetched, pid, parsed, { cacheTnefChildren: !isLocal })
  // An empty object leaves the stored body columns out of the update.
  const body = shown.isFromTnef ? await checkedBodyColumns(shown) : {}
  await withTransactionLock(() => updateMailOnWorker(pid, { ...body, tnef_status: 'expanded' }))
  broadcast('mail-attachments-changed', { pids: [pid] })
  return { ok: true, bodyReplaced: shown.isFromTnef, attachmentCount: files.length }
}

async function refuse(pid: number, status: 'failed' | 'no-source', error: string): Promise<TnefExpandAnswer> {
  await guarded('tnef:expand-mail could not record its outcome:', () =>
    withTransactionLock(() => updateMailOnWorker(pid, { tnef_status: status })),
  )
  return { ok: false, error }
}
