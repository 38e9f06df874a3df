import type { AssembledBody, AssemblyOptions } from '../content/bodyAssembly.ts'
import type { Structure } from '../content/EmbeddedMessageFilter.ts'
import type { BodyDescription } from '../shownBody.ts'
import type { MessageWork } from './nativeMailparserWorker.ts'
import type { ParsedMessage } from './parsedMessage.ts'

/** The error of a parse that ran out of time. */
export const DEFER_TO_BACKGROUND = 'DEFER_TO_BACKGROUND'
/** So begins the error of a work that ran out of time. */
export const OUT_OF_TIME = 'Not done within'
/** The error of a work whose thread was ended because the app quits. */
export const THREAD_ENDED = 'THREAD_ENDED'

/** What a parser thread can do. The bytes that a job reads come ahead of it. */
export type ParserJob =
  /** Parses a whole message. */
  | { kind: 'message' }
  /** Puts the body together from fetched sections, whose numbers stand here in their order. The header comes last. */
  | { kind: 'sections'; structure: Structure; sections: readonly string[]; options: AssemblyOptions }
  /** Describes the HTML body of a row. */
  | { kind: 'body'; html: string; text: string | null }
  /** Calls a function of the threads' table with the message and these. */
  | { kind: 'work'; work: MessageWork; facts: readonly unknown[] }

export interface ParserResults {
  message: ParsedMessage
  sections: AssembledBody
  body: BodyDescription
  work: unknown
}

/** One piece of the bytes of the next job. */
export interface ParserPiece {
  index: number
  piece: Uint8Array
}

export interface ParserOrder {
  job: ParserJob
  /** Epoch milliseconds. */
  enqueuedAt: number
  isPatient: boolean
}

/** What a thread asks the main one in the middle of its work. */
export interface ThreadQuestion {
  question: string
  id: number
  args: readonly unknown[]
}

export interface AnswerToThread {
  answerTo: number
  result?: unknown
  error?: string
}

export interface ParserAnswer {
  /** Missing after an error. */
  result?: ParserResults[ParserJob['kind']]
  error?: string
  parseTimeMs?: number
  queueTimeMs?: number
}

/** A thread that a large message has worn still holds much of its memory. */
export type WornAnswer = ParserAnswer & { isWorn: boolean }

/** With `error` there is no body, no attachment and no header. */
export interface WorkerParse extends ParsedMessage {
  uid: number
  parseTimeMs?: number | undefined
  queueTimeMs?: number | undefined
  error?: string | undefined
}
