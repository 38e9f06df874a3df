import type { FetchMessageObject, FetchQueryObject, ImapFlow } from 'imapflow'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { guarded } from '#main/foundation/failures.ts'
import {
  MAX_EMAIL_SIZE_INITIAL_SYNC,
  TOO_LARGE_BODY_BYTES,
} from '#main/foundation/mails/MailBodyPlaceholders.ts'
import type { MailAccount } from '#main/foundation/records/MailAccount.ts'
import { createTimeBasedYielder } from '#main/foundation/timeBasedYielder.ts'
import { rowsOnUids } from '#main/localCopy/mails/rowLookups.ts'
import { classifyLiveMessage, shouldFallBackToSource } from '#main/mime/content/bodyAssembly.ts'
import { assembleBody } from '#main/mime/parser/parseMessage.ts'
import { type FetchHandler, fetchMessagesInBatches } from '../fetchInBatches.ts'
import { isSourceWorthALook, type PrepareOptions } from '../pipeline/prepareMailWrite.ts'
import { queueContent } from '../storeContent.ts'
import { groupUidsByBodyParts, STRUCTURE_FETCH_OPTIONS } from '../TextPartsFetch.ts'
import { type HydrationFolder, hydrationSkips, markBodiesTooLarge } from './hydrationTargets.ts'

// The bodies of one batch with as little traffic as the mails allow: their structures first, then the text parts
// of those whose text can be read alone, and the whole source only for the rest.

export const BACKGROUND_HYDRATION_BATCH_SIZE = 40

/** All that the hydration writes comes from these and the content. */
const CONTENT_ITEMS: FetchQueryObject = { uid: true, envelope: true, flags: true, internalDate: true }

interface HydrationBatchParams {
  /** With the folder selected and locked. */
  client: ImapFlow
  batch: readonly number[]
  mailAccount: MailAccount
  folder: HydrationFolder
  /** Filled as uids are settled, so that the caller knows which are still open after a failure. */
  appliedUids: Set<number>
  isGmail?: boolean
}

interface HydrationBatchResult {
  /** The server did not answer them, on a connection that stands. */
  unfetchableUids: number[]
  /** The server answered, and no row took them. */
  unmatchedUids: number[]
  appliedSelective: number
  appliedSource: number
  skipped: number
}

/** Queues the bodies as body updates. Throws when the structures or the sources cannot be fetched. */
export async function hydrateBatchSelective(params: HydrationBatchParams): Promise<HydrationBatchResult> {
  const work = beginBatch(params)
  work.skip(hydrationSkips(params.folder, params.batch))
  const structures = await fetchStructures(work, work.openOf(params.batch))
  const uids = [...structures.keys()]
  await applyTextParts(work, structures)

  const tooLarge = work.openOf(uids).filter(uid => (structures.get(uid)!.size ?? 0) > TOO_LARGE_BODY_BYTES)
  await markBodiesTooLarge(params.folder, tooLarge)
  work.skip(tooLarge)

  await applySources(work, structures, work.openOf(uids))
  return work.result
}

/** What the steps share: how they fetch, how a mail's content is stored, and what has become of each mail. */
function beginBatch({ client, batch, mailAccount, folder, appliedUids, isGmail }: HydrationBatchParams) {
  const { mailboxId, mailboxPath, uidValidity } = folder
  const result: HydrationBatchResult = {
    unfetchableUids: [],
    unmatchedUids: [],
    appliedSelective: 0,
    appliedSource: 0,
    skipped: 0,
  }
  const maybeYield = createTimeBasedYielder()
  // One question for all of them.
  const rows = new Map(rowsOnUids(mailAccount.id, mailboxId, batch).map(row => [row.uid, row]))
  return {
    result,
    openOf: (uids: readonly number[]) => uids.filter(uid => !appliedUids.has(uid)),
    fetch: (uids: readonly number[], items: FetchQueryObject, handler: FetchHandler) =>
      fetchMessagesInBatches(client, uids, items, handler, {
        batchSize: BACKGROUND_HYDRATION_BATCH_SIZE,
        isGmail,
        isPatient: batch.length === 1,
        rethrowErrors: true,
      }),
    skip(uids: Iterable<number>) {
      for (const uid of uids) {
        appliedUids.add(uid)
        result.skipped++
      }
    },
    noteUnanswered(asked: readonly number[], answered: { has(uid: number): boolean }) {
      const missing = asked.filter(uid => !answered.has(uid))
      // A short answer on a dead connection says nothing about the mails.
      if (missing.length > 0 && isImapConnectionGone(client)) throw imapConnectionGoneError()
      result.unfetchableUids.push(...missing)
    },
    async apply(message: FetchMessageObject, assembled?: PrepareOptions['assembled']) {
      const isQueued = await queueContent(
        { message, mailAccount, mailbox: { path: mailboxPath }, mailboxId, uidValidity },
        { assembled, maybeYield, rowOnUid: rows.get(message.uid) },
      )
      appliedUids.add(message.uid)
      if (!isQueued) result.unmatchedUids.push(message.uid)
      else result[assembled ? 'appliedSelective' : 'appliedSource']++
    },
  }
}

type BatchWork = ReturnType<typeof beginBatch>
type Structures = ReadonlyMap<number, FetchMessageObject>

async function fetchStructures(work: BatchWork, uids: readonly number[]): Promise<Structures> {
  const structures = new Map<number, FetchMessageObject>()
  await work.fetch(uids, { ...STRUCTURE_FETCH_OPTIONS, size: true }, message => {
    if (message.bodyStructure || message.size !== undefined) structures.set(message.uid, message)
  })
  work.noteUnanswered(uids, structures)
  return structures
}

/** Whatever goes wrong with a mail here, it is fetched as source afterwards. */
async function applyTextParts(work: BatchWork, structures: Structures): Promise<void> {
  const selective = new Map([...structures].filter(([, message]) => isTextReadableAlone(message)))
  for (const { uids, bodyParts } of groupUidsByBodyParts(selective).values()) {
    await guarded('[Background Hydration] Selective group fetch failed, falling back to source:', () =>
      work.fetch(uids, { ...CONTENT_ITEMS, headers: true, bodyParts }, async answer => {
        const message = { ...structures.get(answer.uid), ...answer }
        const assembled = await assembleBody(message, { uid: message.uid, isLastChance: true })
        const needsSource =
          shouldFallBackToSource(assembled) || (!assembled.html && isSourceWorthALook(message))
        if (!needsSource) await work.apply(message, assembled)
      }),
    )
  }
}

async function applySources(work: BatchWork, structures: Structures, uids: readonly number[]): Promise<void> {
  const returned = new Set<number>()
  await work.fetch(uids, { ...CONTENT_ITEMS, source: true }, async message => {
    if (!message.source) return
    returned.add(message.uid)
    await work.apply({ ...structures.get(message.uid), ...message })
  })
  work.noteUnanswered(uids, returned)
}

function isTextReadableAlone({ bodyStructure, size }: FetchMessageObject): boolean {
  return classifyLiveMessage(bodyStructure, size ?? 0, MAX_EMAIL_SIZE_INITIAL_SYNC) === 'selective'
}
