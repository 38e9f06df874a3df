/** Trials of a selector on an element that the browser gets through without a noticeable wait. */
const MAX_TRIALS = 3_000_000
const MAX_CSS_LENGTH = 300_000
/** A selector that looks at ancestors climbs the tree, and one that looks at siblings or inside tries them all. */
const CLIMB = 10

/**
 * A mail's style sheet without the rules that would keep the browser busy with this mail. Nearly every sheet
 * comes back as it is.
 */
export function boundedStyles(root: HTMLElement): (css: string) => string {
  const elements = root.getElementsByTagName('*').length
  const counts = new Map<string, number>()
  let trials = 0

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

  function trialsOf(selector: string): number {
    const looksAround = /~|:has\(| of /.test(selector)
    const plain = withoutArguments(selector)
    return plain.split(',').reduce((sum, one) => {
      const compounds = one.trim().split(/[\s>+~]+/)
      const [key] = /[.#][\w-]+|^[a-z][\w-]*/i.exec(compounds.at(-1)!) ?? []
      const candidates = key && !plain.includes('\\') ? countOf(key) : elements
      return sum + 1 + candidates * (looksAround ? elements : compounds.length > 1 ? CLIMB : 1)
    }, 0)
  }

  /** Returns whether it took something out. */
  function prune(parent: CSSStyleSheet | CSSGroupingRule | CSSStyleRule): boolean {
    let isPruned = false
    for (let at = parent.cssRules.length - 1; at >= 0; at--) {
      const rule = parent.cssRules[at]!
      const cost =
        rule instanceof CSSStyleRule
          ? trialsOf(rule.selectorText)
          : rule instanceof CSSKeyframesRule
            ? elements * elements
            : 0
      if (trials + cost > MAX_TRIALS) {
        parent.deleteRule(at)
        isPruned = true
        continue
      }
      trials += cost
      if (rule instanceof CSSStyleRule) isPruned = withoutBlur(rule.style) || isPruned
      if ('cssRules' in rule && !(rule instanceof CSSKeyframesRule))
        isPruned = prune(rule as CSSGroupingRule) || isPruned
    }
    return isPruned
  }

  return css => {
    if (css.length > MAX_CSS_LENGTH) return ''
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(css)
    return prune(sheet) ? [...sheet.cssRules].map(rule => rule.cssText).join('\n') : css
  }
}

/** Takes out what makes each frame of the window expensive to paint. Returns whether there was any. */
export function withoutBlur(style: CSSStyleDeclaration): boolean {
  const costly = ['filter', 'backdrop-filter'].filter(name =>
    /blur|shadow/.test(style.getPropertyValue(name)),
  )
  for (const name of costly) style.removeProperty(name)
  return costly.length > 0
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
