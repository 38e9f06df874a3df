/*
 * Fetches text parts in bulk: rows are grouped by account, then by folder, with one leased client
 * for each account and one locked fetch for each folder. The answers are collected first, then
 * assembled and stored one by one. Only mails that the server did return, but that got no body,
 * are handed back; mails that are gone, or in a folder that failed or was busy, are just logged,
 * so callers start no whole download for them.
 */
import type { FetchMessageObject } from 'imapflow'
import { asOnServer, resolveAccountId } from '#main/attachments/reading/readRows.ts'
import { isStoredMail } from '#main/attachments/reading/serverVisit.ts'
import { selectedUidValidity } from '#main/connections/imapMailbox.ts'
import {
  type BodyFetchLease,
  isFolderBusy,
  withBodyFetchClient,
  withBodyFetchLock,
} from '#main/connections/onDemandConnection.ts'
import { noteCryptoOfTextParts } from '#main/decryption/onDemandCrypto.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { storeContent } from '#main/intake/storeContent.ts'
import { fetchWithTextParts } from '#main/intake/TextPartsFetch.ts'
import { assembleBody } from '#main/mime/parser/parseMessage.ts'
import { keepInlinePictures, type ShownMail } from './bodyPictures.ts'
import type { BodyRow } from './storedBody.ts'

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
  // Gives 1 for the priority mail and 0 for others, so pids 5, 8, 9 with priority 9 sort to 9, 5,
  // 8. The sort is stable and `Map.groupBy` keeps first-seen order, which puts that mail's folder
  // first within its account.
  const isPriority = (row: BodyRow) => Number(row.pid === priorityPid)
  const ordered = asOnServer(rows).toSorted((a, b) => isPriority(b) - isPriority(a))
  // Each account falls back to an empty list on its own, so one failure cannot make `Promise.all`
  // drop the results of the others.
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
          console.warn(
            `${TAG} ${maskName(folder)} is busy, leaving the rest of account ${accountId} for later`,
          )
          // Leaves the loop but still returns what earlier folders gave. Any other error costs
          // only its own folder, and the next one is tried.
          break
        }
        console.error(`${TAG} IMAP fetch failed for ${maskName(folder)}:`, errorMessage(error))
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
  // Keyed by uid, since a server may answer in another order than asked and leave out uids it no
  // longer has.
  const messages = new Map<number, FetchMessageObject>()
  const uids = rows.map(row => row.uid)
  const uidValidity = await withBodyFetchLock(lease, folder, uids, `body-batch:${folder}`, async () => {
    for await (const message of fetchWithTextParts(lease.client, uids, {
      uid: true,
      envelope: true,
      flags: true,
      internalDate: true,
      bodyStructure: true,
      headers: true,
    })) {
      messages.set(message.uid, message)
    }
    return selectedUidValidity(lease.client)
  })

  const unassembled: Unassembled[] = []
  const shown: ShownMail[] = []
  for (const row of rows) {
    const { pid, uid } = row
    const message = messages.get(uid)
    // Skipped without an entry in `unassembled`: an absent mail says nothing about its text, and
    // `settleBody` would take an entry as grounds to mark a large mail too large.
    if (!message || !isStoredMail(row, message, uidValidity)) {
      console.warn(
        `${TAG} uid=${uid} in ${maskName(folder)} is gone or another mail than pid=${pid}, skipping it`,
      )
      continue
    }
    const assembled = await assembleBody(message, { uid })
    // Empty html stops here, so nothing is written and the row keeps its state for the source
    // fetch.
    const written =
      assembled.html && (await storeContent(row, message, Number(uidValidity ?? 0), { assembled }))
    if (written) {
      await noteCryptoOfTextParts(pid, message, written.parsed)
      shown.push({ pid, uid, html: written.html, structure: message.bodyStructure })
    } else {
      // Html that could not be stored, or a body that was deferred, gives false, and
      // `fetchMailBodiesBatch` then waits for the whole message.
      unassembled.push({ pid, lacksText: !assembled.html && !assembled.deferredForBackground })
    }
  }
  // Runs once for the folder, with just the mails whose body was stored.
  await keepInlinePictures(lease, folder, uidValidity, shown)
  return unassembled
}
