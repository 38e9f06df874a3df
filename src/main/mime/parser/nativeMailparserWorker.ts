/*
 * Carries out orders in a parser thread: it parses a message, describes a body, assembles one from
 * fetched sections, or calls a named function of a module loaded on demand. Byte pieces and long
 * texts come as messages of their own and collect in module state until the order that uses them
 * arrives. Parsing races against a timer, named work does not. Failures go back as error text in
 * the answer, and replies to this thread's own questions arrive on the same port.
 */
import { parentPort } from 'node:worker_threads'
import { errorMessage } from '#main/foundation/failures.ts'
import { TextCollector, type TextPiece } from '#main/foundation/textPieces.ts'
import { assembleBodyFromBodyParts } from '../content/bodyAssembly.ts'
// Loaded now, so that it does not count against the time of the first parse.
import 'mailparser'
import { asBuffer } from '../raw/MimeRaw.ts'
import { describeBody } from '../shownBody.ts'
import { takeAnswer, withBuffers, withEachTextOnce, withSharedBytes } from './mainThread.ts'
import {
  type AnswerToThread,
  DEFER_TO_BACKGROUND,
  type ParserAnswer,
  type ParserJob,
  type ParserOrder,
  type ParserPiece,
  type ParserResults,
} from './parserMessages.ts'
import { readMessage } from './readMessage.ts'

const PARSE_TIMEOUT_MS = 5_000
const PATIENT_PARSE_TIMEOUT_MS = 30_000
/** A larger message gets half the time, so that it does not hold the thread for all of it. */
const LARGE_EMAIL_THRESHOLD = 5 * 1024 * 1024
/** Several times what ordinary mails leave behind. */
const WORN_FROM_BYTES = 150 * 1024 * 1024

/**
 * Several names below share one loader. Calling it again is cheap, since `import()` resolves to
 * the module that is already loaded.
 */
const dkim = () => import('#main/authenticity/dkim/dkimSource.ts')
const decryption = () => import('#main/decryption/mailCrypto.ts')
const pgp = () => import('#main/decryption/pgpDecryption.ts')
const pgpKeys = () => import('#main/openpgp/keys/PGPManager.ts')
const smime = () => import('#main/smime/SMIMEMailProcessor.ts')
const revocationLists = () => import('#main/smime/revocation/SmimeCrl.ts')
const protectedForms = () => import('#main/sending/crypto/protectedForms.ts')
const cacheFiles = () => import('#main/attachments/stores/AttachmentCacheFiles.ts')
const outgoingFiles = () => import('#main/attachments/stores/longFiles.ts')
const innerFiles = () => import('#main/mime/EncryptedInnerParts.ts')

type Work = (...sourceAndFacts: never[]) => unknown

/** Whatever the functions of `messageThreads.ts` wrap, loaded with the first message that needs it. */
const MODULES = {
  listDkimSignatures: dkim,
  readPublicKey: () => import('#main/openpgp/autocrypt/AutocryptParser.ts'),
  analyzeArmoredKey: pgpKeys,
  separateKeys: pgpKeys,
  uniteKeys: pgpKeys,
  storedKeyNamesAddress: pgpKeys,
  extractPublicKeyCandidates: () => import('#main/openpgp/keys/publicKeyBlocks.ts'),
  keyIdsOf: pgpKeys,
  unlockPrivateKey: pgpKeys,
  readMessage: () => import('./readMessage.ts'),
  checkDkimSignatures: dkim,
  processMailCrypto: decryption,
  tryDecryptPgpMessage: pgp,
  checkSignedMessage: pgp,
  processIncomingSMIME: smime,
  listInnerAttachments: innerFiles,
  extractInnerAttachment: innerFiles,
  signWithPgp: protectedForms,
  encryptWithPgp: protectedForms,
  protectWithSmime: protectedForms,
  addHeaderFields: protectedForms,
  decodePart: () => import('#main/attachments/reading/AttachmentPartDownload.ts'),
  writeCacheFileInThread: cacheFiles,
  readCacheFileInThread: cacheFiles,
  partOfLocalMail: () => import('#main/attachments/reading/LocalMailContent.ts'),
  readFileInThread: outgoingFiles,
  writeFileInThread: outgoingFiles,
  copyFilesInThread: outgoingFiles,
  htmlToMarkdown: () => import('#main/integrations/tasks/texts/htmlToMarkdown.ts'),
  isSignedCrl: revocationLists,
  checkCertificateAgainstCrl: revocationLists,
  writeMessage: () => import('#main/sending/writeMessage.ts'),
}

/**
 * A key must be the exact name of the exported function, because `callWork` looks it up by that
 * name; the type of `WORKS` rejects a module that lacks it.
 */
