import type { FetchMessageObject, FetchQueryObject, ImapFlow } from 'imapflow'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { chooseTextParts } from '#main/mime/content/textParts.ts'
import { type MessagePart, shownBytesOf } from '#main/mime/parts/partRoles.ts'
import { headersForRawNames } from '#main/mime/parts/rawNames.ts'

// Fetches mails with their readable text and without their attachments. Which sections those are depends on each
// mail's structure, and Gmail fails a whole FETCH that names a section one mail lacks. So the structures come
// first, and then one FETCH for each group of mails that need the same sections.

export const STRUCTURE_FETCH_OPTIONS: FetchQueryObject = { uid: true, bodyStructure: true, size: true }

const STRUCTURES_PER_FETCH = 500
const PARTS_FETCH_CHUNK = 200
const MAX_FETCHED_AGAIN = 10 * 1024 * 1024

type Described = Pick<FetchMessageObject, 'bodyStructure' | 'size'>
type BodyPart = Exclude<FetchQueryObject['bodyParts'], undefined>[number]

interface PartGroup {
  uids: number[]
  bodyParts: BodyPart[]
}

/** The sections of the text, of delivery reports and of small key files. Every message has a part 1. */
function textPartsToFetch({ bodyStructure, size }: Described): BodyPart[] {
  const { texts, reports, keys } = chooseTextParts(bodyStructure)
  const others = [...reports, ...keys].map(({ id }) => id)
  const sections = new Map<string, BodyPart>(
    [...(texts.length > 0 ? [] : ['1']), ...others].map(id => [id, id]),
  )
  for (const section of headersForRawNames(bodyStructure)) sections.set(section.key, section)
  for (const part of texts) sections.set(part.id, sectionOfText(part, size))
  return [...sections.keys()].sort().map(id => sections.get(id)!)
}

/**
 * No more of a long text than is shown, and one byte that tells of the rest. Should a picture in the markup be cut, the
 * whole message is fetched; so that of a larger one comes whole.
 */
function sectionOfText({ id, type, node }: MessagePart, size = Number.POSITIVE_INFINITY): BodyPart {
  const shown = shownBytesOf(type)
  if ((node.size ?? 0) <= shown || (type === 'text/html' && size > MAX_FETCHED_AGAIN)) return id
  return { key: id, start: 0, maxLength: shown + 1 }
}

export function groupUidsByBodyParts(messages: ReadonlyMap<number, Described>): Map<string, PartGroup> {
  const groups = new Map<string, PartGroup>()
  for (const [uid, message] of messages) {
    const bodyParts = textPartsToFetch(message)
    const key = JSON.stringify(bodyParts)
    const group = groups.get(key) ?? { uids: [], bodyParts }
    group.uids.push(uid)
    groups.set(key, group)
  }
  return groups
}

/**
 * The mails on these UIDs of the selected folder, group by group, not in uid order. The caller must send no other
 * command on the client while it iterates. Throws what a FETCH throws.
 */
export async function* fetchWithTextParts(
  client: ImapFlow,
  uids: readonly number[],
  items: FetchQueryObject,
): AsyncGenerator<FetchMessageObject> {
  for (const piece of chunkArray(uids, STRUCTURES_PER_FETCH)) {
    const answers = await client.fetchAll(piece.join(), STRUCTURE_FETCH_OPTIONS, { uid: true })
    const structures = new Map(answers.filter(isStructureAnswer).map(message => [message.uid, message]))
    for (const { uids, bodyParts } of groupUidsByBodyParts(structures).values()) {
      for (const slice of chunkArray(uids, PARTS_FETCH_CHUNK)) {
        yield* client.fetch(slice.join(), { ...items, bodyParts }, { uid: true })
      }
    }
  }
}

/** Null when the server has no such uid. */
export async function fetchOneWithTextParts(
  client: ImapFlow,
  uid: number,
  items: FetchQueryObject,
): Promise<FetchMessageObject | null> {
  const first = await client.fetchOne(String(uid), STRUCTURE_FETCH_OPTIONS, { uid: true })
  if (!first) return null
  const bodyParts = textPartsToFetch(first)
  return (await client.fetchOne(String(uid), { ...items, bodyParts }, { uid: true })) || null
}

/**
 * False for the flag change of any mail that a server may report in the middle of an answer. A structure that
 * is nested too deeply for the client to read is missing from its answer, and the mail must be fetched all the same.
 */
function isStructureAnswer(message: FetchMessageObject): boolean {
  return message.uid > 0 && (message.bodyStructure !== undefined || message.flags === undefined)
}
