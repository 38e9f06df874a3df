import { decodeHTML } from 'entities/decode'
import { escapeHtml } from '#main/mime/shared/PlainTextToHtml.ts'

const BLOCK_ELEMENTS = 'p|div|br|h[1-6]|li|ul|ol|table|thead|tbody|tr|td|th|blockquote|pre|hr'
const BLOCK_TAG = new RegExp(`</?(?:${BLOCK_ELEMENTS})\\b[^>]*>`, 'gi')
const OTHER_TAG = /<(?:\/?[a-z]|[!?])[^>]*>/gi

/** For a note that was typed as plain text: "Ask Bob <bob@example.org>" holds no tag. */
export function noteFromText(text: string): string {
  return escapeHtml(text).replace(/\r?\n/g, '<br>')
}

/** The trimmed markup, or null when it shows nothing: an empty editor still holds a paragraph and a line break. */
export function normalizeNoteInput(raw: unknown): string | null {
  if (typeof raw !== 'string') return null
  const shown = replaceTags(raw, /<[^>]*>/g, '').replace(/&nbsp;/gi, ' ')
  return shown.trim() === '' ? null : raw.trim()
}

/** What a note's markup reads as, in time linear in its length. */
export function notePlainText(note: unknown): string {
  if (typeof note !== 'string') return ''
  let text = cut(note, /<!--/g, /-->/g)
  text = cut(text, /<style\b/gi, /<\/style\s*>/gi)
  text = cut(text, /<script\b/gi, /<\/script\s*>/gi)
  text = replaceTags(replaceTags(text, BLOCK_TAG, ' '), OTHER_TAG, '')
  return decodeHTML(text).replace(/\s+/g, ' ').trim()
}

/** Removes every stretch from `start` to the next `end`; one without an end stays. */
function cut(text: string, start: RegExp, end: RegExp): string {
  let kept = ''
  let position = 0
  for (let opening = start.exec(text); opening; opening = start.exec(text)) {
    end.lastIndex = start.lastIndex
    if (!end.test(text)) break
    kept += text.slice(position, opening.index)
    position = start.lastIndex = end.lastIndex
  }
  return kept + text.slice(position)
}

/** Stops at the last ">": behind it every "<" would send the pattern to the end of the text in vain. */
function replaceTags(text: string, tag: RegExp, replacement: string): string {
  const end = text.lastIndexOf('>') + 1
  return text.slice(0, end).replace(tag, replacement) + text.slice(end)
}
