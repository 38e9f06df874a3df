import DOMPurify from 'dompurify'
import { beginsRightToLeft, hasRightToLeft } from '#main/foundation/format/textDirection.ts'
import { isNamedPhoto } from '#main/foundation/mails/namedPictures.ts'
import { pictureRoom } from '#main/mime/shared/pictureRoom.ts'
import { fontRoom } from './boundedFonts.ts'
import { boundedHtml } from './boundedHtml.ts'
import { boundEnlarged, enlargement } from './boundedSizes.ts'
import { boundedStyles, withoutCostly } from './boundedStyles.ts'
import { boundTables } from './boundedTables.ts'
import { holdInlinePictures } from './inlinePictures.ts'
import { joinedPages, partsOfBody, stylesOfPart } from './mailParts.ts'
import { quotedIn } from './quotedHistory.ts'

/** What a percent of the window's height becomes: the frame is as high as its content, so `100vh` would grow forever. */
const PIXELS_PER_VH = 6
/** An address is matched only to be passed over: a picture in base64 may hold anything. */
const VIEWPORT_HEIGHT = /url\([^()]*\)|(?<![\w.-])(\d{1,4}(?:\.\d{1,4})?)[dsl]?v(?:h|b|min|max)\b/gi
/**
 * Asks for the theme. A dark one would be met in a dark app too, where a mail with colors of its own lies on white. No
 * width is as large as what takes its place, and a frame may have none yet.
 */
