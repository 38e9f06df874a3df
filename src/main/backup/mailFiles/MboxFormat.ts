import { mboxFromLine } from './separatorLines.ts'

export function lineEndingOf(message: Buffer): string {
  return message[message.indexOf('\n') - 1] === 0x0d ? '\r\n' : '\n'
}

/** One entry of an mboxrd file: the separator, the message with its From lines escaped, and a blank line. */
export function mboxEntry(
  sender: string | undefined,
  date: Date | number | string | undefined,
  message: Buffer,
): Buffer {
  const ending = lineEndingOf(message)
  // Latin-1 maps every byte to itself.
  const escaped = message.toString('latin1').replace(/(?<![^\n])>*From /g, '>$&')
  const lastLine = escaped.endsWith('\n') ? '' : ending
  return Buffer.from(mboxFromLine(sender, date) + ending + escaped + lastLine + ending, 'latin1')
}
