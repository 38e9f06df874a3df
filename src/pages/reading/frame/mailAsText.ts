import { plainTextToHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { boundedHtml } from './boundedHtml.ts'

/** The words of a mail whose HTML keeps the browser busy for too long. */
export function mailAsText(html: string): string {
  const lines = boundedHtml(html).replace(/<(?:br|\/(?:p|div|tr|li|h\d|blockquote))>/gi, '\n$&')
  const { body } = new DOMParser().parseFromString(lines, 'text/html')
  for (const style of body.querySelectorAll('style, script, title')) style.remove()
  return plainTextToHtml(body.textContent.replace(/\n\s*\n\s*/g, '\n\n').trim())
}
