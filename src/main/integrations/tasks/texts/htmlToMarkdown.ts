import { HTMLElement, type Node, parse, TextNode } from 'node-html-parser'
import { truncateWithEllipsis } from '#main/foundation/cutText.ts'
import { inThreadIf } from '#main/mime/parser/messageThreads.ts'
import { replaceUpToLastGt } from '#main/mime/text/LinearScan.ts'
import { cutOut } from '#main/mime/text/mailSearchText.ts'

/** Far more than fits into a description; it bounds the time that the parser takes. */
const MAX_HTML_LENGTH = 500_000
/** The parser may take half a second for the longest, and a rule may send each mail to a service. */
const MAX_LENGTH_HERE = 20_000
/** Every quote and table goes over its content once more, so nesting them would multiply the time. */
const MAX_CONTENT_LENGTH = 40_000

/** What stands before and behind the trimmed content of an element. */
const WRAPPERS = new Map(
  (
    [
      ['H1', '\n\n# ', '\n\n'],
      ['H2', '\n\n## ', '\n\n'],
      ['H3', '\n\n### ', '\n\n'],
      ['H4 H5 H6', '\n\n**', '**\n\n'],
      ['STRONG B', '**', '**'],
      ['EM I U', '*', '*'],
      ['S DEL STRIKE', '~~', '~~'],
      ['CODE', '`', '`'],
      ['PRE', '\n\n```\n', '\n```\n\n'],
    ] as const
  ).flatMap(([tags, ...around]) => tags.split(' ').map(tag => [tag, around] as const)),
)

/** Markup that cannot be converted gives its bare text. */
export const htmlToMarkdown = inThreadIf(
  (html: string) => html.length > MAX_LENGTH_HERE,
  'htmlToMarkdown',
  (html, maxLength: number): string => {
    const markup = html.slice(0, MAX_HTML_LENGTH)
    try {
      // A browser shows nothing behind a comment that never ends.
      const [visible] = cutOut(markup, '<!--', '-->', '').split('<!--', 1)
      const root = parse(visible!.replace(/<!doctype[^<>]*>/i, ''), {
        blockTextElements: { script: false, style: false, noscript: false },
        parseNoneClosedTags: true,
      })
      const lines = childrenOf(root).split('\n')
      const text = lines.map(line => line.trimEnd()).join('\n')
      return truncateWithEllipsis(text.replace(/\n{3,}/g, '\n\n').trim(), maxLength)
    } catch {
      const text = replaceUpToLastGt(markup, /<[^>]+>/g, ' ')
      return truncateWithEllipsis(text.replace(/\s+/g, ' ').trim(), maxLength)
    }
  },
)

const childrenOf = (element: HTMLElement) => element.childNodes.map(markdownOf).join('')
const contentOf = (element: HTMLElement) => childrenOf(element).trim().slice(0, MAX_CONTENT_LENGTH)
const block = (text: string) => `\n\n${text}\n\n`
const childElements = (element: HTMLElement, tags: string[]) =>
  element.children.filter(({ tagName }) => tags.includes(tagName))

function markdownOf(node: Node): string {
  if (node instanceof TextNode) return node.text.replaceAll('\u00A0', ' ')
  if (!(node instanceof HTMLElement)) return ''
  const around = WRAPPERS.get(node.tagName)
  if (around) return around[0] + contentOf(node) + around[1]
  switch (node.tagName) {
    case 'TITLE':
      return ''
    case 'BR':
      return '\n'
    case 'HR':
      return block('---')
    case 'P':
    case 'DIV':
      return block(childrenOf(node))
    case 'BLOCKQUOTE':
      return block(contentOf(node).replace(/^/gm, '> '))
    case 'A':
      return link(node)
    case 'IMG':
      return image(node)
    case 'UL':
    case 'OL':
      return list(node)
    case 'TABLE':
      return block(table(node))
    default:
      return childrenOf(node)
  }
}

function link(element: HTMLElement): string {
  const address = element.getAttribute('href')?.trim() ?? ''
  const text = contentOf(element)
  if (!address || /^(javascript|data):/i.test(address)) return text
  return text === address ? address : `[${text}](${address})`
}

function image(element: HTMLElement): string {
  const address = element.getAttribute('src')?.trim() ?? ''
  const text = element.getAttribute('alt') ?? ''
  if (!address || /^(data|cid):/i.test(address)) return text
  return text ? `![${text}](${address})` : address
}

function list(element: HTMLElement): string {
  let count = 0
  // Some programs put an inner list beside the points, not into one.
  const items = childElements(element, ['LI', 'UL', 'OL']).map(item =>
    item.tagName === 'LI'
      ? `${element.tagName === 'OL' ? `${++count}.` : '-'} ${contentOf(item)}`
      : list(item).trim().slice(0, MAX_CONTENT_LENGTH),
  )
  return `\n${items.join('\n')}\n`
}

/** A table inside a cell belongs to that cell alone; mails nest them deeply. */
function table(element: HTMLElement): string {
  const [head, ...rest] = [element, ...childElements(element, ['THEAD', 'TBODY', 'TFOOT'])]
    .flatMap(section => childElements(section, ['TR']))
    .map(row => childElements(row, ['TD', 'TH']).map(cell => contentOf(cell).replace(/(?<!\\)\|/g, '\\|')))
  if (!head) return childrenOf(element)
  return [head, head.map(() => '---'), ...rest].map(cells => `| ${cells.join(' | ')} |`).join('\n')
}
