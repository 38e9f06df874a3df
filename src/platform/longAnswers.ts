import { base64PiecesOf, PiecedText } from './browser/wire.ts'

// Texts made of a file's or a mail's bytes, for the answer to a page. Long ones are made out piece by piece while they
// leave, since megabytes in one go hold every window. They are strings to the page alone: nothing else can read them.

const LONG_BYTES = 60_000

/** The address that holds a file of the given type. */
export function dataUrlForPage(type: string, bytes: Buffer): string {
  const head = `data:${type};base64,`
  return bytes.length > LONG_BYTES ? inPieces(head, base64PiecesOf(bytes)) : head + bytes.toString('base64')
}

export function textForPage(utf8: Buffer): string {
  return utf8.length > LONG_BYTES ? inPieces('', decodedPiecesOf(utf8)) : utf8.toString()
}

function* decodedPiecesOf(utf8: Buffer): Generator<string> {
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
  for (let at = 0; at < utf8.length; at += LONG_BYTES)
    yield decoder.decode(utf8.subarray(at, at + LONG_BYTES), { stream: true })
  yield decoder.decode()
}

function inPieces(head: string, pieces: Iterable<string>): string {
  const all = (function* () {
    yield head
    yield* pieces
  })()
  return new PiecedText(all) as unknown as string
}
