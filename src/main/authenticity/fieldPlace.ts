import type { HeaderLine } from '#main/mime/parser/parsedMessage.ts'
import { replaceQuotedStrings } from '#main/mime/text/LinearScan.ts'

/** In comments, the servers repeat what the sender wrote. A quoted bracket ends none. */
export const withoutComments = (value: string) =>
  replaceQuotedStrings(value, quoted => quoted.replace(/[()]/g, '')).replace(/\([^()]*\)/g, ' ')

/** Between programs of one machine, or machines of one network. The name behind HELO or EHLO is the sender's choice. */
const HANDED_OVER_INSIDE =
  /^(?!from\s)|^from \S+ \((?!HELO|EHLO)(?:[\w.-]+ )?\[?(?:(?:127|10|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.[\d.]+|(?:IPv6:)?::1)[\])]/i

const isReceived = ({ key }: HeaderLine) => key.toLowerCase() === 'received'

/** Whether it is the line by which a server took the mail from a stranger's. */
export const cameFromOutside = (header: HeaderLine): boolean =>
  isReceived(header) && !HANDED_OVER_INSIDE.test(header.value)

/** Down to the line by which the user's own server took the mail in: the sender may have written all below. */
export function fieldsOfOwnServer(headers: readonly HeaderLine[]): readonly HeaderLine[] {
  const entry = headers.findIndex(cameFromOutside)
  return headers.slice(0, 1 + (entry < 0 ? headers.findLastIndex(isReceived) : entry))
}

/** Every server on a mail's way puts its Received line on top, so no sender can write above the topmost. */
export interface FieldPlace {
  /** Whether it stands above all Received lines. */
  isOnTop: boolean
  /** Who wrote the Received line beside it. */
  server: string
}

export function placeOf(headers: readonly HeaderLine[], index: number): FieldPlace {
  const above = headers.slice(0, index).findLast(isReceived)
  const beside = above ?? headers.find(isReceived)
  const server = /(?:^|\s)by\s+([\w.-]+)/i.exec(withoutComments(beside?.value ?? ''))?.[1] ?? ''
  return { isOnTop: beside !== above, server: server.toLowerCase() }
}
