/*
 * Prints a mail as a PDF under the title of its item and derives a plain file name from that
 * title.
 */
import { renderMailPdf } from '#main/desktop/printing/printWindow.ts'
import { formatMailAddressDisplay } from '#main/foundation/addresses/displayTexts.ts'
import { escapeHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import type { ActionContext } from '../../provider.ts'
import type { PdfFile } from '../serviceRequests.ts'
import { mailDateText, senderText } from './mailTexts.ts'

const MAX_NAME_LENGTH = 80

/** No picture is fetched for it. */
export async function generateEmailPdf(context: ActionContext, title: string): Promise<PdfFile> {
  // Plain text is escaped before its line breaks become tags; the other way round the tags would
  // be escaped too.
  const bytes = await renderMailPdf({
    subject: title,
    from: senderText(context),
    to: context.to.map(formatMailAddressDisplay).filter(Boolean).join(', '),
    date: mailDateText(context),
    cc: '',
    attachments: [],
    imageSources: [],
    bodyHtml: context.bodyHtml || escapeHtml(context.bodyText).replaceAll('\n', '<br>'),
  })
  return { name: `${slugify(title)}.pdf`, bytes }
}

function slugify(title: string): string {
  // "Re: Offer #5" becomes "re offer 5" here and "re-offer-5" below.
  const words = title.toLowerCase().replace(/[^a-z0-9_ -]/g, '')
  // The cut comes before the trim, as it may leave a dash at the end.
  return words.replace(/[ -]+/g, '-').slice(0, MAX_NAME_LENGTH).replace(/^-|-$/g, '') || 'email'
}
