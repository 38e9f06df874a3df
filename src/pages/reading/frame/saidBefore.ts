import type { EarlierTexts } from '#main/threads/channels.ts'
import { startsWithHead } from './mailHeads.ts'

// Whether a quote only repeats what it quotes. Programs wrap and mark the lines, change blanks and quotation marks, and
// drop pictures: so letters and digits are compared, and nothing else.

/** Names of files and addresses that programs write where a picture, a file or a link was. */
const PLACEHOLDERS =
  /< ?[^\s<>]{0,500}[.:@/][^\s<>]{0,500} ?>|<[^<>\n]{1,250}\.[a-z]\w{1,7} ?>|\[(?:cid|image|https?|mailto|tel):[^\]\n]{0,500}\]|\[[\w.-]{1,250}\.[a-z]{2,}\]/gi
/** In plain text, some programs number the links and list them at the end. */
const LINK_LIST = 'Links:'
const LISTED_LINKS = /^Links:$|\[\d+\](?: [a-z]+:\S+)?/g
const LINKS = /(?:https?:\/\/|\bwww\.)\S+/gi
/** Gateways write other addresses into a mail. That there is one is compared all the same. */
const LINK = '\u{1f517}'
/** Somebody may answer with a tick. */
const NO_LETTERS = /[^\p{L}\p{N}\p{Extended_Pictographic}\u2610-\u2612\u2713-\u2718]+/u
/** Where a numbered list has become text. */
const LIST_MARK = /^[\s>]*(?:(\d{1,3})[.)]|(o))\s+\S/
/** A shorter piece can stand anywhere by chance. */
const PIECE = 16
/** Enough where nothing is left out. */
const FEW = 8
/** What a server adds to each mail is a paragraph, and an answer that somebody gives again and again is not. */
const MIN_NOTICE = 30
/** Letters to look through, which takes a moment at most. What is not found by then counts as new. */
const MAX_READ = 10_000_000
const MAX_SHIFT = 1_000
/** Of a mail. No quote has it. */
const END = '\n'
/** A short quote of a long mail is of its beginning. */
const MIN_READ = 50_000

type Range = readonly [start: number, end: number]

const wordsOf = (text: string) =>
  text
    .replace(PLACEHOLDERS, ' ')
    .replace(LINKS, LINK)
    .normalize('NFKD')
    .replace(/[\p{M}'’]+/gu, '')
    .toLowerCase()
    .split(NO_LETTERS)

const lettersOf = (text: string) => wordsOf(text).join('')

/**
 * The last of these lines that says something which no earlier text does; null if all is repeated, and undefined when
 * they have nothing in common with the answered mail, and so quote another one.
 */
export function lastNewLine(lines: readonly string[], earlier: EarlierTexts): number | null | undefined {
  const hasList = lines.includes(LINK_LIST)
  const letters = lines.map(line => lettersOf(hasList ? line.replace(LISTED_LINKS, '') : line))
  const now = letters.join('')
  const room = MIN_READ + 4 * now.length
  const answered = earlier.answered.map(text => [...wordsOf(text.slice(0, room)), END])
  const added = additions(now, answered.flat())
  if (added.length === 0) return null
  // A few letters are alike in any two texts.
  const repeated = added.reduce((sum, [start, end]) => sum + start - end, now.length)
  if (repeated < Math.min(FEW, answered[0]!.join('').length - 1)) return undefined

  const starts = startsOf(letters)
  const notices = earlier.before.map(lettersOf)
  const isNew = ([start, end]: Range): boolean => {
    const at = starts.findLastIndex(from => from <= start)
    const text = now.slice(start, end)
    const mark = start === starts[at] && LIST_MARK.exec(lines[at]!)
    if (mark && text === (mark[1] ?? mark[2])) return false
    // A server's notice stands above the quote or at the end of a mail in it, a short one only at the very end. What
    // stands between the lines is an answer.
    const next = starts.lastIndexOf(end)
    const isAboveMail = startsWithHead(lines.slice(next, next + 2))
    const isParagraph = text.length >= MIN_NOTICE && (end === now.length || isAboveMail)
    const isIn = (notice: string) =>
      start === 0 || isParagraph ? notice.includes(text) : end === now.length && notice.endsWith(text)
    return text.length < FEW || !notices.some(isIn)
  }
  const isLineStart = new Set(starts)
  const last = added.map(range => toLineStart(range, now, isLineStart)).findLast(isNew)
  return last ? starts.findLastIndex(from => from < last[1]) : null
}

/** Whether the sender's earlier mails have each of these paragraphs, too. */
export function areNotices(texts: readonly string[], { before }: EarlierTexts): boolean {
  const notices = before.map(lettersOf)
  return texts
    .map(lettersOf)
    .every(text => text.length >= MIN_NOTICE && notices.some(notice => notice.includes(text)))
}

/** Where each begins when they are joined. */
function startsOf(texts: readonly string[]): number[] {
  const starts = [0]
  for (const { length } of texts) starts.push(starts.at(-1)! + length)
  return starts
}

/** "ab" in "abab" may be the first or the second. */
function toLineStart([start, end]: Range, now: string, isStart: ReadonlySet<number>): Range {
  for (let back = 0; back <= start; back++) {
    if (isStart.has(start - back)) return [start - back, end - back]
    if (now[start - back - 1] !== now[end - back - 1]) break
  }
  return [start, end]
}

/** What `now` has more than these words, where both are read from the beginning to the end. */
function additions(now: string, words: readonly string[]): Range[] {
  const before = words.join('')
  const isWordStart = new Set(startsOf(words))
  const added: Range[] = []
  let from = 0
  let start = 0
  let room = MAX_READ

  const goesOn = (text: string) =>
    before.startsWith(text, start) && (text.length === FEW || isWordStart.has(start + text.length))

  /** A few words more or less, behind which both go on alike. */
  function smallChange(): Change | undefined {
    // A shop says a name twice, once as that of the picture: so what goes on further down counts first.
    const piece = now.slice(from, from + PIECE)
    const less = before.slice(start, start + MAX_SHIFT + PIECE).indexOf(piece)
    if (piece.length === PIECE && less > 0) return { more: 0, less }
    for (let by = 1; by < MAX_SHIFT && from + by < now.length && room-- > 0; by++)
      if (goesOn(now.slice(from + by, from + by + FEW))) return { more: by, less: 0 }
    return undefined
  }

  function largeChange(): Change {
    for (let at = from; at + PIECE <= now.length && room > 0; at++) {
      const place = before.indexOf(now.slice(at, at + PIECE), start)
      room -= before.length / 100
      if (place >= 0) return { more: at - from, less: place - start }
    }
    return { more: now.length - from, less: 0 }
  }

  /** Nobody leaves out half a word of a quote. An answer such as "no" may be the beginning of what was there: "now". */
  function isOfWords(less: number): boolean {
    // "ab" in "abab" may be the first or the second.
    for (let at = start; at >= 0; at--) {
      if (isWordStart.has(at) && isWordStart.has(at + less)) return true
      if (before[at - 1] !== before[at + less - 1]) return false
    }
    return false
  }

  while (from < now.length) {
    if (now[from] === before[start]) {
      from++
      start++
      continue
    }
    const { more, less } = smallChange() ?? largeChange()
    if (more > 0) added.push([from, from + more])
    else if (!isOfWords(less)) added.push([Math.max(0, from - 1), Math.max(1, from)])
    from += more
    start += less
  }
  if (!isWordStart.has(start)) added.push([from - 1, from])
  return added
}

interface Change {
  more: number
  less: number
}
