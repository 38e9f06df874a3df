/*
 * Puts a multipart mail together from typed parts, encoding their contents in base64 and leaving
 * the outer message to `testMail`.
 */
import { testMail } from '../syncedAccount.ts'

export interface TestPart {
  type: string
  content: string | Buffer
  /** Further header lines. */
  headers?: string[]
}

export function filePart(
  filename: string,
  content: string | Buffer,
  type = 'application/octet-stream',
): TestPart {
  return { type, content, headers: [`Content-Disposition: attachment; filename="${filename}"`] }
}

/** A multipart/mixed mail whose parts travel in base64. */
export function mimeMail(parts: TestPart[], headers: Record<string, string> = {}): string {
  // Empty content matches nothing, so the part keeps its header lines and gets an empty body.
  const encoded = parts.map(part => {
    const lines =
      Buffer.from(part.content)
        .toString('base64')
        .match(/.{1,76}/g) ?? []
    const head = [`Content-Type: ${part.type}`, 'Content-Transfer-Encoding: base64', ...(part.headers ?? [])]
    return `--part\r\n${head.join('\r\n')}\r\n\r\n${lines.join('\r\n')}\r\n`
  })
  // The caller's headers come last and win; another Content-Type must keep the boundary "part".
  return testMail({
    headers: { 'MIME-Version': '1.0', 'Content-Type': 'multipart/mixed; boundary=part', ...headers },
    body: `${encoded.join('')}--part--`,
  })
}
