import { mailPreview } from './content/MailPreviewText.ts'
import type { ParsedMessage } from './parser/parsedMessage.ts'
import { plainTextToHtml } from './shared/PlainTextToHtml.ts'
import { mailBodySearchText } from './text/mailSearchText.ts'
import { applyTNEFToParsed } from './tnef/tnefExpansion.ts'

/** What the list and the search read of a body. */
export interface BodyDescription {
  preview: string
  searchText: string
}

/** What a parsed message shows: its HTML, else its text as HTML. */
export interface ShownBody {
  html: string | null
  text: string | null
  /** It comes out of a winmail.dat and takes the place of the message's own. */
  isFromTnef: boolean
  /** Only from a parser thread, which also describes it. */
  description?: BodyDescription
}

/** A winmail.dat among the attachments is replaced by the files it holds. */
export function shownBodyOf(parsed: ParsedMessage): ShownBody {
  if (parsed.shown) return parsed.shown
  const asHtml = (text: string | null | undefined) => (text ? plainTextToHtml(text, { flowed: false }) : null)
  const { html, text, applied } = applyTNEFToParsed(parsed, {
    html: parsed.html || asHtml(parsed.text),
    text: parsed.text,
    hasMimeHtml: Boolean(parsed.html),
  })
  return { html: applied ? (html ?? asHtml(text)) : html, text, isFromTnef: applied }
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
