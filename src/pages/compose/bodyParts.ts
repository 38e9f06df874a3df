import { CLIP_ABOVE } from '#main/bodies/shared/heldMail.ts'
import { type ComposeFont, defaultFontStyle } from '#main/compose/shared/composeDefaultFont.ts'
import { isFilledIn } from '#main/foundation/addresses/addressHeaders.ts'
import { visibleDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import { formatLocaleDateTime } from '#main/foundation/format/localeFormats.ts'
import { beginsRightToLeft, hasRightToLeft } from '#main/foundation/format/textDirection.ts'
import type { Mail, MailAddress } from '#main/foundation/records/Mail.ts'
import { escapeHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { editableHtml, editableMail, longHtmlOf, ownMail } from '#pages/editor/editableHtml.ts'
import { markForComing, markForLong } from '#pages/editor/longQuotes.ts'
import { quoteBar } from '#pages/editor/writtenOut.ts'
import { formatLocale } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { isLongToClean } from '#pages/reading/frame/cleanAway.ts'
import { isFromText } from '#pages/reading/frame/cleanMail.ts'
import { lacksText } from './composition.ts'

/** A mail's text is what the user writes, then the signature, then the quote; the last two are marked. */

export const EMPTY_LINE = '<div><br></div>'
/** Each line of a plain text has a direction of its own, as in the mail. */
const LINES_STYLE = 'unicode-bidi: plaintext'
/** What the styles of a quoted mail move or paint must not cover the user's words above it before the readers' eyes. */
const HELD_STYLE = `display: flow-root; position: relative; transform: translate(0); clip-path: ${CLIP_ABOVE}`
const quoteStyle = ({ mail_preview: text }: Mail) =>
  `margin: 4px 0 8px; ${quoteBar(beginsRightToLeft(text ?? ''))}; ${LINES_STYLE}; ${HELD_STYLE}`

const line = (text: string) => (text ? `<div>${escapeHtml(text)}</div>` : EMPTY_LINE)

export const linesOf = (text: string): string =>
  text
    .split(/\r\n?|\n/)
    .map(line)
    .join('')

/** Null for a text that cannot be had. */
type QuotedText = string | Promise<string | null>

export function replyQuote(mail: Mail, html: QuotedText): string {
  const intro = t('compose.quote.wrote', {
    date: dateOf(mail),
    sender: people(mail.mail_from) || t('reading.unknownSender'),
  })
  return quote(
    `${line(intro)}<blockquote type="cite" style="${quoteStyle(mail)}">${quotable(mail, html)}</blockquote>`,
  )
}

export function forwardQuote(mail: Mail, html: QuotedText): string {
  const fields = [
    [t('common.from'), people(mail.mail_from)],
    [t('compose.quote.date'), dateOf(mail)],
    [t('common.subject'), mail.subject],
    [t('common.to'), people(mail.mail_to)],
    [t('common.cc'), people(mail.mail_cc)],
  ]
  const head = fields.filter(([, value]) => value).map(([name, value]) => line(`${name}: ${value}`))
  return quote(
    `${line(t('compose.quote.forwarded'))}${head.join('')}${EMPTY_LINE}<div style="padding: 1px 0; ${LINES_STYLE}; ${HELD_STYLE}">${quotable(mail, html)}</div>`,
  )
}

/**
 * The user can write while a mail is still being fetched, or a long one cleaned. A draft that lacks the quote waits for
 * it, and gets it when it is opened again.
 */
function quotable({ pid }: Mail, html: QuotedText): string {
  if (typeof html === 'string' && !isLongToClean(html))
    return markForLong(withBlanks(withoutOwnNotes(editableHtml(html)), html))
  const gap = `<div data-quote-of="${pid}"></div>`
  const clean = Promise.resolve(html).then(text =>
    text === null
      ? gap
      : editableMail(text)
          .then(longHtmlOf)
          .then(quoted => withBlanks(withoutOwnNotes(quoted), text)),
  )
  return markForComing(
    clean.catch(error => {
      console.error('A mail could not be quoted:', error)
      noteMissingText()
      return gap
    }),
    gap,
  )
}

/** HTML would join them, or drop those that a line begins with. */
const BLANKS = /\t| {2}|(?:^|<br>|<\/?blockquote>) /

/** In a plain text they are meant as they stand: it may be code. */
const withBlanks = (clean: string, source: string): string =>
  isFromText(source) && BLANKS.test(source)
    ? `<div style="white-space: pre-wrap; ${LINES_STYLE}">${clean}</div>`
    : clean

/** The number of the mail that a quote waits for, and what is noted of the signature, mean nothing to others. */
export const withoutOwnNotes = (html: string): string =>
  html.replace(/<div\b[^<>]*/g, tag => tag.replace(/ data-(?:quote-of|chosen|lines)="[^"]*"/g, ''))

/** Something of the mail that is quoted cannot be had. */
export function noteMissingText(): void {
  lacksText.value = true
  useToast().add({ type: 'warning', message: t('compose.window.incompleteSource'), timeoutMs: 0 })
}

const quote = (html: string) => `${EMPTY_LINE}<div data-quote="">${html}</div>`

const dateOf = ({ date }: Mail) =>
  formatLocaleDateTime(date, formatLocale(), { dateStyle: 'medium', timeStyle: 'short' })

const people = (entries: MailAddress[]) =>
  entries
    .map(entry => {
      const name = visibleDisplayText(entry.name)
      const address = isFilledIn(entry.address ?? '') ? '' : (entry.address ?? '').trim().toLowerCase()
      return name && address ? `${name} <${address}>` : name || address
    })
    .filter(Boolean)
    .join(', ')

/** The editor's text as it is saved and sent: in the font and the directions that the user saw it in. */
export const wrappedText = (html: string, font: ComposeFont): string =>
  `<div data-text="" style="${defaultFontStyle(font)}">${withDirections(html)}</div>`

/** A draft that lacks the files of the mail that it forwards gets them when it is opened again. */
export const lackingFilesOf = (text: string, pid: number | null): string =>
  pid === null ? text : text.replace('data-text=""', `data-text="${pid}"`)

export const filesLackingIn = (text: string | null | undefined): number =>
  Number(/^<div data-text="(\d+)"/.exec(text ?? '')?.[1])

const BLOCK_WITH_TEXT = /<(?:div|ul|ol)\b(?![^<>]*\sdir=|><br><\/div>)/g

/** The editor shows each line in its own direction, other programs only when the line says so. A quote stays as it came. */
function withDirections(html: string): string {
  const [own = ''] = html.split('<div data-quote=', 1)
  return hasRightToLeft(own) ? own.replace(BLOCK_WITH_TEXT, '$& dir="auto"') + html.slice(own.length) : html
}

/**
 * The editor's text from a saved one, which may also come from another program. `quotedMail` finds the mail whose quote
 * is missing, since the app ended before it came.
 */
export async function unwrappedText(
  html: string,
  quotedMail?: (pid: number) => Promise<{ source: Mail; html: QuotedText } | null>,
): Promise<string> {
  const nodes = await ownMail(html)
  const { childNodes, firstElementChild } = nodes
  const isWrapped =
    firstElementChild?.hasAttribute('data-text') &&
    [...childNodes].every(
      node => node === firstElementChild || (node.nodeType === Node.TEXT_NODE && !node.textContent?.trim()),
    )
  if (!isWrapped) return markForLong(withBlanks(await longHtmlOf(nodes), html), { isOwn: true })
  await markOwnText(firstElementChild!)
  for (const quoted of nodes.querySelectorAll('[data-quote] > :is(blockquote, div)'))
    quoted.innerHTML = markForLong(await longHtmlOf(quoted))
  const gap = quotedMail && nodes.querySelector<HTMLElement>('div[data-quote-of]')
  const quoted = gap && (await quotedMail(Number(gap.dataset.quoteOf)))
  if (quoted) {
    gap.insertAdjacentHTML('afterend', quotable(quoted.source, quoted.html))
    // The user may have written there.
    if (gap.textContent || gap.querySelector('img')) gap.removeAttribute('data-quote-of')
    else gap.remove()
  }
  return firstElementChild!.innerHTML
}

/** Of the user's own text; the editor takes a shorter one in a moment. */
const LONG_TEXT = 60_000
const LONG_OF_ELEMENTS = 1_000

/** What the user wrote before is shown in portions, like a quote. The first line stays for the caret. */
async function markOwnText(text: Element): Promise<void> {
  const part = text.ownerDocument.createElement('div')
  const rest = [...text.childNodes].slice(1)
  const end = rest.findIndex(
    node => node instanceof Element && node.matches('[data-quote], [data-signature]'),
  )
  const written = end < 0 ? rest : rest.slice(0, end)
  const length = written.reduce((sum, { textContent }) => sum + (textContent?.length ?? 0), 0)
  const behind = end < 0 ? null : rest[end]!
  part.append(...written)
  if (length > LONG_TEXT || part.getElementsByTagName('*').length > LONG_OF_ELEMENTS)
    part.innerHTML = markForLong(await longHtmlOf(part), { isOwn: true })
  for (const node of [...part.childNodes]) text.insertBefore(node, behind)
}
