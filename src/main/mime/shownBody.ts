import { mailPreview } from './content/MailPreviewText.ts'
import type { ParsedMessage } from './parser/parsedMessage.ts'
import { plainTextToHtml } from './shared/PlainTextToHtml.ts'
import { PART_MARK } from './shared/partMark.ts'
import { mailBodySearchText, textOfHtml } from './text/mailSearchText.ts'
import { applyTNEFToParsed, isUnusableBody } from './tnef/tnefExpansion.ts'

/** What the list and the search read of a body. */
export interface BodyDescription {
  preview: string
  searchText: string
}

/** What a parsed message shows: its HTML, else its text as HTML. */
export interface ShownBody {
  html: string | null
  text: string | null
  /** It comes out of a winmail.dat, below what only the message's own text says. */
  isFromTnef: boolean
  /** Only from a parser thread, which also describes it. */
  description?: BodyDescription
}

/** A winmail.dat among the attachments is replaced by the files it holds. */
export function shownBodyOf(parsed: ParsedMessage): ShownBody {
  if (parsed.shown) return parsed.shown
  const asHtml = (text: string | null | undefined) => (text ? plainTextToHtml(text) : null)
  const ownHtml = parsed.html || asHtml(parsed.text)
  const { html, text, applied } = applyTNEFToParsed(parsed, {
    html: ownHtml,
    text: parsed.text,
    hasMimeHtml: Boolean(parsed.html),
  })
  if (!applied) return { html, text, isFromTnef: false }
  const unpacked = html ?? asHtml(text) ?? ''
  const ownWords = isUnusableBody(ownHtml ?? '') ? null : asHtml(linesMissingIn(unpacked, parsed.text))
  return { html: ownWords ? ownWords + PART_MARK + unpacked : unpacked, text, isFromTnef: true }
}

/** What a sender writes himself stands above all that he passes on. */
const COMPARED_CHARS = 20_000
const COMPARED_LINES = 500
const COMPARED_PAGE_CHARS = 50_000
/** A plain text names the targets of its links and pictures, and a page does not show them. */
const TARGETS = /<?\b(?:https?|mailto|cid):[^\s>\]]*/gi

/**
 * Outlook sends a plain form of the text beside its winmail.dat. Who passes on one that he could not open writes something
 * else, which would be lost: the lines of a text that a page does not say.
 */
function linesMissingIn(page: string, text: string | null | undefined): string {
  const lettersOf = (written: string) => written.replace(/[^\p{L}\p{N}]+/gu, '').toLowerCase()
  const withoutTargets = (written: string) => written.replace(TARGETS, '')
  const said = lettersOf(withoutTargets(textOfHtml(page))).slice(0, COMPARED_PAGE_CHARS)
  // Piece by piece: letters that the charset of the plain form lacks have become question marks.
  const isMissing = (line: string) => {
    const runs = withoutTargets(line).split('?')
    const pieces = runs.flatMap(run => lettersOf(run).match(/.{1,20}/gsu) ?? [])
    return pieces.filter(piece => !said.includes(piece)).length * 2 >= Math.max(1, pieces.length)
  }
  return (text ?? '')
    .slice(0, COMPARED_CHARS)
    .split('\n', COMPARED_LINES)
    .filter(line => !line.trim() || isMissing(line))
    .join('\n')
    .trim()
}

export function describeBody({
  html,
  text,
}: {
  html?: string | null
  text?: string | null
}): BodyDescription {
  return { preview: mailPreview({ html, text }), searchText: mailBodySearchText(html) }
}
