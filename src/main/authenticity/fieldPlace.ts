import type { HeaderLine } from '#main/mime/parser/parsedMessage.ts'
import { replaceQuotedStrings } from '#main/mime/text/LinearScan.ts'

/** In comments, the servers repeat what the sender wrote. A quoted bracket ends none. */
export const withoutComments = (value: string) =>
  replaceQuotedStrings(value, quoted => quoted.replace(/[()]/g, '')).replace(/\([^()]*\)/g, ' ')

/** Every server on a mail's way puts its Received line on top, so no sender can write above the topmost. */
export interface FieldPlace {
  /** Whether it stands above all Received lines. */
  isOnTop: boolean
  /** Who wrote the Received line beside it. */
  server: string
}

export function placeOf(headers: readonly HeaderLine[], index: number): FieldPlace {
  const isReceived = ({ key }: HeaderLine) => key.toLowerCase() === 'received'
  const above = headers.slice(0, index).findLast(isReceived)
  const beside = above ?? headers.find(isReceived)
  const server = /(?:^|\s)by\s+([\w.-]+)/i.exec(withoutComments(beside?.value ?? ''))?.[1] ?? ''
  return { isOnTop: beside !== above, server: server.toLowerCase() }
}
