import type { AssembledBody, AssemblyOptions } from '../content/bodyAssembly.ts'
import type { Structure } from '../content/EmbeddedMessageFilter.ts'
import type { BodyDescription } from '../shownBody.ts'
import type { ParsedMessage } from './parsedMessage.ts'

/** The error of a parse that ran out of time. */
export const DEFER_TO_BACKGROUND = 'DEFER_TO_BACKGROUND'

/** What a parser thread can do. The bytes that a job reads come ahead of it. */
export type ParserJob =
  /** Parses a whole message. */
  | { kind: 'message' }
  /** Puts the body together from fetched sections, whose numbers stand here in their order. The header comes last. */
  | { kind: 'sections'; structure: Structure; sections: readonly string[]; options: AssemblyOptions }
  /** Describes the HTML body of a row. */
  | { kind: 'body'; html: string; text: string | null }

export interface ParserResults {
  message: ParsedMessage
  sections: AssembledBody
  body: BodyDescription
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
  backgroundMode: boolean
}

export interface ParserAnswer {
  /** Missing after an error. */
  result?: ParserResults[ParserJob['kind']]
  error?: string
  parseTimeMs?: number
  queueTimeMs?: number
}

/** With `error` there is no body, no attachment and no header. */
export interface WorkerParse extends ParsedMessage {
  uid: number
  parseTimeMs?: number | undefined
  queueTimeMs?: number | undefined
  error?: string | undefined
}
