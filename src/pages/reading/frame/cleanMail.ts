import DOMPurify from 'dompurify'
import { boundedHtml } from './boundedHtml.ts'
import { pictureRoom } from './boundedPictures.ts'
import { boundedStyles, withoutCostly } from './boundedStyles.ts'
import { boundTables } from './boundedTables.ts'
import { holdInlinePictures } from './inlinePictures.ts'

/** What a percent of the window's height becomes: the frame is as high as its content, so `100vh` would grow forever. */
const PIXELS_PER_VH = 6
/** An address is matched only to be passed over: a picture in base64 may hold anything. */
const VIEWPORT_HEIGHT = /url\([^()]*\)|(?<![\w.-])(\d{1,4}(?:\.\d{1,4})?)[dsl]?v(?:h|b|min|max)\b/gi
const CSS_URL = /url\(\s*(?:"([^"]{1,4096})"|'([^']{1,4096})'|([^\s"'()]{1,4096}))\s*\)/gi
const OWN_COLORS = /(?:^|[;{\s])(?:background(?:-color|-image)?|color)\s*:/i
/** What a body that was made from plain text never holds. */
const NOT_FROM_TEXT = /\n|<(?!\/?(?:br|blockquote|a)\b)/

const PURIFY = {
  USE_PROFILES: { html: true },
  WHOLE_DOCUMENT: true,
  RETURN_DOM: true,
  FORBID_TAGS: [
    'form',
    'input',
    'button',
    'select',
    'textarea',
    'audio',
    'video',
    'source',
    'track',
    'dialog',
    'template',
    'title',
  ],
  FORBID_ATTR: [
    'target',
    'srcset',
    'download',
    'autofocus',
    'tabindex',
    'popover',
    'inert',
    'contenteditable',
  ],
}

export interface CleanMail {
  /** Belongs to a document that loads nothing. Move its nodes; written out and parsed again they may differ. */
  root: HTMLElement
  /** The web addresses of its pictures, each once. */
  remotePictures: string[]
  /** The sender chose colors, and counted on white behind them. */
  hasOwnColors: boolean
  /** Its blanks and tabs are meant as they stand. */
  isPlainText: boolean
}

/** A mail's HTML without anything that runs, submits or plays. It still names remote pictures: only a frame's policy holds those back. */
export function cleanMail(html: string): CleanMail {
  const root = DOMPurify.sanitize(boundedHtml(html), PURIFY) as unknown as HTMLElement
  holdInlinePictures(root)
  boundTables(root)
  const boundStyles = boundedStyles(root)
  const pictures = new Set<string>()
  let hasOwnColors = root.querySelector('[bgcolor], [background], font[color], body[text]') !== null

  const notePicture = (address: string | null | undefined) => {
    const url = webAddress(address)
    if (url) pictures.add(url)
  }
  const readCss = (css: string) => {
    for (const [, double, single, bare] of css.matchAll(CSS_URL)) notePicture(double ?? single ?? bare)
    hasOwnColors ||= OWN_COLORS.test(css)
    return css.replace(VIEWPORT_HEIGHT, (found, percent) =>
      percent ? `${Number(percent) * PIXELS_PER_VH}px` : found,
    )
  }

  for (const sheet of root.querySelectorAll('style')) {
    // Written out anew, an escaped "</style>" stands in plain, and would end the sheet where the mail is printed or copied.
    sheet.textContent = readCss(boundStyles(sheet.textContent)).replaceAll('</', '<\\/')
  }
  for (const element of root.querySelectorAll<HTMLElement>('[style]')) {
    withoutCostly(element.style)
    const css = element.getAttribute('style')!
    const bounded = readCss(css)
    if (bounded !== css) element.setAttribute('style', bounded)
  }
  const hasRoomFor = pictureRoom()
  for (const name of ['src', 'background']) {
    for (const element of root.querySelectorAll(`[${name}]`)) {
      const address = element.getAttribute(name)
      if (/^\s*d\s*a\s*t\s*a\s*:/i.test(address ?? '') && !hasRoomFor(address!)) element.removeAttribute(name)
      else notePicture(address)
    }
  }
  return { root, remotePictures: [...pictures], hasOwnColors, isPlainText: !NOT_FROM_TEXT.test(html) }
}

function webAddress(address: string | null | undefined): string | null {
  const url = URL.parse((address ?? '').trim().replace(/^\/\//, 'https://'))
  return url?.protocol === 'https:' || url?.protocol === 'http:' ? url.href : null
}
