import { normalizeAddressEntries } from '#main/bodies/shared/replyRecipients.ts'
import { type ComposeFont, defaultFontStyle } from '#main/compose/shared/composeDefaultFont.ts'
import { formatLocaleDateTime } from '#main/foundation/format/localeFormats.ts'
import type { Mail, MailAddress } from '#main/foundation/records/Mail.ts'
import { escapeHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { editableMail, editableNodes } from '#pages/editor/editableHtml.ts'
import { markForLong } from '#pages/editor/longQuotes.ts'
import { formatLocale } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'

/** A mail's text is what the user writes, then the signature, then the quote; the last two are marked. */

export const EMPTY_LINE = '<div><br></div>'
const QUOTE_STYLE = 'margin: 4px 0 8px; padding-left: 14px; border-left: 2px solid #c8ccd4'

const line = (text: string) => (text ? `<div>${escapeHtml(text)}</div>` : EMPTY_LINE)

export const linesOf = (text: string): string =>
  text
    .split(/\r\n?|\n/)
    .map(line)
    .join('')

export async function replyQuote(mail: Mail, html: string): Promise<string> {
  const intro = t('compose.quote.wrote', { date: dateOf(mail), sender: people(mail.mail_from) })
  return quote(
    `${line(intro)}<blockquote type="cite" style="${QUOTE_STYLE}">${markForLong(await editableMail(html))}</blockquote>`,
  )
}

export async function forwardQuote(mail: Mail, html: string): Promise<string> {
  const fields = [
    [t('common.from'), people(mail.mail_from)],
    [t('compose.quote.date'), dateOf(mail)],
    [t('common.subject'), mail.subject],
    [t('common.to'), people(mail.mail_to)],
    [t('common.cc'), people(mail.mail_cc)],
  ]
  const head = fields.filter(([, value]) => value).map(([name, value]) => line(`${name}: ${value}`))
  return quote(
    `${line(t('compose.quote.forwarded'))}${head.join('')}${EMPTY_LINE}<div>${markForLong(await editableMail(html))}</div>`,
  )
}

const quote = (html: string) => `${EMPTY_LINE}<div data-quote="">${html}</div>`

const dateOf = ({ date }: Mail) =>
  formatLocaleDateTime(date, formatLocale(), { dateStyle: 'medium', timeStyle: 'short' })

const people = (entries: MailAddress[]) =>
  normalizeAddressEntries(entries)
    .map(({ name, address }) => (name ? `${name} <${address}>` : address))
    .join(', ')

/** The editor's text as it is saved and sent: in the font that the user saw it in. */
export const wrappedText = (html: string, font: ComposeFont): string =>
  `<div data-text="" style="${defaultFontStyle(font)}">${html}</div>`

/** The editor's text from a saved one, which may also come from another program. */
export function unwrappedText(html: string): string {
  const nodes = editableNodes(html)
  const { childNodes, firstElementChild } = nodes
  const isWrapped =
    firstElementChild?.hasAttribute('data-text') &&
    [...childNodes].every(
      node => node === firstElementChild || (node.nodeType === Node.TEXT_NODE && !node.textContent?.trim()),
    )
  if (!isWrapped) return html
  for (const quoted of nodes.querySelectorAll('[data-quote] > :is(blockquote, div)'))
    quoted.innerHTML = markForLong(quoted.innerHTML)
  return firstElementChild!.innerHTML
}
