/** One `{{key}}` in the HTML of a template. */
interface TemplateVariable {
  key: string
  /** The matched text with its braces, from `start` to just before `end`. */
  placeholder: string
  start: number
  end: number
}

/** An editor may format a part of a key; any other tag means that there is no placeholder. */
const INLINE_TAG_NAMES = 'span|strong|b|em|i|u|s|strike|del|sub|sup|font|mark|code|a'
const INLINE_TAG = String.raw`</?(?:${INLINE_TAG_NAMES})(?=[\s/>])(?:[^>"'\r\n]|"[^"\r\n]{0,200}"|'[^'\r\n]{0,200}'){0,200}>`
const PLACEHOLDER = new RegExp(String.raw`\{\{((?:[^{}<\r\n]|${INLINE_TAG}){1,200}?)\}\}`, 'gi')
const INLINE_TAGS = new RegExp(INLINE_TAG, 'gi')
const NBSP = /&nbsp;|&#160;|&#x0*a0;|\u00a0/gi

/** In the order of the text, with repeats. */
export function findTemplateVariables(html: string | null | undefined): TemplateVariable[] {
  return [...(html ?? '').matchAll(PLACEHOLDER)]
    .map(({ 0: placeholder, 1: inner = '', index }) => ({
      key: inner.replace(INLINE_TAGS, '').replace(NBSP, ' ').trim(),
      placeholder,
      start: index,
      end: index + placeholder.length,
    }))
    .filter(({ key }) => key !== '')
}

/** Each key once. */
export function parseTemplateVariables(html: string | null | undefined): string[] {
  return [...new Set(findTemplateVariables(html).map(({ key }) => key))]
}
