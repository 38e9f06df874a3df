import { type HtmlTag, htmlTokens, isTextOnly } from '#main/mime/shared/htmlTokens.ts'

/**
 * A few hundred kilobytes of tags can keep the browser busy for minutes, long before anything could look at the
 * result. So this runs over the text first, and leaves out what no real mail has that much of. It makes nothing safe:
 * what it returns is still the sender's.
 */

const MAX_DEPTH = 100
/** Counts what the parser adds by itself, too: it repeats open formatting in every new block. */
const MAX_ELEMENTS = 40_000
const MAX_ATTRIBUTES = 80_000
/** Each takes the browser as long as many other elements, the more so when it cannot be shown. */
const MAX_PICTURES = 2_000
const MAX_ATTRIBUTES_OF_ELEMENT = 40
/** Of brackets in a style sheet: the browser tries some selectors again at each level. */
const MAX_NESTING = 60
/** Lines are found by trying each place in a word. */
const MAX_WORD = 1_000

/** The browser piles them all upon one letter. */
const TOO_MANY_MARKS = /(\p{M}{30})\p{M}+/gu
const CHARACTER = /&[#\w]{1,32};|./gsu

/** No end tag is ever needed for them, or they hold nothing: by themselves they don't nest. */
const FLAT = new Set(
  'p li dt dd tr td th thead tbody tfoot option br hr img wbr col area base input link meta html head body'.split(
    ' ',
  ),
)
/** Text between them would jump out of its table, in front of all that it holds. */
const TABLE_PARTS = new Set('table caption colgroup thead tbody tfoot tr td th'.split(' '))
/** What they hold is for readers that can't play them, such as this one. */
const PLAYERS = /^(?:audio|video)$/
/** What looks like one: it would take the clicks of the link around it. */
const BUTTON = 'span data-button'
const FORMATTING = new Set('a b big code em font i nobr s small strike strong tt u'.split(' '))

/** How much of the limits a mail has taken, in all its parts together. */
interface Taken {
  elements: number
  attributes: number
  pictures: number
}

const nothing = (): Taken => ({ elements: 0, attributes: 0, pictures: 0 })

export function boundedHtml(html: string, taken = nothing()): string {
  const open: string[] = []
  const dropped = new Map<string, number>()
  let formatting = 0
  let isInLastCell = false
  let result = ''

  const countFormatting = (name: string, change: number) => {
    if (FORMATTING.has(name)) formatting += change
  }

  function startTag({ name, attributes }: HtmlTag): string {
    const kept: string[] = []
    for (const [text] of attributes) {
      if (kept.length === MAX_ATTRIBUTES_OF_ELEMENT || taken.attributes++ >= MAX_ATTRIBUTES) break
      kept.push(text)
    }
    taken.elements += 1 + (FORMATTING.has(name) ? 0 : formatting)
    const isFlat = FLAT.has(name)
    const isTooMany = taken.elements > MAX_ELEMENTS || (name === 'img' && ++taken.pictures > MAX_PICTURES)
    if (isTooMany || (!isFlat && open.length >= MAX_DEPTH)) {
      if (!isFlat) dropped.set(name, (dropped.get(name) ?? 0) + 1)
      if (taken.elements > MAX_ELEMENTS && !isInLastCell && open.includes('table')) {
        // The rest of the text.
        isInLastCell = true
        return '<tr><td>'
      }
      return isFlat ? ' ' : ''
    }
    if (!isFlat && !isTextOnly(name)) {
      open.push(name)
      countFormatting(name, 1)
    }
    return `<${name === 'button' ? BUTTON : name}${kept.map(text => (/^[\s/]/.test(text) ? text : ` ${text}`)).join('')}>`
  }

  function endTag(name: string): string {
    if (isInLastCell && TABLE_PARTS.has(name)) return ''
    const missing = dropped.get(name) ?? 0
    if (missing > 0) {
      dropped.set(name, missing - 1)
      return ''
    }
    const at = open.lastIndexOf(name)
    // Formatting stays open behind the end of what it began in.
    if (at >= 0)
      open.splice(at, FORMATTING.has(name) ? 1 : open.length, ...open.slice(at + 1).filter(isFormatting))
    if (at >= 0) countFormatting(name, -1)
    return `</${name === 'button' ? 'span' : name}>`
  }

  for (const token of htmlTokens(html)) {
    if (typeof token === 'string') result += withBreaks(token)
    else if (PLAYERS.test(token.name)) continue
    else if (token.kind === 'held') result += dropped.get(token.name) ? '' : heldText(token.name, token.text)
    else result += token.kind === 'start' ? startTag(token) : endTag(token.name)
  }
  return result
}

function heldText(name: string, text: string): string {
  if (name !== 'style') return text
  return isNestedDeeply(text) ? '' : withoutMarkup(text)
}

/** CSS passes over the comment that hides many sheets, and over tags in its own comments. The cleaning would drop the sheet. */
const withoutMarkup = (css: string): string => css.replaceAll('<!--', ' ').replace(/<(?=[/\w!])/g, '\\3c ')

function isNestedDeeply(css: string): boolean {
  let depth = 0
  for (const [bracket] of css.matchAll(/[()[\]{}]/g)) {
    depth = Math.max(0, depth + ('([{'.includes(bracket) ? 1 : -1))
    if (depth > MAX_NESTING) return true
  }
  return false
}

function withBreaks(text: string): string {
  if (text.length <= MAX_WORD) return text
  return text.replace(/\S+/g, word => {
    if (word.length <= MAX_WORD) return word
    const characters = word.replace(TOO_MANY_MARKS, '$1').match(CHARACTER) ?? []
    let broken = ''
    for (let at = 0; at < characters.length; at += MAX_WORD)
      broken += `${at > 0 ? '<wbr>' : ''}${characters.slice(at, at + MAX_WORD).join('')}`
    return broken
  })
}

const isFormatting = (name: string) => FORMATTING.has(name)
