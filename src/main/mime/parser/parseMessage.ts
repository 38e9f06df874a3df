import { isMainThread } from 'node:worker_threads'
import type { AddressEntry } from '#main/foundation/addresses/addressHeaders.ts'
import { guarded } from '#main/foundation/failures.ts'
import {
  type AssembledBody,
  type AssemblyOptions,
  assembleBodyFromBodyParts,
  type SelectivelyFetched,
} from '../content/bodyAssembly.ts'
import { restoreEncoding, restoreRawNames } from '../parts/rawNames.ts'
import { asBuffer } from '../raw/MimeRaw.ts'
import { type BodyDescription, describeBody } from '../shownBody.ts'
import { inThread, MAX_BYTES_HERE } from './messageThreads.ts'
import { parseMailInWorker, runInThread } from './nativeParserPool.ts'
import type { ParsedMessage } from './parsedMessage.ts'
import { readMessage } from './readMessage.ts'

// A short text is read at once. Longer content would hold up every window, as would the library that parses whole
// messages, so those are read in a parser thread.

export interface DescribedText {
  html?: string | null
  text?: string | null
  description?: BodyDescription | undefined
}

const readShortMessage = inThread('readMessage', readMessage)

/** Throws when the message cannot be parsed. */
export async function parseMessage(source: Uint8Array): Promise<ParsedMessage> {
  if (!isMainThread || source.length <= MAX_BYTES_HERE) return readShortMessage(asBuffer(source))
  const parsed = await parseMailInWorker(source, 0, true)
  if (parsed.error) throw new Error(parsed.error)
  return parsed
}

/** The import's parse: subject and names have their white space collapsed, so that they compare. */
export async function parseEmailWithPostalMime(source: Uint8Array): Promise<ParsedMessage> {
  const parsed = await parseMessage(source)
  const collapse = (text: string) => text.replace(/\s+/g, ' ').trim()
  const collapseNames = (entries?: AddressEntry[]) =>
    entries?.map(({ address, name }) => ({ address, name: collapse(name) }))
  return {
    ...parsed,
    subject: parsed.subject && collapse(parsed.subject),
    from: collapseNames(parsed.from?.slice(0, 1)),
    to: collapseNames(parsed.to),
    cc: collapseNames(parsed.cc),
  }
}

/** The body of a message whose text sections were fetched. Never rejects. */
export async function assembleBody(
  message: SelectivelyFetched,
  options: AssemblyOptions = {},
): Promise<AssembledBody> {
  restoreRawNames(message)
  restoreEncoding(message)
  const { bodyStructure: structure, bodyParts, headers } = message
  // Of a mail that is deleted in this moment, a server may answer with something else.
  const bytes = [...(bodyParts?.values() ?? []), headers].map(part =>
    part instanceof Uint8Array ? part : Buffer.alloc(0),
  )
  if (bytes.reduce((sum, { length }) => sum + length, 0) <= MAX_BYTES_HERE)
    return assembleBodyFromBodyParts(message, options)
  const { uid = 0, isLastChance = false } = options
  const job = { kind: 'sections', structure, sections: [...(bodyParts?.keys() ?? [])], options } as const
  const answer = await guarded(`[NativePool] The body of uid=${uid} could not be put together:`, () =>
    runInThread(job, bytes, uid, isLastChance),
  )
  const assembled = answer?.result
  if (!assembled) return { html: null, parsed: null, deferredForBackground: false }
  for (const key of assembled.parsed?.keyParts ?? []) key.content = asBuffer(key.content)
  return assembled
}

/** What the list and the search read of a body. */
export async function descriptionOf(shown: DescribedText): Promise<BodyDescription> {
  if (shown.description) return shown.description
  const { html, text = null } = shown
  if (!html || html.length <= MAX_BYTES_HERE) return describeBody(shown)
  const answer = await guarded('[NativePool] A body could not be described:', () =>
    runInThread({ kind: 'body', html, text }, [], 0, true),
  )
  return answer?.result ?? describeBody(shown)
}
