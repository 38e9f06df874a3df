// Old programs wrote Hebrew as it stands on the screen, from left to right, each line by itself. Their charset is
// ISO-8859-8, under which others write letters in the order of reading.

/** These letters have a form of their own at the end of a word. */
const FINALS = '[ךםןףץ]'
const LETTER = String.raw`\p{Script=Hebrew}`
const ENDS_IN_FRONT = new RegExp(`(?<!${LETTER})${FINALS}(?=${LETTER})`, 'gu')
const ENDS_BEHIND = new RegExp(`(?<=${LETTER})${FINALS}(?!${LETTER})`, 'gu')
/** Words and numbers of other scripts, with what stands between them. */
const OTHERS = /[\p{Script=Latin}\p{Nd}](?:[^\p{Script=Hebrew}]*[\p{Script=Latin}\p{Nd}])?/gu
const HEBREW = /\p{Script=Hebrew}(?:[^\p{Script=Latin}\p{Nd}]*\p{Script=Hebrew})?/gu
const BRACKETS = '()[]{}<>'

const countOf = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0

const mirrored = (character: string) => {
  const at = BRACKETS.indexOf(character)
  return at < 0 ? character : BRACKETS[at ^ 1]!
}

const reversed = (text: string) => [...text].reverse().join('')

/** The text in the order in which it is read, whichever of the two it was written in. */
export function inReadingOrder(text: string): string {
  if (countOf(text, ENDS_IN_FRONT) <= countOf(text, ENDS_BEHIND)) return text
  return text.replace(/^([> \t]*)(.+)$/gm, (_, start: string, line: string) => start + readingOrderOf(line))
}

function readingOrderOf(line: string): string {
  if (countOf(line, /\p{Script=Latin}/gu) > countOf(line, /\p{Script=Hebrew}/gu))
    return line.replace(HEBREW, reversed)
  return [...line]
    .reverse()
    .map(mirrored)
    .join('')
    .replace(OTHERS, run => reversed([...run].map(mirrored).join('')))
}
