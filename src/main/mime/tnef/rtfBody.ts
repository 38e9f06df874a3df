import { decompressRtfStream } from './compressedRtf.ts'

// The text of an RTF body, or the sender's HTML where the RTF only wraps it (MS-OXRTFEX). Fonts, colours,
// tables and pictures are dropped.

export type RtfBody = { html: string; text?: undefined } | { text: string; html?: undefined }

/** A byte escape, a control word with its parameter, a control symbol, a brace, or a run of text. */
const TOKEN = /\\'([0-9a-fA-F]{2})?|\\([a-zA-Z]+)(-?\d+)? ?|\\([\\{}*]?)|([{}])|([^\\{}]+)/y
/** What stands behind a Unicode character for readers that do not know it. */
const FALLBACK_CHARACTER = /\\'[0-9a-fA-F]{2}|\?/y

const SKIPPED_GROUPS = [
  'fonttbl',
  'colortbl',
  'stylesheet',
  'listtable',
  'listoverridetable',
  'info',
  'generator',
  'pict',
]
const WHITE_SPACE_WORDS = new Map([
  ['par', '\n'],
  ['line', '\n'],
  ['sect', '\n'],
  ['tab', '\t'],
])

/** Null when nothing readable comes out. */
export function extractBodyFromRtf(compressed: Buffer): RtfBody | null {
  const rtf = decompressRtfStream(compressed)?.toString('latin1')
  if (!rtf?.includes('\\rtf')) return null
  const characters = byteTable(Number(/\\ansicpg(\d+)/.exec(rtf)?.[1]))
  const hasHtmlTags = rtf.includes('\\*\\htmltag')
  if (hasHtmlTags || rtf.includes('\\fromhtml') || rtf.includes('\\htmlrtf')) {
    const html = extractText(rtf, characters, 'html').trim()
    if (html !== '') return hasHtmlTags || /<[a-z!/]/i.test(html) ? { html } : { text: html }
  }
  const text = extractText(rtf, characters, 'plain')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
  return text === '' ? null : { text }
}

/** What each byte stands for: a body may hold millions of escapes, too many for a decoder call each. */
function byteTable(codepage: number): string[] {
  const isWindowsPage = codepage === 874 || (codepage >= 1250 && codepage <= 1258)
  const decoder = new TextDecoder(codepage === 65001 ? 'utf-8' : `windows-${isWindowsPage ? codepage : 1252}`)
  return Array.from({ length: 256 }, (_, byte) => decoder.decode(Uint8Array.of(byte)))
}

function extractText(rtf: string, characters: string[], mode: 'html' | 'plain'): string {
  let output = ''
  let depth = 0
  /** The depth of the group whose text is being left out. */
  let skippedDepth: number | null = null
  /** Between \htmlrtf and \htmlrtf0 stands what only RTF readers should show. */
  let isRtfOnly = false
  const write = (text: string) => {
    if (skippedDepth === null && !isRtfOnly) output += text
  }

  TOKEN.lastIndex = 0
  for (let token = TOKEN.exec(rtf); token; token = TOKEN.exec(rtf)) {
    const [, hex, word, parameter, symbol, brace, text] = token
    if (text) {
      write(text)
    } else if (hex) {
      write(characters[Number.parseInt(hex, 16)]!)
    } else if (symbol && symbol !== '*') {
      write(symbol)
    } else if (brace === '{') {
      depth++
      if (mode === 'plain' && rtf.startsWith('\\*', TOKEN.lastIndex)) skippedDepth ??= depth
    } else if (brace === '}') {
      if (skippedDepth !== null && depth <= skippedDepth) skippedDepth = null
      depth--
    } else if (word === 'u' && parameter) {
      write(unicodeCharacter(Number(parameter)))
      FALLBACK_CHARACTER.lastIndex = TOKEN.lastIndex
      if (FALLBACK_CHARACTER.test(rtf)) TOKEN.lastIndex = FALLBACK_CHARACTER.lastIndex
    } else if (word === 'htmlrtf') {
      isRtfOnly = mode === 'html' && Number(parameter ?? 1) !== 0
    } else if (word && SKIPPED_GROUPS.includes(word)) {
      skippedDepth ??= depth
    } else if (word) {
      write(WHITE_SPACE_WORDS.get(word) ?? '')
    }
  }
  return output
}

/** The parameter is a signed 16-bit UTF-16 code unit. */
function unicodeCharacter(parameter: number): string {
  const code = parameter < 0 ? parameter + 0x10000 : parameter
  return code >= 0 && code <= 0x10ffff ? String.fromCodePoint(code) : ''
}
