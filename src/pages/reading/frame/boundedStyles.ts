import { CLIP_ABOVE } from '#main/bodies/shared/heldMail.ts'
import type { FontRoom } from './boundedFonts.ts'
import { enlargement, isHuge, MAY_BE_HUGE } from './boundedSizes.ts'

/** Trials of a selector on an element that the browser gets through without a noticeable wait. */
const MAX_TRIALS = 3_000_000
const MAX_CSS_LENGTH = 150_000
/** A selector that looks at ancestors climbs the tree, and one that looks at siblings or inside tries them all. */
const CLIMB = 10
/** A selector of one part mostly fits, and its rule is put together with all others. */
const FIT = 4
/** Elements, and letters that take as long as one. Of more, the browser would lay out all for each step of an animation. */
const MAX_ANIMATED = 400
const LETTERS_LIKE_ELEMENT = 20
/** What an animation may change all the same. */
const CHANGES_NO_LAYOUT = /^(?:opacity|transform|color|background-color|visibility)$|^animation-/
/** Tried again for all elements that are there with each portion that comes behind them. */
const COUNTS_FROM_END = /:(?:nth-last|last-|only-)/
const FROM_END = 40
/** The browser is refused each of them by itself. */
const MAX_IMPORTS = 10
/** Letters that styles put before and behind elements, in all of a mail. Each rule counts as if it met all that it may. */
const MAX_ADDED_LETTERS = 30_000
/** Of a counter. */
const LETTERS_OF_FUNCTION = 10
/** What the text has beside its letters: a box of its own. */
const LETTERS_OF_BOX = 4
/** The signs of a list, a quote or a hyphen come again and again. */
const SIGN = /^(?:quotes|list-style-type|hyphenate-character)$/
const MAX_SIGN_LENGTH = 40

/**
 * A few lines of these can take the browser minutes to lay out or to paint. Other mail programs leave them out too,
 * so no mail relies on them.
 */
