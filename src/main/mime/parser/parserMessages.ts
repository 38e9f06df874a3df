import type { ParsedMessage } from './parsedMessage.ts'

/** The error of a parse that ran out of time. */
export const DEFER_TO_BACKGROUND = 'DEFER_TO_BACKGROUND'

export interface ParseTask {
  source: Uint8Array
  uid: number
  /** Epoch milliseconds. */
  enqueuedAt: number
  backgroundMode: boolean
  /** The source is the HTML body of a row. Its preview comes back as `html`, its search text as `text`. */
  isBody?: boolean
}

/** With `error` there is no body, no attachment and no header. */
export interface WorkerParse extends ParsedMessage {
  uid: number
  parseTimeMs?: number
  queueTimeMs?: number
  error?: string
}

export function failedParse(uid: number, error: string): WorkerParse {
  return { uid, html: null, text: null, attachments: [], headers: [], error }
}
