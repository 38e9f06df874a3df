import type { FetchMessageObject } from 'imapflow'
import { resolveAccountId } from '#main/attachments/reading/readRows.ts'
import { isStoredMail } from '#main/attachments/reading/serverVisit.ts'
import { storeAuthResults } from '#main/authenticity/storedAuthResults.ts'
import { selectedUidValidity } from '#main/connections/imapMailbox.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { noteBodyArrivals } from '#main/intake/bodyArrivals.ts'
import { fetchWithTextParts } from '#main/intake/TextPartsFetch.ts'
import { noteCryptoOfTextParts } from '#main/mime/crypto/onDemandCrypto.ts'
import { assembleBodyFromBodyParts } from '../content/bodyAssembly.ts'
import { parseHeadersBuffer } from '../content/headerValues.ts'
import { mailPreview } from '../content/MailPreviewText.ts'
import { keepInlinePictures } from './bodyPictures.ts'
import {
  type BodyFetchLease,
  isFolderBusy,
  withBodyFetchClient,
  withBodyFetchLock,
} from './onDemandConnection.ts'
import { type BodyRow, writeMissingBodies } from './storedBody.ts'

const TAG = '[fetchMailBodiesBatch]'

/** A mail whose text parts gave no body. `lacksText`: it has none, as an encrypted mail or a bare file. */
interface Unassembled {
  pid: number
  lacksText: boolean
}

/**
 * Stores the bodies of server mails from their text parts alone; attachments stay on the server. Accounts run
 * side by side, and the folder of `priorityPid` goes first. Never rejects; returns the mails that need their source.
 */
export async function fetchBodiesFromTextParts(
  rows: readonly BodyRow[],
  priorityPid?: number | null,
): Promise<Unassembled[]> {
  const isPriority = (row: BodyRow) => Number(row.pid === priorityPid)
  const ordered = rows.toSorted((a, b) => isPriority(b) - isPriority(a))
  const accounts = [...Map.groupBy(ordered, resolveAccountId)].map(([accountId, ofAccount]) =>
    guarded(`${TAG} Error for account ${accountId}:`, () => fetchOfAccount(accountId, ofAccount), []),
  )
  return (await Promise.all(accounts)).flat()
}

function fetchOfAccount(accountId: number, rows: BodyRow[]): Promise<Unassembled[]> {
  async function fetchFolders(lease: BodyFetchLease): Promise<Unassembled[]> {
    const unassembled: Unassembled[] = []
    for (const [folder, ofFolder] of Map.groupBy(rows, row => row.mailbox_path!)) {
      try {
        unassembled.push(...(await fetchOfFolder(lease, folder, ofFolder)))
      } catch (error) {
        if (isFolderBusy(error)) {
          console.warn(`${TAG} ${folder} is busy, leaving the rest of account ${accountId} for later`)
          break
        }
        console.error(`${TAG} IMAP fetch failed for ${folder}:`, errorMessage(error))
      }
    }
    return unassembled
  }
  return withBodyFetchClient(accountId, fetchFolders, () => {
    console.error(`${TAG} Could not get IMAP client for account=${accountId}`)
    return []
  })
}

async function fetchOfFolder(lease: BodyFetchLease, folder: string, rows: BodyRow[]): Promise<Unassembled[]> {
  const messages = new Map<number, FetchMessageObject>()
  const uids = rows.map(row => row.uid)
  const uidValidity = await withBodyFetchLock(lease, folder, uids, `body-batch:${folder}`, async () => {
    for await (const message of fetchWithTextParts(lease.client, uids.join(), {
      uid: true,
      envelope: true,
      bodyStructure: true,
      headers: true,
    })) {
      messages.set(message.uid, message)
    }
    return selectedUidValidity(lease.client)
  })

  const unassembled: Unassembled[] = []
  const assembled = rows.flatMap(row => {
    const { pid, uid } = row
    const message = messages.get(uid)
    if (!message || !isStoredMail(row, message, uidValidity)) {
      console.warn(`${TAG} uid=${uid} in ${folder} is gone or another mail than pid=${pid}, skipping it`)
      return []
    }
    const structure = message.bodyStructure
    const { html, parsed, deferredForBackground } = assembleBodyFromBodyParts(message, { uid })
    if (html)
      return [
        {
          pid,
          uid,
          structure,
          message,
          parsed,
          html,
          body: html,
          preview: mailPreview({ html, text: parsed?.text }),
        },
      ]
    unassembled.push({ pid, lacksText: !deferredForBackground })
    return []
  })
  if (assembled.length > 0) {
    await writeMissingBodies(assembled)
    await Promise.all(
      assembled.map(({ pid, message }) => storeAuthResults(pid, parseHeadersBuffer(message.headers))),
    )
    for (const { pid, message, parsed } of assembled)
      if (parsed) await noteCryptoOfTextParts(pid, message, parsed)
    noteBodyArrivals()
    await keepInlinePictures(lease, folder, uidValidity, assembled)
  }
  return unassembled
}