const COSTLY = [
  'anchor-name',
  'animation-timeline',
  'backdrop-filter',
  'border-image',
  'clip-path',
  'columns',
  'container',
  'content-visibility',
  'filter',
  'hyphens',
  'mask',
  'mix-blend-mode',
  'perspective',
  'position-try',
  'rotate',
  'scale',
  'text-shadow',
  'text-wrap-style',
  'transform-style',
  'translate',
  'will-change',
  '-webkit-box-reflect',
  '-webkit-mask-box-image',
]
const MAY_BE_COSTLY =
  /anchor|timeline|position-|shape|filter|border-image|clip-path|column|container|content-|hyphens|mask|blend|shadow|text-wrap|perspective|rotate|scale|trans|will-change|reflect|gradient|quotes|list-style|hyphenate|url\(|data:|var\(|--/i
const MAX_GRADIENTS_LENGTH = 1_000
const MAX_SHADOWS_LENGTH = 200
/** Each line beside it is fitted to all its corners. */
const MAX_SHAPE_LENGTH = 200
const MAX_PICTURES_OF_VALUE = 10
const WIDE = /\d{3}(?:\.\d+)?(?:px|r?em)/
/** The browser gives each of them a layer of its own and sorts these by depth. */
const IN_SPACE = /3d|z\(|rotate[xy]|perspective/i
const MAX_VARIABLE_LENGTH = 100
/** A few kilobytes of it can take the browser seconds to unpack. */
const EMBEDDED_PICTURE = /url\("?data:/i

/**
 * A mail's style sheet without the rules that would keep the browser busy with this mail, and without comments, which
 * could hide others from whoever reads it. Nearly every sheet comes back as it is.
 */
export function boundedStyles(
  root: HTMLElement,
  hasRoomForFonts: FontRoom,
  noteEnlarged: (element: Element, factor: number) => void,
): (css: string) => string {
  const elements = root.getElementsByTagName('*').length
  const counts = new Map<string, number>()
  /** Each of its rules will look for the part that it belongs to. */
  const hasParts = root.querySelector('[data-part]') !== null
  let trials = 0
  let imports = 0
  let addedLetters = 0

  const countOf = (key: string): number => {
    const known = counts.get(key)
    if (known !== undefined) return known
    const name = key.slice(1)
    const count = (
      key.startsWith('.')
        ? root.getElementsByClassName(name)
        : key.startsWith('#')
          ? root.querySelectorAll(`[id="${name}"]`)
          : root.getElementsByTagName(key)
    ).length
    counts.set(key, count)
    return count
  }

  function candidatesOf(selector: string): number {
    const [key] = /[.#][\w-]+|^[a-z][\w-]*/i.exec(selector.split(/[\s>+~]+/).at(-1)!) ?? []
    return key && !selector.includes('\\') ? countOf(key) : elements
  }

  function trialsOf(selector: string): number {
    const looksAround = /~|:has\(| of /.test(selector)
    const plain = withoutArguments(selector)
    return plain.split(',').reduce((sum, one) => {
      const climb = /[\s>+~]/.test(one.trim()) || hasParts ? CLIMB : FIT
      const repeats = COUNTS_FROM_END.test(selector) ? FROM_END : 0
      return sum + 1 + candidatesOf(one.trim()) * (looksAround ? elements : Math.max(climb, repeats))
    }, 0)
  }

  /** Takes out the text that a rule adds to elements if there is no more room for it. */
  function boundContent(rule: CSSRule & { style: CSSStyleDeclaration }): boolean {
    const { content } = rule.style
    const length = lengthOfContent(root, content)
    if (length === 0) return false
    const selectors = rule instanceof CSSStyleRule ? withoutArguments(rule.selectorText).split(',') : ['*']
    const letters =
      (length + LETTERS_OF_BOX) * selectors.reduce((sum, one) => sum + candidatesOf(one.trim()), 0)
    if (addedLetters + letters <= MAX_ADDED_LETTERS) {
      addedLetters += letters
      return false
    }
    rule.style.removeProperty('content')
    return true
  }

  function noteSizes({ selectorText, style }: CSSStyleRule): void {
    const factor = enlargement(style)
    if (factor <= 1) return
    for (const element of root.querySelectorAll(selectorText.includes('&') ? '*' : selectorText))
      noteEnlarged(element, factor)
  }

  function framesOf({ cssRules }: CSSKeyframesRule): number {
    const properties = [...cssRules].flatMap(rule => [...(rule as CSSKeyframeRule).style])
    const isCheap =
      elements + root.textContent.length / LETTERS_LIKE_ELEMENT < MAX_ANIMATED ||
      properties.every(name => CHANGES_NO_LAYOUT.test(name))
    return isCheap ? elements * elements : Infinity
  }

  /** `repeats`: how often a trial of the parent's selector is made for one of these. Returns whether it took something out. */
  function prune(parent: CSSStyleSheet | CSSGroupingRule | CSSStyleRule, repeats = 1): boolean {
    let isPruned = false
    for (let at = parent.cssRules.length - 1; at >= 0; at--) {
      const rule = parent.cssRules[at]!
      const cost =
        rule instanceof CSSStyleRule
          ? trialsOf(rule.selectorText) * repeats
          : rule instanceof CSSKeyframesRule
            ? framesOf(rule)
            : 0
      const isNeverKept = rule instanceof CSSPropertyRule || rule instanceof CSSCounterStyleRule
      if (trials + cost > MAX_TRIALS || isNeverKept) {
        parent.deleteRule(at)
        isPruned = true
        continue
      }
      trials += cost
      if (isStyled(rule)) {
        isPruned = withoutCostly(rule.style, hasRoomForFonts) || isPruned
        isPruned = boundContent(rule) || isPruned
      }
      if (rule instanceof CSSStyleRule) noteSizes(rule)
      const parents = rule instanceof CSSStyleRule ? rule.selectorText.split('&').length - 1 : 1
      if ('cssRules' in rule)
        isPruned = prune(rule as CSSGroupingRule, repeats * Math.max(1, parents)) || isPruned
    }
    return isPruned
  }

  return css => {
    if (css.length > MAX_CSS_LENGTH) return ''
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(css)
    // The parsed sheet has none.
    imports += css.match(/@import|@[\w-]*\\/gi)?.length ?? 0
    return prune(sheet) || imports > MAX_IMPORTS || css.includes('/*')
      ? [...sheet.cssRules].map(rule => rule.cssText).join('\n')
      : css
  }
}

const isStyled = (rule: CSSRule): rule is CSSRule & { style: CSSStyleDeclaration } =>
  'style' in rule && !(rule instanceof CSSFontFaceRule)

/** About how many letters a value of `content` shows, at most. */
function lengthOfContent(root: ParentNode, content: string): number {
  if (!/["(]/.test(content)) return 0
  const attributes = [...content.matchAll(/attr\(([\w-]+)/g)].map(([, name]) =>
    Math.max(0, ...[...root.querySelectorAll(`[${name}]`)].map(one => one.getAttribute(name!)!.length)),
  )
  const functions = content.split('(').length - 1
  return attributes.reduce(
    (sum, length) => sum + length,
    content.length - 2 + functions * LETTERS_OF_FUNCTION,
  )
}

/** Takes out what the browser would be busy with for long. Returns whether there was any. */
export function withoutCostly(style: CSSStyleDeclaration, hasRoomForFonts: FontRoom): boolean {
  const isWithoutRoom = style.fontFamily !== '' && !hasRoomForFonts(style.fontFamily)
  if (isWithoutRoom) style.removeProperty('font-family')
  return withoutSlowLooks(style) || isWithoutRoom
}

function withoutSlowLooks(style: CSSStyleDeclaration): boolean {
  const before = style.cssText
  if (!MAY_BE_COSTLY.test(before) && !MAY_BE_HUGE.test(before)) return false
  // Beside a variable, the text stands as the sender wrote it.
  if (before.includes('var(') && before.includes('\\')) style.cssText = ''
  for (const name of [...COSTLY, 'background', ...style]) {
    const value = style.getPropertyValue(name)
    // The app's own quotes have it.
    if (value !== CLIP_ABOVE && (COSTLY.includes(name) || isCostly(name, value))) style.removeProperty(name)
  }
  return style.cssText !== before
}

function isCostly(name: string, value: string): boolean {
  if (EMBEDDED_PICTURE.test(value) || value.split('url(').length > MAX_PICTURES_OF_VALUE + 1) return true
  if (name.startsWith('--'))
    return value.length > MAX_VARIABLE_LENGTH || /[\\]|var\(|url|gradient/i.test(value)
  if (SIGN.test(name)) return value.length > MAX_SIGN_LENGTH
  if (isHuge(name, value)) return true
  if (name === 'transform') return IN_SPACE.test(value)
  if (name === 'shape-outside') return value.length > MAX_SHAPE_LENGTH
  if (name === 'box-shadow') return value.length > MAX_SHADOWS_LENGTH || WIDE.test(value)
  return value.includes('gradient(') && value.replace(/url\([^()]*\)/g, '').length > MAX_GRADIENTS_LENGTH
}

/** What stands in brackets narrows a selector, but does not decide where it is tried. */
function withoutArguments(selector: string): string {
  let depth = 0
  let plain = ''
  for (const character of selector) {
    if ('(['.includes(character)) depth++
    if (depth === 0) plain += character
    if (')]'.includes(character)) depth--
  }
  return plain
}
