/*
 * Builds the title, sender, date and description of an item from a mail, with labels and fallbacks
 * in the user's language.
 */
import { cleanSenderName, visibleDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import { formatLocale, t } from '#main/i18n/mainI18n.ts'
import type { ItemTexts } from '../../channels.ts'
import type { ActionContext } from '../../provider.ts'
import { htmlToMarkdown } from './htmlToMarkdown.ts'

const COMMON = 'settings.integrations.common'

/**
 * The user's own title wins, then the subject, then a translated placeholder.
 */
export function itemTitle(context: ActionContext, texts: ItemTexts): string {
  return texts.title || visibleDisplayText(context.subject) || t(`${COMMON}.mailUntitled`)
}

/**
 * Only the first sender counts; without an address the name stands alone.
 */
export function senderText({ from: [sender] }: ActionContext): string {
  const name = cleanSenderName(sender?.name, sender?.address) || t(`${COMMON}.mailUnknownSender`)
  const address = visibleDisplayText(sender?.address)
  return address ? `${name} <${address}>` : name
}

export function mailDateText({ date }: ActionContext): string {
  return date ? new Date(date).toLocaleString(formatLocale()) : ''
}

interface DescriptionForm {
  /** Without the body the description is one line. */
  includeBody: boolean | undefined
  boldLabels?: boolean
  /** Null for the mail's plain text in place of Markdown. */
  markdownLimit: number | null
}

/**
 * With the body, sender and date get a line each above a rule; without it they are joined by a
 * bar.
 */
export async function mailDescription(context: ActionContext, form: DescriptionForm): Promise<string> {
  const { includeBody, boldLabels, markdownLimit } = form
  const mark = includeBody && boldLabels ? '**' : ''
  const from = `${mark}${t(`${COMMON}.mailFromLabel`)}${mark} ${senderText(context)}`
  const date = `${mark}${t(`${COMMON}.mailDateLabel`)}${mark} ${mailDateText(context)}`
  if (!includeBody) return `${from} | ${date}`
  // Markdown needs both a limit and an HTML body. Otherwise the plain text is taken, or the
  // preview if that is empty.
  const body =
    markdownLimit && context.bodyHtml
      ? await htmlToMarkdown(context.bodyHtml, markdownLimit)
      : context.bodyText || context.preview
  return `${from}\n${date}\n\n---\n${body}`
}
