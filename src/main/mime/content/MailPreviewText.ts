import { HTMLElement, type Node, parse, TextNode } from 'node-html-parser'
import { isPlaceholderBody } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import {
  cutOut,
  foldInvisibleGaps,
  mailBodySearchText,
  withoutInvisibleElements,
} from '../text/mailSearchText.ts'

// The line under the subject in a mail list. Every step is bounded, so a large mail costs no more than a small one.

const PREVIEW_CHARS = 700
/** The parser gets no more of the cleaned HTML. */
const MAX_PARSE_CHARS = 100_000
/** The parser takes the square of this time for elements that never end. */
const MAX_OPEN_ELEMENTS = 1_000
/** No more text is collected from the HTML. */
const WALK_BUDGET = 4 * PREVIEW_CHARS
/** A preview is made of this much text; links and filler characters take most of it. */
const SOURCE_BUDGET = 16 * PREVIEW_CHARS

const BLOCK_ELEMENTS = new Set(
  `address article aside blockquote br caption center dd details dialog div dl dt fieldset figcaption figure
  footer form h1 h2 h3 h4 h5 h6 header hgroup hr li main nav ol p pre section summary table tbody td tfoot th
  thead tr ul`.split(/\s+/),
)
/** Who answers below a quote begins with a line such as "On Tuesday, Ann wrote:", maybe behind a greeting. */
const LONGEST_BEFORE_QUOTE = 250
const SIGNATURE_START = /^\s*-- ?\n/
const SKIPPED_ELEMENTS = new Set(['head', 'title', 'xml', 'template'])

const BRACKET_PLACEHOLDERS = /\[(?:cid:|image:\s|https?:\/\/|mailto:)[^\]\n]*\]/gi
const ANGLE_URLS = /<(?:https?:\/\/|ftp:\/\/|mailto:)[^\s>]*>/gi
const BARE_URLS = /(?:https?:\/\/|ftp:\/\/|\bwww\.)\S+/gi
const QUOTE_MARKERS = /^[ \t]*(?:>[ \t]?)+/gm
/** A joiner between two visible characters belongs to the writing; any other is padding. */
const LONE_JOINERS = /(?<=^|\s|\u200c|\u200d)(?:\u200c|\u200d)|(?:\u200c|\u200d)(?=$|\s|\u200c|\u200d)/g

/** From the HTML body, or from the text part when that has no text to show. */
export function mailPreview({ html, text }: { html?: unknown; text?: unknown }): string {
  return previewFromHtml(html) || previewFromText(text)
}

export function previewFromHtml(html: unknown): string {
  if (typeof html !== 'string' || isPlaceholderBody(html)) return ''
  const withoutComments = cutOut(html.replace(/<!doctype[^<>]*>/gi, ''), '<!--', '-->', '')
  // A head that is still there never ends, and the parser would put the text into it.
  const start = dropDownlevelConditionals(withoutInvisibleElements(withoutComments, ''))
    .slice(0, MAX_PARSE_CHARS)
    .replace(/<head\b[^<>]*>/gi, '')
  // A browser hides a comment that never ends, and so a tag that was cut off.
  const visible = untilTooDeep(start.split('<!--', 1)[0]!.replace(/<\/?[a-z][^<>]*$/i, ''))
  try {
    const blockTextElements = { script: false, style: false, noscript: false }
    return finishPreview(visibleText(parse(visible, { blockTextElements, parseNoneClosedTags: true })))
  } catch (error) {
    console.error('previewFromHtml: parser failed, using the search text', error)
    return finishPreview(mailBodySearchText(visible))
  }
}

export function previewFromText(text: unknown): string {
  if (typeof text !== 'string') return ''
  return finishPreview(text.slice(0, SOURCE_BUDGET).replace(/\r\n?/g, '\n').replace(QUOTE_MARKERS, ''))
}

/**
 * Of a mail whose encrypted subject stands above its text: there the list shows it. The `subject` of its row stays as it
 * came, since an answer repeats that in the open.
 */
export function previewWithSubject(preview: string, subject: string): string {
  const line = previewFromText(subject)
  return preview.startsWith(line) ? `${line}\n${preview.slice(line.length).trimStart()}` : preview
}

function untilTooDeep(html: string): string {
  let open = 0
  for (const { 0: tag, index } of html.matchAll(
    /<(?:\/|(?!(?:br|img|hr|meta|link|input|col|wbr)\b)(?=[a-z]))/gi,
  )) {
    open = Math.max(0, open + (tag === '</' ? -1 : 1))
    if (open > MAX_OPEN_ELEMENTS) return html.slice(0, index)
  }
  return html
}

/** Takes out the markers "<![if …]>" and "<![endif]>"; what stands between them is shown by every browser. */
function dropDownlevelConditionals(html: string): string {
  return html.replace(/<!\[(?:if[^\]<]*|endif)\]>/gi, '')
}

/** Without a quote that stands above the answer, unless there is no answer. */
function visibleText(root: Node): string {
  const { above, text } = collectText(root, true)
  return text.trim() === '' || SIGNATURE_START.test(text) ? collectText(root, false).text : above + text
}

/** Without recursion: the sender decides how deep the elements nest. */
function collectText(root: Node, isForAnswer: boolean): { above: string; text: string } {
  const pending: (Node | '\n')[] = [root]
  let above = ''
  let text = ''
  let collected = 0
  for (let node = pending.pop(); node && collected < WALK_BUDGET; node = pending.pop()) {
    if (node === '\n') {
      text += node
    } else if (node instanceof TextNode) {
      // The indentation of nested tables must not use up the budget.
      const words = node.text.replace(/\s+/g, ' ')
      text += words
      collected += words.trim().length
    } else if (node instanceof HTMLElement) {
      const name = node.rawTagName?.toLowerCase()
      if (SKIPPED_ELEMENTS.has(name)) continue
      if (isForAnswer && isQuote(node, name) && isBeforeQuote(text)) {
        above += answerAbove(text)
        text = ''
        continue
      }
      if (BLOCK_ELEMENTS.has(name)) {
        text += '\n'
        pending.push('\n')
      }
      for (const child of node.childNodes.toReversed()) pending.push(child)
    }
  }
  return { above, text }
}

/** Mails that indent their text do it with styles. */
const isQuote = (element: HTMLElement, name: string) =>
  name === 'blockquote' && (!element.getAttribute('style') || /\bcite\b|quote/i.test(element.rawAttrs))

function isBeforeQuote(text: string): boolean {
  const line = text.trim()
  return line === '' || (line.length <= LONGEST_BEFORE_QUOTE && /[:：]$/.test(line))
}

/** A short answer may stand above the quote, and only a footer below it. */
function answerAbove(beforeQuote: string): string {
  const lines = beforeQuote.trim().split(/\s*\n\s*/)
  // The line that introduces the quote, which may be broken, and a greeting.
  do lines.pop()
  while (/[,，]$/.test(lines.at(-1) ?? ''))
  return `${lines.join('\n')}\n`
}

function finishPreview(source: string): string {
  const withoutLinks = source
    .slice(0, SOURCE_BUDGET)
    .replace(BRACKET_PLACEHOLDERS, ' ')
    .replace(ANGLE_URLS, ' ')
    .replace(BARE_URLS, ' ')
  const text = foldInvisibleGaps(withoutLinks).replace(LONE_JOINERS, '').replace(/\s+/g, ' ').trim()
  if (text.length <= PREVIEW_CHARS) return text
  const cut = text.slice(0, PREVIEW_CHARS).replace(/[\ud800-\udbff]$/, '')
  return `${cut.trimEnd()}…`
}
