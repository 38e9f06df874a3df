import type { FetchMessageObject, ImapFlow } from 'imapflow'
import {
  isImapConnectionGone,
  isPassingRefusal,
  isTransientFetchFailure,
} from '#main/connections/imapErrors.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import type { MessageEnvelope } from '#main/foundation/mails/messageIds.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { type StoredTraits, storedTraitsOf, traitsOf } from '#main/identity/compareMails.ts'
import { identitiesOfEnvelope } from '#main/identity/envelopeIdentity.ts'
import { namesakeIdOf } from '#main/identity/namesakes.ts'
import { fetchMessagesInBatches } from '#main/intake/fetchInBatches.ts'

const REMAP_FETCH_QUERY = { uid: true, envelope: true, size: true, internalDate: true }
const WITH_CHARSET = { ...REMAP_FETCH_QUERY, bodyStructure: true }
const REMAP_BATCH_SIZE = 500
const REMAP_RETRY_GROUP_SIZE = 25
const REMAP_SINGLE_FETCH_LIMIT = 200

/** What a server refused to describe is not asked for again while the app runs. */
const remapRefusedUids = new Set<string>()

/** A server that says "later" for longer than this never describes that mail. */
const LONGEST_PUT_OFF_MS = 10 * 60_000
/** By folder generation, when the server first said so. */
const putOffSince = new Map<string, number>()

export interface EnvelopeQuery {
  /** With the folder selected. */
  client: ImapFlow
  mailboxId: string
  mailboxPath: string
  uidValidity: number
  serverUids: readonly number[]
  isGmail: boolean
  shouldStop: () => boolean
}

interface FolderIdentities {
  uidsByIdentity: Map<string, number[]>
  stored: Map<number, StoredTraits>
  /** The server described or refused every UID. */
  fetchComplete: boolean
  /** It described every one. */
  allIdentified: boolean
}

/**
 * Asks which message each UID of a folder is. Ends early, and incomplete, when `shouldStop` says so. Throws when the server
 * can't say yet: rows that only a complete answer can place would be dropped.
 */
export async function fetchFolderIdentities(query: EnvelopeQuery): Promise<FolderIdentities> {
  const { client, serverUids, mailboxPath, isGmail, shouldStop } = query
  const keyOf = (uid: number) => `${query.mailboxId}:${query.uidValidity}:${uid}`
  const uidsByIdentity = new Map<string, number[]>()
  const identified = new Set<number>()
  const misread = new Set<number>()
  const stored = new Map<number, StoredTraits>()
  const note = (message: FetchMessageObject) => {
    const { uid, bodyStructure } = message
    const envelope = message.envelope as MessageEnvelope | undefined
    if (!envelope || identified.has(uid)) return
    const { subjectAsUtf8 } = envelope
    // The names of mails that share a Message-ID hold their subjects, as they are read with the text's charset.
    if (subjectAsUtf8 !== undefined && !bodyStructure && !misread.has(uid)) return void misread.add(uid)
    identified.add(uid)
    stored.set(uid, storedTraitsOf(message))
    const traits = traitsOf(message)
    const names = [traits, { ...traits, subject: subjectAsUtf8 ?? traits.subject }].map(namesakeIdOf)
    for (const id of new Set([...identitiesOfEnvelope(envelope), ...names]))
      uidsByIdentity.set(id, [...(uidsByIdentity.get(id) ?? []), uid])
  }
  const open = () => serverUids.filter(uid => !identified.has(uid) && !remapRefusedUids.has(keyOf(uid)))
  const stopIfTold = () => {
    if (shouldStop()) throw new Error('the run stopped')
  }

  let mayAskAgain = true
  try {
    const options = {
      batchSize: REMAP_BATCH_SIZE,
      oldestFirst: true,
      afterChunk: stopIfTold,
      isGmail,
      rethrowErrors: true,
    }
    await fetchMessagesInBatches(client, open(), REMAP_FETCH_QUERY, note, options)
    await fetchMessagesInBatches(client, [...misread], WITH_CHARSET, note, options)
  } catch (error) {
    console.warn('[uid-remap] envelope fetch incomplete for', maskName(mailboxPath), errorMessage(error))
    mayAskAgain = !isTransientFetchFailure(client, error)
  }

  const leftOut = open()
  if (mayAskAgain && leftOut.length > 0) {
    const refused = await askLeftOutUids(query, leftOut, note, uid => identified.has(uid))
    for (const uid of refused) remapRefusedUids.add(keyOf(uid))
    const rest = open().length > 0 ? ', the rest waits for the next pass' : ''
    console.info(
      `[uid-remap] ${maskName(mailboxPath)}: ${leftOut.length} uid(s) the envelope fetch left out asked again, ${refused.length} refused by the server${rest}`,
    )
  }
  return {
    uidsByIdentity,
    stored,
    fetchComplete: open().length === 0,
    allIdentified: identified.size === serverUids.length,
  }
}

/**
 * Some servers never describe one mail, and leave out the rest of its batch with it. Asked for alone,
 * such a UID gets an answer about that one mail. Returns the refused UIDs; gives up with the connection.
 */
async function askLeftOutUids(
  { client, mailboxId, uidValidity, shouldStop }: EnvelopeQuery,
  uids: number[],
  note: (message: FetchMessageObject) => void,
  isAnswered: (uid: number) => boolean,
): Promise<number[]> {
  const refused: number[] = []
  let singleFetches = 0
  /** False when no further answer can be expected. */
  const ask = async (group: number[]) => {
    if (shouldStop()) return false
    try {
      for (const message of await client.fetchAll(group, REMAP_FETCH_QUERY, { uid: true })) note(message)
    } catch (error) {
      if (isTransientFetchFailure(client, error)) return false
      if (group.length === 1 && isPassingRefusal(error) && mayWait(`${mailboxId}:${uidValidity}`)) throw error
    }
    return !isImapConnectionGone(client)
  }
  for (const group of chunkArray(uids, REMAP_RETRY_GROUP_SIZE)) {
    if (!(await ask(group))) return refused
    for (const uid of group.filter(uid => !isAnswered(uid))) {
      if (++singleFetches > REMAP_SINGLE_FETCH_LIMIT || !(await ask([uid]))) return refused
      if (!isAnswered(uid)) refused.push(uid)
    }
  }
  return refused
}

function mayWait(folder: string): boolean {
  const since = putOffSince.get(folder) ?? performance.now()
  putOffSince.set(folder, since)
  return performance.now() - since < LONGEST_PUT_OFF_MS
}
