/** A node of the Atlassian Document Format. */
interface AdfNode {
  type: string
  attrs?: { level: number }
  content?: AdfNode[]
  text?: string
  marks?: { type: 'strong' | 'em' }[]
}

/** Knows paragraphs, line breaks, three levels of headings, rules, bold and italics; the rest stays as typed. */
export function textToAdf(text: string): AdfNode & { version: 1 } {
  const parts = paragraphsOf(text)
  // Jira refuses an empty document, and an empty text in one.
  return { version: 1, type: 'doc', content: (parts.length > 0 ? parts : [' ']).map(blockOf) }
}

export function paragraphsOf(text: string): string[] {
  return text
    .split(/(?:\r?\n){2,}/)
    .map(part => part.trim())
    .filter(Boolean)
}

function blockOf(part: string): AdfNode {
  if (/^-{3,}$/.test(part)) return { type: 'rule' }
  const [, signs, text] = /^(#{1,3})\s+(\S.*)$/.exec(part) ?? []
  if (signs) return { type: 'heading', attrs: { level: signs.length }, content: [{ type: 'text', text }] }
  const nodes = part.split(/\r?\n/).flatMap(line => [{ type: 'hardBreak' }, ...parseInlineFormatting(line)])
  return { type: 'paragraph', content: nodes.slice(1) }
}

function parseInlineFormatting(line: string): AdfNode[] {
  // Splitting gives plain text, bold text and italic text in turn.
  return line.split(/\*\*(.+?)\*\*|\*(.+?)\*/).flatMap((text, index): AdfNode[] => {
    const mark = ([undefined, 'strong', 'em'] as const)[index % 3]
    return text ? [{ type: 'text', text, ...(mark && { marks: [{ type: mark }] }) }] : []
  })
}