const THEME = /prefers-color-scheme\s*:\s*(?:dark|(light))/gi
/** A page that is somewhat wider than the pane shrinks to fit. In its layout for phones it would need several screens. */
const PHONE = /\(\s*(max|min)-width\s*:\s*(?:6[4-9]|7[0-2])\dpx/gi
/** With it, a dark app would have the system's color of letters white on white. */
const SCHEME = /(?<![\w-])color-scheme\s*:[^;{}]*/gi
const CSS_URL = /url\(\s*(?:"([^"]{1,4096})"|'([^']{1,4096})'|([^\s"'()]{1,4096}))\s*\)/gi
/** Whatever can draw a box or a bar; comments and escapes could hide it. A thin line at the side is that of a quote, and white is the page. */
const OWN_LOOK = new RegExp(
  [
    String.raw`\\|/\*`,
    String.raw`(?<![\w-])(?:background(?:-color|-image)?|outline|(?:box|text)-shadow)\s*:(?!\s*(?:white|#fff(?:fff)?|rgb\(255, ?255, ?255\)|transparent|none)\s*(?:[;}!]|$))`,
    String.raw`(?<![\w-])border(?:-(?:top|bottom|block|image|width|style)[\w-]*)?\s*:(?!\s*(?:0(?:p[xt])?|(?:medium\s+)?none)\s*(?:[;}!]|$))`,
    String.raw`(?<![\w-])border-(?:left|right|inline)[\w-]*\s*:[^;}]{0,200}(?:\d\d(?:\.\d+)?p[xt]|\d(?:r?em|ex|ch|v\w+|in|cm|mm|pc|q)\b)`,
    String.raw`src\s*:[^;}]{0,200}data:`,
    String.raw`text-(?:decoration[\w-]*\s*:[^;}]{0,200}\d|stroke)`,
  ].join('|'),
  'i',
)
const LOOKS_OF_ELEMENTS =
  '[bgcolor]:not([bgcolor="#ffffff" i]), [background], [border]:not([border="0"]), hr[size], hr[noshade], hr[color], img, mark, fieldset, meter, progress, [data-button]'
/** Blocks in a row, or the corner of a frame. A row of dashes only parts a text. */
const DRAWN_BOX =
  /(?:[\u2580-\u25ac\u2b1b\u2b1c\u{1f7e5}-\u{1f7eb}]\s?){3}|[\u250c-\u250f\u2552-\u2554\u256d]/u
/** What a body that was made from plain text never holds. */
const NOT_FROM_TEXT = /\n|<(?!\/?(?:br|blockquote|a)\b)/

const purify = DOMPurify(window)
purify.setConfig({
  USE_PROFILES: { html: true },
  WHOLE_DOCUMENT: true,
  RETURN_DOM: true,
  // Without its `text`, a body may have black letters on the black of `bgcolor`; the others are distances.
  ADD_ATTR: ['text', 'link', 'leftmargin', 'topmargin', 'marginwidth', 'marginheight', 'hspace', 'vspace'],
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
  // The choices would stand there as text.
  ADD_FORBID_CONTENTS: ['select'],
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
})

export const isCleanAttribute = ({ localName }: Element, name: string, value: string): boolean =>
  purify.isValidAttribute(localName, name, value)

export const isFromText = (html: string): boolean => !NOT_FROM_TEXT.test(html)

export interface Findings {
  /** The web addresses of its pictures, each once. */
  remotePictures: string[]
  /** The pictures that do not stand in quoted mails alone. */
  ownPictures: string[]
  /** The mail draws boxes or shows pictures, which could pass for the app's. */
  hasOwnLook: boolean
  /** Its blanks and tabs are meant as they stand. */
  isPlainText: boolean
}

export interface CleanMail extends Findings {
  /** Belongs to a document that loads nothing. Move its nodes; written out and parsed again they may differ. */
  root: HTMLElement
}

/** Below zero, as the user's own text may hold more: it was bounded piece by piece when it was pasted or quoted. */
const roomForOwn = () => ({ elements: -160_000, attributes: -1_000_000, pictures: -8_000 })

/** A mail's HTML without anything that runs, submits or plays. It still names remote pictures: only a frame's policy holds those back. */
export function cleanMail(html: string, { isOwn = false } = {}): CleanMail {
  const taken = isOwn ? roomForOwn() : { elements: 0, attributes: 0, pictures: 0 }
  const root = joinedPages(
    partsOfBody(html).map(part => purify.sanitize(boundedHtml(part, taken)) as unknown as HTMLElement),
  )
  holdInlinePictures(root)
  boundTables(root)
  const hasRoomForFonts = fontRoom()
  const enlarged = new Map<Element, number>()
  const noteEnlarged = (element: Element, factor: number) =>
    enlarged.set(element, Math.max(factor, enlarged.get(element) ?? 1))
  const boundStyles = boundedStyles(root, hasRoomForFonts, noteEnlarged)
  const pictures = new Set<string>()
  const ownPictures = new Set<string>()
  const isQuoted = quotedIn(root)
  let hasOwnLook = root.querySelector(LOOKS_OF_ELEMENTS) !== null
  const isPlainText = isFromText(html)
  hasOwnLook ||= !isPlainText && DRAWN_BOX.test(root.textContent)

  const notePicture = (address: string | null | undefined, element: Element) => {
    const url = webAddress(address)
    if (!url) return
    pictures.add(url)
    if (!isQuoted(element)) ownPictures.add(url)
  }
  const readCss = (css: string, element: Element) => {
    for (const [, double, single, bare] of css.matchAll(CSS_URL))
      notePicture(double ?? single ?? bare, element)
    return css
      .replace(VIEWPORT_HEIGHT, (found, percent) =>
        percent ? `${Number(percent) * PIXELS_PER_VH}px` : found,
      )
      .replace(THEME, (_, light) => (light ? 'min-width: 0px' : 'min-width: 10000000px'))
      .replace(PHONE, (_, edge) => (edge === 'max' ? '(max-width: 640px' : '(min-width: 641px'))
      .replace(SCHEME, '')
  }

  for (const sheet of root.querySelectorAll('style')) {
    const css = boundStyles(sheet.textContent)
    hasOwnLook ||= OWN_LOOK.test(css)
    sheet.textContent = closedStyles(stylesOfPart(sheet, readCss(css, sheet)))
    if (sheet.media) sheet.media = readCss(sheet.media, sheet)
  }
  // Of a newsletter's hundreds, most are alike.
  const seen = new Map<string, { css: string; factor: number }>()
  for (const element of root.querySelectorAll<HTMLElement>('[style]')) {
    const written = element.getAttribute('style')!
    if (!seen.has(written)) {
      hasOwnLook ||= OWN_LOOK.test(written)
      withoutCostly(element.style, hasRoomForFonts)
      const factor = enlargement(element.style)
      seen.set(written, { css: readCss(element.getAttribute('style')!, element), factor })
    }
    const { css, factor } = seen.get(written)!
    if (factor > 1) noteEnlarged(element, factor)
    if (css !== written) element.setAttribute('style', css)
  }
  boundEnlarged(root, enlarged)
  if (hasRightToLeft(html)) turnQuotes(root)
  for (const font of root.querySelectorAll('font[face]'))
    if (!hasRoomForFonts(font.getAttribute('face')!)) font.removeAttribute('face')
  const hasRoomFor = pictureRoom()
  for (const name of ['src', 'background']) {
    for (const element of root.querySelectorAll(`[${name}]`)) {
      const address = element.getAttribute(name)!
      const isData = /^\s*d\s*a\s*t\s*a\s*:/i.test(address)
      if (isData && !isNamedPhoto(address) && !hasRoomFor(address)) element.removeAttribute(name)
      else notePicture(address, element)
    }
  }
  return {
    root,
    remotePictures: [...pictures],
    ownPictures: [...ownPictures],
    hasOwnLook,
    isPlainText,
  }
}

/** The bar of a quote stands where its lines begin, which may each have a direction of their own. */
function turnQuotes(root: HTMLElement): void {
  for (const quote of root.querySelectorAll<HTMLElement>('blockquote:not([dir], [dir] *)')) {
    if (!beginsRightToLeft(quote.textContent)) continue
    quote.dir = 'rtl'
    quote.dataset.turned = ''
    const { style } = quote
    const hasBar = (side: 'Left' | 'Right') => Number.parseFloat(style[`border${side}Width`]) > 0
    if (!hasBar('Left') || hasBar('Right')) continue
    // Some programs write it at the left in every language.
    for (const name of ['border', 'margin', 'padding']) {
      const [left, right] = ['left', 'right'].map(side => style.getPropertyValue(`${name}-${side}`))
      style.setProperty(`${name}-left`, right!)
      style.setProperty(`${name}-right`, left!)
    }
  }
}

/** An escaped "</style>" stands in plain once it is written out anew, and would end the sheet where the mail is printed or copied. */
export const closedStyles = (css: string): string => css.replaceAll('</', '<\\/')

/** What another process says that it found in a mail. */
export function checkedFindings(found: Findings): Findings {
  return {
    remotePictures: found.remotePictures.filter(isWebAddress),
    ownPictures: found.ownPictures.filter(isWebAddress),
    hasOwnLook: found.hasOwnLook === true,
    isPlainText: found.isPlainText === true,
  }
}

const isWebAddress = (address: string): boolean => webAddress(address) === address

function webAddress(address: string | null | undefined): string | null {
  const url = URL.parse((address ?? '').trim().replace(/^\/\//, 'https://'))
  return url?.protocol === 'https:' || url?.protocol === 'http:' ? url.href : null
}
