import { decodeWithCharset } from '#main/foundation/charsets.ts'
import { decompressRtfStream } from './compressedRtf.ts'

// The text of an RTF body, or the sender's HTML where the RTF only wraps it (MS-OXRTFEX). Fonts, colours,
// tables and pictures are dropped.

export type RtfBody = { html: string; text?: undefined } | { text: string; html?: undefined }

/** A byte escape, a control word with its parameter, a control symbol, a brace, or a run of text. */
const TOKEN = /\\'([0-9a-fA-F]{2})?|\\([a-zA-Z]+)(-?\d+)? ?|\\([\\{}*~_-]?)|([{}])|([^\\{}]+)/y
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
/** Outlook writes every apostrophe and dash of a text like this. */
const CHARACTERS = new Map(
  Object.entries({
    par: '\n',
    line: '\n',
    sect: '\n',
    row: '\n',
    tab: '\t',
    cell: '\t',
    lquote: '‘',
    rquote: '’',
    ldblquote: '“',
    rdblquote: '”',
    endash: '–',
    emdash: '—',
    bullet: '•',
    '~': '\u00a0',
    _: '\u2011',
    // Shown only where a word is parted.
    '-': '',
  }),
)

/** By the number that a font names its characters with (`\\fcharset`). All others use the page of the document. */
const FONT_CODE_PAGES: Record<number, number> = {
  128: 932,
  129: 949,
  134: 936,
  136: 950,
  161: 1253,
  162: 1254,
  163: 1258,
  177: 1255,
  178: 1256,
  186: 1257,
  204: 1251,
  222: 874,
  238: 1250,
}

/** What holds until the group ends. */
interface GroupState {
  codePage: number
  /** How many characters behind a Unicode one stand for it. */
  fallbackLength: number
}

/** Null when nothing readable comes out. */
export function extractBodyFromRtf(compressed: Buffer): RtfBody | null {
  const rtf = decompressRtfStream(compressed)?.toString('latin1')
  if (!rtf?.includes('\\rtf')) return null
  const hasHtmlTags = rtf.includes('\\*\\htmltag')
  if (hasHtmlTags || rtf.includes('\\fromhtml') || rtf.includes('\\htmlrtf')) {
    const html = extractText(rtf, 'html').trim()
    if (html !== '') return hasHtmlTags || /<[a-z!/]/i.test(html) ? { html } : { text: html }
  }
  const text = extractText(rtf, 'plain')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
  return text === '' ? null : { text }
}

/** Takes one character for each byte. */
function decodeBytes(bytes: string, codePage: number): string {
  if (/^[\0-\x7f]*$/.test(bytes)) return bytes
  const charset = codePage === 65001 ? 'utf-8' : `cp${codePage}`
  const buffer = Buffer.from(bytes, 'latin1')
  return decodeWithCharset(buffer, charset) ?? decodeWithCharset(buffer, 'windows-1252')!
}

function extractText(rtf: string, mode: 'html' | 'plain'): string {
  const documentPage = Number(/\\ansicpg(\d+)/.exec(rtf)?.[1] ?? 1252)
  const fontPages = new Map<number, number>()
  let font = 0
  let output = ''
  /** Decoded together: a character may take two bytes, of which the second may look like a letter. */
  let bytes = ''
  let state: GroupState = { codePage: documentPage, fallbackLength: 1 }
  const outer: GroupState[] = []
  /** The depth of the group whose text is being left out. */
  let skippedDepth: number | null = null
  /** Between \\htmlrtf and \\htmlrtf0 stands what only RTF readers should show. */
  let isRtfOnly = false
  const isShown = () => skippedDepth === null && !isRtfOnly
  const write = (text: string) => {
    if (isShown()) bytes += text
  }
  const flush = () => {
    if (bytes !== '') output += decodeBytes(bytes, state.codePage)
    bytes = ''
  }
  const enter = (next: GroupState) => {
    if (next.codePage !== state.codePage) flush()
    state = next
  }

  TOKEN.lastIndex = 0
  for (let token = TOKEN.exec(rtf); token; token = TOKEN.exec(rtf)) {
    const [, hex, word, digits, symbol, brace, text] = token
    const parameter = Number(digits)
    const character = CHARACTERS.get(symbol || word || '')
    if (text) {
      // The source may be wrapped anywhere, also in a word. In HTML that shows as a blank at most.
      write(mode === 'plain' ? text.replace(/[\r\n]+/g, '') : text)
    } else if (character !== undefined) {
      flush()
      if (isShown()) output += character
    } else if (hex) {
      write(String.fromCharCode(Number.parseInt(hex, 16)))
    } else if (symbol && symbol !== '*') {
      write(symbol)
    } else if (brace === '{') {
      outer.push(state)
      // Among them is a note of the server that wrapped the HTML.
      const isForOthers = rtf.startsWith('\\*', TOKEN.lastIndex)
      const isHtml = mode === 'html' && rtf.startsWith('\\*\\htmltag', TOKEN.lastIndex)
      if (isForOthers && !isHtml) skippedDepth ??= outer.length
    } else if (brace === '}') {
      if (skippedDepth !== null && outer.length <= skippedDepth) skippedDepth = null
      enter(outer.pop() ?? state)
    } else if (word === 'u' && digits) {
      flush()
      if (isShown()) output += unicodeCharacter(parameter)
      for (let left = state.fallbackLength; left > 0; left--) {
        FALLBACK_CHARACTER.lastIndex = TOKEN.lastIndex
        if (!FALLBACK_CHARACTER.test(rtf)) break
        TOKEN.lastIndex = FALLBACK_CHARACTER.lastIndex
      }
    } else if (word === 'uc' && digits) {
      state = { ...state, fallbackLength: parameter }
    } else if (word === 'fcharset') {
      fontPages.set(font, FONT_CODE_PAGES[parameter] ?? documentPage)
    } else if (word === 'f' && digits) {
      font = parameter
      enter({ ...state, codePage: fontPages.get(font) ?? documentPage })
    } else if (word === 'plain' || word === 'htmltag') {
      enter({ ...state, codePage: documentPage })
    } else if (word === 'htmlrtf') {
      isRtfOnly = mode === 'html' && Number(digits ?? 1) !== 0
    } else if (word && SKIPPED_GROUPS.includes(word)) {
      skippedDepth ??= outer.length
    }
  }
  flush()
  return output
}

/** The parameter is a signed 16-bit UTF-16 code unit. */
function unicodeCharacter(parameter: number): string {
  const code = parameter < 0 ? parameter + 0x10000 : parameter
  return code >= 0 && code <= 0x10ffff ? String.fromCodePoint(code) : ''
}
