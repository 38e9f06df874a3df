import { escapeHtml } from '#main/bodies/shared/PlainTextToHtml.ts'

/** Typed text as one paragraph. Nothing in it is interpreted: no links, no quote levels. */
export function plainTextToComposeHtml(text: string): string {
  return text.trim() ? `<p>${escapeHtml(text).replace(/\r\n?|\n/g, '<br>')}</p>` : ''
}
