/*
 * Downloads one whole message over a leased IMAP client, checks that it is the mail the row
 * describes, and stores its body. Encryption and inline pictures come after the write, as both
 * take what it returned. A missing client, a missing source, a mismatch and a refused write all
 * end in false, and the windows hear of the start and the end either way.
 */
import { asOnServer, resolveAccountId } from '#main/attachments/reading/readRows.ts'
import { isStoredMail } from '#main/attachments/reading/serverVisit.ts'
import { selectedUidValidity } from '#main/connections/imapMailbox.ts'
import {
  type BodyFetchLease,
  isFolderBusy,
  withBodyFetchClient,
  withBodyFetchLock,
} from '#main/connections/onDemandConnection.ts'
import { settleCryptoOfSource } from '#main/decryption/onDemandCrypto.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { storeContent } from '#main/intake/storeContent.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { keepInlinePictures } from './bodyPictures.ts'
import type { BodyRow } from './storedBody.ts'

const TAG = '[fetchMailBodyOnDemand]'

/** Above this the text parts are tried before the whole message. */
export const SELECTIVE_FIRST_BYTES = 256 * 1024

/** Downloads a whole message and stores its body. False, with the row unchanged, when that did not work. */
export async function fetchBodyFromSource(stored: BodyRow): Promise<boolean> {
  // The cast counts on getting the row back, so callers check `isOnServer` first, as `settleBody`
  // does.
  const [row] = asOnServer([stored]) as [BodyRow]
  const { pid, mailbox_path: folder } = row
  const accountId = resolveAccountId(row)
  report(accountId, 'on-demand-fetch-start')
  try {
    // Without this `await` a rejection would slip past the `catch`, and `finally` would report the
    // end while the download still runs.
    return await withBodyFetchClient(
      accountId,
      lease => download(lease, row),
      () => {
        console.error(`${TAG} Could not get IMAP client for account=${accountId}`)
        return false
      },
    )
  } catch (error) {
    if (isFolderBusy(error)) console.warn(`${TAG} ${maskName(folder)} is busy, leaving pid=${pid} for later`)
    else console.error(`${TAG} Error fetching body for pid=${pid}:`, errorMessage(error))
    return false
  } finally {
    // After a failure too, or the windows would show a fetch that never ends.
    report(accountId, 'on-demand-fetch-complete')
  }
}

function report(accountId: number, stage: 'on-demand-fetch-start' | 'on-demand-fetch-complete'): void {
  broadcast('imap-sync-progress', { accountId, phase: 'on-demand', stage, isOnDemand: true })
}

async function download(lease: BodyFetchLease, row: BodyRow): Promise<boolean> {
  const { client } = lease
  const { pid, uid } = row
  const folder = row.mailbox_path!
  // The UIDVALIDITY is read under the same lock as the message, so it belongs to the folder that
  // was selected for this fetch. `fetchOne` gives false for a uid that is gone, which becomes null
  // here.
  const { message, uidValidity } = await withBodyFetchLock(
    lease,
    folder,
    [uid],
    `body-fetch:pid=${pid}`,
    async () => ({
      message:
        (await client.fetchOne(
          String(uid),
          { envelope: true, flags: true, internalDate: true, bodyStructure: true, source: true },
          { uid: true },
        )) || null,
      uidValidity: selectedUidValidity(client),
    }),
  )
  if (!message?.source) {
    console.error(`${TAG} No source returned for uid=${uid}`)
    return false
  }
  // A uid names a mail only within one UIDVALIDITY. After a folder is rebuilt the same number may
  // be another message, whose text must not land in this row.
  if (!isStoredMail(row, message, uidValidity)) {
    console.warn(
      `${TAG} uid=${uid} in ${maskName(folder)} is another mail than pid=${pid}, not writing its body`,
    )
    return false
  }
  const written = await storeContent(row, message, Number(uidValidity ?? 0))
  if (!written) return false
  await settleCryptoOfSource(pid, message.source, written.parsed)
  await keepInlinePictures(lease, folder, uidValidity, [
    { pid, uid, html: written.html, structure: message.bodyStructure },
  ])
  return true
}
