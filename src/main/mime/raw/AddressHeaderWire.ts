import { encodeWord } from 'nodemailer/lib/mime-funcs'
import { formatAddressHeader } from '#main/foundation/addresses/addressHeaders.ts'

const ENCODED_WORD_MAX_LENGTH = 52

/** One mailbox for a header that is written as raw bytes; '' without an address. */
export function formatAddressHeaderForWire(
  name: string | null | undefined,
  address: string | null | undefined,
): string {
  const bareAddress = (address ?? '').trim()
  const displayName = (name ?? '').replace(/[\r\n]+/g, ' ').trim()
  const nonAscii = displayName.match(/[\u0080-\uFFFF]/g)?.length ?? 0
  if (bareAddress === '' || nonAscii === 0) return formatAddressHeader(displayName, bareAddress)
  const letters = displayName.match(/[A-Za-z]/g)?.length ?? 0
  // No quotes around encoded words: a receiver would show them literally.
  return `${encodeWord(displayName, nonAscii < letters ? 'Q' : 'B', ENCODED_WORD_MAX_LENGTH)} <${bareAddress}>`
}
