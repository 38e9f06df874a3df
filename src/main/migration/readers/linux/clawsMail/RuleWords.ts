interface ClawsRuleWord {
  text: string
  quoted: boolean
}

/** A line that does not follow the grammar of Claws Mail's rules. */
export class UnreadableRule extends Error {}

/** The words of a rule's line, taken one by one. Whatever is asked for and not there throws `UnreadableRule`. */
export class RuleWords {
  #words: ClawsRuleWord[]
  #at = 0

  constructor(line: string) {
    this.#words = tokenizeClawsRule(line)
  }

  get done(): boolean {
    return this.#at >= this.#words.length
  }

  /** Takes the next word if it is one of these keywords. */
  accept(...keywords: string[]): string | undefined {
    const word = this.#words[this.#at]
    return word && !word.quoted && keywords.includes(word.text) ? this.next() : undefined
  }

  next(kind?: 'quoted' | 'bare'): string {
    const word = this.#words[this.#at++]
    if (!word || (kind && word.quoted !== (kind === 'quoted'))) throw new UnreadableRule()
    return word.text
  }

  number(kind?: 'bare'): number {
    const text = this.next(kind)
    if (!text || !Number.isFinite(Number(text))) throw new UnreadableRule()
    return Number(text)
  }
}

function tokenizeClawsRule(line: string): ClawsRuleWord[] {
  const words: ClawsRuleWord[] = []
  const wordStart = /"|[^ \t"]+/g
  for (let found = wordStart.exec(line); found; found = wordStart.exec(line)) {
    if (found[0] !== '"') {
      words.push({ text: found[0], quoted: false })
      continue
    }
    let end = wordStart.lastIndex
    while (end < line.length && line[end] !== '"') end += line[end] === '\\' ? 2 : 1
    if (end >= line.length) throw new UnreadableRule()
    words.push({ text: line.slice(wordStart.lastIndex, end).replace(/\\(.)/gs, '$1'), quoted: true })
    wordStart.lastIndex = end + 1
  }
  return words
}