export type MessageWork = keyof typeof MODULES

/** Each module has a function of that name. */
const WORKS: { [Name in MessageWork]: () => Promise<Record<Name, Work>> } = MODULES

let pieces: Uint8Array[][] = []
const texts = new TextCollector()

parentPort!.on('message', async (message: ParserPiece | TextPiece | ParserOrder | AnswerToThread) => {
  // An order that is still running may be waiting for this answer through `onMainThread`. If it
  // had to queue behind that order, neither would ever finish.
  if ('answerTo' in message) return takeAnswer(message)
  if ('text' in message) return texts.add(message)
  if ('piece' in message) {
    pieces[message.index] = [...(pieces[message.index] ?? []), message.piece]
    return
  }
  const job = texts.putBack(message.job) as ParserJob
  const bytes = pieces.map(of => joined(of, job.kind === 'work' && job.work === 'partOfLocalMail'))
  // Emptied before the first `await`, so that pieces arriving while this order runs are collected
  // for the next one.
  pieces = []
  const answer = await carryOut({ ...message, job }, bytes)
  const { heapTotal, external } = process.memoryUsage()
  parentPort!.postMessage({ ...answer, isWorn: heapTotal + external > WORN_FROM_BYTES })
})

/** Some libraries refuse memory that threads share, so it is copied, but not anew for each file of a long mail. */
function joined(pieces: Uint8Array[], maySeeShared: boolean): Buffer {
  // `Buffer.concat` copies even a single piece into memory of this thread; several pieces need the
  // copy anyway to become one buffer.
  return maySeeShared && pieces.length === 1 ? asBuffer(pieces[0]!) : Buffer.concat(pieces)
}

async function carryOut(order: ParserOrder, bytes: Buffer[]): Promise<ParserAnswer> {
  const arrivedAt = Date.now()
  if (order.job.kind === 'work') return callWork(order.job, bytes)
  const fullTime = order.isPatient ? PATIENT_PARSE_TIMEOUT_MS : PARSE_TIMEOUT_MS
  const size = bytes.reduce((sum, { length }) => sum + length, 0)
  const timeUp = Promise.withResolvers<never>()
  // A message of 6 MiB gets 2.5 seconds, or 15 when the order is patient; one of exactly 5 MiB
  // still has the full time.
  const timer = setTimeout(
    () => timeUp.reject(new Error(DEFER_TO_BACKGROUND)),
    size > LARGE_EMAIL_THRESHOLD ? fullTime / 2 : fullTime,
  )
  try {
    // Losing the race ends the waiting, not the parsing, which cannot be cancelled. The timer also
    // cannot fire while the parser runs without a pause.
    const result = await Promise.race([resultOf(order.job, bytes), timeUp.promise])
    return {
      result: withEachTextOnce(result) as typeof result,
      parseTimeMs: Date.now() - arrivedAt,
      queueTimeMs: arrivedAt - order.enqueuedAt,
    }
  } catch (error) {
    return { error: errorMessage(error) }
  } finally {
    clearTimeout(timer)
  }
}

/** The pool ends a thread that takes too long over it. */
async function callWork(
  { work, facts }: ParserJob & { kind: 'work' },
  source: Buffer[],
): Promise<ParserAnswer> {
  try {
    const functions = (await WORKS[work]()) as Record<MessageWork, Work>
    // The buffers come first and the facts after them, as in `(source, ...facts)`. A call from
    // `inThreadIf` brings no buffers, and its source is the first of the facts.
    const result = await functions[work](...(source as never[]), ...(withBuffers(facts) as never[]))
    return { result: withSharedBytes(result) }
  } catch (error) {
    return { error: errorMessage(error) }
  }
}

async function resultOf(
  job: Exclude<ParserJob, { kind: 'work' }>,
  bytes: Buffer[],
): Promise<ParserResults[ParserJob['kind']]> {
  if (job.kind === 'message') return readMessage(bytes[0] ?? Buffer.alloc(0))
  if (job.kind === 'body') return describeBody(job)
  // Sections and buffers match by index, so their order must be that of the sender. A section
  // without bytes counts as empty.
  const bodyParts = new Map(job.sections.map((section, index) => [section, bytes[index] ?? Buffer.alloc(0)]))
  // The headers follow the last section: with two sections they are `bytes[2]`, and undefined if
  // none were sent.
  const headers = bytes[job.sections.length]
  const assembled = assembleBodyFromBodyParts(
    { bodyStructure: job.structure, bodyParts, headers },
    job.options,
  )
  const { html, parsed } = assembled
  // The description is made here, in the same thread, but only when there is HTML as well as a
  // parsed message.
  return html && parsed ? { ...assembled, description: describeBody({ html, text: parsed.text }) } : assembled
}
